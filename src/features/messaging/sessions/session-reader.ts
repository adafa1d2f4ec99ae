import type { AppState } from "#core/hall.ts";
import { orNone } from "#core/or-none.ts";
import type { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { Envelope } from "#crypto/sessions/envelope.ts";
import { shortId } from "#platform/log-text.ts";
import type { LetterRow } from "#storage/history/letter-rows.ts";
import { unwrapPv } from "../sending/preview-wrapper.ts";
import type { DeviceSessionRepair } from "./device-session-repair.ts";
import type { KeptSessions, SessionChange } from "./kept-sessions.ts";
import { type FirstEnvelope, SessionAnswers } from "./session-answers.ts";

/** The body of an envelope, or why there is none. */
export type Opened =
  | { body: Uint8Array; why?: undefined }
  | {
      body?: undefined;
      /**
       * "repeat": it was opened before. "no_session": its first message may still be on its way. "later": it can be
       * opened once this account has moved to its new words. "refused": its sender isn't who it says. "failed": any
       * other reason.
       */
      why: "repeat" | "no_session" | "later" | "refused" | "failed";
    };

export interface OpenOptions {
  /** By which the envelope is known again. */
  hash?: string;
  /** Asked when the envelope's turn has come: a copy of it may have been opened while it waited. */
  wasOpened?: () => boolean;
  /** The letter, which is written in one transaction with the session's next state. */
  alongside?: (body: Uint8Array) => LetterRow | undefined;
}

/** An envelope whose turn has come. */
export interface EnvelopeToOpen extends FirstEnvelope {
  readonly alongside: OpenOptions["alongside"];
  readonly hash: string | undefined;
}

/** Opens what peers send. Its callers stand in the queue of the address. */
export class SessionReader {
  readonly #answers: SessionAnswers;

  constructor(
    private readonly app: AppState,
    private readonly kept: KeptSessions,
    private readonly repair: DeviceSessionRepair,
  ) {
    this.#answers = new SessionAnswers(app, repair);
  }

  /** The first envelope of a session that the peer began. */
  async answer(identity: VelmuraIdentity, arrival: EnvelopeToOpen): Promise<Opened> {
    const { address, envelope, peer } = arrival;
    const live = await this.kept.session(address);
    const ek = envelope.prekeyEk;
    if (ek && (await this.kept.wasAnswered(address, ek))) return { why: "repeat" };
    const answer = await this.#answers.answer(identity, arrival);
    if (answer.why) return answer;
    const { plaintext, session } = answer;
    if (this.#answers.keepsMine(arrival, live, plaintext)) {
      return this.#keepOpened(arrival, plaintext, { previous: session }, ek);
    }
    this.app.sessions.noteMade(address);
    // The peer may have lost the one that both have used, and what was sent in it.
    if (live && !live.unanswered) this.app.redrive.redriveAnew(peer);
    return this.#keepOpened(arrival, plaintext, { live: session }, ek);
  }

  async read(arrival: EnvelopeToOpen): Promise<Opened> {
    const { peer, device, address, envelope } = arrival;
    const from = { from: shortId(peer) };
    const live = await this.kept.session(address);
    if (!live) {
      if (device !== undefined) this.app.log("error", "decrypt_why", { ...from, r: "no_session" });
      return { why: "no_session" };
    }
    const body = orNone(() => live.decrypt(envelope));
    if (body) {
      // Both sides use this session by now.
      const over = this.kept.previous.has(address) ? { previous: null } : {};
      return this.#keepOpened(arrival, body, { live, ...over });
    }
    const previous = await this.kept.prevSession(address);
    const isFirstAnswer = previous?.unanswered;
    const late = previous && orNone(() => previous.decrypt(envelope));
    if (late) {
      this.app.log("crypto", "prev_session_opened", from);
      // They have the session that had given way after all, and may have dropped the older one.
      const isTheirs = isFirstAnswer && !live.unanswered;
      return this.#keepOpened(arrival, late, isTheirs ? { live: previous, previous: live } : { previous });
    }
    if (device !== undefined) this.app.log("error", "decrypt_why", { ...from, r: "desync" });
    return { why: "failed" };
  }

  async #keepOpened(
    { address, alongside, hash }: EnvelopeToOpen,
    body: Uint8Array,
    change: SessionChange,
    ek?: string,
  ): Promise<Opened> {
    const answered = ek ? { address, ek } : undefined;
    await this.kept.keep(address, change, { answered, hash, letter: alongside?.(body) });
    this.repair.opened(address, { inUse: Boolean(change.live) });
    return { body };
  }
}

/** Nothing for a text that is none. */
export function readEnvelope(text: string) {
  return orNone(() => {
    const envelope = Envelope.read(unwrapPv(text));
    return { envelope, first: envelope.type === "pkm", device: envelope.sdev };
  });
}
