import type { AppState } from "#core/hall.ts";
import { SerialByName } from "#core/serial.ts";
import { errorText } from "#platform/log-text.ts";
import { callCid } from "./call-id.ts";
import type { CallKind, CallWords } from "./call-messages.ts";

/** Somebody waits for these, so the log says how long they took. */
const timed: ReadonlySet<CallKind> = new Set(["offer", "answer", "accepting"]);

interface HowToSend {
  readonly endsRing?: boolean;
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
  send(peer: string, callId: string, words: CallWords, { endsRing = false, unsent }: HowToSend = {}): void {
    const { clock, controls, conversations, log, program } = this.app;
    // Background work can't take a call, and mustn't turn it down for the user's other devices.
    if (!program.platform.rtc.available || !conversations.byAccount(peer)) return;
    const { kind } = words;
    const ring = kind === "offer";
    const ringEnd = endsRing || kind === "answered";
    const cid = ring || ringEnd ? callCid(callId) : undefined;
    const began = clock.steady();
    void this.#lines.run(peer, async () => {
      try {
        const isMade = await controls.sendControlTo(
          peer,
          { op: "call", callId, ...words },
          { wake: "call", ring, ringEnd, cid },
        );
        if (!isMade) {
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

  /** When all that was said has been handed to the relay's sockets. */
  async sent(): Promise<void> {
    await this.#lines.idle();
    await this.app.relayChannel?.sendChain;
  }
}
