/*
 * Answers the signed calls by which devices keep backups and one profile text for a key, and keeps
 * the account of both in a database of its own. A call is checked for region, operation,
 * signature, time and rate, and then runs to its end without waiting for anything. The bytes don't
 * pass through here: start makes a row, parts and get hand out sealed links, and done turns the
 * row into a backup once the tags match the parts that came. The time at which a row was last
 * asked for decides when it is swept or makes way for another upload.
 */
import { join } from "node:path";
import { day, hour, minute } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { ed25519Verify } from "#crypto/primitives/ed25519.ts";
import { b64u, unb64u, utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes, randomBytes } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import { Files } from "../server/disk/files.ts";
import { Store } from "../server/disk/store.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import type { Call, Calls, Fields } from "../server/requests/calls.ts";
import type { Given } from "../server/requests/given.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { CloudLinks, partSize } from "./cloud-links.ts";
import { cloudSteps } from "./tables.ts";

/**
 * The pattern for links in cloud-links.ts names the regions again, so a new one has to be added in
 * both places.
 */
const regions: readonly string[] = ["eu", "in"];
/**
 * Anchored at both ends, so a name can hold no slash or path.
 */
const backupName = /^\d{14}-[0-9a-f]{8}\.vlmb$/;
/**
 * At 8 MiB a part, one call gives links for at most 512 MiB, and a larger upload asks again from a
 * later part.
 */
const linksAtOnce = 64;
const largestProfile = 10_000;
/**
 * In either direction, so a signed call is good for ten minutes at most, counted by the relay's
 * clock.
 */
const clockMayDiffer = 5 * minute;
/** What nobody has asked for in so long belongs to somebody who has left. */
const unaskedLast = 730 * day;
/** Far longer than one part takes. */
const longestPause = 15 * minute;

/**
 * The row is 0 in whole while it is an upload and 1 once it is a backup. Both kinds are in one
 * table, so each query has to say which it means, or mean both.
 */
interface BackupRow {
  id: string;
  region: string;
  owner: string;
  name: string;
  size: number;
  whole: number;
}

/** Whose request it is: a key of one region. Nothing ties it to an account. */
interface Owner {
  readonly region: string;
  readonly key: string;
  /** For limits alone. */
  readonly address: string;
}

/** A base class, so that the store is there before the files are. */
class CloudBase {
  readonly store: Store;

  constructor(
    readonly relay: Relay,
    protected readonly folder: string,
  ) {
    this.store = new Store(folder, cloudSteps, { name: "cloud.db" });
  }
}

/** Keeps sealed backups. Whoever asks shows a key in place of an account, and gets at what that key has brought. */
export class Cloud extends CloudBase {
  readonly files = new Files(this.store, "parts", join(this.folder, "files"));
  /**
   * Gets this object before it is fully built, which works because the links only keep it and read
   * from it when a request comes.
   */
  readonly links = new CloudLinks(this);

  readonly calls: Calls = {
    "POST /cloud/{region}/v1/{operation}": (call) => {
      const region = call.part(0);
      const operation = call.part(1);
      // An unknown region and an unknown operation end alike, before any work is spent on a
      // signature.
      const run = regions.includes(region) && this.#operations.get(operation);
      if (!run) throw new Refusal(404, "not_found");
      const owner = { region, key: this.#signerOf(call, operation), address: call.address };
      // Operations are synchronous, so no other call gets between their checks and their writes.
      // One that awaited something would break that, for example between looking for room and
      // taking it.
      return this.store.whole(() => {
        this.#noteAsked(owner);
        return run(owner, call.body);
      });
    },
  };

  /**
   * A Map and not a plain object, since the name comes from the address of the request and must
   * not find inherited members.
   */
  readonly #operations: ReadonlyMap<string, (owner: Owner, given: Given) => Fields> = new Map([
    ["list", (owner) => ({ items: this.#wholeOnesOf(owner), chains: true })],
    ["start", (owner, given) => this.#start(owner, given)],
    ["parts", (owner, given) => this.#parts(owner, given)],
    ["done", (owner, given) => this.#finish(owner, given)],
    ["abort", (owner, given) => this.#abort(owner, this.#upload(owner, given))],
    ["get", (owner, given) => this.#get(owner, given)],
    ["del", (owner, given) => this.#drop([this.#backup(owner, given)])],
    ["profile", (owner, given) => this.#keepProfile(owner, given)],
    ["profile_get", (owner) => this.#profileOf(owner)],
    ["wipe", (owner) => this.#wipe(owner)],
  ]);

  /** Drops uploads that were given up, and what belongs to people who have left. */
  *sweep(): Pieces {
    const { store } = this;
    const now = this.relay.clock.now();
    // The condition is continued with AND, so each text has to bring its own WHERE, even if that
    // is only "true". The number of changed rows goes back to the store, which does the work in
    // pieces.
    const forget = (from: string, before: number) =>
      store.inPieces((most) => store.run(`DELETE FROM ${from} AND asked <= ? LIMIT ?`, before, most).changes);
    // A day is also how long the link of a part is good. Asking for links and bringing a part both
    // renew the row, so an upload isn't swept while one of its links still works.
    yield* forget("backups WHERE NOT whole", now - day);
    yield* forget("backups WHERE whole", now - unaskedLast);
    yield* forget("profiles WHERE true", now - unaskedLast);
    // Comes last, when the rows that the files belonged to have gone.
    this.files.clear();
  }

  /** What uploads that have begun will still bring. One of which nothing has come for an hour takes no room from others. */
  get expected(): number {
    // Each part that has come counts as a full one: of 8 MiB and 5 bytes, 5 are left after the
    // first, and after both the sum is below zero and is taken as 0. An upload without any part
    // counts for an hour after it was last asked for, and one with a part counts until it ends or
    // is swept.
    const sql = `SELECT coalesce(sum(max(0, size - ${partSize} * come)), 0) AS bytes FROM
      (SELECT size, asked, (SELECT count(*) FROM parts WHERE backup = id) AS come FROM backups WHERE NOT whole)
      WHERE come > 0 OR asked > ?`;
    return this.store.get<{ bytes: number }>(sql, this.relay.clock.now() - hour)?.bytes ?? 0;
  }

  /** To the day, so that most calls write nothing. */
  #noteAsked({ key, region }: Owner): void {
    // Unfinished uploads are left out on purpose: if any call of the same key renewed them, they
    // would never count as cut off. The time may lag by a day, which is little against two years.
    const now = this.relay.clock.now();
    const theirs = "region = ? AND owner = ? AND asked <= ?";
    for (const which of [
      `backups SET asked = ? WHERE whole AND ${theirs}`,
      `profiles SET asked = ? WHERE ${theirs}`,
    ])
      this.store.run(`UPDATE ${which}`, now, region, key, now - day);
  }

  /** The signature is of the very bytes that came. */
  #signerOf({ body, bytes, headers }: Call, operation: string): string {
    const { clock, limits, rates } = this.relay;
    // Text that can't be decoded gives nothing, fails the check of the length and is refused like
    // a wrong signature.
    const read = (text: string) => orNone(() => unb64u(text));
    const key = read(body.textOrEmpty("pub"));
    const signature = read(`${headers["x-vlm-sig"] ?? ""}`);
    // The operation is part of what is signed, so a signature for list is no good for wipe.
    const signed = concatBytes(utf8(`velmura/cloud/v1|/v1/${operation}|`), bytes);
    const isTheirs = key?.length === 32 && signature?.length === 64 && ed25519Verify(signature, signed, key);
    if (!isTheirs) throw new Refusal(401, "bad_signature");
    // The time is in seconds, and is looked at only once the signature has shown that it is the
    // signer's own.
    if (Math.abs(clock.now() - body.whole("ts") * 1000) > clockMayDiffer) throw new Refusal(401, "stale");
    // Encoded anew from the bytes, so that one key has one spelling in the tables. The call is
    // counted only now, so nobody can use up the calls of a key that isn't theirs.
    const owner = b64u(key);
    rates.count(`cloud ${owner}`, limits.cloudCallsPerMinute);
    return owner;
  }

  #start(owner: Owner, given: Given): Fields {
    const { clock, disk, limits } = this.relay;
    const name = given.text("name");
    const size = given.whole("size");
    if (!backupName.test(name)) throw new Refusal(400, "bad_name");
    this.#limitWrites(owner);
    this.#expectFree(owner, name);
    if (size > limits.cloudBackupBytes) throw new Refusal(413, "too_large");
    // A function, because it is asked again after uploads that were cut off have been dropped.
    // With a limit of 150 and an idle upload of 90, another 90 fits only the second time.
    const fits = () => this.#bytesOf(owner) + size <= limits.cloudBytesEach;
    if (!fits()) this.#dropCutOff(owner);
    if (!fits()) throw new Refusal(507, "no_room");
    disk.take("backups", owner.address, size);
    // Fifteen bytes make exactly the twenty characters that the pattern for links expects.
    const id = b64u(randomBytes(15));
    this.store.run(
      "INSERT INTO backups (id, region, owner, name, size, asked) VALUES (?, ?, ?, ?, ?, ?)",
      id,
      owner.region,
      owner.key,
      name,
      size,
      clock.now(),
    );
    return { upload_id: id, part_size: partSize, parts: Math.ceil(size / partSize) };
  }

  /**
   * Unfinished uploads count with their full size, so that several begun at once can't go over the
   * limit together.
   */
  #bytesOf({ key, region }: Owner): number {
    const sql = "SELECT coalesce(sum(size), 0) AS total FROM backups WHERE region = ? AND owner = ?";
    return this.store.get<{ total: number }>(sql, region, key)?.total ?? 0;
  }

  /** Drops uploads that were cut off. A computer that was switched off in the middle of one doesn't give it up, and begins another. */
  #dropCutOff(owner: Owner): void {
    const sql = "SELECT * FROM backups WHERE NOT whole AND asked <= ? AND region = ? AND owner = ?";
    const since = this.relay.clock.now() - longestPause;
    for (const upload of this.store.all<BackupRow>(sql, since, owner.region, owner.key))
      this.#abort(owner, upload);
  }

  #parts(owner: Owner, given: Given): Fields {
    const upload = this.#upload(owner, given);
    // With three parts in all, from 2 and count 64 give last 3 and so the links 2 and 3. From 5
    // would give a count of -1, which becomes 0 and an empty list.
    const from = Math.max(1, given.whole("from"));
    const last = Math.min(
      from + Math.min(given.whole("count"), linksAtOnce) - 1,
      Math.ceil(upload.size / partSize),
    );
    const count = Math.max(0, last - from + 1);
    const links = Array.from({ length: count }, (_, index) => from + index);
    // Over a slow line, a large one takes days.
    this.store.run("UPDATE backups SET asked = ? WHERE id = ?", this.relay.clock.now(), upload.id);
    return { parts: links.map((n) => ({ n, url: this.links.linkTo(upload, n) })) };
  }

  /** Ends an upload. From here on it is a backup. */
  #finish(owner: Owner, given: Given): Fields {
    const upload = this.#upload(owner, given);
    // Start looks only for whole backups, so two uploads may have the same name. The first to
    // finish gets it, and the other is refused here.
    this.#expectFree(owner, upload.name);
    const count = Math.ceil(upload.size / partSize);
    const tags = new Map(given.objects("parts", count).map((part) => [part.whole("n"), part.text("etag")]));
    const kept = this.store.all<{ n: number; file: string }>(
      "SELECT n, file FROM parts WHERE backup = ?",
      upload.id,
    );
    // A part has one row at most, and links are given only for parts 1 to count, so the right
    // number of rows means that none is missing. The tags then show that the device means the
    // files that came last.
    if (kept.length !== count || !kept.every(({ file, n }) => tags.get(n) === `"${file}"`))
      throw new Refusal(400, "bad_parts");
    this.store.run("UPDATE backups SET whole = 1, asked = ? WHERE id = ?", this.relay.clock.now(), upload.id);
    return {};
  }

  #get(owner: Owner, given: Given): Fields {
    const backup = this.#backup(owner, given);
    // Without a part number the link is for the whole backup, and good for an hour.
    return { url: this.links.linkTo(backup), size: backup.size };
  }

  #keepProfile(owner: Owner, given: Given): Fields {
    this.#limitWrites(owner);
    const { clock, disk } = this.relay;
    const data = given.text("data", largestProfile);
    // The room is put down to the address, as for backups, since a new key costs nothing.
    disk.take("files", owner.address, data.length);
    this.store.run(
      "INSERT OR REPLACE INTO profiles (region, owner, data, asked) VALUES (?, ?, ?, ?)",
      owner.region,
      owner.key,
      data,
      clock.now(),
    );
    return {};
  }

  #profileOf({ key, region }: Owner): Fields {
    const found = this.store.get<{ data: string }>(
      "SELECT data FROM profiles WHERE region = ? AND owner = ?",
      region,
      key,
    );
    if (!found) throw new Refusal(404, "not_found");
    return { data: found.data };
  }

  #abort({ address }: Owner, upload: BackupRow): Fields {
    // Gives back the full size that start took, whether or not parts have come.
    this.relay.disk.giveBack(address, upload.size);
    return this.#drop([upload]);
  }

  #wipe({ key, region }: Owner): Fields {
    this.store.run("DELETE FROM profiles WHERE region = ? AND owner = ?", region, key);
    const theirs = "SELECT * FROM backups WHERE region = ? AND owner = ?";
    // Takes unfinished uploads along with whole backups.
    return this.#drop(this.store.all<BackupRow>(theirs, region, key));
  }

  #drop(backups: readonly BackupRow[]): Fields {
    for (const { id } of backups) this.store.run("DELETE FROM backups WHERE id = ?", id);
    this.files.clear();
    return {};
  }

  #wholeOnesOf({ key, region }: Owner): { name: string; size: number }[] {
    // Names begin with fourteen digits, so their order is that of these digits.
    const theirs = "SELECT name, size FROM backups WHERE region = ? AND owner = ? AND whole ORDER BY name";
    return this.store.all(theirs, region, key);
  }

  #expectFree(owner: Owner, name: string): void {
    if (this.#find(owner, name)) throw new Refusal(409, "exists");
  }

  /** Keys cost nothing, so whoever writes much is known by the address, for a minute. */
  #limitWrites({ address }: Owner): void {
    const { limits, rates } = this.relay;
    rates.count(`cloud writes ${address}`, limits.cloudWritesPerMinute);
  }

  /**
   * The id alone finds the row of anybody, so key, region and name are compared afterwards. A
   * finished upload, a wrong name and somebody else's id all give the same answer, which tells
   * nothing about other people's uploads.
   */
  #upload(owner: Owner, given: Given): BackupRow {
    const row = this.links.find(given.text("upload_id"));
    const isTheirs = row?.owner === owner.key && row.region === owner.region;
    if (!row || !isTheirs || row.whole || row.name !== given.text("name"))
      throw new Refusal(404, "not_found");
    return row;
  }

  #backup(owner: Owner, given: Given): BackupRow {
    const row = this.#find(owner, given.text("name"));
    if (!row) throw new Refusal(404, "not_found");
    return row;
  }

  /**
   * Sees whole backups alone, so get and del can't reach an upload that is still under way. There
   * is one at most, since done checks the name before it makes another whole.
   */
  #find({ key, region }: Owner, name: string): BackupRow | undefined {
    const theirs = "SELECT * FROM backups WHERE region = ? AND owner = ? AND name = ? AND whole";
    return this.store.get<BackupRow>(theirs, region, key, name);
  }
}
