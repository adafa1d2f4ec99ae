/*
 * Sorts the one-time codes that arrive over the relay. Those for a web purpose go to the website
 * part, those for the app's own gates go to `help.pass`, and the rest become a notice in the
 * official chat if their parts are plain enough. The log gets a short ticket id and the outcome,
 * never the code.
 */
import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";

/** The notice speaks in Velmura's name, so the relay may put nothing into it that could be a sentence or a link. */
const plainCode = /^[A-Za-z0-9-]{1,12}$/;
/**
 * "T-2" passes; "at evil.example" fails on its space and its dot.
 */
const plainTicket = /^[A-Za-z0-9-]{1,24}$/;

/**
 * Purposes with a wording of their own. Their notice doesn't name the ticket.
 */
const wishes = new Map([
  ["ticket", "open a support ticket"],
  ["feedback", "send feedback"],
  ["idea", "post a roadmap idea"],
  ["reply", "reply on a support or roadmap thread"],
]);

/** Takes the one-time codes that the support board sends over the relay. */
export class VerifyCodes extends Family {
  async onVerifyCode(event: Json): Promise<void> {
    const { help, log, verifyPrompts } = this.app;
    const [ticket = "", otp = "", purpose = "", gate = ""] = [
      event.ticket,
      event.otp,
      event.purpose,
      event.gate,
    ].map(asText);
    if (purpose.startsWith("web")) return this.app.website.onWebSigninEvent(event);
    // Notes the code and stops at a repeated one, so a second delivery neither shows another
    // notice nor reaches the pass.
    if (!verifyPrompts.noteVerifySeen(ticket, otp, event.until))
      return log("relay", "verify_code_dup", { ticket: shortId(ticket) });
    // `takeCode` gets the gate as well, since codes for gates that this device didn't open can
    // arrive too.
    if (purpose === "app") return log("relay", "verify_code_app", { taken: help.pass.takeCode(gate, otp) });
    const shown = await this.#show(otp, purpose, ticket);
    log("relay", "verify_code", { ticket: shortId(ticket), shown });
  }

  /** For a code that somebody asked for on the board's site. */
  async #show(otp: string, purpose: string, ticket: string): Promise<boolean> {
    const { board, conversations, messageStore, notices, officialChat, outgoing, program } = this.app;
    // Must come before the lookup, which might otherwise find no official chat.
    await officialChat.seedOfficialChat();
    const chat = conversations.byAccount(program.build.official.accountId);
    // The ticket is checked only if the purpose has no wording, because only then does the notice
    // quote it.
    if (!chat || !plainCode.test(otp) || !(wishes.has(purpose) || plainTicket.test(ticket))) return false;
    // Six characters are split for reading: "123456" becomes "123 456", while "77A7" stays whole.
    const code = otp.length === 6 ? `${otp.slice(0, 3)} ${otp.slice(3)}` : otp;
    outgoing.insertSystemNotice(chat, verifyNotice(code, purpose, ticket, board.host));
    // Counted before the redraw and the storing below, which both use the new number.
    chat.unread++;
    this.app.changed(chat);
    notices.maybeNotifyMessage(chat, program.lang.tx("Your verification code is in the :Velmura_Beta chat"));
    await messageStore.setUnread(chat.contact.id, chat.unread);
    return true;
  }
}

function verifyNotice(code: string, purpose: string, ticket: string, site: string): string {
  const wish = wishes.get(purpose);
  return wish
    ? `Someone on ${site} wants to ${wish} as this account. Code: ${code} — valid for 10 minutes. Type it there to go ahead. If that was not you, ignore this: nothing is posted without it, and we never ask for this code anywhere else.`
    : `Ticket ${ticket} on ${site} asks you to confirm this account. Code: ${code} — valid for 10 minutes. If you did not file that ticket, ignore this.`;
}
