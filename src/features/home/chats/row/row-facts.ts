import type { AppState } from "#core/hall.ts";
import { shownWords } from "#features/safety/texts/shown-words.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import type { Message } from "#records/message.ts";
import type { Lang } from "#ui/language/lang.ts";
import { formatLastSeen, formatTime } from "#ui/language/time-labels.ts";
import type { Section } from "../chat-list.ts";

/** More than any row has room for; a long letter isn't laid out or read out for its first words. */
const longestLine = 200;

/** What the row of a chat says, in plain values. */
export function rowFacts(app: AppState, chat: Conversation, lang: Lang) {
  const { chatSettings, clock, contacts, home, peerKeys, presence, settings } = app;
  const { contact, group, messages, typing, unread } = chat;
  const { accountId, id } = contact;
  const call = group && app.calls.group.infoFor(group.id);
  const last = messages.at(-1) ?? chat.glimpse;
  // The chat has messages, and they aren't here.
  const isUnloaded = !last && !chat.historyComplete;
  const official = contacts.isOfficial(accountId);
  const online = presence.isOnline(contact);
  const showsPresence = settings.chatLine2 === "lastSeen" && !group && !official;
  const presenceLine = showsPresence ? lastSeenLine(app, contact, lang) : undefined;
  return {
    id,
    selected: home.pane?.id === id,
    name: contacts.contactDisplay(contact),
    official,
    verified: peerKeys.isVerified(accountId),
    starred: chatSettings.isStarred(id),
    circle: app.circles.circleForContact(id)?.name,
    muted: chatSettings.isMutedChat(id),
    call: call && (app.calls.group.gid === call.gid ? "In call" : "Call on"),
    callHasVideo: call?.video,
    time: last && formatTime(last.ts, clock.now(), lang),
    line2: presenceLine ?? (isUnloaded ? "" : line2(app, chat, last)),
    online,
    typing,
    unread,
  };
}

/** Empty for somebody who is online, since the mark before it says so. Nothing when it isn't known. */
function lastSeenLine({ connection, presence }: AppState, contact: Contact, lang: Lang): string | undefined {
  if (presence.isOnline(contact)) return "";
  const lastSeen = presence.presenceFor(contact.accountId)?.lastSeen;
  return lastSeen === undefined ? undefined : formatLastSeen(lastSeen, connection.sharedNow, lang);
}

export function line2(app: AppState, chat: Conversation, last: Message | undefined): string {
  const { lang } = app.program;
  if (!last) return lang.tx("Say hello 👋");
  const said = asLine(shownWords(app, chat, last));
  return last.mine ? lang.tx("You: {0}", said) : said;
}

export function asLine(text: string): string {
  return text.slice(0, longestLine).replace(/\r?\n/g, " ");
}

export type Filing = "archive" | "unarchive" | "unblock";

/** What pulling a row aside does: to the right it files the chat, to the left it deletes it. */
export function swipesOf(
  { contacts, settings }: AppState,
  { contact }: Conversation,
  section: Section,
): { filing: Filing | undefined; deletes: boolean } {
  const official = contacts.isOfficial(contact.accountId);
  const filing = section === "blocked" ? "unblock" : section === "archived" ? "unarchive" : "archive";
  // The official chat can't be archived. If it already is, it can be brought back whatever the swipe setting says.
  const files = official ? filing !== "archive" : settings.chatSwipe.has("archive");
  return { filing: files ? filing : undefined, deletes: !official && settings.chatSwipe.has("delete") };
}
