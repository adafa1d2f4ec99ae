import { Family } from "#core/family.ts";
import { nextTime } from "#features/messaging/receiving/control.ts";
import { countryOf } from "#platform/country.ts";
import { amountText, asPaid, decodePayRequest, encodePayRequest } from "#records/cards/pay-request.ts";
import type { Conversation } from "#records/conversation.ts";
import { changeable, type Message } from "#records/message.ts";
import { changeCard } from "../change-card.ts";
import { sendCard } from "../send-card.ts";

/** Requests for money, in chats of two. */
export class Payments extends Family {
  /** The UPI id of the user's last request. */
  myUpiVpa = "";

  override async load(): Promise<void> {
    this.myUpiVpa = (await this.app.secureStore.upiVpa.read()) ?? "";
  }

  /** Whether requests for payments are offered. UPI is India's; those that arrive are shown everywhere. */
  get upiOffered(): boolean {
    const { discovery, program } = this.app;
    return discovery.verify.indiaHint || countryOf(program.platform.device) === "IN";
  }

  async sendPayRequest(conversation: Conversation, note: string, vpa: string, rupees: number): Promise<void> {
    const { blocks, secureStore } = this.app;
    const amount = amountText(rupees);
    if (!amount || conversation.group || blocks.isBlocked(conversation.contact.accountId)) return;
    await secureStore.upiVpa.save(vpa);
    this.myUpiVpa = vpa;
    await sendCard(this.app, conversation, "pay", encodePayRequest({ vpa, amount, note, paid: false }));
  }

  /** Tells whoever has asked, and the user's other devices, that the user has paid. */
  async markPaid(conversation: Conversation, message: Message): Promise<void> {
    const { deleted, mediaKind, mine, text, wireId } = message;
    if (mediaKind !== "pay" || mine || deleted || !wireId || decodePayRequest(text).paid) return;
    const at = nextTime(this.app, undefined);
    const told = { op: "pay_done", at, siblings: true };
    await changeCard(this.app, conversation, message, asPaid(text), told, { name: changeable.paid, at });
    this.app.log("pay", "mark_paid_sent", { wire: wireId });
  }
}
