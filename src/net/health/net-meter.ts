/*
 * Adds up sizes, frames and reconnects twice over: since the meter was made, for the lines shown
 * to the user, and since the last report, for the log. Frames in both directions pass through
 * #frame, which sorts their sizes by kind, and everything ends in #count, which also starts the
 * timer of the next report. A program without traffic therefore logs nothing.
 */
import { hour, minute } from "#core/durations.ts";
import type { Timer } from "#platform/clock.ts";
import type { Platform } from "#platform/platform.ts";

const nothing = { out: 0, in: 0, frames: 0, reconnects: 0 };

/** Counts what goes between this program and the relay, for the user and for the log. */
export class NetMeter {
  #startedAt: number;
  /**
   * Both counters are copies, since #count changes them in place and the zeros are needed again
   * after each report.
   */
  #total = { ...nothing };
  #lately = { ...nothing };
  /** Runs only while there is traffic. */
  #report: Timer | undefined;
  #heartbeats = 0;
  #sizes = new Map<string, number>();

  constructor(private readonly platform: Pick<Platform, "clock" | "log">) {
    this.#startedAt = platform.clock.steady();
  }

  /** A frame was sent: the name of its event, and the length of its text. */
  out(event: string, size: number): void {
    if (kindOf(event) === "heartbeat") this.#heartbeats++;
    this.#frame(event, size);
    this.#count({ out: size });
  }

  /** A frame has come. */
  into(event: string, size: number): void {
    this.#frame(event, size);
    this.#count({ in: size });
  }

  reconnect(): void {
    this.#count({ reconnects: 1 });
  }

  /** Nothing will move any more. */
  stop(): void {
    // A timer that was running stays in its field, so later counts don't start another.
    this.#report?.stop();
  }

  /** What the user is told. */
  lines(): string[] {
    const { out, in: received, frames, reconnects } = this.#total;
    const minutes = Math.floor((this.platform.clock.steady() - this.#startedAt) / minute);
    const lines = [
      `Since the app started (${minutes} min): sent ${sizeText(out)}, received ${sizeText(received)}.`,
      `Messages on the wire: ${frames}`,
      `Reconnects: ${reconnects}`,
      `Heartbeats: ${this.#heartbeats}`,
    ];
    const largest = [...this.#sizes].sort(([, a], [, b]) => b - a).slice(0, 3);
    if (largest.length > 0)
      lines.push(`Most data: ${largest.map(([kind, size]) => `${kind} ${sizeText(size)}`).join(", ")}`);
    return lines;
  }

  #frame(event: string, size: number): void {
    const kind = kindOf(event);
    this.#sizes.set(kind, (this.#sizes.get(kind) ?? 0) + size);
    this.#count({ frames: 1 });
  }

  #count(more: Partial<typeof nothing>): void {
    for (const [what, amount] of Object.entries(more) as [keyof typeof nothing, number][]) {
      this.#total[what] += amount;
      this.#lately[what] += amount;
    }
    // Only the first count after a report starts a timer, so the hour runs from that moment and
    // not from the last report.
    this.#report ??= this.platform.clock.after(hour, () => this.#logTotals());
  }

  #logTotals(): void {
    const { out, in: received, frames, reconnects } = this.#lately;
    // Cleared so that the next count can start a new hour; with the old timer still here, no
    // further report would come.
    this.#report = undefined;
    this.#lately = { ...nothing };
    const inKb = (size: number) => Math.round(size / 1024);
    this.platform.log("net", "hour", { out_kb: inKb(out), in_kb: inKb(received), frames, reconnects });
  }
}

function kindOf(event: string): string {
  if (event === "phx_join" || event === "phx_reply") return "join";
  // Must come before the pattern below, which would take message:ack for a message.
  if (event === "message:ack" || event === "receipt") return "receipt";
  if (event === "heartbeat" || event === "typing") return event;
  if (event.startsWith("presence")) return "presence";
  return /^(message|sealed:)/.test(event) ? "message" : "other";
}

function sizeText(bytes: number): string {
  const mebibyte = 1 << 20;
  // 1,048,575 bytes still give "1024 KB"; one more gives "1.0 MB".
  return bytes < mebibyte ? `${Math.round(bytes / 1024)} KB` : `${(bytes / mebibyte).toFixed(1)} MB`;
}
