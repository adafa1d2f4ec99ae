import type { Conversation } from "#records/conversation.ts";
import type { Phone } from "./phone.ts";

/** Sets the quiet switch up with these chats, and this person to tell. */
export async function armQuietSwitch(
  { app }: Phone,
  shown: Conversation[],
  told?: Conversation,
): Promise<void> {
  await app.onboarding.markTourSeen();
  for (const { contact } of shown) await app.quiet.setDuressVisible(contact.id, true);
  await app.quiet.setDuressContact(told?.contact.id ?? "");
}

/** Switches, on whatever screen, and gives the alert its time. */
export async function switchOver(phone: Phone): Promise<void> {
  const switched = phone.app.quiet.switchDuress();
  await phone.clock.skip(5000);
  await switched;
  await phone.clock.settle();
}
