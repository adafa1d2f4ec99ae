/*
 * Fetches the signed index, the posters and the videos from the web host, and lets nothing through
 * that differs from what the index says. `fetchIndex` comes first, as its entries carry the names,
 * sizes and digests that the other methods need. Posters and videos both go through
 * `#fetchVerified`, which checks status, length and SHA-256 in that order. A poster is only
 * returned, while a video is also written to disk under its digest and checked again before each
 * reuse. Most refusals are a `LearnException` with a sentence for the user.
 */
import { webHostOf, webOriginOf } from "#build";
import { minute } from "#core/durations.ts";
import type { Program } from "#core/hall.ts";
import { fromBase64, toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { errorText } from "#platform/log-text.ts";
import { PlatformError } from "#platform/platform.ts";
import { learnFolder } from "./learn-folder.ts";
import {
  LearnException,
  type LearnFile,
  type LearnVideo,
  learnBase,
  parseIndex,
  unsigned,
} from "./learn-index.ts";

interface Wanted {
  readonly name: string;
  readonly bytes: number;
  readonly sha256: string;
}

/** Fetches the learning videos, without an account or any identifier, and gives only what the publisher has signed. */
export class LearnStore {
  constructor(private readonly program: Pick<Program, "build" | "http" | "platform">) {}

  async fetchIndex(): Promise<LearnVideo[]> {
    const { build, http, platform } = this.program;
    const host = this.#host;
    const reply = await http
      .ask({ method: "GET", url: this.#addressOf("index.json") }, 15_000)
      .catch((error) => {
        platform.log("learn", "index_unreachable", { host, err: errorText(error) });
        throw new LearnException(`Could not reach ${host}`);
      });
    const { status } = reply;
    // A 404 is taken to mean that nothing has been published so far, and gets a friendlier
    // sentence than other statuses.
    if (status !== 200) {
      platform.log("learn", "index_status", { host, status });
      throw new LearnException(
        status === 404 ? "The videos are not published yet" : `${host} answered ${status}`,
      );
    }
    try {
      return parseIndex(reply.text, fromBase64(build.publisherKey));
    } catch (error) {
      // Told apart by its message, since the other refusals of `parseIndex` are of the same class.
      // The error is thrown on either way; only the log differs.
      if (error instanceof Error && error.message === unsigned)
        platform.log("learn", "index_bad_signature", { host });
      throw error;
    }
  }

  poster({ poster, poster_bytes, poster_sha256 }: LearnFile): Promise<Uint8Array> {
    return this.#fetchVerified({ name: poster, bytes: poster_bytes, sha256: poster_sha256 });
  }

  /** Gives the path of the video, which is downloaded unless it lies there whole. `onProgress` is told from 0 to 1. */
  async videoFile({ bytes, file, sha256 }: LearnFile, onProgress?: (part: number) => void): Promise<string> {
    const { files, jobs, log } = this.program.platform;
    const path = `${learnFolder(files)}/${sha256}.mp4`;
    // The size is compared first because it is cheap, and spares the digest of a file that can't
    // match. A file cut short by a failed write fails here too, and is downloaded anew.
    if ((await files.stat(path))?.size === bytes && (await jobs.digestFile({ path })) === sha256) return path;
    const video = await this.#fetchVerified({ name: file, bytes, sha256 }, onProgress);
    await files.makeFolder(learnFolder(files));
    await files.write(path, video);
    log("learn", "fetched", { bytes });
    return path;
  }

  async #fetchVerified(wanted: Wanted, onProgress?: (part: number) => void): Promise<Uint8Array> {
    const { http, platform } = this.program;
    const request = { method: "GET", url: this.#addressOf(wanted.name), limits: { silence: minute } };
    // The thirty seconds cover the wait for the answer. The body is read after that, so a long
    // download isn't cut off by them; for it there is the limit on `silence`.
    const answer = await platform.clock
      .within(30_000, (signal) => http.send({ ...request, signal }))
      .catch(() => {
        throw new LearnException(`Could not reach ${this.#host}`);
      });
    if (answer.status !== 200) {
      // The body of a refused answer is never read, so the answer has to be closed here.
      await answer.close();
      throw new LearnException(`${this.#host} answered ${answer.status}`);
    }

    let received = 0;
    const onReceived = (bytes: number) => {
      received = bytes;
      // Capped because more bytes than announced may be reported before the read is stopped: 1,200
      // of 1,000 would otherwise give 1.2, which a row shows as 120%.
      onProgress?.(Math.min(1, bytes / wanted.bytes));
    };
    // A function, so that the sentence gives the count at the time of the failure and not the 0 of
    // this moment.
    const incomplete = () =>
      new LearnException(`The video arrived incomplete (${received} of ${wanted.bytes} bytes)`);
    const body = await answer.bytes({ most: wanted.bytes, onReceived }).catch((error) => {
      const code = error instanceof PlatformError && error.code;
      if (code === "too-long")
        throw new LearnException("The video is larger than the index says — not played");
      // A timeout goes on as it is. It is no `LearnException`, so the row of the video shows its
      // general sentence instead of a count of bytes.
      throw code === "timeout" ? error : incomplete();
    });
    // From here the body itself is what counts, and not the last report of progress. One that
    // ended early without an error is caught by the next line.
    received = body.length;
    if (received !== wanted.bytes) throw incomplete();
    if (toHex(sha256(body)) === wanted.sha256) return body;
    platform.log("learn", "sha_mismatch", { url: wanted.name });
    throw new LearnException("The video does not match what Velmura signed — not played");
  }

  get #host(): string {
    return webHostOf(this.program.build);
  }

  #addressOf(name: string): string {
    return `${webOriginOf(this.program.build)}${learnBase}/${name}`;
  }
}
