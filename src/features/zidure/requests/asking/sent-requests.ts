import { asText } from "#core/json.ts";
import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { inviteUri } from "#features/people/invites/invite-link.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { PublicFields } from "#records/zidure/public-fields.ts";
import { EchoApiError } from "../../service/echo-api-error.ts";
import * as texts from "../../service/refusal-texts.ts";
import { refusalText } from "../../service/refusal-texts.ts";
import { Keeper } from "../../state/kept-document.ts";
import { entriesOf, recordsBy } from "../../state/kept-forms.ts";
import { longestInvite, VoiceRequestCodec } from "../request-codec.ts";
import { cleanNote, noteFits } from "./note-rules.ts";

/** So long an answer to a request opens a chat without a question. */
const answeredWithin = 30 * 86_400_000;

/** A request that the user has sent from this device. */
export interface SentVoiceRequest {
  /** The profile that was asked. */
  readonly voice: string;
  readonly handle: string;
  readonly at: number;
  /** Whoever answers shows it. */
  readonly token: string;
  /** The account that has. */
  readonly account: string | undefined;
  /** Nobody has said that it arrived, so the user may send another. */
  readonly isUnsure: boolean;
}

export const SentVoiceRequest = {
  fromJson(value: unknown): SentVoiceRequest | undefined {
    const json = new PublicFields(value);
    const token = json.filled("token");
    const [voice, handle, at] = [json.text("voice"), json.text("handle"), json.whole("at", 0)];
    const [account, isUnsure] = [asText(json.get("account")), json.get("unsure") === true];
    return token ? { voice, handle, at, token, account, isUnsure } : undefined;
  },

  toJson({ account, at, handle, isUnsure, token, voice }: SentVoiceRequest) {
    return {
      ...{ voice, handle, at, token },
      ...(account !== undefined && { account }),
      ...(isUnsure && { unsure: true }),
    };
  },
};

/** Whom the user has asked to talk. Only the device that has asked knows the answer when it comes. */
export class SentRequests extends Keeper {
  readonly #sent = this.document.keep(
    "sent",
    recordsBy(({ voice }) => voice, SentVoiceRequest.fromJson, SentVoiceRequest.toJson),
  );

  override storeOpened(): void {
    this.#sweep();
  }

  /** By the profiles that were asked. */
  get sentRequests(): ReadonlyMap<string, SentVoiceRequest> {
    return this.#sent.value;
  }

  /** One is enough for a day. */
  requestedToday(voice: string): boolean {
    const sent = this.#sent.value.get(voice);
    const { utcDay } = EchoPublicCrypto;
    return sent !== undefined && !sent.isUnsure && utcDay(sent.at) === utcDay(this.app.clock.now());
  }

  /**
   * As whom the user asks: under their @handle, if they have one, else under their mark in the echo where they have met,
   * or in the profile itself.
   */
  requestIdentityFor(target: PublicEcho, met: string | undefined): { isVoice: boolean; echo: string } {
    const { follows, profile } = this.app.zidure;
    if (profile.myVoice) return { isVoice: true, echo: profile.myVoice.id };
    const known = met === undefined ? undefined : follows.attuned.get(met);
    return { isVoice: false, echo: known && known.kind !== "voice" ? known.id : target.id };
  }

  /** Gives what went wrong, if anything did. Then the user may try again. */
  async sendVoiceRequest(target: PublicEcho, text: string, met?: string): Promise<string | undefined> {
    const { handles, log, relayAccountId, zidure } = this.app;
    const { access, follows, profile } = zidure;
    const [display, note] = [PublicEcho.display(target), cleanNote(text)];
    const unsealed = `Could not seal the request for ${display}.`;
    if (access.publicGate) return access.publicGate;
    if (target.kind !== "voice" || profile.isOwnVoice(target)) return texts.noProfile;
    if (!target.dm || !target.box) return `${display} is not taking message requests.`;
    if (!EchoPublicCrypto.boxKeyIsVoices(target)) {
      log("echo", "request_box_unsigned");
      return unsealed;
    }
    if (this.requestedToday(target.id)) return `You already sent ${display} a request today.`;
    if (!note) return "Write a short note first.";
    if (!noteFits(note)) return "That note is too long.";

    const { echo, isVoice } = this.requestIdentityFor(target, met);
    const author = zidure.as(echo, { voice: isVoice });
    // The owner learns the handle, and must not find out with the service which mark there is the same person's.
    const sender = zidure.as(target.id, { voice: isVoice });
    if (!relayAccountId || !author || !sender) return texts.notOnline;
    const refusal = follows.attuned.has(target.id)
      ? undefined
      : await follows.attunePublic(target, { named: isVoice });
    if (refusal) return refusal;

    const known = this.#sent.value.get(target.id);
    // While an earlier one may still be answered, its token has to stay good.
    const token = known && known.account === undefined ? known.token : b64u(randomBytes(12));
    const invite = inviteUri({ accountId: relayAccountId, handle: handles.myHandle, preAuth: token });
    const from = isVoice ? { handle: profile.myVoice?.handle ?? "" } : { echo };
    const payload = VoiceRequestCodec.encode({ to: target.id, note, invite, from, pair: author.pair });
    const blob =
      utf8(invite).length <= longestInvite
        ? VoiceRequestCodec.seal(target.box, target.id, payload)
        : undefined;
    if (!blob) return unsealed;

    const { handle, id: voice } = target;
    const sent = { voice, handle, at: this.app.clock.now(), token, account: undefined };
    // It may be answered also when nobody says that it has arrived.
    this.#sent.value.set(voice, { ...sent, isUnsure: true });
    await this.app.aside("zidure_save_fail", this.document.saved());
    try {
      await access.echoProved(
        (proof) => sender.ask((api, attune) => api.inboxPut(target.id, attune, b64u(blob), proof)),
        sender.api,
      );
    } catch (error) {
      if (error instanceof EchoApiError) {
        log("echo", "request_fail", { code: error.code });
        // What stands before the relay may have given up on a request that has arrived.
        if (error.status < 500) this.#refused(voice, known);
      }
      const refusals = {
        offline: texts.notOnline,
        attune_budget: texts.usedUp,
        rate_limited: "Too many requests for now — try again in a while.",
        pow: texts.unproved,
        no_echo: texts.noProfile,
        gone: texts.noProfile,
        not_voice: texts.noProfile,
        echoes_closed: texts.switchedOff,
      };
      return refusalText(this.app, error, refusals, (code) => `Could not send the request (${code}).`);
    }
    this.#sweep();
    this.#sent.value.set(voice, { ...sent, isUnsure: false });
    log("echo", "request_sent", { as: isVoice ? "voice" : "mark" });
    this.app.changed();
    // It is on its way, and must not be told as a failure.
    await this.app.aside("zidure_save_fail", this.document.saved());
    return undefined;
  }

  /** Whether this account may write without asking, since the user has asked it first. */
  echoRequestVouches(token: string, account: string): boolean {
    const sent = this.#byToken(token);
    if (!sent || this.app.clock.now() - sent.at > answeredWithin) return false;
    // The user may have thought better of it meanwhile.
    if (this.app.zidure.inbox.blocksVoice(sent.voice)) return false;
    return sent.account === undefined || sent.account === account;
  }

  /** For the first message of somebody whom such a request lets in. */
  noteRequestAccepted(token: string, account: string): void {
    const sent = this.#byToken(token);
    if (!sent) return;
    this.#sent.value.set(sent.voice, { ...sent, account, isUnsure: false });
    this.document.save();
    this.app.zidure.met.markFromEchoes(account, `@${sent.handle}`);
    // The user's other devices know nothing of the request, and would take them for a stranger.
    void this.app.book.decided("answered", account, true);
    this.app.log("echo", "request_accepted_by_voice");
  }

  /** Adds those of a backup. */
  async restore(stored: unknown): Promise<void> {
    const added = entriesOf(stored, SentVoiceRequest.fromJson).filter(
      ({ voice }) => !this.#sent.value.has(voice),
    );
    if (added.length === 0) return;
    for (const one of added) this.#sent.value.set(one.voice, one);
    this.#sweep();
    await this.document.saved();
  }

  /** All is as it was before. */
  #refused(voice: string, known: SentVoiceRequest | undefined): void {
    if (known) this.#sent.value.set(voice, known);
    else this.#sent.value.delete(voice);
    this.document.save();
  }

  #byToken(token: string): SentVoiceRequest | undefined {
    return [...this.#sent.value.values()].find((sent) => sent.token === token);
  }

  /** Those that nobody has answered in time. */
  #sweep(): void {
    const now = this.app.clock.now();
    for (const [voice, { account, at }] of this.#sent.value)
      if (account === undefined && now - at > answeredWithin) this.#sent.value.delete(voice);
  }
}
