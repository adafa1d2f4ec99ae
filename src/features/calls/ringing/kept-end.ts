import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { CallEngine } from "../engine/call-engine.ts";

/**
 * Ends a call whose window went before it was connected. A page that is closed has no time to say so, and there is no connection
 * yet whose end would tell: the other side would ring on for nobody.
 */
export class KeptEnd extends Family {
  constructor(
    app: AppState,
    private readonly engine: CallEngine,
  ) {
    super(app);
    engine.follow({
      phase: (phase, _, { callId, peer }) => {
        const aid = engine.live?.scope.myAid;
        if (phase === "outgoing" || phase === "connecting")
          this.app.rows.callsBeingSetUp.set(callId, aid ? [peer, aid] : [peer]);
        else this.app.aside("call_end_keep_fail", this.#forget(callId));
      },
    });
  }

  override joined(): void {
    const { program, rows, storeBoot } = this.app;
    // Background work says nothing of calls, and leaves this to the next window.
    if (!storeBoot.isOpen || !program.platform.rtc.available) return;
    for (const [callId, [peer = "", aid]] of rows.callsBeingSetUp.all) {
      if (callId === this.engine.current?.callId) continue;
      this.engine.giveUp(peer, callId, aid);
      this.app.aside("call_end_keep_fail", this.#forget(callId));
    }
  }

  /** Forgets a call that was being set up, but not before all that was said has left. */
  async #forget(callId: string): Promise<void> {
    if (!this.app.rows.callsBeingSetUp.has(callId)) return;
    await this.engine.told();
    this.app.rows.callsBeingSetUp.delete(callId);
  }
}
