/*
 * Holds the menu of a message as one ordered list, in which each row has a test for whether it
 * applies and an action to run. menuRowsFor keeps the rows that are switched on and whose test
 * passes, in the order of the list. Copy, Pin and Pin for everyone each have two rows under one
 * key. Their tests exclude each other, so a menu has at most one of each pair, and one switch
 * governs both.
 */
import type { AppState } from "#core/hall.ts";
import { showOutcome } from "#features/groups/screens/group-questions.ts";
import { downloadDocumentToDevice } from "#features/media/saving/documents.ts";
import { copyMediaToClipboard, fitsClipboard } from "#features/media/saving/media-actions.ts";
import { isProvable } from "#features/people/reports/evidence.ts";
import { pingMessage } from "#features/pings/show-ping-sheet.ts";
import { showFocusPicker } from "#features/reruv/show-focus-picker.ts";
import { forwardBubble } from "#features/sharing/forwarding/show-forward-picker.ts";
import { canShareMessage, shareMessage } from "#features/sharing/message-share.ts";
import { isFocus, isSaved } from "#records/conversation.ts";
import { isAdmin } from "#records/group.ts";
import { canCopy, canForward, isSavable, type Message } from "#records/message.ts";
import type { Place } from "#ui/over/place.ts";
import type { Target } from "../../bubble-props.ts";
import { deleteOptions, runDelete } from "../delete.tsx";
import { editDialog } from "../edit.ts";
import { exportEvidence } from "../export-evidence.ts";
import { showMessageInfo } from "../info/message-info.tsx";
import {
  canEditMessage,
  canForwardNow,
  canTell,
  copyKindOf,
  type DeleteKey,
  deleteOptionsFor,
  shareMediaOf,
} from "../what-applies.ts";
import { type MessageMenuItem, menuItem } from "./menu-items.ts";

export interface MenuRow extends MessageMenuItem {
  readonly danger?: boolean;
  /**
   * Asked when the menu is built and not again before run, so run may meet a message that has
   * changed meanwhile.
   */
  readonly applies: (target: Target, app: AppState) => boolean;
  /** Called after the menu has closed. */
  readonly run: (here: Place, target: Target) => unknown;
}

/** The menu of a message, from top to bottom. A feature adds its row. */
const menuRows: readonly MenuRow[] = [
  {
    // Unlike the other rows, this one can't be switched off in the settings.
    key: "resend",
    label: "Resend",
    icon: "refresh",
    applies: ({ conversation, message }, app) =>
      app.redrive.canResendUndelivered(conversation, message) && canTell(app, conversation),
    run: ({ app }, { conversation, message }) => app.redrive.resendUndelivered(conversation, message),
  },
  { ...menuItem.reply, applies: () => true, run: (_, { message, onReply }) => onReply(message) },
  {
    ...menuItem.copy,
    // Marked text goes before the picture: with a selection this row gives way to the next.
    applies: ({ marked, message }) => !marked && copiesPicture(message),
    run: (here, { message }) => copyMediaToClipboard(here, message),
  },
  {
    ...menuItem.copy,
    // Marked text is enough by itself, without copyKindOf or canCopy being asked. Otherwise the
    // message must not be a picture for the row above, must have something to copy and must allow
    // it. The double negation turns the marked text into a boolean.
    applies: ({ marked, message }) =>
      !!marked || (!copiesPicture(message) && copyKindOf(message) && canCopy(message)),
    run: ({ app }, { marked, message }) => app.program.platform.desk.copy(marked || message.text),
  },
  {
    ...menuItem.edit,
    applies: ({ conversation, message }, app) =>
      canEditMessage(message, conversation) && canTell(app, conversation),
    run: editDialog,
  },
  { ...menuItem.forward, applies: ({ message }) => canForwardNow(message), run: forwardBubble },
  {
    ...menuItem.focus,
    // Asks canForward, where the Forward row asks canForwardNow, so the two can differ: a message
    // of the kind "pay" gets this row but not Forward.
    applies: ({ conversation: { contact }, message }) =>
      !isSaved(contact) &&
      !isFocus(contact) &&
      !message.viewOnce &&
      message.mediaKind !== "poll" &&
      canForward(message),
    run: showFocusPicker,
  },
  {
    ...menuItem.share,
    applies: ({ message }, app) => canShareMessage(app, message),
    run: (here, { conversation, message }) => shareMessage(here, conversation, message),
  },
  {
    ...menuItem.download,
    // givesFile includes the permission to save, so a message that forbids saving loses this row.
    applies: ({ message }) => givesFile(message) && message.mediaKind === "file",
    run: (here, { message }) => downloadDocumentToDevice(here, message),
  },
  pinRow(false),
  { ...pinRow(true), label: "Unpin", icon: "pushPin" },
  { ...menuItem.ping, applies: ({ message }) => !message.system, run: pingMessage },
  { ...groupPinRow(false), icon: "pushPinOutlined" },
  { ...groupPinRow(true), label: "Unpin for everyone" },
  {
    ...menuItem.info,
    applies: ({ conversation, message }) => !message.system && !isFocus(conversation.contact),
    run: showMessageInfo,
  },
  { ...menuItem.evidence, applies: offersEvidence, run: exportEvidence },
  deleteRow("me"),
  deleteRow("peer"),
  deleteRow("both"),
];

export function menuRowsFor(app: AppState, target: Target): MenuRow[] {
  return menuRows.filter(({ key, applies }) => app.settings.menuShows(key) && applies(target, app));
}

/**
 * Both are needed. A file that may not be saved counts as giving none, and Copy then turns to its
 * words.
 */
function givesFile(message: Message): boolean {
  return shareMediaOf(message) && isSavable(message);
}

/** Of any other file, "Copy" takes the caption. */
function copiesPicture(message: Message): boolean {
  return givesFile(message) && fitsClipboard(message);
}

/**
 * Called once with false and once with true. The row applies while the present state equals the
 * argument, so a message gets either Pin or Unpin. Both can share one action, as it toggles.
 */
function pinRow(pinned: boolean): MenuRow {
  return {
    ...menuItem.pin,
    applies: ({ conversation, message }, { messagePins }) =>
      !message.system && !message.viewOnce && messagePins.isPinned(conversation, message) === pinned,
    run: ({ app }, { conversation, message }) => app.messagePins.togglePin(conversation, message),
  };
}

function groupPinRow(pinned: boolean): MenuRow {
  return {
    ...menuItem.pin_all,
    // The pins are a list of wire ids, so a message without one can't be in it. The last
    // comparison is strict: without a group its left side is undefined, which equals neither true
    // nor false, and neither row shows.
    applies: ({ conversation: { group }, message: { system, wireId } }, { relayAccountId }) =>
      !system &&
      !!wireId &&
      isAdmin(group, relayAccountId) &&
      !group?.ended &&
      group?.pins.includes(wireId) === pinned,
    // Passes the state that is wanted, the opposite of the present one: the row made with false
    // sends true.
    run: (here, { conversation, message }) =>
      showOutcome(here, (admin) => admin.groupPin(conversation, message, !pinned)),
  };
}

/**
 * The key, label and icon come from deleteOptions. Each of the three rows asks deleteOptionsFor
 * for the whole list and looks for its own key.
 */
function deleteRow(key: DeleteKey): MenuRow {
  return {
    ...deleteOptions[key],
    applies: ({ conversation, message }, app) => deleteOptionsFor(app, conversation, message).includes(key),
    run: (here, target) => runDelete(here, target, key),
  };
}

function offersEvidence(
  { conversation: { contact, group }, message }: Target,
  { contacts }: AppState,
): boolean {
  // A message without media needs some text. A picture without a caption passes by its media kind.
  const saysSomething = message.mediaKind !== "none" || message.text !== "";
  // Leaves out focus chats, groups marked echo and chats with an official account.
  const isPrivate = !isFocus(contact) && !group?.echo && !contacts.isOfficial(contact.accountId);
  return isProvable(message) && saysSomething && isPrivate;
}
