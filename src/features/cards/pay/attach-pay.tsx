/*
 * Opens a form for a payment request from within a chat and sends what was typed as a card. It
 * does nothing where requests aren't offered, and only explains itself in a group. The form starts
 * with the UPI id of the user's last request, which sendPayRequest stores each time it sends one.
 */
import type { Visit } from "#features/chat/visit.ts";
import { longestUpiId, readAmount } from "#records/cards/pay-request.ts";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { velmuraFormSheet } from "#ui/over/dialogs/form-sheet.tsx";
import type { Place } from "#ui/over/place.ts";
import { TextField } from "#ui/text/text-field.tsx";

/** Lets the user ask the other for money. */
export async function attachPay(here: Place, visit: Visit): Promise<void> {
  const { app, conversation, list } = visit;
  const { payments } = app.cards;
  if (!payments.upiOffered) return;
  // sendPayRequest would return silently for a group, so the user is told here, before typing
  // anything.
  if (conversation.group)
    return visit.snack("Payment requests are 1:1 for now — group split is on the roadmap");
  await velmuraFormSheet(here, {
    icon: "currencyRupee",
    title: "Request money",
    confirmLabel: "Request",
    initial: { amount: "", note: "", vpa: payments.myUpiVpa },
    // Each field passes on a copy of all the typed values with only its own replaced, so the
    // others survive a change.
    form: (typed, change) => (
      <>
        <TextField
          name="Amount"
          hint="Amount"
          leading={<Icon name="currencyRupee" size={18} />}
          keyboardType="decimal"
          autofocus
          plain
          value={typed.amount}
          onChange={(amount) => change({ ...typed, amount })}
        />
        <TextField
          name="What for? (optional)"
          hint="What for? (optional)"
          maxLength={60}
          value={typed.note}
          onChange={(note) => change({ ...typed, note })}
        />
        <TextField
          name="Your UPI ID (name@bank)"
          hint="Your UPI ID (name@bank)"
          keyboardType="email"
          maxLength={longestUpiId}
          plain
          value={typed.vpa}
          onChange={(vpa) => change({ ...typed, vpa })}
        />
      </>
    ),
    // Sent while the sheet is open, so that what was typed is still there when it can't be kept.
    async submit({ amount, note, vpa }) {
      const rupees = readAmount(amount);
      if (rupees === undefined || !vpa.includes("@")) return "Enter a valid amount and UPI ID";
      // The chat may have been left while the sheet was open; then nothing is sent.
      if (!visit.isOver) await payments.sendPayRequest(conversation, note.trim(), vpa.trim(), rupees);
      list.scrollToBottom();
      return undefined;
    },
  });
}
