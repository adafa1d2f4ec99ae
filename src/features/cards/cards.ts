/*
 * Gives the app one way in to its cards. Locations, payments and polls have objects of their own,
 * built on the same app, while a contact is encoded and sent right here.
 */
import { Door } from "#core/family.ts";
import type { ReplyRef } from "#features/media/sending/sending.ts";
import { encodeContactCard } from "#records/cards/contact-card.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import { Locations } from "./location/locations.ts";
import { Payments } from "./pay/payments.ts";
import { Polls } from "./poll/polls.ts";
import { sendCard } from "./send-card.ts";

/** Messages that are no words and no file: a contact, a payment request, a location, a poll. */
export class Cards extends Door {
  /**
   * This field and the two after it read this.app while the object is built, so Door has to
   * provide it before they run.
   */
  readonly locations = new Locations(this.app);
  readonly payments = new Payments(this.app);
  readonly polls = new Polls(this.app);

  async sendContactShare(
    conversation: Conversation,
    account: string,
    label: string,
    { reply }: { reply?: ReplyRef | undefined } = {},
  ): Promise<Message | undefined> {
    return sendCard(this.app, conversation, "contact", encodeContactCard({ account, label }), { reply });
  }
}
