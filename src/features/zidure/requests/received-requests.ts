import type { AppState } from "#core/hall.ts";
import { asInteger, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { fromBase64, unb64u } from "#crypto/primitives/encoding.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { voiceSeal } from "#crypto/zidure/voice-seal.ts";
import { voiceBoxKeyPair } from "#crypto/zidure/zidure-keys.ts";
import type { ZidureLetter } from "#features/messaging/receiving/zidure-letter.ts";
import { parseInvite, type VelmuraInvite } from "#features/people/invites/invite-link.ts";
import { isValidAccountId } from "#records/cards/contact-card.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Json, newMessage } from "#records/message.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { asWritten } from "#ui/language/lang-pack.ts";
import { Keeper, type Kept, type KeptDocument } from "../state/kept-document.ts";
import { listOf, time } from "../state/kept-forms.ts";
import { longestBlob, VoiceRequestCodec } from "./request-codec.ts";
import { VoiceRequest } from "./voice-request.ts";

const mostHeld = 200;

export interface AcceptedRequest {
  /** The user had this chat before. */
  readonly already?: boolean;
  readonly chat?: Conversation | undefined;
  /** Why it couldn't be accepted. */
  readonly error?: string;
}

/** Requests of people who ask the user to talk, under their @handle. Nobody is told what becomes of it until the user writes to them. */
export class ReceivedRequests extends Keeper {
  /** Replaced with each change, never changed in place. */
  readonly #received = this.document.keep("in", listOf(VoiceRequest.fromJson, VoiceRequest.toJson));
  readonly #seen: Kept<number>;

  constructor(
    app: AppState,
    document: KeptDocument,
    private readonly marks: KeptDocument,
  ) {
    super(app, document);
    this.#seen = marks.keep("req_seen", time);
  }

  /** The newest first. */
  get voiceRequests(): readonly VoiceRequest[] {
    return this.#received.value;
  }

  /** Some have come since the user has seen the list. */
  get requestsFresh(): boolean {
    return this.voiceRequests.some(({ at }) => at > this.#seen.value);
  }

  markRequestsSeen(): void {
    const newest = this.voiceRequests.reduce((latest, { at }) => Math.max(latest, at), this.#seen.value);
    if (newest === this.#seen.value) return;
    this.#seen.value = newest;
    this.marks.save();
    this.app.changed();
  }

  /** For a profile that was deleted then. */
  profileGone(until: number): void {
    this.#received.value = this.#received.value.filter(({ at }) => at > until);
  }

  /** Takes what the service has kept. What can't be looked into now, or has no room, stays there. */
  async take(items: readonly Readonly<Record<string, unknown>>[]): Promise<void> {
    const { clock, log, zidure } = this.app;
    const { inbox } = zidure;
    let count = 0;
    for (const item of items) {
      const id = inbox.idOf(item);
      if (!id) continue;
      if (!inbox.isHandled(id) && !this.#received.value.some((one) => one.id === id)) {
        const now = clock.now();
        const at = Math.max(0, Math.min(asInteger(item.at) ?? now, now));
        const request = await this.#check(id, asText(item.blob) ?? "", at);
        // Meanwhile the lock may have come, behind which nothing is kept in memory, or the profile was deleted.
        if (!this.document.isWritable || !zidure.profile.myVoice) return;
        if (request === "later" || (request && this.#received.value.length >= mostHeld)) continue;
        if (request && !this.#isBlocked(request)) {
          count++;
          this.#add(request);
        }
      }
      inbox.markHandled(id);
    }
    if (count === 0) return;
    log("echo", "requests_in", { n: count });
    this.app.changed();
  }

  /** What another device of the user has taken from the service and checked, and which request was answered there. */
  async takeTold({ accepted, answered, requests }: ZidureLetter): Promise<void> {
    const { inbox } = this.app.zidure;
    for (const request of requests.flatMap(readRequest)) {
      const { id, invite } = request;
      if (inbox.isHandled(id) || this.#isBlocked(request) || !this.#mayAsk(invite)) continue;
      if (this.#received.value.length >= mostHeld) break;
      this.#add(request);
      inbox.remember(id);
    }
    if (answered !== undefined) this.#drop(answered);
    for (const request of accepted ? readRequest(accepted.request) : []) {
      const isOpen = this.#received.value.some(({ id }) => id === request.id) || !inbox.isHandled(request.id);
      if (isOpen) await this.#followAccepted(request, accepted?.begun === true);
      this.#drop(request.id);
    }
  }

  /** The other device has told the person all that they need. */
  async #followAccepted(request: VoiceRequest, begun: boolean): Promise<void> {
    const { conversations, handles, incoming, invites, profile, zidure } = this.app;
    const invite = parseInvite(request.invite);
    if (!invite || !this.#mayAsk(request.invite)) return;
    const { accountId, handle, preAuth } = invite;
    const isNew = conversations.byAccount(accountId) === undefined;
    const chat = incoming.connectedConversationFor(accountId);
    if (isNew) {
      if (preAuth) invites.notePreAuthOut(accountId, preAuth);
      handles.hearHandle(accountId, handle);
      profile.toldElsewhere(accountId);
      if (begun) zidure.met.markFromEchoes(accountId, VoiceRequest.metAs(request));
    }
    await this.#noteInto(chat, request);
  }

  /** Of each sender, the last one counts. */
  #add(request: VoiceRequest): void {
    if (this.#received.value.some(({ at, pub }) => pub === request.pub && at > request.at)) return;
    const others = this.#received.value.filter(({ pub }) => pub !== request.pub);
    this.#received.value = [request, ...others].sort((one, other) => other.at - one.at);
  }

  async acceptVoiceRequest(request: VoiceRequest): Promise<AcceptedRequest> {
    const { contacts, conversations, groups, log, zidure } = this.app;
    const invite = parseInvite(request.invite);
    if (!invite) {
      await this.#close(request, { answered: request.id });
      return { error: "This request can no longer be used." };
    }
    const { accountId, handle, preAuth } = invite;
    // Whom the user knows from a group, they haven't met by this request, whose sender may be somebody else.
    const accepted = { request: VoiceRequest.toJson(request), begun: !groups.isFellow(accountId) };
    const known = conversations.byAccount(accountId);
    if (known) {
      this.app.requests.acceptRequest(known);
      await this.#noteInto(known, request);
      await this.#close(request, { accepted: { ...accepted, begun: false } });
      return { already: true, chat: known };
    }
    const error = await contacts.addContactFromInvite({ accountId, handle, preAuth });
    if (error) return { error };
    if (accepted.begun) zidure.met.markFromEchoes(accountId, VoiceRequest.metAs(request));
    log("echo", "request_accepted", { from: request.kind });
    const chat = conversations.byAccount(accountId);
    if (chat) await this.#noteInto(chat, request);
    await this.#close(request, { accepted });
    return { chat };
  }

  async rejectVoiceRequest(request: VoiceRequest): Promise<void> {
    this.app.log("echo", "request_rejected");
    await this.#close(request, { answered: request.id });
  }

  /** Blocks whoever has asked, so that what they ask later is dropped too. */
  async blockVoiceRequest(request: VoiceRequest): Promise<void> {
    await this.app.zidure.inbox.blockEchoKey(request.pub, VoiceRequest.metAs(request));
    this.app.log("echo", "request_blocked");
    await this.#close(request, { answered: request.id });
  }

  /** Forgets those of senders who are blocked. */
  dropBlocked(): void {
    this.#received.value = this.#received.value.filter((request) => !this.#isBlocked(request));
  }

  #isBlocked({ pub, voice }: VoiceRequest): boolean {
    return this.app.zidure.inbox.blocksAuthor({ pn: pub, voice });
  }

  #drop(id: string): void {
    this.#received.value = this.#received.value.filter((one) => one.id !== id);
    this.app.zidure.inbox.remember(id);
  }

  async #close({ id }: VoiceRequest, told: Json): Promise<void> {
    const { inbox } = this.app.zidure;
    this.#drop(id);
    inbox.markHandled(id);
    this.app.changed();
    await this.document.saved();
    this.app.aside("zidure_told_fail", inbox.tell(told));
    // The service may be out of reach for now, and hears of it later.
    void inbox.acknowledge();
  }

  /**
   * Nothing proves that the invite names the sender's own account, so the note is no message of the person in the chat, but a notice that
   * says who has written it.
   */
  async #noteInto(chat: Conversation, request: VoiceRequest): Promise<void> {
    const { clock, conversations, invites, messageStore, zidure } = this.app;
    const { accountId = "" } = chat.contact;
    const { preAuth } = parseInvite(request.invite) ?? {};
    // Whoever has asked may have deleted the chat since, and knows the answer by this.
    if (preAuth && zidure.met.echoesNameOf(accountId) === VoiceRequest.metAs(request))
      invites.notePreAuthOut(accountId, preAuth);
    const note = request.note.trim();
    const id = `echoreq:${request.id}`;
    if (!note || (await messageStore.messageRef(chat.contact.id, `local:${id}`))) return;
    const notice = `${asWritten(VoiceRequest.metAs(request))} wrote in a message request: ${asWritten(note)}`;
    await conversations.add(chat, newMessage(id, false, notice, clock.now(), { system: true }));
  }

  /** Nothing for what isn't a sound request of somebody who may ask. */
  async #check(id: string, blob: string, at: number): Promise<VoiceRequest | "later" | undefined> {
    const { formerKeys, zidure } = this.app;
    const { access, inbox, keys, profile } = zidure;
    const voice = profile.myVoiceId;
    const secret = keys.echoSecret;
    if (!voice || !secret) return "later";
    const sealed = orNone(() => unb64u(blob));
    if (!sealed || sealed.length > longestBlob) return undefined;
    // While the profile moves to new words, they are still sealed to the former ones.
    const secrets = [secret, ...formerKeys.all.map(({ echo }) => fromBase64(echo))];
    const opened = secrets
      .map((one) => voiceSeal.open(voiceBoxKeyPair(one), voice, sealed))
      .find((plain) => plain !== undefined);
    const request = opened && VoiceRequestCodec.decode(voice, opened, at, id);
    if (!request || inbox.blocksKey(request.pub) || keys.isMyVoiceKey(request.pub)) return undefined;
    if (!this.#mayAsk(request.invite)) return undefined;
    if (request.kind === "mark") {
      const echo = this.#knownEcho(request.echo ?? "");
      return { ...request, echoHandle: echo && PublicEcho.display(echo) };
    }
    try {
      // Asked over the @handle's own connection: right after a look into its inbox, any other would be known for the same person's.
      const found = (await access.voiceApi.voice(request.handle ?? ""))?.voice;
      // Anybody can write any handle into a request, but only its owner has the key.
      const isTheirs =
        found?.handle === request.handle &&
        found?.conductor === request.pub &&
        EchoPublicCrypto.voiceKeyOf(found) === request.pub;
      if (!found || !isTheirs || inbox.blocksVoice(found.id, found.line)) return undefined;
      const { avatar, handle, id, pav, title } = found;
      return { ...request, voice: { id, handle, title, pav, avatar } };
    } catch {
      return "later";
    }
  }

  #mayAsk(invite: string): boolean {
    const { blocks, relayAccountId } = this.app;
    const { accountId = "" }: Partial<VelmuraInvite> = parseInvite(invite) ?? {};
    return (
      invite.startsWith("velmura://") &&
      isValidAccountId(accountId) &&
      accountId !== relayAccountId &&
      !blocks.isBlocked(accountId)
    );
  }

  #knownEcho(id: string): PublicEcho | undefined {
    const { directory, follows, profile } = this.app.zidure;
    const mine = profile.myVoice?.id === id ? profile.myVoice : undefined;
    return follows.attuned.get(id) ?? mine ?? directory.echoDirectory.find((echo) => echo.id === id);
  }
}

function readRequest(json: unknown): VoiceRequest[] {
  const request = orNone(() => VoiceRequest.fromJson(json));
  return request ? [request] : [];
}
