import { tooLong } from "#features/messaging/sending/unsent-texts.ts";
import { fitsEnvelope } from "#features/messaging/sending/wire-body.ts";
import { byUser } from "#records/message.ts";
import { plainClock } from "#ui/language/time-labels.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { Visit } from "../../visit.ts";

/**
 * Schedules the text in the field, with its reply and what its reader may not do with it, after a delay that the user picks. Other
 * options stay set.
 */
export async function sendLater(
  here: Place,
  { app, conversation, draft }: Visit,
  askSeconds: () => Promise<number | undefined>,
): Promise<void> {
  if (draft.isEmpty) return;
  const { oneShot, text } = draft;
  if (!fitsEnvelope(text)) return showVelmuraSnack(here, tooLong, { kind: "error" });
  const { armed, reply } = oneShot;
  const seconds = await askSeconds();
  if (seconds === undefined) return;
  const at = app.clock.now() + seconds * 1000;
  const { replyTo } = armed;
  const ra = replyTo?.mine ? byUser : (replyTo?.senderId ?? conversation.contact.accountId);
  const perms = app.outgoing.consumeSendPerms();
  try {
    await app.scheduled.scheduleSend(conversation, text, at, { perms, ...(reply && { ...reply, ra }) });
  } catch (error) {
    app.outgoing.giveBackSendPerms(perms);
    throw error;
  }
  // What was typed or armed while it was stored belongs to the next message.
  if (draft.text.startsWith(text)) draft.type(draft.text.slice(text.length));
  if (oneShot.armed.replyTo === replyTo) oneShot.arm({ replyTo: undefined });
  draft.focus();
  showVelmuraSnack(here, `Scheduled for ${plainClock(at)} — sends when the app is open.`);
}

/** Enough of a text to know it by. */
export function beginningOf(text: string): string {
  return text.replace(/^(.{60}).+/su, "$1…");
}
