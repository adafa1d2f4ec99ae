import type { IncomingMessage } from "node:http";
import { day, hour } from "#core/durations.ts";
import { mediaChunkSize, mediaChunksOf, mediaTagSize } from "#crypto/media/media-key.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes, sha256 } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import { digestOf } from "../server/digest.ts";
import { Files } from "../server/disk/files.ts";
import type { Pieces } from "../server/disk/sweeps.ts";
import { Answer, type Call, type Calls } from "../server/requests/calls.ts";
import type { Room } from "../server/requests/http.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { fileInJson } from "./file-in-json.ts";

interface BlobRow {
  id: string;
  capability: Uint8Array;
  type: string;
  size: number;
  part_size: number;
  holders: number | null;
  until: number;
  /** However often somebody asks for it, it stays no longer than this. */
  latest: number | null;
  root: string | null;
  whole: number;
}

interface Described extends Omit<BlobRow, "id" | "capability" | "until" | "latest"> {
  /** For how long it is needed, where its sender knows that. */
  weeks?: number | null;
}

/** Large files are sealed in chunks of this size. A part holds whole ones, so that each can be checked by itself. */
const sealedChunk = mediaChunkSize + mediaTagSize;
const partSize = 4 * sealedChunk;

/**
 * Media stay for so long after somebody last asked for them. An envelope waits for 30 days, and whoever gets it on the last of them may be there
 * for a minute only, and then away for 60 more.
 */
const deliveryTime = 90 * day;
/**
 * A blob whose downloads aren't counted, such as a group's picture, stays for so long after somebody last asked for it. Media go once they
 * are this old, however often somebody asks for them.
 */
const openTime = 365 * day;
const mostWeeks = 52;
/** An upload is given up so long after its last part. */
const uploadTime = day;
/**
 * Nobody can tell who says that they have a file, so any member of a group could say it for all. Whoever is away has this long
 * to fetch it then. Between two there is nobody to take it from.
 */
const timeAfterAll = 7 * day;

/** Keeps sealed files. Whoever knows the name of one may read it, and the relay can't tell who that is. */
export class Blobs {
  readonly files: Files;

  constructor(
    private readonly relay: Relay,
    folder: string,
  ) {
    this.files = new Files(relay.store, "blob_parts", folder);
  }

  readonly calls: Calls = {
    "POST /api/blobs": (call) => {
      this.relay.tokens.caller(call);
      const described = describedIn(call);
      const { oneRequestBytes } = this.relay.limits;
      const [file] = call.kept;
      if (!file || file.size > oneRequestBytes) throw tooLarge(oneRequestBytes);
      const whole = { size: file.size, part_size: file.size, root: null, whole: 1 };
      const { id, name } = this.#open({ ...described, ...whole });
      this.#keep(id, 0, file.name);
      return new Answer(201, { id: name });
    },

    "POST /api/blobs/v2": (call) => {
      this.relay.tokens.caller(call);
      const { body } = call;
      const { mediaBytes } = this.relay.limits;
      const plain = body.whole("size");
      if (plain > mediaBytes) throw tooLarge(mediaBytes);
      const chunks = body.whole("n");
      if (plain === 0 || chunks !== mediaChunksOf(plain)) throw new Refusal(422, "bad_size");
      const size = plain + mediaTagSize * chunks;
      this.relay.disk.take("files", call.address, size);
      const { id, name } = this.#open({
        type: body.text("ct"),
        size,
        part_size: partSize,
        holders: body.maybeWhole("holders") ?? null,
        root: body.text("root"),
        whole: 0,
      });
      return new Answer(201, {
        upload: id,
        part_size: partSize,
        parts: Math.ceil(size / partSize),
        cap: name,
      });
    },

    "PUT /api/blobs/v2/{upload}/parts/{part}": (call) => {
      this.relay.tokens.caller(call);
      const blob = this.#find(call.part(0));
      const [file] = call.kept;
      const part = Number(call.part(1)) - 1;
      const parts = blob && !blob.whole ? Math.ceil(blob.size / blob.part_size) : 0;
      if (!blob || !Number.isInteger(part) || part < 0 || part >= parts) throw new Refusal(404, "not_found");
      const expected = Math.min(blob.part_size, blob.size - part * blob.part_size);
      if (file?.size !== expected) throw new Refusal(422, "bad_length");
      this.#keep(blob.id, part, file.name, chunkDigests(call.bytes));
      const until = this.relay.clock.now() + uploadTime;
      this.relay.store.run("UPDATE blobs SET until = ? WHERE id = ?", until, blob.id);
      return {};
    },

    "POST /api/blobs/v2/{upload}/complete": (call) => {
      this.relay.tokens.caller(call);
      const name = call.body.text("cap");
      const blob = this.#named(name);
      if (blob?.id !== call.part(0)) throw new Refusal(404, "not_found");
      if (!blob.whole) {
        const parts = this.relay.store.all<{ digests: Uint8Array }>(
          "SELECT digests FROM blob_parts WHERE blob = ? ORDER BY part",
          blob.id,
        );
        // Damage on the way is noticed here, before anybody is told of the file.
        const root = b64u(sha256(...parts.map(({ digests }) => digests)));
        if (root !== blob.root) throw new Refusal(422, "bad_root");
        const sql = "UPDATE blobs SET whole = 1, until = ? WHERE id = ?";
        this.relay.store.run(sql, this.#endOf(blob), blob.id);
      }
      return new Answer(201, { id: name });
    },

    "GET /api/blobs/{id}": (call) => {
      this.relay.tokens.caller(call);
      const blob = this.#readable(call);
      const { oneRequestBytes } = this.relay.limits;
      // Larger blobs have to be read in ranges, through the other route.
      if (blob.size > oneRequestBytes) throw tooLarge(oneRequestBytes);
      return new Answer(200, asText(blob.type, this.#bytes(blob, 0, blob.size)), {
        "content-type": "application/json",
      });
    },

    "GET /api/b/{id}": (call) => {
      const blob = this.#readable(call);
      const headers = { "x-content-type": blob.type, ...(blob.holders && { "x-vlm-count": "1" }) };
      const range = /^bytes=(\d+)-(\d*)$/.exec(call.headers.range ?? "");
      if (!range) {
        return new Answer(200, this.#bytes(blob, 0, blob.size), {
          ...headers,
          "content-length": `${blob.size}`,
        });
      }
      const from = Number(range[1]);
      const to = Math.min(range[2] ? Number(range[2]) : blob.size - 1, blob.size - 1);
      if (from > to) throw new Refusal(416, "bad_range", {}, { "content-range": `bytes */${blob.size}` });
      return new Answer(206, this.#bytes(blob, from, to + 1), {
        ...headers,
        "content-length": `${to + 1 - from}`,
        "content-range": `bytes ${from}-${to}/${blob.size}`,
      });
    },

    "POST /api/b/{id}/got": (call) => {
      const blob = this.#readable(call);
      const { body } = call;
      const devices = body.whole("n");
      if (!blob.holders || devices < 1) return {};
      const { clock, disk, store } = this.relay;
      const needed = blob.holders;
      // What is refused leaves no mark.
      const isHeldByAll = store.whole(() => {
        store.run(
          "INSERT OR REPLACE INTO blob_marks (blob, account_mark, device_mark, devices) VALUES (?, ?, ?, ?)",
          blob.id,
          body.text("a"),
          body.text("d"),
          devices,
        );
        if (this.#holders(blob.id) >= needed) return true;
        disk.takeBody(call, "messages");
        return false;
      });
      if (!isHeldByAll) return {};
      const until = clock.now() + timeAfterAll;
      if (blob.holders > 2) {
        const sql = "UPDATE blobs SET until = min(until, ?), latest = min(latest, ?) WHERE id = ?";
        store.run(sql, until, until, blob.id);
        // The marks have served. With them, the file would still count as held by all, and further marks would be kept without being counted.
        store.run("DELETE FROM blob_marks WHERE blob = ?", blob.id);
      } else store.run("DELETE FROM blobs WHERE id = ?", blob.id);
      this.files.clear();
      return {};
    },
  };

  /** Lets somebody with an account call. What brings a file needs room for it. */
  admit(method: string, path: string, request: IncomingMessage): Room {
    const { disk, limits } = this.relay;
    const { files } = this;
    // A file may come inside JSON, which makes it longer.
    const room = { most: limits.oneRequestBytes * 1.5 };
    if (method === "POST" && path === "/api/blobs") {
      const end = disk.begin(request, room.most);
      return { ...room, upload: { files, end, ...(isJson(request) && { cutOut: fileInJson }) } };
    }
    if (method !== "PUT") return { most: limits.callBytes };
    disk.expectRoom(partSize);
    return { ...room, upload: { files, filesIn: ({ bytes }) => [bytes] } };
  }

  /** What uploads that have begun will still bring. One of which nothing has come for an hour takes no room from others. */
  get expected(): number {
    const { clock, store } = this.relay;
    const sql = `SELECT coalesce(sum(max(0, size - part_size * come)), 0) AS bytes FROM
      (SELECT size, part_size, until, (SELECT count(*) FROM blob_parts WHERE blob = id) AS come FROM blobs WHERE NOT whole)
      WHERE come > 0 OR until > ?`;
    return store.get<{ bytes: number }>(sql, clock.now() + uploadTime - hour)?.bytes ?? 0;
  }

  *sweep(): Pieces {
    const { clock, store } = this.relay;
    const sql = "DELETE FROM blobs WHERE until <= ? LIMIT ?";
    // One at a time: a film has hundreds of parts, which go with it.
    yield* store.inPieces((most) => store.run(sql, clock.now(), most).changes, 1);
    this.files.clear();
  }

  /** Makes room for a blob, and the name under which it can be read. */
  #open({ type, size, part_size, holders, weeks, root, whole }: Described) {
    // The type is sent as a header when the blob is read, so it must be plain ASCII.
    if (!/^[\x20-\x7e]{1,200}$/.test(type)) throw new Refusal(422, "bad_type");
    const { clock, store } = this.relay;
    const id = b64u(randomBytes(15));
    const capability = b64u(randomBytes(24));
    const now = clock.now();
    const counted = holders ? now + openTime : null;
    const latest = weeks ? now + weeks * 7 * day : counted;
    const until = whole ? this.#endOf({ holders, latest }) : now + uploadTime;
    store.run(
      `INSERT INTO blobs (id, capability, type, size, part_size, holders, until, latest, root, whole)
        VALUES (@id, @capability, @type, @size, @part_size, @holders, @until, @latest, @root, @whole)`,
      {
        id,
        capability: digestOf(capability),
        type,
        size,
        part_size,
        holders,
        until,
        latest,
        root,
        whole,
      },
    );
    return { id, name: `${id}.${capability}` };
  }

  /** Until when a blob stays that somebody needs now. */
  #endOf({ holders, latest }: Pick<BlobRow, "holders" | "latest">): number {
    const until = this.relay.clock.now() + (holders ? deliveryTime : openTime);
    return Math.min(until, latest ?? until);
  }

  #keep(blob: string, part: number, file: string, digests: Uint8Array | null = null): void {
    const { store } = this.relay;
    // A part that comes again takes the place of the first.
    store.run("DELETE FROM blob_parts WHERE blob = ? AND part = ?", blob, part);
    store.run(
      "INSERT INTO blob_parts (blob, part, digests, file) VALUES (?, ?, ?, ?)",
      blob,
      part,
      digests,
      file,
    );
    this.files.clear();
  }

  #readable(call: Call): BlobRow {
    const blob = this.#named(call.part(0));
    if (!blob?.whole) throw new Refusal(404, "not_found");
    const { disk, store } = this.relay;
    const until = this.#endOf(blob);
    // On a full disk it can still be read, but nothing written.
    if (until - blob.until > day && disk.takes("messages", call.address, 0))
      store.run("UPDATE blobs SET until = ? WHERE id = ?", until, blob.id);
    return blob;
  }

  #named(name: string): BlobRow | undefined {
    const dot = name.indexOf(".");
    const blob = this.#find(name.slice(0, dot));
    return blob && Buffer.compare(blob.capability, digestOf(name.slice(dot + 1))) === 0 ? blob : undefined;
  }

  #find(id: string): BlobRow | undefined {
    return this.relay.store.get<BlobRow>("SELECT * FROM blobs WHERE id = ?", id);
  }

  /** Reads part after part, so that a film never lies in memory as a whole. */
  async *#bytes(blob: BlobRow, from: number, to: number): AsyncGenerator<Uint8Array> {
    const sql = "SELECT file FROM blob_parts WHERE blob = ? AND part = ?";
    for (let at = from; at < to; ) {
      const part = Math.floor(at / blob.part_size);
      const start = at - part * blob.part_size;
      const end = Math.min(blob.part_size, start + to - at);
      const kept = this.relay.store.get<{ file: string }>(sql, blob.id, part);
      // The file may be deleted while somebody reads it.
      if (!kept) throw new Refusal(404, "not_found");
      yield* this.files.read(kept.file, start, end);
      at += end - start;
    }
  }

  /** How many accounts have it on all of their devices. */
  #holders(blob: string): number {
    const rows = this.relay.store.all(
      "SELECT 1 FROM blob_marks WHERE blob = ? GROUP BY account_mark HAVING count(*) >= min(devices)",
      blob,
    );
    return rows.length;
  }
}

function isJson({ headers }: Pick<Call, "headers">): boolean {
  return headers["content-type"]?.startsWith("application/json") ?? false;
}

/** What is said of a file: beside it in JSON, or in the address. */
function describedIn(call: Call): Pick<Described, "type" | "holders" | "weeks"> {
  const { query } = call;
  const isText = isJson(call);
  const count = (name: string, most: number) => {
    const given = isText ? call.body.maybeWhole(name) : Number(query.get(name));
    return given && Number.isSafeInteger(given) && given > 0 ? Math.min(given, most) : null;
  };
  return {
    type: isText ? call.body.text("content_type") : (query.get("content_type") ?? "application/octet-stream"),
    holders: count("holders", Number.MAX_SAFE_INTEGER),
    weeks: count("weeks", mostWeeks),
  };
}

/** JSON with the bytes as base64, piece by piece. */
async function* asText(type: string, bytes: AsyncIterable<Uint8Array>): AsyncGenerator<Uint8Array> {
  let before = '{"ciphertext":"';
  let rest = Buffer.alloc(0);
  for await (const piece of bytes) {
    const all = Buffer.concat([rest, piece]);
    const whole = all.length - (all.length % 3);
    yield Buffer.from(before + all.toString("base64", 0, whole));
    before = "";
    rest = all.subarray(whole);
  }
  yield Buffer.from(`${before}${rest.toString("base64")}","content_type":${JSON.stringify(type)}}`);
}

function chunkDigests(part: Uint8Array): Uint8Array {
  const digests: Uint8Array[] = [];
  for (let at = 0; at < part.length; at += sealedChunk)
    digests.push(sha256(part.subarray(at, at + sealedChunk)));
  return Buffer.concat(digests);
}

function tooLarge(most: number): Refusal {
  return new Refusal(413, "too_large", { max_bytes: most });
}
