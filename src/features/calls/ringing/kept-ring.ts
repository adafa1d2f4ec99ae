import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import { ageOfOffer, ringSeconds } from "../engine/offer-rules.ts";
import { type CallMessage, mostCandidates } from "../engine/signalling/call-messages.ts";

interface Heard {
  readonly from: string;
  readonly relayAt: number | undefined;
  readonly messages: readonly CallMessage[];
}

/** There is one call at most that rings. */
const row = "ring";

/**
 * Keeps what was said of the call that rings, for as long as it does. So it rings on in the next window when this one is reloaded,
 * taken over or crashes, or is missed if nobody comes in time.
 */
export class KeptRing extends Family {
  /** The latest offer, which may not ring. */
  #offer: Heard | undefined;
  #ringing: Heard | undefined;

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({
      control: (from, message, relayAt) => {
        const { callId, peer, phase } = engine.current ?? {};
        if (message.kind === "offer") this.#offer = { from, relayAt, messages: [message] };
        else if (phase === "incoming" && peer === from && callId === message.callId) this.#keep(message);
      },
      phase: (phase, before) => {
        this.#ringing = phase === "incoming" ? this.#offer : undefined;
        if (this.#ringing) this.#keep();
        // Only a ring that has ended here is dropped. One of an earlier window may still wait for a connection, and be noted as missed then.
        else if (before === "incoming") this.#drop();
      },
    });
  }

  override async storeOpened(): Promise<void> {
    await this.#ringAgain();
  }

  override async joined(): Promise<void> {
    if (this.app.storeBoot.isOpen) await this.#ringAgain();
  }

  async #ringAgain(): Promise<void> {
    const { calls, connection, rows } = this.app;
    if (this.#ringing || !rows.ringingCall.has(row)) return;
    const { from, messages, relayAt } = (await rows.ringingCall.read(row)) ?? {};
    if (!from || !messages) return;
    // Whether another device of the user has answered it is heard with the next connection.
    const age = ageOfOffer(connection.relayNow, relayAt, undefined)?.seconds ?? 0;
    if (age > ringSeconds && !connection.channelJoined) return;
    this.app.log("call", "ring_kept");
    for (const message of messages) calls.engine.handleCtl(from, message, relayAt);
    if (calls.engine.phase !== "incoming") this.#drop();
  }

  #keep(...more: CallMessage[]): void {
    if (!this.#ringing) return;
    const messages = [...this.#ringing.messages, ...more];
    const size = messages.reduce((sum, one) => sum + 1 + ("cands" in one ? one.cands.length : 0), 0);
    // Each message writes all of them anew.
    if (size > mostCandidates) return;
    this.#ringing = { ...this.#ringing, messages };
    this.app.rows.ringingCall.set(row, this.#ringing);
    this.app.aside("ring_keep_fail", this.app.rows.saved());
  }

  /** The account is closed while it rings: the next window needs it. */
  #drop(): void {
    if (!this.app.ended.aborted) this.app.rows.ringingCall.delete(row);
  }
}
