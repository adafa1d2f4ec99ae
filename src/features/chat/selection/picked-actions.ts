/*
 * Defines the actions offered for the rows picked in a chat and carries out forwarding, sharing,
 * copying and deleting. Each handler reads the picked rows from the visit's selection and clears
 * them once it has something to do. The first three sort out what can't or may not leave and tell
 * the user through a note from picked-texts.ts; deleting asks first. Rows and messages are
 * different units here: an album is one row with several messages, which messagesOf unfolds.
 */
import { shareMediaMessages, shareText } from "#features/media/saving/media-actions.ts";
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import { showForwardPickerMulti } from "#features/sharing/forwarding/show-forward-picker.ts";
import { isFocus } from "#records/conversation.ts";
import { messagesOf } from "#records/media/media-album.ts";
import { canForward } from "#records/message.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import { verbatim } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { forwardKindOf } from "../bubble/actions/what-applies.ts";
import type { Visit } from "../visit.ts";
import { pickedTexts, pickedToShare, skipNote } from "./picked-texts.ts";
import { canReportIn, reportPicked } from "./report-picked.ts";

interface PickedAction {
  readonly id: string;
  readonly label: string;
  readonly icon: IconName;
  readonly danger?: boolean;
  readonly applies?: (visit: Visit) => boolean;
  /** An action that finds nothing to do keeps the selection, so that the user can change it. */
  readonly run: (here: Place, visit: Visit) => Promise<void>;
}

/** What can be done with the picked rows, in the order of the bar. A feature adds its own. */
export const pickedActions: readonly PickedAction[] = [
  { id: "forward", label: "Forward", icon: "forward", run: forwardPicked },
  { id: "share", label: "Share", icon: "iosShare", run: sharePicked },
  { id: "copy", label: "Copy", icon: "contentCopy", run: copyPicked },
  { id: "report", label: "Report", icon: "flagOutlined", applies: canReportIn, run: reportPicked },
  { id: "delete", label: "Delete for me", icon: "deleteSweepOutlined", danger: true, run: deletePicked },
];

async function forwardPicked(here: Place, { app, conversation, selection }: Visit): Promise<void> {
  const rows = selection.pickedRows;
  const suitable = rows.filter(({ message }) => forwardKindOf(message));
  // Two sieves, so that the note can tell the reasons apart. Of 5 rows with 4 of a suitable kind
  // and 3 allowed to go on, it counts 1 not allowed and 1 unsuitable.
  const taken = suitable.filter(({ message }) => canForward(message));
  const note = skipNote(
    "forwarded",
    suitable.length - taken.length,
    rows.length - suitable.length,
    app.program.lang,
  );
  // The note is missing here only when no row was picked at all, as any row left out gives a
  // reason.
  if (taken.length === 0)
    return showVelmuraSnack(here, note ? ["Nothing forwarded: {0}", note] : "Nothing here can be forwarded.");
  // The rows to forward are already held in taken, so the selection can go before the picker
  // opens.
  selection.clearPicks();
  if (note) showVelmuraSnack(here, verbatim(note));
  // The sieves look at the row's own message, but what is passed on is everything messagesOf finds
  // in the row, so an album travels as one item.
  await showForwardPickerMulti(
    here,
    taken.map((row) => ({ conversation, messages: messagesOf(row) })),
  );
}

async function sharePicked(here: Place, { app, selection }: Visit): Promise<void> {
  // Albums are unfolded before the sorting, so the note counts single messages, unlike the one for
  // forwarding, which counts rows.
  const messages = selection.pickedRows.flatMap(messagesOf);
  const { files, texts, note } = pickedToShare(messages, app.program.lang);
  if (files.length + texts.length === 0)
    return showVelmuraSnack(here, note ? ["Nothing shared: {0}", note] : "Nothing here can be shared.");
  selection.clearPicks();
  const text = texts.join("\n\n");
  // Without files the text goes out by itself; otherwise it accompanies them.
  if (files.length === 0) return shareText(here, text, note);
  await shareMediaMessages(here, files, text, note);
}

async function copyPicked(here: Place, { app, selection }: Visit): Promise<void> {
  const { lang, platform } = app.program;
  // Only the leading message of each row is read, so an album adds at most one text and counts
  // once in the note.
  const leads = selection.pickedRows.map(({ message }) => message);
  const { texts, note } = pickedTexts(leads, lang);
  if (texts.length === 0)
    return showVelmuraSnack(here, note ? ["Nothing copied: {0}", note] : "There is no text to copy.");
  // Copying comes before clearing: if it fails, the selection is still there for another try.
  await platform.desk.copy(texts.join("\n\n"));
  selection.clearPicks();
  const copied = lang.plural(texts.length, "Copied", `Copied ${texts.length} messages`);
  showVelmuraSnack(here, verbatim(note ? `${copied} · ${note}` : copied), { kind: "success" });
}

/** At once and for good: only a single message can be brought back. */
async function deletePicked(here: Place, { app, conversation, selection }: Visit): Promise<void> {
  // Counts rows, so an album is one in the title and in the snack, however many photos it holds.
  const count = selection.pickedRows.length;
  if (count === 0) return;
  const one = count === 1;
  const fate = isFocus(conversation.contact)
    ? `${one ? "It is" : "They are"} removed from this Reruv.`
    : `${one ? "It disappears" : "They disappear"} from this device only — the other person keeps their copy.`;
  // The extra part is awaited while the arguments are built, so the dialog opens only once it is
  // known what else would go.
  const confirmed = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: one ? "Delete for me?" : `Delete ${count} messages for me?`,
    body: `${fate} This cannot be undone.`,
    extra: await whatElseGoes(here, {
      chat: conversation.contact.id,
      messages: selection.pickedRows.flatMap(messagesOf),
    }),
    confirmLabel: "Delete",
    danger: true,
  });
  if (!confirmed) return;
  // An album may have grown while its user was asked.
  const messages = selection.pickedRows.flatMap(messagesOf);
  // The deletion is started first, the picks are cleared without waiting for it, and the snack
  // comes when it is done. The messages have to be gathered before the clearing, because they are
  // read from the picks.
  const deleted = app.conversations.deleteMessages(conversation, messages);
  selection.clearPicks();
  await deleted;
  showVelmuraSnack(here, one ? "Deleted for you" : `${count} deleted for you`, { kind: "success" });
}
