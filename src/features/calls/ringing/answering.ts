import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Timer } from "#platform/clock.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import type { CallSession } from "../engine/call-session.ts";
import { callCid } from "../engine/signalling/call-id.ts";

/** "done": another device has declined it, and nobody needs to be told. */
type Choice = "answer" | "decline" | "done";

interface RingTap {
  /** When it was made, if it had to wait for a window. */
  readonly at?: number | undefined;
  /** The notice told of a video call. The wake line can't know that, and whoever answers it hasn't agreed to be seen. */
  readonly saidVideo?: boolean;
}

/** For so long an answer waits for its call, and for the computer to be unlocked. */
const patience = minute;
const mostDeclined = 64;

/** Takes what the user chooses for a ringing call, on its screen or on its notice, also before the offer is here. */
export class Answering extends Family {
  /** The call whose answer is under way. */
  #answer: { readonly call: CallSession; hint?: string | undefined } | undefined;
  /** An answer that came before its call. It applies to that call alone, so a late tap opens no microphone to the next caller. */
  #early: { readonly cid: string; readonly timeOut: Timer } | undefined;
  /** Calls that were declined before they came, which may be hours later. */
  readonly #declined = new RecentMap<"decline" | "done">(mostDeclined);

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({
      phase: (phase) => {
        if (phase !== "incoming") this.#answer = undefined;
      },
      ringOver: (why, { callId }) => why !== "busy" && this.disarm(callCid(callId)),
    });
  }

  get answering(): boolean {
    return this.#answer !== undefined;
  }

  get answeringHint(): string | undefined {
    return this.#answer?.hint;
  }

  /** The user has answered a call that hasn't arrived yet. */
  get ringLanding(): boolean {
    return this.#early !== undefined;
  }

  /** `tap` is false for an answer from elsewhere than the call's screen, and `camera` where that didn't say "video". */
  async acceptIncomingCall({ tap = true, camera = true } = {}): Promise<void> {
    const { calls, log, settings } = this.app;
    const { current: call, phase } = calls.engine;
    if (!call || phase !== "incoming") return log("call", "accept_not_ringing", { phase, tap });
    if (this.#answer) return log("call", "accept_dup_tap");
    const answer = { call };
    this.#answer = answer;
    this.app.changed();
    try {
      const isHeld = calls.keyguard.phoneLocked && !settings.answerCallsWithoutUnlock;
      if (!isHeld || (await this.#unlockFor(answer))) await calls.engine.accept({ camera });
    } finally {
      if (this.#answer === answer) this.#answer = undefined;
      this.app.changed();
    }
  }

  /** What was done on the notice of a call, or on its card above the lock. */
  async ringActionFor(cid: string, action: string, { at, saidVideo = false }: RingTap = {}): Promise<void> {
    const { calls, clock, log } = this.app;
    if (at !== undefined && clock.now() - at > patience)
      return log("call", "ring_action_stale", { a: action });
    const { current, phase } = calls.engine;
    const isHere = current !== undefined && callCid(current.callId) === cid;
    const ringing = isHere && phase === "incoming";
    log("call", "wake_ring_action", { a: action, ringing });
    // A tap on the notice itself has brought up the window, which shows the call.
    if (action !== "answer" && action !== "decline") return calls.groupRing.ringOpen(cid);
    if (ringing) return this.#act(action, saidVideo);
    if (isHere) return log("call", "notif_answer_ignored", { phase });
    if (calls.groupRing.ringAction(action === "answer", cid, { camera: saidVideo })) return;
    this.#armRing(cid, action);
  }

  /** The relay says so, and no friend is told anything on its word: the caller hears it from the device itself, or gives up. */
  declinedElsewhere(cid: string): void {
    const { engine, groupRing } = this.app.calls;
    const { current } = engine;
    if (current && callCid(current.callId) === cid) engine.endRing();
    // What the user has chosen here counts for more.
    else if (!groupRing.endRing(cid) && !this.ringArmedFor(cid)) this.#declined.set(cid, "done");
  }

  ringArmedFor(cid: string): Choice | undefined {
    return this.#early?.cid === cid ? "answer" : this.#declined.get(cid);
  }

  /** For a call that has just begun to ring. Gives whether the user has chosen already, so that it needn't. */
  applyEarlyAction(call: CallSession): boolean {
    const choice = this.takeEarly(callCid(call.callId));
    if (!choice) return false;
    const act = async () => {
      // The engine is in the middle of the offer.
      await undefined;
      if (this.app.calls.engine.current === call) await this.#act(choice, false);
    };
    this.app.aside("ring_action_fail", act());
    return true;
  }

  /** What the user has chosen for a call before it came. */
  takeEarly(cid: string): Choice | undefined {
    const choice = this.ringArmedFor(cid);
    if (!choice) return undefined;
    this.forget(cid);
    this.app.log("call", "wake_ring_applied", { answer: choice === "answer" });
    return choice;
  }

  /** The user may be asked anew to join a group's call. */
  forget(cid: string): void {
    this.disarm(cid);
    this.#declined.delete(cid);
  }

  /** An answer is for a call that still rings. */
  disarm(cid: string): void {
    if (this.#early?.cid !== cid) return;
    this.#early.timeOut.stop();
    this.#early = undefined;
    this.app.changed();
  }

  async #act(choice: Choice, camera: boolean): Promise<void> {
    if (choice === "answer") await this.acceptIncomingCall({ tap: false, camera });
    else if (choice === "decline") this.app.calls.engine.reject();
    else this.app.calls.engine.endRing();
  }

  #armRing(cid: string, choice: "answer" | "decline"): void {
    const { calls, clock, log } = this.app;
    if (choice === "decline") {
      this.disarm(cid);
      this.#declined.set(cid, choice);
    } else {
      const timeOut = clock.after(patience, () => {
        log("call", "ring_settled");
        this.disarm(cid);
      });
      this.#early?.timeOut.stop();
      this.#early = { cid, timeOut };
    }
    calls.ring.silence(cid);
    if (choice === "answer") calls.connection.noteRingWake();
    else calls.ring.declineWake(cid);
    calls.connection.bringUp();
    this.app.changed();
  }

  /** Tells the caller to wait, and waits. Gives whether the computer was unlocked while this call still rang. */
  async #unlockFor(answer: { call: CallSession; hint?: string | undefined }): Promise<boolean> {
    const { calls, clock, log } = this.app;
    log("call", "accept_unlock_prompt");
    answer.hint = "Unlock to answer";
    calls.engine.holdForUnlock();
    this.app.changed();
    const ok = await clock.within(patience, (late) => calls.keyguard.unlockPhone(late)).catch(() => false);
    answer.hint = undefined;
    const { current, phase } = calls.engine;
    if (ok && current === answer.call && phase === "incoming") return true;
    log("call", "accept_unlock_fail", { ok, phase });
    return false;
  }
}
