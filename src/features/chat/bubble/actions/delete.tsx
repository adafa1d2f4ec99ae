/*
 * Deletes a message on this side, on the other or on both, after a question that names the
 * consequences. runDelete serves callers that know which; deleteFlowFor settles that first, with a
 * sheet where there is a choice, and then goes through runDelete as well. The user may leave while
 * the sheet or the question is open, so here.gone is checked after each, and the result is true
 * only if the deletion went ahead.
 */
import type { PageProps } from "#core/pages.ts";
import { type Extent, itemsOf, undoLasts } from "#features/messaging/messages/messages.ts";
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import { isFocus } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { Words } from "#ui/language/lang.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { SheetLine } from "#ui/over/sheets/sheet-line.tsx";
import { showVelmuraSheet } from "#ui/over/sheets/sheets.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import type { Target } from "../bubble-props.ts";
import styles from "./delete.module.css";
import { menuItem } from "./menu/menu-items.ts";
import { showGone } from "./show-gone.ts";
import { type DeleteKey, deleteOptionsFor } from "./what-applies.ts";

type Doomed = Pick<Target, "conversation" | "message">;

interface Question {
  title: string;
  body: string;
  /** Says who will keep a copy despite the deletion. */
  note?: Words | undefined;
}

/**
 * Icon and label are those of the message menu, but danger is set here: in the sheet, only the
 * deletion that reaches both sides is marked.
 */
export const deleteOptions = {
  me: { ...menuItem.delete_me, danger: false },
  peer: { ...menuItem.delete_peer, danger: false },
  both: { ...menuItem.delete_both, danger: true },
};

/** Asks, then deletes. `force` asks even if the user has turned the question off. True if it deleted. */
export async function runDelete(
  here: Place,
  doomed: Doomed,
  key: DeleteKey,
  { force = false, ...extent }: { force?: boolean } & Extent = {},
): Promise<boolean> {
  const { messages, outgoing } = here.app;
  const { conversation, message } = doomed;
  // The answer can come at once, if the question is turned off, or after a long wait, in which the
  // place may have gone. Then even a yes deletes nothing.
  if (!(await confirmDelete(here, doomed, key, { force, ...extent })) || here.gone) return false;
  // The group may have ended while the question was open. A notice in the chat says so.
  if (key !== "me" && outgoing.refusesIn(conversation)) return false;
  if (key === "peer") await messages.deleteForThem(conversation, message, extent);
  else if (key === "both") await messages.unsend(conversation, message, extent);
  else {
    await messages.deleteForMe(conversation, message, extent);
    const action = { label: "Undo", run: () => undo(here, message) };
    // The deletion stands even if the place has gone by now; only the snack is left out, and the
    // Undo with it.
    if (!here.gone) showVelmuraSnack(here, "Deleted for you", { action, duration: undoLasts });
  }
  return true;
}

async function undo(here: Place, message: Message): Promise<void> {
  // A false answer means that the message didn't come back, and the user is told so.
  if (!(await here.app.messages.undoDeleteForMe(message))) showGone(here);
}

/** For one item that is looked at by itself: the rest of its album stays. */
export async function deleteFlowFor(here: Place, doomed: Doomed): Promise<boolean> {
  const keys = deleteOptionsFor(here.app, doomed.conversation, doomed.message);
  const how = { title: "Delete message", menu: true };
  // With fewer than two options there is nothing to choose, and the message goes for the user
  // alone. A sheet closed without a choice gives undefined, which deletes nothing.
  const key =
    keys.length < 2
      ? "me"
      : await showVelmuraSheet<{ keys: DeleteKey[] }, DeleteKey>(here, Options, { keys }, how);
  // Here force makes the question come even where it is turned off, and single limits the deletion
  // to the item in view.
  return key !== undefined && !here.gone && runDelete(here, doomed, key, { force: true, single: true });
}

function Options({ keys, close }: { keys: DeleteKey[] } & PageProps<DeleteKey>) {
  return keys.map((key) => {
    const { icon, label, danger } = deleteOptions[key];
    return <SheetLine key={key} icon={icon} label={label} danger={danger} onTap={() => close(key)} />;
  });
}

function questionFor({ app }: Place, { conversation, message }: Doomed, key: DeleteKey): Question {
  if (key === "me")
    return {
      title: "Delete for me?",
      body: isFocus(conversation.contact)
        ? "It is removed from this Reruv. You get a moment to undo."
        : "It disappears from this device only — the other person keeps their copy. You get a moment to undo.",
    };
  // Asked only for deletions that reach the other side; with "me" the body already says that they
  // keep their copy.
  const note = app.originals.keepsOriginalNote(conversation, message);
  if (key === "peer")
    return {
      title: "Delete to Peer?",
      body: "Their copy is removed and yours stays. This cannot be undone, though a backup made earlier may still hold it.",
      note,
    };
  return {
    title: "Delete to Both?",
    body: "It is removed from your device and theirs. If they have already read it, you cannot unsee it for them. This cannot be undone, though a backup made earlier may still hold it.",
    note,
  };
}

async function confirmDelete(
  here: Place,
  doomed: Doomed,
  key: DeleteKey,
  { force, ...extent }: { force: boolean } & Extent,
): Promise<boolean> {
  const { app } = here;
  // Leaves before whatElseGoes is asked, so that work is spared when no question is shown.
  if (!force && !app.settings.confirmDeletes) return true;
  const { conversation, message } = doomed;
  const { note, ...question } = questionFor(here, doomed, key);
  // For "peer" this is false, which React draws as nothing: the user's own copy stays, so nothing
  // goes along with it.
  const elseGoes =
    key !== "peer" &&
    (await whatElseGoes(here, {
      chat: conversation.contact.id,
      messages: itemsOf(conversation, message, extent),
    }));
  // A plain variable is enough: the browser keeps the box's look, and the value is read once,
  // after the dialog has closed.
  let lastTime = false;
  // Under force the box is left out, because such a question comes whatever the setting says.
  const extra = (
    <>
      {note && <Text {...worded(note)} as="p" className={styles.note} data-testid="delete-kept-note" />}
      {elseGoes}
      {!force && (
        <label className={styles.box}>
          <input
            type="checkbox"
            onChange={({ target }) => {
              lastTime = target.checked;
            }}
          />
          <Text>Don’t ask me again</Text>
        </label>
      )}
    </>
  );
  const look = { icon: "deleteOutline", confirmLabel: "Delete", danger: true } as const;
  const confirmed = await velmuraConfirm(here, { ...question, ...look, extra });
  // Cancel forgets the tick. The setting is saved without being awaited, so the deletion doesn't
  // wait for it.
  if (confirmed && lastTime) app.aside("confirm_deletes_fail", app.settings.set("confirmDeletes", false));
  return confirmed;
}
