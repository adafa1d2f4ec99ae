/*
 * Founds, shows, changes and deletes the profiles of handles, and also keeps the picture of an
 * echo. A profile's id follows from the key that founds it, and each write has to be signed by the
 * key that holds the echo. Text fields pass through one reader, whose result goes into the signed
 * statement and then into the row, so what is stored is what was signed. The box key carries a
 * second signature of its own, checked before anything is written. Deleting leaves a note of the
 * id, which founding the same profile again removes.
 */
import { voiceId } from "#crypto/identity/identity-codes.ts";
import { b64u, unb64u } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { AvatarPack } from "#records/zidure/avatar-pack.ts";
import { fitsIn } from "#records/zidure/form-limits.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { Answer, type Calls } from "../../server/requests/calls.ts";
import type { Given } from "../../server/requests/given.ts";
import { Refusal } from "../../server/requests/refusal.ts";
import { cursorAfter, pageOf, pageSize, pictureAnswer, readCursor } from "../answers.ts";
import { isKey } from "../ids.ts";
import { pictureIn } from "../media-types.ts";
import { readPosts } from "../shown.ts";
import type { Zidure } from "../zidure.ts";

/**
 * Lower case only. The lookups by handle lower what they are given first, while founding refuses
 * capitals.
 */
export const handleForm = /^[a-z0-9_]{3,24}$/;
const listedEchoes = 200;
const longest = { title: 48, blurb: 140 };

/** Profiles of @handles: who has which name, how it looks, and whose key it is. */
export class Profiles {
  constructor(private readonly zidure: Zidure) {}

  readonly calls: Calls = {
    "POST /api/echo": (call) => {
      const { address, body } = call;
      // Communities are founded elsewhere, and the call is handed over before any field but the
      // kind is read.
      if (body.textOrEmpty("kind") === "community") return this.zidure.communities.founding.found(call);
      const { now, relay, shelf, shown, store } = this.zidure;
      if (body.textOrEmpty("kind") !== "voice") throw new Refusal(400, "bad_request");
      const text = (name: string) => body.textOrEmpty(name);
      const id = text("id");
      const handle = text("handle");
      const key = text("conductor_pub");
      // The id must be the one that the key gives, so nobody can found a profile under the id of
      // another key. The key's form is checked first, since it is decoded right after.
      if (!isKey(key) || voiceId(unb64u(key)) !== id) throw new Refusal(400, "bad_id");
      if (!handleForm.test(handle)) throw new Refusal(400, "bad_handle");
      if (isReservedName(handle)) throw new Refusal(400, "reserved");
      const look = lookOf(body);
      this.zidure.expectSigned(key, text("sig"), EchoPublicCrypto.voiceCreateMessage(id, handle, look));
      this.#expectBox(id, key, look.box, body);
      // This may be the same profile from an earlier try, or a community that chose this id. Both
      // cases are told apart below.
      const known = shelf.echo(id);
      // The answer was lost, and it is asked for again.
      if (known?.handle === handle && known.conductor === key && known.title === look.title)
        return new Answer(201, shown.echo(known));
      // A profile is about to move to this key. If the key founded one of its own meanwhile, the
      // move would be dropped when it falls due, as a key holds one profile.
      if (store.get("SELECT 1 FROM moves WHERE new = ?", key)) throw new Refusal(409, "moving");
      // The id alone isn't enough to go by: after a succession a profile keeps its id but has a
      // new key. That key gives a different id, and only the search by key finds that it already
      // has a profile. Handles are shared with communities, so any echo of that name counts.
      if (known?.kind === "voice" || shelf.voiceOf(key) || shelf.echoNamed(handle))
        throw new Refusal(409, "taken");
      // Work is asked for after the refusals above, and after the repeated request, which is
      // answered without it.
      this.zidure.expectWork(body.maybeObject("pow"));
      // Names are few, and a key costs nothing.
      relay.rates.count(`profiles ${address}`, relay.limits.publicProfilesPerMinute);
      // Communities choose their ids. One with this id was founded to keep the owner of the key from having a profile.
      if (known) shelf.deleteEcho(known);
      store.run(
        `INSERT INTO echoes (id, kind, handle, title, blurb, conductor, box, box_sig, pav, created)
        VALUES (@id, 'voice', @handle, @title, @blurb, @conductor, @box, @box_sig, @pav, @created)`,
        {
          id,
          handle,
          title: look.title,
          blurb: look.blurb,
          conductor: key,
          box: look.box,
          box_sig: text("box_sig"),
          pav: look.pav,
          created: now,
        },
      );
      // The same key gives the same id again, so a profile that was deleted and is now founded
      // anew must no longer count as ended.
      store.run("DELETE FROM ended_profiles WHERE id = ?", id);
      return new Answer(201, shown.echo(this.zidure.echo(id)));
    },

    "GET /api/echo/directory": () => {
      const { shelf, shown } = this.zidure;
      return { echoes: shelf.mostFollowed(listedEchoes).map((row) => shown.echo(row)) };
    },

    "GET /api/echo/handle/{handle}": (call) => {
      const handle = call.part(0).toLowerCase();
      if (!handleForm.test(handle)) return { available: false, reason: "bad_handle", suggestions: [] };
      if (isReservedName(handle)) return { available: false, reason: "reserved", suggestions: [] };
      if (!this.#isTaken(handle)) return { available: true, reason: "" };
      return { available: false, reason: "taken", suggestions: this.#likeIt(handle) };
    },

    "GET /api/echo/voice/{handle}": (call) => {
      const { shelf, shown, store } = this.zidure;
      const voice = shelf.echoNamed(call.part(0).toLowerCase());
      if (voice?.kind !== "voice") throw new Refusal(404, "no_echo");
      const [at, n] = readCursor(call.query.get("cursor"));
      // Time and number are compared as a pair, so posts of the same moment are neither skipped
      // nor repeated between pages.
      const found = store.all<{ n: number }>(
        `SELECT n FROM posts WHERE echo = ? AND parent IS NULL AND status = 'live' AND kind <> 'flash'
          AND (created, n) < (?, ?) ORDER BY created DESC, n DESC LIMIT ${pageSize}`,
        voice.id,
        at,
        n,
      );
      const page = pageOf(store, found);
      // Taken from the profile's own posts alone, before the replies are mixed in. It is also the
      // lower bound for those replies.
      const next = cursorAfter(page);
      // What its owner has answered elsewhere, as far back as the posts of this page.
      const replies = store.all<{ n: number }>(
        `SELECT n FROM posts WHERE pn = ? AND parent IS NOT NULL AND status = 'live' AND kind <> 'sealed'
          AND (created, n) < (?, ?) AND (created, n) > (?, ?) ORDER BY created DESC, n DESC LIMIT ${pageSize}`,
        voice.conductor,
        at,
        n,
        ...(next === null ? [0, 0] : readCursor(next)),
      );
      // Replies lie strictly between this page's cursor and the next, so none comes up on two
      // pages. From (900, 40) to (500, 12), a reply made at 700 belongs here, and one at 400
      // waits. The last page has the bound (0, 0), which lets in older ones up to the limit.
      const posts = [...page.rows, ...readPosts(store, replies)].sort(
        (one, other) => other.created - one.created || other.n - one.n,
      );
      return { voice: shown.echo(voice), posts: shown.cards(posts), next };
    },

    "GET /api/echo/voice-of/{key}": (call) => {
      const voice = this.zidure.shelf.voiceOf(call.part(0));
      if (!voice) throw new Refusal(404, "no_echo");
      return this.zidure.shown.echo(voice);
    },

    "GET /api/echo/{echo}": (call) => this.zidure.shown.echo(this.zidure.echo(call.part(0))),

    "POST /api/echo/{echo}/profile": (call) => {
      const { body } = call;
      const { shown, store } = this.zidure;
      const { conductor, id } = this.zidure.voice(call.part(0));
      // The dm flag joins the look before the statement is built, so the signature covers it too.
      const look = { ...lookOf(body), dm: body.flag("dm") };
      // The day is part of the statement, so a signature made for one day doesn't fit the
      // statement of another.
      this.zidure.expectSignedToday(conductor, body, (today) =>
        EchoPublicCrypto.voiceProfileMessage(id, look, today),
      );
      this.#expectBox(id, conductor, look.box, body);
      store.run(
        "UPDATE echoes SET title = ?, blurb = ?, box = ?, box_sig = ?, pav = ?, dm = ? WHERE id = ?",
        look.title,
        look.blurb,
        look.box,
        body.textOrEmpty("box_sig"),
        look.pav,
        Number(look.dm),
        id,
      );
      return shown.echo(this.zidure.echo(id));
    },

    "POST /api/echo/{echo}/delete": ({ body, parts: [id = ""] }) => {
      const voice = this.zidure.voice(id);
      this.zidure.expectSignedToday(voice.conductor, body, (today) =>
        EchoPublicCrypto.voiceDeleteMessage(id, today),
      );
      this.zidure.shelf.deleteEcho(voice);
      this.zidure.store.run("INSERT INTO ended_profiles (id) VALUES (?)", id);
      return {};
    },

    "POST /api/echo/{echo}/avatar": (call) => {
      const { relay, store } = this.zidure;
      // Any kind of echo may have a picture, so this doesn't ask for a profile.
      const { conductor, id } = this.zidure.echo(call.part(0));
      const { body } = call;
      const picture = pictureIn(body.textOrEmpty("b64"));
      // The claim in "by" only has to match. The signature is checked against the conductor from
      // the row.
      if (body.textOrEmpty("by") !== conductor) throw new Refusal(403, "forbidden");
      const statement = EchoPublicCrypto.avatarMessage(id, picture.bytes);
      this.zidure.expectSigned(conductor, body.textOrEmpty("sig"), statement);
      relay.disk.takeBody(call);
      // Of the hash, 22 characters of 6 bits remain, which is 132 bits. The value changes with the
      // picture, so it can tell one from the next.
      const avatar = b64u(sha256(picture.bytes)).slice(0, 22);
      store.run("UPDATE echoes SET avatar = ?, picture = ? WHERE id = ?", avatar, picture.bytes, id);
      return { avatar };
    },

    "GET /api/echo/{echo}/avatar": ({ parts: [id = ""] }) => {
      // An unknown echo and one without a picture get the same 404.
      const sql = "SELECT picture FROM echoes WHERE id = ? AND picture IS NOT NULL";
      const bytes = this.zidure.store.get<{ picture: Uint8Array }>(sql, id)?.picture;
      if (!bytes) throw new Refusal(404, "not_found");
      return pictureAnswer(bytes);
    },
  };

  /** People seal requests to this key, so it has to be the profile's own. */
  #expectBox(id: string, key: string, box: string, body: Given): void {
    // An empty box is refused too, so a profile can't be founded or changed without one.
    if (!isKey(box)) throw new Refusal(400, "bad_box");
    this.zidure.expectSigned(key, body.textOrEmpty("box_sig"), EchoPublicCrypto.voiceBoxMessage(id, box));
  }

  #isTaken(handle: string): boolean {
    return this.zidure.shelf.echoNamed(handle) !== undefined;
  }

  #likeIt(handle: string): string[] {
    const endings = ["_", "1", "_1", "2", "_2", "3", "_3", "10", "_10", "100"];
    // The handle is cut so that the ending still fits into 24 characters: one of 24 loses its last
    // three for "_10". For "anna", the first to be tried are "anna_", "anna1" and "anna_1". Fewer
    // than three come back, or none, where the others are taken.
    return endings
      .map((ending) => handle.slice(0, 24 - ending.length) + ending)
      .filter((one) => !this.#isTaken(one))
      .slice(0, 3);
  }
}

/**
 * Reads what founding and changing a profile have in common, and refuses what doesn't fit. The box
 * is only passed on here, so callers have to check it themselves before they store it.
 */
function lookOf(body: Given) {
  const text = (name: string) => body.textOrEmpty(name);
  const title = text("title");
  const blurb = text("blurb");
  const box = text("box");
  const pav = text("pav");
  // Outer spaces are refused rather than trimmed, since a trimmed title would no longer be the one
  // that was signed.
  if (!title.trim() || title !== title.trim() || !fitsIn(title, longest.title))
    throw new Refusal(400, "bad_title");
  if (!fitsIn(blurb, longest.blurb)) throw new Refusal(400, "bad_blurb");
  if (isReservedName(title)) throw new Refusal(400, "reserved");
  // An empty pav is allowed and is stored as it is.
  if (pav && !AvatarPack.parse(pav)) throw new Refusal(400, "bad_pav");
  return { title, blurb, box, pav };
}
