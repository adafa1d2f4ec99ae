import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import type { Ringing } from "#features/media/sounds/sounds.ts";
import type { RingCard } from "#features/notifications/push-service.ts";
import type { Ringer } from "#features/notifications/wake-ring.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import type { CallTone } from "../engine/call-events.ts";
import type { CallSession } from "../engine/call-session.ts";
import { callCid } from "../engine/signalling/call-id.ts";
import { callerName } from "./caller-name.ts";

/**
 * What is seen and heard of a call before it is answered: its tone, and a notice whenever the window isn't in front. An open
 * account is rung by the engine, a locked one by the wake line, which knows nothing of the caller.
 */
export class Ring extends Family implements Ringer {
  #tone: Ringing | undefined;
  #card: RingCard | undefined;
  #cardShown = false;
  #wakeCid: string | undefined;
  #declinedBehindLock: (() => void) | undefined;

  constructor(app: AppState, engine: CallEngine) {
    super(app);
    engine.follow({ tone: (tone, call) => this.#followEngine(tone, call) });
  }

  /** The call that waits behind the lock, until the user declines it. */
  get wakeCid(): string | undefined {
    const cid = this.#wakeCid;
    return cid && this.app.calls.answering.ringArmedFor(cid) !== "decline" ? cid : undefined;
  }

  raise(cid: string, declined: () => void): void {
    const { calls, connection, log } = this.app;
    log("call", "ring_wake", { k: "wake", cid: true });
    if (connection.eraseAt !== undefined) return;
    this.#wakeCid = cid;
    this.#declinedBehindLock = declined;
    calls.connection.noteRingWake();
    if (calls.answering.ringArmedFor(cid) === "decline") declined();
    if (calls.answering.ringArmedFor(cid)) log("call", "ring_tone_skipped_armed");
    else this.#raiseCallSurface({ cid }, calls.preferences.ringtone);
    this.app.changed();
  }

  lower(cid: string, isOver: boolean): boolean {
    const wasLetRing = this.#wakeCid === cid && !this.app.calls.answering.ringArmedFor(cid);
    if (isOver) {
      this.app.log("call", "ring_wake", { k: "wake_end", cid: true });
      this.app.calls.answering.disarm(cid);
    }
    if (this.#wakeCid === cid) this.#wakeCid = undefined;
    this.silence(cid);
    this.app.changed();
    return wasLetRing;
  }

  forget(cid: string): void {
    this.app.calls.answering.forget(cid);
  }

  /** For a call to which a whole group was asked. */
  raiseGroup(card: RingCard): void {
    this.#raiseCallSurface(card, this.app.calls.preferences.ringtone);
  }

  /** The caller hears of it once the account is open, and the user's other devices by the relay. */
  declineWake(cid: string): void {
    if (this.#wakeCid === cid) this.#declinedBehindLock?.();
  }

  get isSilent(): boolean {
    return this.#card === undefined;
  }

  /** Ends the tone and the notice of this call, and of no other. */
  silence(cid: string): void {
    if (this.#card?.cid === cid) this.#lowerCallSurface();
  }

  /** The window has come to the front, or has left it. */
  followWindow(): void {
    const { log, program } = this.app;
    const wanted = !program.platform.front.inFront;
    if (!this.#card || wanted === this.#cardShown) return;
    if (wanted) log("call", "ring_card_on_pause");
    this.#showCard(wanted);
  }

  /** What rings on in the next window is shown by that. */
  override hangUp(reopens = false): void {
    if (reopens) this.#lowerCallSurface();
  }

  override stop(): void {
    this.#lowerCallSurface();
  }

  #followEngine(tone: CallTone | undefined, call: CallSession): void {
    const { calls, media } = this.app;
    // The lock has ended a call, and the next one rings behind it already.
    if (!tone && this.#card && this.#card.cid !== callCid(call.callId)) return;
    this.#lowerCallSurface();
    if (tone === "ringback") this.#tone = media.sounds.ringback(calls.preferences.ringbackFor(call.peer));
    if (tone !== "ring" || calls.answering.applyEarlyAction(call)) return;
    const card = { cid: callCid(call.callId), name: callerName(this.app, call), video: call.video };
    this.#raiseCallSurface(card, calls.preferences.ringtoneFor(call.peer, call.show));
  }

  #raiseCallSurface(card: RingCard, sound: string): void {
    const { media, program } = this.app;
    this.#lowerCallSurface();
    this.#card = card;
    this.#tone = media.sounds.ring(sound);
    if (!program.platform.front.inFront) this.#showCard(true);
  }

  #lowerCallSurface(): void {
    this.#tone?.stop();
    this.#tone = undefined;
    if (this.#cardShown) this.#showCard(false);
    this.#card = undefined;
  }

  #showCard(shown: boolean): void {
    const { program, slot } = this.app;
    if (!this.#card) return;
    this.#cardShown = shown;
    // Where the page may not be able to play the tone, the notice makes the system's own sound.
    const silent = program.platform.speaker.allowed;
    if (shown) void program.push.showIncomingCall(slot, { ...this.#card, silent });
    else void program.push.cancelIncomingCall(this.#card.cid);
  }
}
