import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { SerialByName } from "#core/serial.ts";
import { errorText } from "#platform/log-text.ts";
import { ringSeconds } from "../offer-rules.ts";
import { callCid } from "./call-id.ts";
import type { CallKind, CallWords } from "./call-messages.ts";

/** Somebody waits for these, so the log says how long they took. */
const timed: ReadonlySet<CallKind> = new Set(["offer", "answer", "accepting"]);

/** For so many milliseconds, what is said of a call may wait for a connection. An offer has the time that its call rings. */
export const wordsLast = minute;

interface HowToSend {
  readonly endsRing?: boolean;
  /** Asked before an offer leaves. */
  readonly isWanted?: (() => boolean) | undefined;
  readonly unsent?: (() => void) | undefined;
}

/**
 * Sends the messages of calls, in order. They bypass the outbox, which would ring somebody hours later: one that is lost
 * is made up for by the call's timers.
 */
export class CallSignals {
  readonly #lines = new SerialByName();

  constructor(private readonly app: AppState) {}

  /**
   * With `endsRing` the relay stops waking the peer's devices for this call. `unsent` is called when nothing can leave, now
   * or with the next connection.
   */
  send(peer: string, callId: string, words: CallWords, how: HowToSend = {}): void {
    const { endsRing = false, isWanted, unsent } = how;
    const { blocks, clock, controls, conversations, invites, log, program } = this.app;
    // Background work can't take a call, and mustn't turn it down for the user's other devices.
    if (!program.platform.rtc.available || !conversations.byAccount(peer)) return;
    const { kind } = words;
    const ring = kind === "offer";
    const ringEnd = endsRing || kind === "answered";
    const cid = ring || ringEnd ? callCid(callId) : undefined;
    const began = clock.steady();
    void this.#lines.run(peer, async () => {
      try {
        const late = ring ? ringSeconds * 1000 : wordsLast;
        const control = { op: "call", callId, ...words, ...(ring && invites.preAuthWire(peer)) };
        const exception = kind === "end" && blocks.isBlocked(peer) ? "lastWord" : undefined;
        const terms = { late, exception, ...(ring && { isWanted }) } as const;
        if (!(await controls.sendControl(peer, control, { ...terms, wake: "call", ring, ringEnd, cid }))) {
          log("call", "ctl_unsent", { kind });
          return unsent?.();
        }
        const lane = this.app.relayChannel?.carries ?? false;
        if (timed.has(kind)) log("call", "ctl_out", { kind, ms: Math.round(clock.steady() - began), lane });
      } catch (error) {
        log("call", "ctl_send_fail", { kind, err: errorText(error) });
      }
    });
  }

  /** Leaves within so many milliseconds or never. Gives whether the relay has taken it, which may take longer. */
  async sayNow(peer: string, callId: string, words: CallWords, ms: number): Promise<boolean> {
    const { clock, controls } = this.app;
    const until = clock.steady() + ms;
    const terms = { late: 0, wake: "call", isWanted: () => clock.steady() < until } as const;
    const posted = await this.#lines.run(peer, () =>
      controls.sendControl(peer, { op: "call", callId, ...words }, terms),
    );
    return (await posted?.answer) === "taken";
  }

  /** When all that was said has been handed to the relay's sockets. */
  async sent(): Promise<void> {
    await this.#lines.idle();
    await this.app.relayChannel?.sendChain;
  }
}
