/*
 * Samples the direct connections of a call every 15 seconds and writes their figures into the log.
 * Each sample also raises the running worst values, which are written once as a summary when the
 * call ends.
 */
import { meshFiguresOf } from "../../engine/connection/statistics.ts";
import type { Legs } from "../mesh/legs.ts";
import type { GroupScope } from "./group-scope.ts";

const periodMs = 15_000;

/** Writes into the log how the direct connections of a call do. */
export class MeshSampling {
  /**
   * Byte totals at the previous sample, by member; the traffic of a period is the difference.
   */
  readonly #bytes = new Map<string, { sent: number; received: number }>();
  #samples = 0;
  readonly #worst = { legs: 0, rtt: 0, loss: 0 };

  constructor(
    private readonly call: GroupScope,
    private readonly legs: Legs,
  ) {
    call.onEnd(() => this.#summarize());
  }

  start(): void {
    this.call.clock.every(periodMs, () => this.#sample());
  }

  async #sample(): Promise<void> {
    const { call, legs } = this;
    const now = { rtt: 0, loss: 0, sent: 0, received: 0 };
    // Copied first, since legs may come and go while the loop awaits their statistics.
    for (const [member, leg] of [...legs.all]) {
      const { loss, received, rtt, sent } = meshFiguresOf(await call.step(leg.stats()));
      // A member seen for the first time adds zero, so traffic from before this sample isn't
      // counted into the period.
      const before = this.#bytes.get(member) ?? { sent, received };
      now.rtt = Math.max(now.rtt, rtt);
      now.loss = Math.max(now.loss, loss);
      now.sent += sent - before.sent;
      now.received += received - before.received;
      this.#bytes.set(member, { sent, received });
    }
    const states = [...call.state.legs.values()];
    this.#samples++;
    this.#worst.legs = Math.max(this.#worst.legs, states.length);
    this.#worst.rtt = Math.max(this.#worst.rtt, now.rtt);
    this.#worst.loss = Math.max(this.#worst.loss, now.loss);
    call.log("mesh_sample", {
      legs: states.length,
      up: states.filter(({ up }) => up).length,
      rtt_max_ms: now.rtt,
      loss_max_pct: now.loss.toFixed(1),
      out_kbps: kbpsOf(now.sent),
      in_kbps: kbpsOf(now.received),
      video: call.state.video,
    });
  }

  #summarize(): void {
    const { legs, loss, rtt } = this.#worst;
    // A call that ends before its first sample is done gets no summary.
    if (this.#samples === 0) return;
    this.call.log("mesh_summary", {
      samples: this.#samples,
      peak_legs: legs,
      worst_rtt_ms: rtt,
      worst_loss_pct: loss.toFixed(1),
      video: this.call.state.video,
    });
  }
}

/** `bytes` of one period. */
function kbpsOf(bytes: number): number {
  // Bits per millisecond equal kilobits per second: 1,500,000 bytes give 12,000,000 / 15,000 =
  // 800.
  return Math.round((bytes * 8) / periodMs);
}
