/*
 * Carries sealed blobs between this device and the relay, either whole in one request or piece by
 * piece. Blob contents go through `PacedHttp`, which ends a transfer that stands still, while the
 * small JSON messages go through `#post` with a limit that its caller sets. Pieces are repeated by
 * `#persist`; the method that asked then judges the last answer itself, since it may still be a
 * failure. Resuming a download rests on the file alone: its length on disk says which byte to ask
 * for next.
 */
import { asInteger, b64u, fromBase64, toBase64, utf8 } from "../crypto/encoding.ts";
import type { MediaV2Key } from "../crypto/media-key.ts";
import type { Clock } from "../platform/clock.ts";
import { type Files, PlatformError } from "../platform/platform.ts";
import { pathOf } from "./address.ts";
import type { CountedBlobs } from "./counted-blobs.ts";
import { ask, type Reply, type RequestClient } from "./exchange.ts";
import { PacedHttp } from "./paced-http.ts";
import { failedSaying } from "./refusals.ts";
import { RelayException, RelayTooLarge } from "./relay-errors.ts";

/** Five sealed chunks with their tags. */
const rangeSize = 5 * (1_048_576 + 16);

const json = { "content-type": "application/json" };
const binary = { "content-type": "application/octet-stream" };

/** Such an id opens its blob by itself: after a dot it holds the right to read it. */
export function hasBlobCap(id: string): boolean {
  // Both sides of the first dot must hold something: "ab.cd" passes, while ".cd" (dot at 0) and
  // "ab." (dot at 2, the last index) don't.
  const dot = id.indexOf(".");
  return dot > 0 && dot < id.length - 1;
}

/** A file that was sealed in chunks, on its way out. */
export interface SealedFile {
  path: string;
  key: Pick<MediaV2Key, "size" | "n" | "root">;
  /** What is inside, when that is known. */
  contentType?: string;
  /** How many accounts are to hold it, this one too. */
  holders?: number;
}

interface BlobParts {
  client: RequestClient;
  clock: Clock;
  files: Files;
  counted: CountedBlobs;
}

/** Moves media to the relay and back. All of it is sealed before it comes here. */
export class RelayBlobs {
  #paced: PacedHttp;

  constructor(
    private readonly relayUrl: string,
    private readonly parts: BlobParts,
  ) {
    this.#paced = new PacedHttp(parts.client, parts.clock);
  }

  /** Gives the id of the blob. */
  async uploadBlob(token: string, contentType: string, bytes: Uint8Array, holders?: number): Promise<string> {
    const url = `${this.relayUrl}/api/blobs`;
    const query = new URLSearchParams({ content_type: contentType });
    if (holders !== undefined) query.set("holders", String(holders));
    const headers = { ...bearer(token), ...binary };
    const raw = await this.#paced.send({ method: "POST", url: `${url}?${query}`, headers, body: bytes });
    if (raw.status !== 400) return idOf(raw, "uploadBlob");
    // An older relay takes it only as text.
    const text = JSON.stringify({ content_type: contentType, ciphertext: toBase64(bytes), holders });
    // `json` comes last so that its content type replaces the binary one. The fields are in the
    // body now, so the address goes without the query, and `JSON.stringify` leaves out an
    // undefined `holders`.
    const request = { method: "POST", url, headers: { ...headers, ...json }, body: utf8(text) };
    return idOf(await this.#paced.send(request), "uploadBlob");
  }

  /** Sends a file in the parts that the relay asks for, and gives the id of the blob. */
  async uploadBlobV2(
    token: string,
    { path, key, contentType = "application/octet-stream", holders }: SealedFile,
    onProgress: (fraction: number) => void,
  ): Promise<string> {
    const headers = { ...bearer(token), ...json };
    const item = { ct: contentType, size: key.size, n: key.n, root: b64u(key.root), holders };
    const opened = await this.#post("/api/blobs/v2", headers, item, 20_000);
    const { upload, cap, ...asked } = opened.json ?? {};
    if (opened.status === 413) throw new RelayTooLarge(asInteger(asked.max_bytes));
    const partSize = asInteger(asked.part_size);
    const parts = asInteger(asked.parts);
    // A part size or count of 0 is refused here too: with no parts the loop below would send
    // nothing and still ask for completion.
    if (opened.status !== 201 || typeof upload !== "string" || !partSize || !parts)
      throw failedSaying("openBlobV2")(opened);

    const size = (await this.parts.files.stat(path))?.size;
    if (size === undefined) throw new PlatformError("missing", `no such file: ${path}`);
    for (let part = 1; part <= parts; part++) {
      // Parts count from 1, offsets from 0. With 25 bytes in 3 parts of 10, they begin at 0, 10
      // and 20 and end before 10, 20 and 25. The last part runs to the end of the file whatever
      // its length, and the minimum keeps `from` inside a file shorter than expected.
      const from = Math.min(partSize * (part - 1), size);
      const end = part === parts ? size : Math.min(from + partSize, size);
      const url = this.relayUrl + pathOf`/api/blobs/v2/${upload}/parts/${part}`;
      await this.#sendPart(part, {
        url,
        headers: { ...headers, ...binary },
        file: { path, from, length: end - from },
      });
      onProgress(end / size);
    }
    const completed = await this.#post(pathOf`/api/blobs/v2/${upload}/complete`, headers, { cap }, 60_000);
    return idOf(completed, "completeBlobV2");
  }

  async #sendPart(
    part: number,
    request: {
      url: string;
      headers: Record<string, string>;
      file: { path: string; from: number; length: number };
    },
  ): Promise<void> {
    // These statuses are taken as final and end the attempts. 429 is left out: like a 5xx or a
    // broken connection, it is tried again.
    const refused = ({ status }: Reply) => status >= 400 && status < 500 && status !== 429;
    // At most four attempts, with 2, 4 and 6 s between them. Each one sends the part anew from its
    // first byte.
    const reply = await this.#persist(
      { times: 4, wait: 2000 },
      () => this.#paced.send({ ...request, method: "PUT" }),
      (reply) => reply.status === 200 || refused(reply),
    );
    if (refused(reply))
      throw new RelayException(`blob part ${part} refused (${reply.status}): ${reply.text}`);
    if (reply.status !== 200) throw new RelayException(`blob part ${part} failed (${reply.status})`);
  }

  async downloadBlob(token: string, id: string): Promise<{ ciphertext: Uint8Array; contentType: string }> {
    // The id is the permit here, so no token is sent, and the body is the bytes themselves.
    // Without a cap the answer is JSON that holds them as base64.
    if (hasBlobCap(id)) {
      const reply = await this.#paced.get({ url: this.#capUrl(id) });
      if (reply.status !== 200) throw failedSaying("downloadBlob")(reply);
      this.parts.counted.note(id, reply.headers);
      return {
        ciphertext: reply.bytes,
        contentType: reply.headers["x-content-type"] ?? binary["content-type"],
      };
    }
    const url = this.relayUrl + pathOf`/api/blobs/${id}`;
    const reply = await this.#paced.get({ url, headers: bearer(token) });
    const { ciphertext, content_type: contentType } = reply.json ?? {};
    if (reply.status !== 200 || typeof ciphertext !== "string" || typeof contentType !== "string")
      throw failedSaying("downloadBlob")(reply);
    return { ciphertext: fromBase64(ciphertext), contentType };
  }

  /** Goes on where an earlier download ended. Afterwards the file holds the whole blob. */
  async downloadBlobV2(
    id: string,
    path: string,
    onProgress: (fraction: number) => void,
    size: number,
  ): Promise<void> {
    const { files } = this.parts;
    // What is on disk is taken as the blob's beginning, so `path` must not hold anything else; a
    // missing file starts at 0.
    let offset = (await files.stat(path))?.size ?? 0;
    // A file longer than the blob can't be its beginning, so it is dropped and fetched anew.
    if (offset > size) {
      await files.remove(path);
      offset = 0;
    }
    while (offset < size) {
      // Advances by what came, not by what was asked for, so the next range makes up for a short
      // one. A blob of 12,000,000 bytes takes ranges of 5,242,960, again 5,242,960, then 1,514,080
      // when each comes in full.
      offset += await this.#saveRange(id, path, offset, Math.min(rangeSize, size - offset));
      onProgress(offset / size);
    }
  }

  /** Gives how many bytes came. */
  async #saveRange(id: string, path: string, at: number, length: number): Promise<number> {
    const request = { url: this.#capUrl(id), headers: range(at, at + length - 1) };
    const { status, received } = await this.#persist(
      { times: 4, wait: 2000 },
      () =>
        this.#paced.download(request, async (answer, watch) => {
          const { status, headers } = answer;
          // Other bodies must not reach the file: a 200, for one, would bring the blob from its
          // start and not from `at`. The status is handed on so that `#persist` can decide about
          // another attempt.
          if (status !== 206) {
            await answer.close();
            return { status, received: 0 };
          }
          // A body longer than the range counts as 0 bytes, as an empty one does, and both become
          // a `RelayException`, which `#persist` doesn't retry. Other failures are tried again
          // from the same `at`.
          const received = await answer.save(path, { ...watch, at, most: length }).catch((error) => {
            if (error.code !== "too-long") throw error;
            return 0;
          });
          if (received === 0) throw new RelayException("downloadBlobV2 failed (bad range length)");
          this.parts.counted.note(id, headers);
          return { status, received };
        }),
      ({ status }) => status === 206 || isAbsent(status),
    );
    if (status !== 206) throw new RelayException(`downloadBlobV2 failed (${status})`);
    return received;
  }

  /** The bytes from the first to the last one, both included. */
  async fetchRange(id: string, first: number, last: number): Promise<Uint8Array> {
    // Both ends count: 0 to 99 is 100 bytes. A short range is asked for again, since no loop
    // fetches the rest as in `downloadBlobV2`.
    const isWhole = ({ status, bytes }: Reply) => status === 206 && bytes.length === last - first + 1;
    const reply = await this.#persist(
      { times: 3, wait: 1000 },
      () => this.#paced.get({ url: this.#capUrl(id), headers: range(first, last) }),
      (reply) => isWhole(reply) || isAbsent(reply.status),
    );
    if (!isWhole(reply)) throw new RelayException(`fetchRange failed (${reply.status})`);
    return reply.bytes;
  }

  /** Tells the relay that this device holds the blob. `a` and `d` mark account and device, which has `n` of them. */
  async blobHeld(id: string, a: string, d: string, n: number): Promise<void> {
    if (hasBlobCap(id)) await this.#post(pathOf`/api/b/${id}/got`, json, { a, d, n }, 20_000);
  }

  /** Tries again, after longer and longer waits, until an answer settles it. Gives the last one. */
  async #persist<T>(
    { times, wait }: { times: number; wait: number },
    attempt: () => Promise<T>,
    settles: (answer: T) => boolean,
  ): Promise<T> {
    for (let count = 1; ; count++) {
      try {
        const answer = await attempt();
        // The last answer is given even when it settles nothing, so callers check its status
        // again.
        if (count === times || settles(answer)) return answer;
      } catch (error) {
        // A `RelayException` is an attempt's own final verdict; a lost connection or a stalled
        // transfer gets another try.
        if (count === times || error instanceof RelayException) throw error;
      }
      await this.parts.clock.sleep(count * wait);
    }
  }

  /**
   * The token goes along only when the caller puts it in `headers`; `blobHeld` doesn't. Undefined
   * fields, such as a missing `cap` or `holders`, drop out of the JSON.
   */
  #post(path: string, headers: Record<string, string>, body: object, limit: number): Promise<Reply> {
    const { client, clock } = this.parts;
    const request = { method: "POST", url: this.relayUrl + path, headers, body: utf8(JSON.stringify(body)) };
    return ask(client, clock, request, limit);
  }

  #capUrl(id: string): string {
    return this.relayUrl + pathOf`/api/b/${id}`;
  }
}

function bearer(token: string): Record<string, string> {
  return { authorization: `Bearer ${token}` };
}

function range(first: number, last: number): Record<string, string> {
  return { range: `bytes=${first}-${last}` };
}

function isAbsent(status: number): boolean {
  return status === 404 || status === 416;
}

function idOf(reply: Reply, operation: string): string {
  const id = reply.json?.id;
  if (reply.status !== 201 || typeof id !== "string") throw failedSaying(operation)(reply);
  return id;
}
