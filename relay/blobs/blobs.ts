import { mediaChunkSize, mediaChunksOf, mediaTagSize } from "#crypto/media/media-key.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes, sha256 } from "#crypto/primitives/primitives.ts";
import type { Relay } from "../relay.ts";
import { Answer, type Call, type Calls } from "../server/calls.ts";
import { digestOf } from "../server/digest.ts";
import { Refusal } from "../server/refusal.ts";
import type { Pieces } from "../server/sweeps.ts";
import { day } from "../server/times.ts";

interface BlobRow {
  id: string;
  capability: Uint8Array;
  type: string;
  size: number;
  part_size: number;
  holders: number | null;
  until: number;
  root: string | null;
  whole: number;
}

/** Large files are sealed in chunks of this size. A part holds whole ones, so that each can be checked by itself. */
const sealedChunk = mediaChunkSize + mediaTagSize;
const partSize = 4 * sealedChunk;

/** An envelope waits for 30 days, and its media longer than it. */
const deliveryTime = 60 * day;
/** A blob whose downloads aren't counted, such as a group's picture, stays so long after it was last asked for. */
const openTime = 365 * day;
const uploadTime = day;

/** Keeps sealed files. Whoever knows the name of one may read it, and the relay can't tell who that is. */
export class Blobs {
  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "POST /api/blobs": (call) => {
      this.relay.tokens.caller(call);
      const { type, bytes, holders } = readUpload(call);
      const { oneRequestBytes } = this.relay.limits;
      if (bytes.length > oneRequestBytes) throw tooLarge(oneRequestBytes);
      const { id, name } = this.#open({ type, size: bytes.length, holders, root: null, whole: 1 });
      for (let part = 0; part * partSize < bytes.length; part++) {
        this.#keep(id, part, bytes.subarray(part * partSize, (part + 1) * partSize));
      }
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
      const { id, name } = this.#open({
        type: body.text("ct"),
        size,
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
      const part = Number(call.part(1)) - 1;
      const parts = blob && !blob.whole ? Math.ceil(blob.size / blob.part_size) : 0;
      if (!blob || !Number.isInteger(part) || part < 0 || part >= parts) throw new Refusal(404, "not_found");
      const expected = Math.min(blob.part_size, blob.size - part * blob.part_size);
      if (call.bytes.length !== expected) throw new Refusal(422, "bad_length");
      this.#keep(blob.id, part, call.bytes, chunkDigests(call.bytes));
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
        const until = this.relay.clock.now() + lifetimeOf(blob.holders);
        this.relay.store.run("UPDATE blobs SET whole = 1, until = ? WHERE id = ?", until, blob.id);
      }
      return new Answer(201, { id: name });
    },

    "GET /api/blobs/{id}": (call) => {
      this.relay.tokens.caller(call);
      const blob = this.#readable(call);
      const { oneRequestBytes } = this.relay.limits;
      // Larger blobs have to be read in ranges, through the other route.
      if (blob.size > oneRequestBytes) throw tooLarge(oneRequestBytes);
      const ciphertext = Buffer.concat([...this.#bytes(blob, 0, blob.size)]).toString("base64");
      return { ciphertext, content_type: blob.type };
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
      const { store } = this.relay;
      store.run(
        "INSERT OR REPLACE INTO blob_marks VALUES (?, ?, ?, ?)",
        ...[blob.id, body.text("a"), body.text("d"), devices],
      );
      if (this.#holders(blob.id) >= blob.holders) store.drop("DELETE FROM blobs WHERE id = ?", blob.id);
      return {};
    },
  };

  sweep(): Pieces {
    const { clock, store } = this.relay;
    return store.inPieces((most) => {
      const due = store.get<{ id: string }>("SELECT id FROM blobs WHERE until <= ? LIMIT 1", clock.now());
      if (!due) return 0;
      // A film has many parts. Nobody is to read it once the first of them are gone.
      store.run("UPDATE blobs SET whole = 0 WHERE id = ? AND whole", due.id);
      const { changes } = store.drop("DELETE FROM blob_parts WHERE blob = ? LIMIT ?", due.id, most);
      if (changes < most) store.run("DELETE FROM blobs WHERE id = ?", due.id);
      return most;
    }, 1);
  }

  /** Makes room for a blob, and the name under which it can be read. */
  #open({ type, size, holders, root, whole }: Pick<BlobRow, "type" | "size" | "holders" | "root" | "whole">) {
    // The type is sent as a header when the blob is read, so it must be plain ASCII.
    if (!/^[\x20-\x7e]{1,200}$/.test(type)) throw new Refusal(422, "bad_type");
    const { clock, store } = this.relay;
    const id = b64u(randomBytes(15));
    const capability = b64u(randomBytes(24));
    const lifetime = whole ? lifetimeOf(holders) : uploadTime;
    store.run(
      "INSERT INTO blobs VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
      ...[id, digestOf(capability), type, size, partSize, holders, clock.now() + lifetime, root, whole],
    );
    return { id, name: `${id}.${capability}` };
  }

  #keep(blob: string, part: number, bytes: Uint8Array, digests: Uint8Array | null = null): void {
    this.relay.store.run("INSERT OR REPLACE INTO blob_parts VALUES (?, ?, ?, ?)", blob, part, digests, bytes);
  }

  #readable(call: Call): BlobRow {
    const blob = this.#named(call.part(0));
    if (!blob?.whole) throw new Refusal(404, "not_found");
    const { clock, store } = this.relay;
    const until = clock.now() + openTime;
    if (!blob.holders && until - blob.until > day)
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
  *#bytes(blob: BlobRow, from: number, to: number): Generator<Uint8Array> {
    for (let at = from; at < to; ) {
      const part = Math.floor(at / blob.part_size);
      const start = at - part * blob.part_size;
      const length = Math.min(blob.part_size - start, to - at);
      const row = this.relay.store.get<{ bytes: Uint8Array }>(
        "SELECT substr(bytes, ?, ?) AS bytes FROM blob_parts WHERE blob = ? AND part = ?",
        ...[start + 1, length, blob.id, part],
      );
      if (!row) throw new Error("the blob was deleted while it was read");
      yield row.bytes;
      at += length;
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

function lifetimeOf(holders: BlobRow["holders"]): number {
  return holders ? deliveryTime : openTime;
}

/** Bytes as they are, or inside JSON. */
function readUpload(call: Call): { type: string; bytes: Uint8Array; holders: number | null } {
  if (call.headers["content-type"]?.startsWith("application/json")) {
    const { body } = call;
    const text = body.text("ciphertext", Number.POSITIVE_INFINITY);
    const bytes = Buffer.from(text, "base64");
    if (bytes.toString("base64") !== text) throw new Refusal(422, "bad_ciphertext");
    return { type: body.text("content_type"), bytes, holders: body.maybeWhole("holders") ?? null };
  }
  const holders = Number(call.query.get("holders"));
  const type = call.query.get("content_type") ?? "application/octet-stream";
  return { type, bytes: call.bytes, holders: Number.isSafeInteger(holders) && holders > 0 ? holders : null };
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
