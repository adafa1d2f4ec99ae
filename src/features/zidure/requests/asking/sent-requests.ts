import { b64u, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { inviteUri } from "#features/people/invites/invite-link.ts";
import type { Json } from "#platform/platform.ts";
import type { Conversation } from "#records/conversation.ts";
import { newMessage } from "#records/message.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { requestsLast } from "#records/zidure/public-notices.ts";
import { asWritten } from "#ui/language/lang-pack.ts";
import { EchoApiError } from "../../service/echo-api-error.ts";
import * as texts from "../../service/refusal-texts.ts";
import { refusalText } from "../../service/refusal-texts.ts";
import { Keeper } from "../../state/kept-document.ts";
import { entriesOf, recordsBy } from "../../state/kept-forms.ts";
import { longestInvite, VoiceRequestCodec } from "../request-codec.ts";
import { cleanNote, noteFits } from "./note-rules.ts";
import { readSent, type SentVoiceRequest } from "./sent-request.ts";

type Profile = Pick<PublicEcho, "handle" | "id">;

/** Whom the user has asked to talk. All of their devices know it, since each gets the answer by itself. */
export class SentRequests extends Keeper {
  readonly #sent = this.document.keep(
    "sent",
    recordsBy(
      ({ voice }) => voice,
      readSent,
      (sent) => sent,
    ),
  );

  override storeOpened(): void {
    this.#sweep();
  }

  /** Whoever writes after that has to ask, and the user may ask them anew. */
  override chatDeleted({ contact: { accountId } }: Conversation): void {
    for (const [voice, { account }] of this.#sent.value)
      if (account !== undefined && account === accountId) this.#forget(voice);
  }

  /** By the profiles that were asked. */
  get sentRequests(): ReadonlyMap<string, SentVoiceRequest> {
    return this.#sent.value;
  }

  /** Whoever deletes their profile and begins anew under another @handle keeps its id, and mustn't be known again by what they were asked. */
  #sentTo({ handle, id }: Profile): SentVoiceRequest | undefined {
    const sent = this.#sent.value.get(id);
    return sent?.handle === handle ? sent : undefined;
  }

  /** Whether the user has asked this person today: one request is enough for a day. */
  requestedToday(voice: Profile): boolean {
    const sent = this.#sentTo(voice);
    const { utcDay } = EchoPublicCrypto;
    return sent !== undefined && !sent.unsure && utcDay(sent.at) === utcDay(this.app.connection.sharedNow);
  }

  /** The chat with the owner of this profile, once they have answered. */
  chatWith(voice: Profile): Conversation | undefined {
    const account = this.#sentTo(voice)?.account;
    return account === undefined ? undefined : this.app.conversations.byAccount(account);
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
    const display = PublicEcho.display(target);
    const note = cleanNote(text);
    const unsealed = `Could not seal the request for ${display}.`;
    if (access.publicGate) return access.publicGate;
    if (target.kind !== "voice" || profile.isOwnVoice(target)) return texts.noProfile;
    if (!target.dm || !target.box) return `${display} is not taking message requests.`;
    if (!EchoPublicCrypto.boxKeyIsVoices(target)) {
      log("echo", "request_box_unsigned");
      return unsealed;
    }
    if (this.requestedToday(target)) return `You already sent ${display} a request today.`;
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
    const sent = { voice, handle, at: this.app.connection.sharedNow, token, note };
    // The request may be answered also when nobody says that it has arrived, and on any device.
    await this.#keep(voice, { ...sent, unsure: true });
    try {
      await access.echoProved(
        (proof) => sender.ask((api, attune) => api.inboxPut(target.id, attune, b64u(blob), proof)),
        sender.api,
      );
    } catch (error) {
      if (error instanceof EchoApiError) {
        log("echo", "request_fail", { code: error.code });
        // What stands before the relay may have given up on a request that has arrived.
        if (error.status < 500) await this.#keep(voice, known ?? null);
      }
      const refusals = {
        offline: texts.notOnline,
        attune_budget: texts.usedUp,
        rate_limited: "Too many requests for now — try again in a while.",
        pow: texts.unproved,
        ...texts.profileRefusals,
        echoes_closed: texts.switchedOff,
      };
      return refusalText(this.app, error, refusals, (code) => `Could not send the request (${code}).`);
    }
    this.#sweep();
    log("echo", "request_sent", { as: isVoice ? "voice" : "mark" });
    await this.#keep(voice, sent);
    return undefined;
  }

  /** Whether this account may write without asking, since the user has asked it first. */
  echoRequestVouches(token: string, account: string): boolean {
    const sent = this.#byToken(token);
    if (!sent || this.app.connection.sharedNow - sent.at > requestsLast) return false;
    // The user may have thought better of it meanwhile.
    if (this.app.zidure.inbox.blocksVoice(sent.voice)) return false;
    return sent.account === undefined || sent.account === account;
  }

  /** The person in this chat has shown the token of a request, and so was asked by it: their chat begins with what the user wrote. */
  async noteRequestAccepted(token: string, chat: Conversation): Promise<void> {
    const { book, connection, conversations, log, messageStore, requests, zidure } = this.app;
    const { accountId = "", id } = chat.contact;
    const sent = this.#byToken(token);
    if (!sent || sent.account !== undefined || !this.echoRequestVouches(token, accountId)) return;
    // Whoever has agreed to talk may have written before as a stranger, who waits for an answer.
    requests.acceptRequest(chat);
    const { at, handle, note, voice } = sent;
    const name = `@${handle}`;
    const notice = `asked:${token}`;
    // A kill may have come before the rest of this.
    if (note && !(await messageStore.messageRef(id, `local:${notice}`))) {
      const text = `You wrote to ${asWritten(name)} in a message request: ${asWritten(note)}`;
      const dated = { system: true, sentAt: at };
      await conversations.add(chat, newMessage(notice, false, text, connection.fromShared(at), dated));
    }
    const answered = { voice, handle, at, token, account: accountId };
    // The other devices hear the answer themselves. One that joins later doesn't.
    book.amend("asked", voice, answered);
    await this.follow(voice, answered);
    zidure.met.markFromEchoes(accountId, name);
    log("echo", "request_accepted_by_voice");
  }

  /** What holds of a profile, here or by what another device of the user says. */
  async follow(voice: string, sent: SentVoiceRequest | null): Promise<void> {
    if (sent) this.#sent.value.set(voice, sent);
    else this.#sent.value.delete(voice);
    this.app.changed();
    // A request that is on its way must not be told as a failure.
    await this.app.aside("zidure_save_fail", this.document.saved());
  }

  /** What has come of a request on this device, for all of the user's. */
  #keep(voice: string, sent: SentVoiceRequest | null): Promise<void> {
    return this.app.book.decided("asked", voice, sent as Json, () => this.follow(voice, sent));
  }

  /** Adds those of a backup. */
  async restore(stored: unknown): Promise<void> {
    const added = entriesOf(stored, readSent).filter(({ voice }) => !this.#sent.value.has(voice));
    if (added.length === 0) return;
    for (const one of added) this.#sent.value.set(one.voice, one);
    this.#sweep();
    await this.document.saved();
  }

  #byToken(token: string): SentVoiceRequest | undefined {
    return [...this.#sent.value.values()].find((sent) => sent.token === token);
  }

  /** Takes away requests that nobody has answered in time. */
  #sweep(): void {
    const now = this.app.connection.sharedNow;
    for (const [voice, { account, at }] of this.#sent.value)
      if (account === undefined && now - at > requestsLast) this.#forget(voice);
  }

  #forget(voice: string): void {
    this.#sent.value.delete(voice);
    this.document.save();
    this.app.book.forget("asked", voice);
  }
}
