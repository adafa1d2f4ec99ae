import { Family } from "#core/family.ts";
import { errorText, shortId } from "#platform/log-text.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { bodyOf, type ChatNotice, lineOf, withLine, withoutMessage } from "./chat-notice.ts";

/** What a user can do with a notice. */
type NoticeAction = "open" | "msg_read" | "msg_reply";

/** Tells of new messages outside the window, and takes taps and answers on them. */
export class MessageNotices extends Family {
  /** The browser doesn't show any. */
  notifOff = false;
  /** One for each chat, by the account that it is with, or by the id of a group. */
  #notices = new Map<string, ChatNotice>();
  #asked = false;

  override load(): void {
    this.refreshDeliveryHealth();
  }

  /** Not before the tour, which explains what they are for. */
  override joined(): void {
    const { onboarded, tourSeen } = this.app.onboarding;
    if (!onboarded || !tourSeen || this.#asked) return;
    this.#asked = true;
    this.app.aside("notif_ask_fail", this.#ask());
  }

  override stop(): void {
    this.clearAllMsgNotifs();
  }

  /** Tells of something that was received or edited, unless the user sees it anyway or doesn't want to know. */
  maybeNotifyMessage(
    conversation: Conversation,
    text: string | undefined,
    { edit = false, wireId }: { edit?: boolean; wireId?: string | undefined } = {},
  ): void {
    const { chatSettings, connection, log, program, requests, settings } = this.app;
    const { contact, group } = conversation;
    const chat = nameOf(contact);
    if (!program.platform.notices.allowed || connection.eraseAt !== undefined) return;
    const why = this.#whyNot(contact.id);
    if (why) {
      log("notif", "suppressed", { why, from: shortId(chat) });
      return;
    }
    if (chatSettings.isMutedChat(contact.id) || !(contact.accountId || group)) return;

    const readable = settings.showMessagePreviews && !requests.isRequest(contact.accountId);
    const line = { wireId, text: lineOf(program.lang, readable ? text : undefined, edit) };
    this.#update(conversation, withLine(this.#notices.get(chat), line, edit ? wireId : undefined));
  }

  /** The user has seen what is in the chat. */
  clearMsgNotif({ contact }: Conversation): void {
    const chat = nameOf(contact);
    if (this.#notices.delete(chat)) this.#withdraw(chat);
  }

  override chatDeleted(chat: Conversation): void {
    this.clearMsgNotif(chat);
  }

  clearAllMsgNotifs(): void {
    const chats = [...this.#notices.keys()];
    this.#notices.clear();
    for (const chat of chats) this.#withdraw(chat);
  }

  /** The message was taken back, or has had its time. */
  retractMsgNotif(conversation: Conversation, wireId: string | undefined): void {
    const notice = this.#notices.get(nameOf(conversation.contact));
    if (!notice || !wireId || !notice.lines.some((line) => line.wireId === wireId)) return;
    const left = withoutMessage(notice, wireId);
    if (left) this.#update(conversation, left);
    else this.clearMsgNotif(conversation);
    this.app.log("notif", "msg_retracted", { left: left?.count ?? 0 });
  }

  /**
   * Does what the user chose on the notice of a chat. While the chats are still being loaded, or lie behind the lock,
   * it waits for them.
   */
  async handleMessageAction(
    action: NoticeAction,
    chat: string,
    { input = "", jumpWire }: { input?: string; jumpWire?: string | undefined } = {},
  ): Promise<void> {
    const { conversations, linkCards, log, navigation, readMarks, storeBoot } = this.app;
    await this.app.until(() => storeBoot.storeSettled);
    const conversation = conversations.byAccount(chat) ?? conversations.byId(chat);
    if (!conversation) return;
    const to = shortId(chat);
    this.clearMsgNotif(conversation);
    if (action === "open") {
      log("notif", "open_tap", { to });
      navigation.openChatAt(chat, { jumpWire });
      return;
    }
    if (action === "msg_reply") {
      if (!input.trim()) return;
      await linkCards.sendMessageWithCard(conversation, input);
    }
    readMarks.markRead(conversation);
    log("notif", `${action}_action`, { to });
  }

  /** For the tour. */
  async askNotificationPermission(): Promise<void> {
    const { log } = this.app;
    try {
      await this.#ask();
      log("notif", "tour_asked");
    } catch (error) {
      log("notif", "tour_ask_fail", { err: errorText(error) });
    }
  }

  /** The user may have changed it in the browser. */
  refreshDeliveryHealth(): void {
    const { can, notices } = this.app.program.platform;
    const off = can.notify && !notices.allowed;
    if (off === this.notifOff) return;
    this.notifOff = off;
    this.app.log("notif", "delivery_health", { notif: !off });
    this.app.changed();
  }

  async #ask(): Promise<void> {
    await this.app.program.platform.notices.ask();
    this.refreshDeliveryHealth();
  }

  #whyNot(chat: string): string | undefined {
    const { navigation, program, settings } = this.app;
    if (settings.notifyPolicy === "off") return "policy_off";
    if (!program.platform.front.inFront) return undefined;
    if (settings.notifyPolicy === "bg") return "resumed_bg_only";
    return navigation.openChatId === chat ? "active_chat" : undefined;
  }

  #update(conversation: Conversation, notice: ChatNotice): void {
    this.#notices.set(nameOf(conversation.contact), notice);
    this.app.aside("notif_fail", this.#show(conversation, notice));
  }

  async #show({ contact }: Conversation, notice: ChatNotice): Promise<void> {
    const { avatarPhotos, contacts, log, program, settings } = this.app;
    const chat = nameOf(contact);
    const from = shortId(chat);
    const picture = settings.showNotifAvatars
      ? await avatarPhotos.notifAvatarBytes(contact.accountId)
      : undefined;
    // Meanwhile the user may have read it, or there is more to tell.
    if (this.#notices.get(chat) !== notice) return log("notif", "msg_stale_skip", { from });
    const { count, heard, jumpWire } = notice;
    notice.heard = true;
    await program.platform.notices.show(
      {
        ...{ id: `msg:${chat}`, picture, silent: heard },
        title: contacts.contactDisplay(contact),
        body: bodyOf(notice, program.lang),
      },
      () => this.app.aside("notif_tap_fail", this.handleMessageAction("open", chat, { jumpWire })),
    );
    log("notif", heard ? "msg_reposted" : "msg_shown", { from, n: count, av: picture !== undefined });
  }

  #withdraw(chat: string): void {
    this.app.aside("notif_cancel_fail", this.app.program.platform.notices.cancel(`msg:${chat}`));
  }
}

/** Stays the same when the history gives the chat another id. */
function nameOf({ accountId, id }: Contact): string {
  return accountId ?? id;
}
