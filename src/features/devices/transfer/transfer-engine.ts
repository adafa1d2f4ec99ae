import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { asInteger, asText, readJsonObject } from "#core/json.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { RunningHash } from "#crypto/primitives/running-hash.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk, type OpenFile, PlatformError } from "#platform/platform.ts";
import type { RtcState } from "#platform/rtc.ts";
import type { Json } from "#records/message.ts";
import { DataLink } from "../sync/data-link.ts";
import { type Frame, SyncFailure, type SyncTransport } from "../sync/transport.ts";

/** In this order. The last two are final. */
export type TransferPhase =
  | ("idle" | "preparing" | "waiting" | "connecting" | "transferring" | "verifying" | "importing")
  | ("done" | "failed");

/** Gives how many messages weren't here yet; nothing when the archive can't be brought in. It stops with `signal`. */
type Import = (path: string, signal: AbortSignal) => Promise<number | undefined>;

const frameSize = 32_768;
/** Each access to a file crosses to the host, so it is read and written in larger pieces than it travels. */
const pieceSize = 32 * frameSize;
/** So long the other device may take to answer, to let a frame leave, and to bring everything in. In milliseconds. */
const connectLimit = 45_000;
const frameLimit = minute;
const verdictLimit = 30 * minute;
/** Whoever stops a move closes the channel at once, and says so by way of the relay. In milliseconds. */
const farewell = 3000;
const channelClosed = "channel closed";

/** Moves one archive from one of the user's devices to another, over a channel between the two. */
export class TransferEngine {
  phase: TransferPhase = "idle";
  error: string | undefined;
  totalBytes = 0;
  doneBytes = 0;
  /** How many messages were brought in here. */
  imported: number | undefined;
  /** This device can't read some of what it had, so the other one doesn't get that. */
  lacksSome = false;
  /** Somebody has ended it, on either device. */
  isStopped = false;
  readonly #link: DataLink;
  readonly #over = new AbortController();
  #channel: SyncTransport | undefined;

  constructor(
    private readonly app: AppState,
    readonly isSender: boolean,
    private readonly signal: (body: Json) => Promise<void>,
  ) {
    this.#link = new DataLink(app, {
      channel: { label: "velmura-transfer", protocol: "velmura-xf" },
      limit: connectLimit,
      signal: (one) => void signal(one),
      log: (event, fields) => this.#log(`xf_${event}`, fields),
      onState: (state) => this.#onState(state),
    });
  }

  get isOver(): boolean {
    return this.phase === "done" || this.phase === "failed";
  }

  get isRunning(): boolean {
    return !this.isOver && this.phase !== "idle";
  }

  /** From 0 to 1. */
  get progress(): number {
    return this.totalBytes > 0 ? Math.min(this.doneBytes / this.totalBytes, 1) : 0;
  }

  enter(phase: TransferPhase): void {
    if (this.isOver) return;
    this.phase = phase;
    this.app.changed();
  }

  /** True once the other device has brought everything in. */
  async startSend(path: string): Promise<boolean> {
    return (await this.#run(() => this.#send(path))) ?? false;
  }

  /** Writes the archive to `path`, and has it brought in. */
  async startReceive(path: string, bringIn: Import): Promise<void> {
    await this.#run(() => this.#receive(path, bringIn));
  }

  onSignal(body: Json): void {
    if (body.op === "cancel") {
      this.isStopped = true;
      this.fail("the other device cancelled");
    } else this.#link.onSignal(body);
  }

  /** Ends it here, and tells the other device. */
  async cancel(): Promise<void> {
    this.isStopped = true;
    if (this.isRunning) await this.giveUp("cancelled");
  }

  /** For what went wrong before there is a channel: the other device waits. */
  async giveUp(reason: string): Promise<void> {
    const told = this.signal({ op: "cancel" });
    this.fail(reason);
    await told;
  }

  fail(reason: string): void {
    if (this.isOver) return;
    this.error = reason;
    this.#log("xf_fail", { why: reason, done: this.doneBytes, total: this.totalBytes });
    this.enter("failed");
    this.dispose();
  }

  /** Ends the transfer, and whoever waits for anything hears that it is over. */
  dispose(): void {
    this.#over.abort();
    this.app.aside("xf_close_fail", this.#close());
  }

  async #close(): Promise<void> {
    // What was said last has to arrive before the connection ends.
    await this.#channel?.close();
    this.#link.dispose();
  }

  async #run<Result>(work: () => Promise<Result>): Promise<Result | undefined> {
    try {
      return await work();
    } catch (error) {
      if (!(error instanceof SyncFailure)) logError(this.app.log, "xf_error", error);
      const reason = reasonOf(error);
      if (reason === channelClosed) await this.app.clock.sleep(farewell, this.#over.signal).catch(() => {});
      this.fail(reason);
      return undefined;
    } finally {
      this.dispose();
    }
  }

  async #send(path: string): Promise<boolean> {
    const { program } = this.app;
    const { files } = program.platform;
    if (!(await files.stat(path))) throw new SyncFailure("archive missing");
    const file = await files.open(path, "read");
    try {
      this.totalBytes = file.size;
      this.enter("connecting");
      const channel = await this.#open(true);
      const verdict = this.#verdict(channel);
      verdict.catch(() => {});
      this.#log("xf_send_start", { bytes: this.totalBytes });
      this.enter("transferring");
      await channel.sendText(JSON.stringify({ t: "hdr", len: this.totalBytes, v: 1 }));
      const sha = await Promise.race([this.#sendFile(file, channel), verdict.then(() => "")]);
      this.enter("verifying");
      await channel.sendText(JSON.stringify({ t: "eof", sha }));
      await this.app.clock.within(verdictLimit, () => verdict);
    } finally {
      await file.close();
    }
    this.#log("xf_send_done", { bytes: this.totalBytes });
    this.enter("done");
    return true;
  }

  async #sendFile(file: OpenFile, channel: SyncTransport): Promise<string> {
    const hash = new RunningHash();
    while (this.doneBytes < this.totalBytes) {
      const piece = await file.read(this.doneBytes, Math.min(pieceSize, this.totalBytes - this.doneBytes));
      if (piece.length === 0) break;
      hash.add(piece);
      for (let from = 0; from < piece.length; from += frameSize) {
        this.#mustGoOn();
        const frame = piece.subarray(from, from + frameSize);
        await this.#soon(() => channel.sendBytes(frame));
        this.doneBytes += frame.length;
      }
      this.app.changed();
    }
    return hash.end();
  }

  /** Done when the other device has everything. Fails with what it says is wrong. */
  async #verdict(channel: SyncTransport): Promise<void> {
    for await (const frame of channel.frames) {
      const { t, why } = textOf(frame);
      if (t === "ok") return;
      if (t === "bad") throw new SyncFailure(`receiver: ${(asText(why) ?? "").slice(0, 40)}`);
    }
    throw new SyncFailure(channelClosed);
  }

  async #receive(path: string, bringIn: Import): Promise<void> {
    this.enter("connecting");
    const channel = await this.#open(false);
    const problem = await this.#receiveFile(path, channel);
    if (problem !== undefined) {
      await channel.sendText(JSON.stringify({ t: "bad", why: problem }));
      throw new SyncFailure(problem === "hash" ? "archive hash mismatch" : "archive truncated");
    }
    this.#log("xf_recv_done", { bytes: this.doneBytes });
    this.enter("importing");
    const imported = await bringIn(path, this.#over.signal);
    // The other device may be given away once it hears that everything is here.
    const answer = imported === undefined ? { t: "bad", why: "import" } : { t: "ok", n: this.doneBytes };
    await channel.sendText(JSON.stringify(answer)).catch(() => {});
    if (imported === undefined) throw new SyncFailure("import failed");
    this.imported = imported;
    this.enter("done");
  }

  /** Gives what is wrong with it, if anything. */
  async #receiveFile(path: string, channel: SyncTransport): Promise<"hash" | "length" | undefined> {
    const hash = new RunningHash();
    const file = await this.app.program.platform.files.open(path, "write");
    let waiting: Uint8Array[] = [];
    let expected = -1;
    let written = 0;
    const write = async () => {
      const piece = concatBytes(...waiting);
      waiting = [];
      hash.add(piece);
      await file.write(written, piece);
      written += piece.length;
      this.app.changed();
    };
    try {
      for await (const frame of channel.frames) {
        this.#mustGoOn();
        if (typeof frame !== "string") {
          if (expected < 0) continue;
          this.doneBytes += frame.length;
          if (this.doneBytes > expected) return "length";
          waiting.push(frame);
          if (this.doneBytes - written >= pieceSize) await write();
          continue;
        }
        const { t, len, sha } = textOf(frame);
        if (t === "hdr" && expected < 0) {
          expected = Math.max(asInteger(len) ?? 0, 0);
          this.totalBytes = expected;
          this.#log("xf_recv_start", { bytes: expected });
          this.enter("transferring");
        } else if (t === "eof") {
          this.enter("verifying");
          await write();
          await file.flush();
          if (written !== expected) return "length";
          return hash.end() === sha ? undefined : "hash";
        }
      }
    } finally {
      await file.close();
    }
    throw new SyncFailure(channelClosed);
  }

  async #open(begins: boolean): Promise<SyncTransport> {
    const channel = await this.#link.open(begins);
    this.#channel = channel;
    if (this.#over.signal.aborted) await channel.close();
    this.#mustGoOn();
    return channel;
  }

  #onState(state: RtcState): void {
    // Everything is here already.
    if (this.phase === "importing") return;
    const isCut = state === "disconnected" && this.phase === "transferring";
    if (state === "failed" || isCut) this.fail("connection lost");
  }

  async #soon<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await this.app.clock.within(frameLimit, work);
    } catch (error) {
      throw isTimeout(error) ? new SyncFailure("stalled") : error;
    }
  }

  #mustGoOn(): void {
    if (this.#over.signal.aborted) throw new SyncFailure(this.error ?? "cancelled");
  }

  #log(event: string, fields: Record<string, string | number>): void {
    this.app.log("backup", event, fields);
  }
}

function textOf(frame: Frame): Record<string, unknown> {
  return (typeof frame === "string" && readJsonObject(frame)) || {};
}

function isTimeout(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "timeout";
}

function reasonOf(error: unknown): string {
  if (error instanceof SyncFailure) return error.message === "closed" ? channelClosed : error.message;
  if (isFullDisk(error)) return "no room for the archive";
  return isTimeout(error) ? "your other device did not answer" : "something went wrong";
}
