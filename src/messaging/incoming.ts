/*
 * Takes envelopes from the relay in turn: the sender and inner envelope are brought out, the
 * session decrypts it, and the text becomes an unread message in the sender's chat. Repeats are
 * held back twice, by relay id before unsealing and by the envelope's hash before decryption. The
 * decrypted letter is handed over as a row beside the session and removed once its message is
 * inserted, so the order of these steps matters.
 */
import { Family } from "../app/family.ts";
import { asText, fromUtf8 } from "../crypto/encoding.ts";
import { orNone } from "../crypto/or-none.ts";
import { shaHex } from "../crypto/primitives.ts";
import { sealedSender } from "../crypto/sealed-sender.ts";
import { WireSeen } from "../net/wire-seen.ts";
import { relayAtMs } from "../people/presence-rules.ts";
import { shortId } from "../platform/log-text.ts";
import { Serial } from "../platform/serial.ts";
import { type Conversation, newConversation } from "../records/conversation.ts";
import { type Json, newMessage } from "../records/message.ts";
import { bodyOf, type KeptLetter, letterRow, writeLetter } from "./letter.ts";
import { RecentMap } from "./recent-map.ts";

/** An envelope whose sender is known, as far as the sealer says. */
interface Arrival {
  relayId: string | undefined;
  from: string;
  envelope: string;
  relayAt: number | undefined;
}

/** Opens what arrives and puts it where it belongs. */
export class Incoming extends Family {
  /** By the relay's ids. */
  readonly #recent = new RecentMap<true>(500);
  /**
   * By the envelope's hash, for a repeat that comes with another relay id or none.
   */
  readonly #seen = new WireSeen();
  readonly #order = new Serial();

  /** Settles once the envelope is dealt with. */
  handleIncoming(payload: Json): Promise<void> {
    // Run in turn, since two copies of one envelope could otherwise both pass the hash check while
    // the first is still being decrypted.
    return this.#order.run(async () => {
      const relayId = asText(payload.id);
      if (relayId !== undefined && this.#recent.has(relayId)) return this.#ack(relayId);
      if (relayId !== undefined) this.#recent.set(relayId, true);
      const arrival = await this.#unseal(payload, relayId);
      if (arrival) await this.#open(arrival);
    });
  }

  async #unseal({ from, ciphertext, at }: Json, relayId: string | undefined): Promise<Arrival | undefined> {
    let [sender, envelope] = [asText(from), asText(ciphertext)];
    if (envelope !== undefined && sealedSender.isSealed(envelope)) {
      const opened = await this.app.sealing.openSealed(envelope);
      if (!opened) this.app.log("security", "sealed_open_fail", { id: shortId(relayId) });
      // When the seal doesn't open, both become undefined and the check below ends it; the outer
      // sender isn't used instead.
      [sender, envelope] = [opened?.from, opened?.inner];
    }
    if (!sender || !envelope) return undefined;
    return { relayId, from: sender, envelope, relayAt: relayAtMs(at) };
  }

  async #open({ relayId, from, envelope, relayAt }: Arrival): Promise<void> {
    const { messageStore, sessions } = this.app;
    if (this.app.blocks.isBlocked(from)) return this.#ack(relayId);
    const hash = shaHex(envelope);
    if (this.#seen.wasOpened(hash)) return this.#ack(relayId);
    const letterOf = (body: Uint8Array): KeptLetter => ({
      from,
      relayAt,
      text: orNone(() => fromUtf8(body)) ?? "",
    });
    // Opening moves the ratchet on, so the plain letter is given along to be kept with the new
    // session state. Without a relay id there is no row.
    const { body } = await sessions.ratchetDecrypt(from, envelope, {
      alongside: (plain) => new Map(relayId ? [[letterRow(relayId), writeLetter(letterOf(plain))]] : []),
    });
    if (!body) return this.app.log("error", "decrypt_fail", { from: shortId(from) });
    this.#seen.opened(hash);
    this.#ack(relayId);
    await this.#place(letterOf(body));
    // Null takes the row away. If the insert in #place throws, this line isn't reached and the row
    // stays.
    if (relayId) await messageStore.saveSessions(new Map([[letterRow(relayId), null]]));
  }

  async #place({ from, text }: KeptLetter): Promise<void> {
    const { clock, messageStore, outgoing, receipts } = this.app;
    const body = bodyOf(text);
    if (typeof body?.text !== "string") return;
    const conversation = this.connectedConversationFor(from);
    const message = newMessage(outgoing.newIncomingId(), false, body.text, clock.now(), {
      wireId: asText(body.mid),
    });
    outgoing.placeMessage(conversation, message);
    // Raised before the insert, so that the same call writes message and count: with 2 unread, it
    // writes 3.
    conversation.unread++;
    await messageStore.insertMessage(conversation.contact.id, message, { unread: conversation.unread });
    this.app.changed(conversation);
    // Comes after the awaited insert, so a message whose insert failed gets no receipt.
    receipts.receiptOut(from, message.wireId);
  }

  #ack(relayId: string | undefined): void {
    if (relayId) this.app.relayChannel?.ack(relayId);
  }

  alreadyHaveWire(conversation: Conversation, wireId: string): boolean {
    return conversation.messages.some((message) => !message.mine && message.wireId === wireId);
  }

  /** The chat with this account; a new one when there is none. */
  connectedConversationFor(accountId: string): Conversation {
    // For account ab12cd34 a new chat has the id cab12cd34 and the nickname ab12cd. It enters the
    // list with no await before it, so the next call finds it even while the contact is being
    // written.
    const { clock, conversations, messageStore } = this.app;
    const known = conversations.byAccount(accountId);
    if (known) return known;
    const nickname = accountId.slice(0, 6);
    const contact = {
      ...{ id: `c${accountId}`, nickname, handle: `velmura:${nickname}`, online: false, accountId },
    };
    const conversation = newConversation(contact, clock.now(), []);
    conversations.all.unshift(conversation);
    this.app.aside("contact_fail", messageStore.upsertContact(contact));
    return conversation;
  }
}
