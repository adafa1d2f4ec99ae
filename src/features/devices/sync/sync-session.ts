import { sha256 } from "@noble/hashes/sha2.js";
import * as v from "valibot";
import { hour, minute } from "#core/durations.ts";
import { asInteger, asObject } from "#core/json.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import type { Clock } from "#platform/clock.ts";
import { type Files, isFullDisk, type Jobs, type OpenFile } from "#platform/platform.ts";
import { type Frame, noRoom, SyncFailure, type SyncTransport } from "./transport.ts";

/** In this order, which the view of the progress relies on. */
const syncStages = [
  "waiting",
  "connecting",
  "exchanging",
  "sealing",
  "sending",
  "receiving",
  "importing",
  "done",
] as const;
export type SyncStage = (typeof syncStages)[number];

/** In bytes. What is announced grows while the two compare what they have. */
export interface SyncCounts {
  sent: number;
  sendTotal: number;
  received: number;
  receiveTotal: number;
}

/** Messages that were taken in on either side. */
export interface SyncResult {
  newHere: number;
  newThere: number;
}

export interface SyncSessionOptions {
  readonly transport: SyncTransport;
  readonly clock: Clock;
  readonly files: Pick<Files, "open" | "remove">;
  readonly jobs: Pick<Jobs, "digestFile">;
  /** Gives the path of a new file for what the other device sends. */
  readonly newFile: () => Promise<string>;
  /** What this device holds, in pieces. */
  readonly manifest: () => Promise<readonly Uint8Array[]>;
  /** Gives the file with what the other device lacks, if it lacks anything. */
  readonly deltaFor: (manifest: readonly Uint8Array[]) => Promise<string | undefined>;
  /** Takes such a file and gives how many messages were new. Fails when it can't be taken. */
  readonly take: (delta: string) => Promise<number>;
  readonly onStage: (stage: SyncStage) => void;
  readonly onProgress: (counts: SyncCounts) => void;
  /** Ends the session. Whatever it has asked for must end as well. */
  readonly signal: AbortSignal;
  readonly log: (event: string, fields: Record<string, number>) => void;
}

const chunk = 32_768;
/** What crosses to another process in one piece. A larger one would hold up the window. */
const pieceSize = 1 << 18;
/** In bytes, between two reports of the progress. */
const reportEvery = 1 << 20;
const largestManifest = 268_435_456;
/** So long the other device may say nothing, a chunk may take to leave, and the end may take. */
const waitMs = 2 * hour;
const stallMs = minute;
const closeMs = 5000;

const count = v.pipe(v.number(), v.integer(), v.minValue(0));
const header = v.object({ k: v.string(), len: count });

/** What came under one name: in a file, or in memory. */
type Blob = { path: string } | { path?: never; pieces: readonly Uint8Array[] };

/** Two devices of the user run the same steps at the same time, and none of them leads. */
export class SyncSession {
  readonly #counts: SyncCounts = { sent: 0, sendTotal: 0, received: 0, receiveTotal: 0 };
  readonly #blobs = new Map<string, Later<Blob>>();
  readonly #theirCount = new Later<number>();
  #inbound: Inbound | undefined;
  /** Set with the first failure, or at the end: nothing else counts then. */
  #over = false;
  #failure: SyncFailure | undefined;
  /** What this session has written. */
  readonly #written: string[] = [];

  constructor(private readonly options: SyncSessionOptions) {}

  /** Once. Fails with a `SyncFailure` only, and closes the transport in any case. */
  async run(): Promise<SyncResult> {
    const { clock, files, signal, transport } = this.options;
    const stop = () => {
      this.#fail(new SyncFailure("stopped"));
      transport.cut();
    };
    signal.addEventListener("abort", stop);
    if (signal.aborted) stop();
    const reading = this.#read();
    try {
      return await this.#exchange();
    } catch (error) {
      this.#fail(failureOf(error));
      throw this.#failure;
    } finally {
      signal.removeEventListener("abort", stop);
      // The last frame may still have to leave.
      await clock.within(closeMs, () => transport.close()).catch(() => transport.cut());
      await reading;
      // What a full disk hasn't taken of it is no reason to keep the rest.
      await this.#inbound?.close().catch(() => {});
      for (const path of this.#written) await files.remove(path).catch(() => {});
    }
  }

  async #exchange(): Promise<SyncResult> {
    const { deltaFor, log, manifest, onStage, take } = this.options;
    onStage("exchanging");
    await this.#sendPieces("man", await manifest());
    const theirs = await this.#wait(this.#blob("man"));
    onStage("sealing");
    const delta = await deltaFor(theirs.path === undefined ? theirs.pieces : []);
    if (delta) this.#written.push(delta);
    this.#mustGoOn();
    onStage("sending");
    if (delta) await this.#sendFile("delta", delta);
    else await this.#sendPieces("delta", []);
    this.#report();
    log("sync_sent", { bytes: this.#counts.sent });
    onStage("receiving");
    const { path } = await this.#wait(this.#blob("delta"));
    let newHere = 0;
    if (path) {
      onStage("importing");
      newHere = await take(path).catch(async (error) => {
        await this.#say({ t: "err", why: "import" }).catch(() => {});
        throw error;
      });
      this.#mustGoOn();
    }
    await this.#say({ t: "done", n: newHere });
    const newThere = await this.#wait(this.#theirCount);
    this.#over = true;
    onStage("done");
    log("sync_done", { in: newHere, out: newThere });
    return { newHere, newThere };
  }

  #mustGoOn(): void {
    if (this.#failure) throw this.#failure;
  }

  #blob(name: string): Later<Blob> {
    const known = this.#blobs.get(name);
    if (known) return known;
    const blob = new Later<Blob>();
    if (this.#failure) blob.fail(this.#failure);
    this.#blobs.set(name, blob);
    return blob;
  }

  /** Waits for as long as something comes: years of videos may take longer over a slow line, and would begin anew each time. */
  async #wait<T>(later: Later<T>): Promise<T> {
    const { received } = this.#counts;
    try {
      return await this.options.clock.within(waitMs, () => later.value);
    } catch (error) {
      if (error instanceof SyncFailure) throw error;
      if (this.#counts.received > received) return this.#wait(later);
      throw new SyncFailure("the other device stopped answering");
    }
  }

  #fail(failure: SyncFailure): void {
    if (this.#over) return;
    this.#over = true;
    this.#failure = failure;
    for (const blob of this.#blobs.values()) blob.fail(failure);
    this.#theirCount.fail(failure);
  }

  #say(words: Record<string, string | number>): Promise<void> {
    return this.options.transport.sendText(JSON.stringify(words));
  }

  async #sendPieces(name: string, pieces: readonly Uint8Array[]): Promise<void> {
    await this.#begin(
      name,
      pieces.reduce((sum, { length }) => sum + length, 0),
    );
    const digest = sha256.create();
    for (const piece of pieces) {
      digest.update(piece);
      await this.#push(piece);
    }
    await this.#say({ t: "end", k: name, sha: toHex(digest.digest()) });
  }

  async #sendFile(name: string, path: string): Promise<void> {
    const { files, jobs } = this.options;
    // The file is read a second time beside the sending, in a thread.
    const digest = jobs.digestFile({ path });
    digest.catch(() => {});
    const file = await files.open(path, "read");
    try {
      await this.#begin(name, file.size);
      let next = file.read(0, pieceSize);
      for (let at = 0; at < file.size; ) {
        const piece = await next;
        if (piece.length === 0) throw new SyncFailure("a file was cut off");
        at += piece.length;
        next = at < file.size ? file.read(at, pieceSize) : Promise.resolve(piece);
        next.catch(() => {});
        await this.#push(piece);
      }
    } finally {
      await file.close();
    }
    await this.#say({ t: "end", k: name, sha: await digest });
  }

  #begin(name: string, length: number): Promise<void> {
    this.#counts.sendTotal += length;
    return this.#say({ t: "blob", k: name, len: length });
  }

  async #push(bytes: Uint8Array): Promise<void> {
    const { clock, transport } = this.options;
    let seen = -1;
    const watch = clock.every(stallMs, () => {
      if (seen === this.#counts.sent) {
        this.#fail(new SyncFailure("the connection stalled"));
        transport.cut();
      }
      seen = this.#counts.sent;
    });
    try {
      for (let at = 0; at < bytes.length; at += chunk) {
        if (this.#over) throw new SyncFailure("stopped");
        const part = bytes.subarray(at, at + chunk);
        await transport.sendBytes(part);
        this.#count("sent", part.length);
      }
    } finally {
      watch.stop();
    }
  }

  #count(way: "sent" | "received", length: number): void {
    const before = this.#counts[way];
    this.#counts[way] += length;
    if (Math.floor(before / reportEvery) < Math.floor(this.#counts[way] / reportEvery)) this.#report();
  }

  #report(): void {
    this.options.onProgress({ ...this.#counts });
  }

  async #take(frame: Frame): Promise<void> {
    const { files, newFile } = this.options;
    if (typeof frame !== "string") {
      if (!this.#inbound) throw new SyncFailure("bytes outside a blob");
      await this.#inbound.add(frame);
      this.#count("received", frame.length);
      return;
    }
    const words: unknown = JSON.parse(frame);
    const { t, ...more } = asObject(words) ?? {};
    if (t === "blob") {
      const { output: start, success } = v.safeParse(header, more);
      if (!success) throw new SyncFailure("a bad blob header");
      if (this.#inbound) throw new SyncFailure("two blobs at once");
      const isManifest = start.k === "man";
      if (isManifest && start.len > largestManifest) throw new SyncFailure("the manifest is too large");
      this.#counts.receiveTotal += start.len;
      const path = isManifest || start.len === 0 ? undefined : await newFile();
      if (path) this.#written.push(path);
      this.#inbound = new Inbound(
        start.k,
        start.len,
        path,
        path ? await files.open(path, "write") : undefined,
      );
    } else if (t === "end") await this.#end(more);
    else if (t === "done") this.#theirCount.settle(asInteger(more.n) ?? 0);
    else if (t === "err")
      this.#fail(new SyncFailure(`the other device stopped: ${String(more.why).slice(0, 60)}`));
  }

  async #end({ k: name, sha }: Record<string, unknown>): Promise<void> {
    const blob = this.#inbound;
    if (blob?.name !== name || !blob) throw new SyncFailure("an end without its blob");
    await blob.close();
    this.#inbound = undefined;
    this.#report();
    if (!blob.isWhole) throw new SyncFailure("a blob arrived short");
    const { path, pieces } = blob;
    const digest = path ? await this.options.jobs.digestFile({ path }) : blob.digest();
    if (digest !== sha) throw new SyncFailure("a blob arrived damaged");
    const later = this.#blob(blob.name);
    if (later.isSettled) throw new SyncFailure("a blob sent twice");
    later.settle(path ? { path } : { pieces });
  }

  /** Handles one frame after the other, beside the steps. */
  async #read(): Promise<void> {
    try {
      for await (const frame of this.options.transport.frames) {
        if (this.#over) continue;
        try {
          await this.#take(frame);
        } catch (error) {
          await this.#say({ t: "err", why: "protocol" }).catch(() => {});
          this.#fail(failureOf(error));
        }
      }
      this.#fail(new SyncFailure("the other device went away"));
    } catch {
      this.#fail(new SyncFailure("the connection broke"));
    }
  }
}

/** A blob that is arriving. Its file is written while further frames come. */
class Inbound {
  /** Of one without a file. */
  readonly pieces: Uint8Array[] = [];
  readonly #digest = sha256.create();
  #received = 0;
  #waiting: Uint8Array[] = [];
  #size = 0;
  #at = 0;
  #writing: Promise<void> = Promise.resolve();
  #isClosed = false;

  constructor(
    readonly name: string,
    private readonly length: number,
    readonly path: string | undefined,
    private readonly file: OpenFile | undefined,
  ) {}

  get isWhole(): boolean {
    return this.#received === this.length;
  }

  /** Of one without a file, once. */
  digest(): string {
    return toHex(this.#digest.digest());
  }

  async add(bytes: Uint8Array): Promise<void> {
    this.#received += bytes.length;
    if (this.#received > this.length) throw new SyncFailure("more bytes than announced");
    this.#waiting.push(bytes);
    this.#size += bytes.length;
    if (!this.file) this.#digest.update(bytes);
    if (this.#size >= pieceSize) await this.#keep();
  }

  async close(): Promise<void> {
    if (this.#isClosed) return;
    this.#isClosed = true;
    try {
      if (this.#size > 0) await this.#keep();
      await this.#writing;
    } finally {
      await this.file?.close();
    }
  }

  async #keep(): Promise<void> {
    const piece = concatBytes(...this.#waiting);
    const at = this.#at;
    this.#at += piece.length;
    this.#waiting = [];
    this.#size = 0;
    if (!this.file) {
      this.pieces.push(piece);
      return;
    }
    await this.#writing;
    this.#writing = this.file.write(at, piece);
    this.#writing.catch(() => {});
  }
}

/** Something that another device will say, or never. */
class Later<T> {
  isSettled = false;
  settle = (_: T): void => {};
  fail = (_: Error): void => {};
  readonly value = new Promise<T>((resolve, reject) => {
    this.settle = (value) => {
      this.isSettled = true;
      resolve(value);
    };
    this.fail = reject;
  });

  constructor() {
    this.value.catch(() => {});
  }
}

function failureOf(error: unknown): SyncFailure {
  if (error instanceof SyncFailure) return error;
  if (isFullDisk(error)) return new SyncFailure(noRoom);
  return new SyncFailure(error instanceof Error ? error.message : String(error));
}
