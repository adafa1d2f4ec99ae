/*
 * Turns a value chosen in an open chat into its action. onMenu looks the value up in one table,
 * which joins the handlers shared with the list to those that need the visit, and waits for the
 * handler to end. Handlers wrapped in withAccount do nothing in a chat without an account. The
 * switches store their new state first and then explain it in a notice, while clearing and
 * deleting ask first.
 */
import type { ReactNode } from "react";
import { callPerson } from "#features/calls/screen/call-buttons.tsx";
import { showChatPictureSheet } from "#features/media/chat-picture/chat-picture-sheet.tsx";
import { showSoundPicker } from "#features/media/sounds/sound-picker.ts";
import { whatElseGoes } from "#features/messaging/messages/what-else-goes.tsx";
import { SoundChoice } from "#features/notifications/sound-choice.ts";
import { openHandleAvatar } from "#features/people/pictures/open-avatar.ts";
import { showPresenceSheet } from "#features/people/presence/presence-sheet.tsx";
import { showReportSheet } from "#features/people/reports/show-report-sheet.ts";
import { openSafetyNumber } from "#features/security/safety-number/open-safety-number.ts";
import { tr } from "#ui/language/tr.ts";
import { velmuraConfirm } from "#ui/over/dialogs/dialogs.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { showDisappearingSheet } from "../composer/timers/disappearing-sheet.tsx";
import { showScrollToDatePicker } from "../search/date-sheet.tsx";
import { showSearchSheet } from "../search/search-sheet.tsx";
import type { Visit } from "../visit.ts";
import { type Actions, type Asked, chatActions, withAccount } from "./chat-actions.ts";
import { whatGoesWithChat } from "./confirm-delete.tsx";

/**
 * Some handlers need the open visit too, for its draft or its search hits, which a row in the list
 * can't give them.
 */
interface InChat extends Asked {
  visit: Visit;
}

const actions = {
  ...chatActions,
  // A quote that comes back from the picture is set up as a reply in this visit's draft.
  avatar: ({ here, conversation, visit }) =>
    openHandleAvatar(here, conversation, (quote) => visit.draft.armReply(quote)),
  call_audio: ({ here, conversation }) => callPerson(here, conversation, false),
  call_video: ({ here, conversation }) => callPerson(here, conversation, true),
  // Imported when it is chosen, so the code for paying isn't loaded with the menu.
  pay: async ({ here, visit }) => (await import("#features/cards/pay/attach-pay.tsx")).attachPay(here, visit),
  search: ({ here, visit }) => showSearchSheet(here, visit),
  scrollto: ({ here, visit }) => showScrollToDatePicker(here, visit),
  disappear: ({ here, conversation }) => showDisappearingSheet(here, conversation),
  chat_bg: ({ here, conversation }) => showChatPictureSheet(here, conversation),
  ringtone: withAccount(showRingtonePicker),
  verify: ({ here, conversation }) => openSafetyNumber(here, conversation),
  protect: withAccount(toggleProtection),
  abuse_warn: withAccount(({ app: { chatSettings } }, accountId) =>
    chatSettings.setSafetyWarnIn(accountId, !chatSettings.safetyWarnsIn(accountId)),
  ),
  delete_edit: withAccount(toggleDeleteEdit),
  gallery: withAccount(toggleGallery),
  presence: withAccount(({ here }, accountId) => showPresenceSheet(here, accountId)),
  clear: clearChat,
  report: ({ here, conversation }) => showReportSheet(here, conversation),
  delete: deleteChat,
} satisfies Actions<InChat>;

/**
 * Wider than what menuEntries lists: "gallery" and "verify", for instance, have handlers here but
 * no line there.
 */
export type MenuAction = keyof typeof actions;

/** Does what the user has chosen for the open chat. */
export async function onMenu(here: Place, visit: Visit, value: MenuAction): Promise<void> {
  // The app and the conversation come from the visit, so the action concerns the chat whose menu
  // was open.
  const { app, conversation } = visit;
  await actions[value]({ here, app, conversation, visit });
}

/** The sentences that explain a switch take a while to read. */
function showDone(here: Place, notice: string): void {
  // Fifty milliseconds for each character, but at least four seconds: 60 characters would give
  // 3000 and get 4000, while 200 get 10000. If the place has gone meanwhile, nothing is shown.
  if (!here.gone) showVelmuraSnack(here, notice, { duration: Math.max(4000, notice.length * 50) });
}

/**
 * A contact without an entry of their own counts as "default", whose label names the tone set for
 * this device.
 */
function showRingtonePicker({ here, app }: Asked, accountId: string): Promise<void> {
  return showSoundPicker(here, {
    kind: "ringtone",
    current: app.contacts.contactRingtones.get(accountId) ?? "default",
    subtitle: "Plays for calls from this :Handle. Hidden-identity callers always ring with the default tone.",
    defaultLabel: SoundChoice.label(app.calls.preferences.ringtone, "This device’s ringtone"),
    onChosen: (choice) => app.contacts.setContactRingtone(accountId, choice),
  });
}

async function toggleProtection({ here, app, conversation }: Asked, accountId: string): Promise<void> {
  // This is the state to reach, not the present one. The notice waits until it is stored, so a
  // failure doesn't announce a change that never happened.
  const on = !app.protection.protectedByMe.has(accountId);
  await app.protection.setProtectByHand(conversation, on);
  showDone(
    here,
    on
      ? "Screenshot protection on — their app is asked to block screenshots and screen recording. Velmura on a computer can’t block them and can’t notice all of them, and a camera can still photograph the screen."
      : "Screenshot protection off for this chat.",
  );
}

async function toggleDeleteEdit({ here, app, conversation }: Asked, accountId: string): Promise<void> {
  // Not negated, unlike the other switches: keeping originals means that Delete & Edit is off. If
  // they are kept now, on is true, and the peer's deletes and edits will count from here on.
  const on = app.originals.keepsOriginalsFrom(accountId);
  await app.originals.setPeerMayDeleteEdit(conversation, on);
  showDone(
    here,
    on
      ? "Delete & Edit on — their deletes and edits change your copy too."
      : "Delete & Edit off — you keep the original of what they send you. Their app tells them.",
  );
}

async function toggleGallery({ here, app }: Asked, accountId: string): Promise<void> {
  // The new state, taken before the write. Read afterwards, it would turn the notice round.
  const on = !app.chatSettings.savesToGallery(accountId);
  await app.chatSettings.setSaveToGalleryFor(accountId, on);
  showDone(
    here,
    on
      ? "On for this chat — what arrives here is copied into your Downloads folder."
      : "Off for this chat — what arrives here stays sealed inside Velmura.",
  );
}

async function clearChat(asked: InChat): Promise<void> {
  const { app, conversation, here, visit } = asked;
  const { contact } = conversation;
  // The inner await comes first: what else will go is gathered before the question opens. Anything
  // but a yes leaves both the hits and the messages alone.
  if (!(await confirm(asked, "clear_chat", await whatElseGoes(here, { chat: contact.id })))) return;
  // The hits belong to the visit and not to the stored chat, so clearing the messages alone would
  // leave the search bar pointing at what is gone.
  visit.hits.clearHits();
  await app.conversations.clearChat(conversation);
}

/**
 * The chat's page or pane closes by itself. Closing it here could hit another chat that the user has opened
 * meanwhile.
 */
async function deleteChat(asked: Asked): Promise<void> {
  const { app, conversation, here } = asked;
  // Unlike clearing, this question uses whatGoesWithChat, which for a person also says that they
  // leave the contacts.
  if (await confirm(asked, "delete_chat", await whatGoesWithChat(here, conversation)))
    await app.conversations.deleteConversation(conversation);
}

/**
 * The key of the body is built from what: "clear_chat" gives "clear_chat_confirm". Another value
 * for what needs a text under both keys, and an icon of its own, as anything but "clear_chat" gets
 * the bin.
 */
function confirm({ here }: Asked, what: "clear_chat" | "delete_chat", extra: ReactNode): Promise<boolean> {
  return velmuraConfirm(here, {
    icon: what === "clear_chat" ? "cleaningServices" : "deleteOutline",
    title: tr(what),
    body: tr(`${what}_confirm`),
    extra,
    confirmLabel: tr(what),
    cancelLabel: tr("cancel"),
    danger: true,
  });
}
