import { minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { orNone } from "#core/or-none.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import type { RatchetSession } from "#crypto/sessions/session.ts";
import { shortId } from "#platform/log-text.ts";
import type { LetterRow } from "#storage/history/letter-rows.ts";
import { unwrapPv } from "../sending/preview-wrapper.ts";
import type { DeviceSessionRepair } from "./device-session-repair.ts";
import type { KeptSessions, SessionChange } from "./kept-sessions.ts";
import { type FirstEnvelope, SessionAnswers } from "./session-answers.ts";

/** The body of an envelope, or why there is none. */
export type Opened =
  | { body: Uint8Array; certified?: boolean; why?: undefined }
  | {
      body?: undefined;
      certified?: undefined;
      /**
       * "repeat": it was opened before. "no_session": its first message may still be on its way. "later": it can be
       * opened once this account has moved to its new words, or its sender is known. "refused": its sender isn't who it says.
       * "uncertified": its sender has promised a certificate. "failed": any other reason.
       */
      why: "repeat" | "no_session" | "later" | "refused" | "uncertified" | "failed";
    };

export interface OpenOptions {
  /** The hash by which the envelope is known again. */
  hash?: string;
  /** The letter, which is written in one transaction with the session's next state. */
  alongside?: (body: Uint8Array, certified: boolean) => LetterRow | undefined;
}

/** An envelope whose turn has come. */
export interface EnvelopeToOpen extends FirstEnvelope {
  readonly alongside: OpenOptions["alongside"];
  readonly hash: string | undefined;
}

/** A leap takes up to a second, and a peer could ask for one with each envelope, from a hundred devices. */
const betweenLeaps = minute;
const leapsAtOnce = [1, 2, 3, 4];

/** Opens what peers send. Its callers stand in the queue of the address. */
export class SessionReader {
  readonly #answers: SessionAnswers;
  readonly #leaps: OncePer;

  constructor(
    private readonly app: AppState,
    private readonly kept: KeptSessions,
    private readonly repair: DeviceSessionRepair,
  ) {
    this.#answers = new SessionAnswers(app, repair);
    this.#leaps = new OncePer(app.clock, betweenLeaps);
  }

  /** The first envelope of a session that the peer began. */
  async answer(identity: VelmuraIdentity, arrival: EnvelopeToOpen): Promise<Opened> {
    const { address, device, envelope, peer } = arrival;
    const live = await this.kept.session(address);
    const ek = envelope.prekeyEk;
    if (ek && (await this.kept.wasAnswered(address, ek))) return { why: "repeat" };
    const answer = await this.#answers.answer(identity, arrival);
    if (answer.why) return answer;
    const { plaintext, session } = answer;
    if (live && this.app.sessions.certified.isOutdated(peer, device, session, live, plaintext)) {
      // Nothing more was written in one that was only tried.
      const change = session.x3dhVersion === 2 ? {} : { previous: session };
      return this.#keepOpened(arrival, plaintext, session, change, ek);
    }
    if (this.#answers.keepsMine(arrival, live, plaintext)) {
      return this.#keepOpened(arrival, plaintext, session, { previous: session }, ek);
    }
    this.app.sessions.noteMade(address);
    // Both devices have tried a better session beside the one in use. The same of the two takes its place on either side.
    const tried = envelope.prekeyVersion === 2 ? await this.kept.trialSession(address) : undefined;
    const isTrial = tried && this.app.sessions.certified.isTrial(peer, device, tried);
    if (isTrial && this.#answers.keepsMine(arrival, tried, plaintext))
      return this.#keepOpened(arrival, plaintext, session, await this.#inFront(address, tried), ek);
    // The peer may have lost the one that both have used, and what was sent in it.
    if (live && !live.unanswered) this.app.redrive.redriveAnew(peer);
    const change = session.x3dhVersion === 2 ? await this.#inFront(address, session) : { live: session };
    return this.#keepOpened(arrival, plaintext, session, change, ek);
  }

  async read(arrival: EnvelopeToOpen): Promise<Opened> {
    const { peer, device, address, envelope } = arrival;
    const { certified } = this.app.sessions;
    const from = { from: shortId(peer) };
    const live = await this.kept.session(address);
    const verdict = live && certified.judge(peer, device, live);
    if (verdict === "later") return { why: verdict };
    const keepInUse = (live: RatchetSession, body: Uint8Array): Opened | Promise<Opened> => {
      if (verdict === "no") return { why: "uncertified" };
      // Both sides use this session by now, unless the one before it is a better one of which they may not know yet, or
      // something has waited in there and may still come.
      const before = this.kept.previous.get(address);
      const isOffer = before?.unanswered && before.x3dhVersion > live.x3dhVersion;
      const trial = this.kept.trials.get(address);
      const isTrialOver = trial && (live.x3dhVersion === 2 || !trial.unanswered);
      return this.#keepOpened(arrival, body, live, {
        live,
        ...(before && !isOffer && !certified.hasWaited(before) && { previous: null }),
        ...(isTrialOver && !certified.hasWaited(trial) && { trial: null }),
      });
    };
    const body = orNone(() => live?.decrypt(envelope));
    if (live && body) return keepInUse(live, body);
    const previous = await this.kept.prevSession(address);
    const trial = await this.kept.trialSession(address);
    if (!live && !previous && !trial) {
      if (device !== undefined) this.app.log("error", "decrypt_why", { ...from, r: "no_session" });
      return { why: "no_session" };
    }
    // A session opens nothing twice, so what may have to wait there stays sealed. In the other, the device may say what ends the wait.
    const inDoubt = [previous, trial].filter((one) => one && certified.judge(peer, device, one) === "later");
    const openedIn = (session: RatchetSession) =>
      inDoubt.includes(session) ? undefined : orNone(() => session.decrypt(envelope));
    const isFirstAnswer = previous?.unanswered;
    const late = previous && openedIn(previous);
    if (late) {
      if (certified.judge(peer, device, previous) !== "yes") return { why: "uncertified" };
      this.app.log("crypto", "prev_session_opened", from);
      // The other side has the session after all that had given way here, and may have dropped the older one, but never for one of an older kind.
      const ahead = previous.x3dhVersion - (live?.x3dhVersion ?? 0);
      const isTheirs = isFirstAnswer && (ahead > 0 || (ahead === 0 && !live?.unanswered));
      const change = isTheirs ? { live: previous, previous: live ?? null } : { previous };
      return this.#keepOpened(arrival, late, previous, change);
    }
    const isAnswer = trial?.unanswered;
    const beside = trial && openedIn(trial);
    if (beside) {
      if (certified.judge(peer, device, trial) !== "yes") return { why: "uncertified" };
      const isBetter = trial.x3dhVersion > (live?.x3dhVersion ?? 0);
      const change = isAnswer && isBetter ? await this.#inFront(address, trial) : { trial };
      return this.#keepOpened(arrival, beside, trial, change);
    }
    // While this device was off for longer than the relay keeps anything, thousands of messages to it may have gone.
    if (live && orNone(() => live.isFarAhead(envelope)) && this.#mayLeap(peer)) {
      const found = orNone(() => live.decrypt(envelope, { leaps: true }));
      if (found) return keepInUse(live, found);
    }
    if (inDoubt.length > 0) return { why: "later" };
    if (device !== undefined) this.app.log("error", "decrypt_why", { ...from, r: "desync" });
    return { why: "failed" };
  }

  /** Whether a peer's session may skip that many messages, which takes time. Strangers are as many as somebody wants. */
  #mayLeap(peer: string): boolean {
    return (
      this.app.gate.admits(peer, "member") && leapsAtOnce.some((turn) => this.#leaps.take(`${peer}|${turn}`))
    );
  }

  /**
   * A certified session takes the place of the one in use. Two devices that met at the same moment have each begun an older one as
   * well, and both still open what is on its way.
   */
  async #inFront(address: string, session: RatchetSession): Promise<SessionChange> {
    const live = (await this.kept.session(address)) ?? null;
    const previous = (await this.kept.prevSession(address)) ?? null;
    return { live: session, previous: live, trial: previous };
  }

  async #keepOpened(
    { address, alongside, hash }: EnvelopeToOpen,
    body: Uint8Array,
    { x3dhVersion }: RatchetSession,
    change: SessionChange,
    ek?: string,
  ): Promise<Opened> {
    const answered = ek ? { address, ek } : undefined;
    const certified = x3dhVersion === 2;
    await this.kept.keep(address, change, { answered, hash, letter: alongside?.(body, certified) });
    this.repair.opened(address, { inUse: Boolean(change.live) });
    return { body, certified };
  }
}

/** Nothing for a text that is none. */
export function readEnvelope(text: string) {
  return orNone(() => {
    const envelope = Envelope.read(unwrapPv(text));
    return { envelope, first: envelope.type === "pkm", device: envelope.sdev };
  });
}
