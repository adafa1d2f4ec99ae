/*
 * Decides what can be done with a chat, once for its row in the list and once for the menu in its
 * header. Both functions read the current state from the app, write each line as a condition
 * followed by the line itself, and let offered drop those that don't apply. They change nothing:
 * the value of a chosen line is looked up in the table of handlers on the side that asked. The
 * order in the arrays is the order on the screen.
 */
import type { AppState } from "#core/hall.ts";
import { disappearLabel } from "#features/messaging/chats/disappearing.ts";
import { circleChoice } from "#features/people/circles/show-circles.ts";
import { type Conversation, isFocus, isGroup } from "#records/conversation.ts";
import { isAdmin, isMember } from "#records/group.ts";
import { tr } from "#ui/language/tr.ts";
import type { MenuItem } from "#ui/over/popups/popup-menu.tsx";
import type { Choice } from "#ui/over/sheets/choice-sheet.tsx";
import type { RowAction } from "./chat-actions-sheet.tsx";
import type { MenuAction } from "./on-menu.ts";

/**
 * Shared by both lists, and therefore without a mark for danger: a Choice says it with danger, a
 * MenuItem with tone.
 */
const groupInfo = { value: "group_info", icon: "groups", label: "Group info" } as const;
const leaveGroup = { value: "leave", icon: "logout", label: "Leave group" } as const;

/** What a row of the list of chats offers. A notebook offers nothing. */
export function rowChoices(app: AppState, conversation: Conversation): Choice<RowAction>[] {
  const { blocks, chatSettings, contacts } = app;
  const { id, accountId } = conversation.contact;
  // The value is the same in both states because its handler toggles. Archive and unarchive need
  // two values, since their handlers set a fixed state.
  const star: Choice<RowAction> = chatSettings.isStarred(id)
    ? { value: "star", icon: "star", label: "Unstar" }
    : { value: "star", icon: "starOutline", label: "Star" };
  const circle = circleChoice(app, conversation);
  const mute = muteChoice(app, conversation);
  const remove = { value: "delete", icon: "deleteOutline", label: "Delete chat", danger: true } as const;
  // Has to come before the check for an account below: a group may have none, and would then offer
  // nothing.
  if (isGroup(conversation.contact)) {
    const leave = isMember(conversation.group, app.relayAccountId) && { ...leaveGroup, danger: true };
    // Only an admin gets this line, and only while the group has not ended.
    const follow =
      isAdmin(conversation.group, app.relayAccountId) &&
      !conversation.group?.ended &&
      ({ value: "varo", icon: "graphicEq", label: "Group follows a Varo" } as const);
    return offered<Choice<RowAction>>([groupInfo, star, circle, mute, follow, leave, remove]);
  }
  // Whatever is neither a group nor tied to an account ends here, notebooks among them.
  if (!accountId) return [];

  const official = contacts.isOfficial(accountId);
  const blocked = blocks.isBlocked(accountId);
  const archived = chatSettings.isArchived(accountId);
  // A blocked chat gets neither Archive nor Unarchive, whichever state it is in. The official chat
  // never gets Archive, but gets Unarchive if it is archived, so it can't be stuck there. For a
  // person who is blocked and archived, with nothing unread, what remains is star, name, circle,
  // mute, the block options and delete.
  return offered<Choice<RowAction>>([
    conversation.unread > 0 && { value: "read", icon: "doneAll", label: "Mark as read" },
    star,
    !official && { value: "rename", icon: "edit", label: "Edit name" },
    circle,
    mute,
    !blocked && !archived && !official && { value: "archive", icon: "archive", label: "Archive" },
    !blocked && archived && { value: "unarchive", icon: "unarchive", label: "Unarchive" },
    !blocked && { value: "data", icon: "photoLibrary", label: "Shared media" },
    !blocked && { value: "export", icon: "iosShare", label: "Export chat" },
    !official && { value: "block", icon: "block", label: blocked ? "Blocked · options" : "Block" },
    !official && remove,
  ]);
}

/** What the menu in the header of a chat offers. */
export function menuEntries(app: AppState, conversation: Conversation): MenuItem<MenuAction>[] {
  const { contact, group } = conversation;
  const { accountId } = contact;
  const inGroup = isGroup(contact);
  // The comparison with undefined also narrows accountId wherever isPerson is tested, which lets
  // protectEntry take it as a string.
  const isPerson = accountId !== undefined && !app.contacts.isOfficial(accountId);
  // Muting needs a group or an account, so a notebook doesn't get it. The map at the end puts the
  // accent tone before the entry's own fields, so an entry that names a tone, such as "danger",
  // keeps it.
  return offered<MenuItem<MenuAction>>([
    circleChoice(app, conversation),
    { value: "search", icon: "search", label: isFocus(contact) ? "Search Reruv" : "Search chat" },
    { value: "scrollto", icon: "today", label: "Scroll To" },
    { value: "data", icon: "storage", label: "Data" },
    isPerson && protectEntry(app, accountId),
    isPerson && { value: "presence", icon: "visibility", label: "Online & last seen" },
    app.groups.admin.groupCanSetDisappear(conversation) && disappearEntry(app, conversation),
    inGroup && { value: "clear", icon: "cleaningServices", label: tr("clear_chat") },
    inGroup && groupInfo,
    (inGroup || accountId !== undefined) && muteChoice(app, conversation),
    isMember(group, app.relayAccountId) && { ...leaveGroup, tone: "danger" },
    inGroup && { value: "delete", icon: "deleteOutline", label: tr("delete_chat"), tone: "danger" },
  ]).map((entry) => ({ tone: "accent", ...entry }));
}

/**
 * Typed as both kinds of line, because the row and the header menu share it.
 */
function muteChoice(
  { chatSettings }: AppState,
  { contact }: Conversation,
): Choice<"mute"> & MenuItem<"mute"> {
  return chatSettings.isMutedChat(contact.id)
    ? { value: "mute", icon: "notificationsActive", label: "Unmute notifications" }
    : { value: "mute", icon: "notificationsOff", label: "Mute notifications" };
}

/**
 * The label names what choosing it will do: while the protection is on, it reads "Enable Screen
 * Shot".
 */
function protectEntry({ protection }: AppState, accountId: string): MenuItem<"protect"> {
  return protection.protectedByMe.has(accountId)
    ? { value: "protect", icon: "shield", tone: "brand", label: "Enable Screen Shot" }
    : { value: "protect", icon: "shieldOutlined", label: "Disable Screen Shot" };
}

/**
 * Zero seconds means that no timer is set. With 3600 the label becomes "Disappearing: 1 hour".
 */
function disappearEntry({ disappearing }: AppState, { contact }: Conversation): MenuItem<"disappear"> {
  const seconds = disappearing.disappearForId(contact.id);
  return seconds > 0
    ? { value: "disappear", icon: "timer", tone: "brand", label: `Disappearing: ${disappearLabel(seconds)}` }
    : { value: "disappear", icon: "timerOutlined", label: "Disappearing messages" };
}

/**
 * Keeps the order. Lines are objects and thus truthy, so only the conditions that failed fall out,
 * and the type guard removes false and undefined from the result.
 */
function offered<Line>(lines: (Line | false | undefined)[]): Line[] {
  return lines.filter((line): line is Line => Boolean(line));
}
