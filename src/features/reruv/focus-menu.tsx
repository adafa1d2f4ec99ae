/*
 * Offers the actions for a whole notebook in a sheet and runs the one that was chosen. The sheet
 * closes with the action itself, so showFocusMenu needs no further lookup before it calls run.
 * Forwarding, sharing and exporting first read all entries through entriesOf, while clearing and
 * deleting first ask for a confirmation. Much can happen during these waits, which is why several
 * steps look at here.gone before they go on.
 */
import type { PageProps } from "#core/pages.ts";
import { exportTextToDevice } from "#features/media/saving/documents.ts";
import { shareText } from "#features/media/saving/media-actions.ts";
import { showForwardPickerMulti, sourcesOf } from "#features/sharing/forwarding/show-forward-picker.ts";
import type { Conversation } from "#records/conversation.ts";
import { canForward } from "#records/message.ts";
import { verbatim, type Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine, type SheetLineProps } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { focusTranscript } from "./transcript.ts";

interface FocusAction extends Pick<SheetLineProps, "danger" | "icon"> {
  label: string;
  run: (here: Place, notebook: Conversation, name: string) => Promise<unknown>;
}

/**
 * The functions are declared further down and can be named here because function declarations are
 * hoisted; as const arrows they would throw when the module loads. Each label is also the React
 * key of its line, so no two may be equal.
 */
const actions: readonly FocusAction[] = [
  { label: "Forward Reruv", icon: "forward", run: forward },
  { label: "Share Reruv", icon: "iosShare", run: share },
  { label: "Export Reruv", icon: "download", run: exportAsText },
  { label: "Clear Reruv", icon: "cleaningServices", danger: true, run: clear },
  { label: "Delete Reruv", icon: "deleteOutline", danger: true, run: remove },
];

/** What can be done with a whole notebook. */
export async function showFocusMenu(here: Place, notebook: Conversation): Promise<void> {
  const name = here.app.contacts.contactDisplay(notebook.contact);
  const look = { title: verbatim(name), menu: true };
  const chosen = await showVelmuraSheet<object, FocusAction>(here, FocusMenu, {}, look);
  // Nothing is chosen when the sheet closes without an answer. The name was read before the sheet
  // opened, so the action uses the one that stood in its title.
  if (chosen && !here.gone) await chosen.run(here, notebook, name);
}

function FocusMenu({ close }: PageProps<FocusAction>) {
  return actions.map((action) => <SheetLine key={action.label} {...action} onTap={() => close(action)} />);
}

/**
 * Forwards what may be forwarded and tells how many entries stay behind. Of 5 entries with 3
 * allowed, 2 are left: the plural notice appears, and the picker opens with the 3.
 */
async function forward(here: Place, notebook: Conversation): Promise<void> {
  const entries = await here.app.reruv.entriesOf(notebook);
  if (here.gone) return;
  const allowed = entries.filter(canForward);
  const left = entries.length - allowed.length;
  const inform = (words: Words) => showVelmuraSnack(here, words, { kind: "info" });
  // Ends before the picker, which would have nothing to send. An empty notebook ends here too.
  if (allowed.length === 0) return inform("Nothing in this Reruv can be forwarded.");
  if (left === 1) inform("One item stays behind — the person who sent it did not allow forwarding.");
  if (left > 1) inform(["{0} items stay behind — the people who sent them did not allow forwarding.", left]);
  await showForwardPickerMulti(here, sourcesOf(notebook, allowed));
}

/**
 * Shared by share and exportAsText, so both give out the same text.
 */
async function transcriptOf({ app }: Place, notebook: Conversation, name: string): Promise<string> {
  return focusTranscript(name, await app.reruv.entriesOf(notebook), app.program.build);
}

async function share(here: Place, notebook: Conversation, name: string): Promise<void> {
  const text = await transcriptOf(here, notebook, name);
  if (!here.gone) await shareText(here, text);
}

/**
 * The transcript carries the display name, but the file is named after the nickname, or "Reruv"
 * when that is empty or missing.
 */
async function exportAsText(here: Place, notebook: Conversation, name: string): Promise<void> {
  const text = await transcriptOf(here, notebook, name);
  await exportTextToDevice(
    here,
    `${notebook.contact.nickname || "Reruv"}.txt`,
    text,
    "Could not export this Reruv.",
  );
}

/**
 * The name is passed beside the sentence and not built into it, so the sentence stays one fixed
 * text to translate.
 */
async function clear(here: Place, notebook: Conversation, name: string): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "cleaningServices",
    title: "Clear this Reruv?",
    body: [
      "Everything filed into {0} is removed from this device. The Reruv itself stays, empty. The original messages in their own chats are untouched.",
      name,
    ],
    confirmLabel: "Clear",
    danger: true,
  });
  // Anything but a yes leaves the entries alone.
  if (sure) await here.app.conversations.clearChat(notebook);
}

/**
 * Differs from clear in that the notebook goes too, not just its entries.
 */
async function remove(here: Place, notebook: Conversation, name: string): Promise<void> {
  const sure = await velmuraConfirm(here, {
    icon: "deleteOutline",
    title: "Delete this Reruv?",
    body: [
      "{0} and everything filed into it go from this device. The original messages in their own chats are untouched. This cannot be undone.",
      name,
    ],
    confirmLabel: "Delete",
    danger: true,
  });
  if (sure) await here.app.conversations.deleteConversation(notebook);
}
