import { Door } from "#core/family.ts";
import { notKept } from "#features/messaging/sending/unsent-texts.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Contact, Conversation } from "#records/conversation.ts";
import { MediaAlbum } from "#records/media/media-album.ts";
import type { Message } from "#records/message.ts";
import type { Words } from "#ui/language/lang.ts";
import { bodyOf, type ChatNotice, lineOf, toldFor, withLine, withoutMessage } from "./chat-notice.ts";
import { DeliveryHealth } from "./delivery-health.ts";
import { NativeCardStore } from "./native-cards.ts";
import { securityId, wakeId } from "./push-service.ts";
import { messagePayload, takeResponse } from "./responses.ts";
import { bodyNow, type DueNotice, ScheduledNotices } from "./scheduled-notices.ts";
import { Wake } from "./wake.ts";

/** How long a line stays where screen readers find it. */
const spokenLasts = 5000;

interface SpokenLine {
  readonly id: number;
  readonly text: string;
}

/** What the host has told of arrives right after the window has joined. Later ones sound again. */
const creditLasts = 30_000;

/** Tells of new messages outside the window, and takes taps and answers on them. */
export class Notices extends Door {
  readonly health = new DeliveryHealth(this.app);
  readonly wake = new Wake(this.app);
  readonly cards = new NativeCardStore(this.app);
  readonly scheduled = new ScheduledNotices({
    platform: this.app.program.platform,
    lang: this.app.program.lang,
    push: this.app.program.push,
    secureStore: this.app.secureStore,
    slot: this.app.slot,
    showHere: (id, notice) => this.#showHere(id, notice),
  });
  /** What the system may not show, by its id. Each keeps its place, so that none changes under the user's hand. */
  readonly #due = new Map<string, DueNotice>();
  /** One for each chat, by the account that it is with, or by the id of a group. */
  #notices = new Map<string, ChatNotice>();
  /** Of how many messages the host has told already, by account, and since when that counts. */
  readonly #credits = new Map<string, { count: number; at: number }>();
  #sweeping: Promise<void> | undefined;
  #spoken: readonly SpokenLine[] = [];

  /** What has just arrived in the chat that the user sees, for those who hear it. */
  get spoken(): readonly SpokenLine[] {
    return this.#isHidden ? [] : this.#spoken;
  }

  /** Stays in the window until the user has opened or closed it. */
  get due(): { id: string; title: string; body: string } | undefined {
    const { clock, program } = this.app;
    const { lang } = program;
    const now = clock.now();
    const due = [...this.#due.values()].find(({ until = now }) => until >= now);
    if (!due || this.#isHidden) return undefined;
    return { id: due.id, title: lang.say(due.title), body: lang.say(bodyNow(due, now)) };
  }

  #showHere(id: string, notice?: DueNotice): void {
    if (notice) this.#due.set(id, notice);
    else this.#due.delete(id);
    this.app.changed();
  }

  async closeDue({ id }: Pick<DueNotice, "id">): Promise<void> {
    this.#showHere(id);
    await this.scheduled.noteSeen(id);
  }

  async openDue(notice: Pick<DueNotice, "id">): Promise<void> {
    await this.closeDue(notice);
    await takeResponse(this.app, { slot: this.app.slot, payload: notice.id });
  }

  /** What was due behind the lock may be read now. */
  override storeOpened(): void {
    this.app.aside("notif_due_fail", this.showDueNotices());
  }

  override storeClosed(): void {
    this.#due.clear();
    this.#spoken = [];
    this.clearAllMsgNotifs();
  }

  override stop(): void {
    this.clearAllMsgNotifs();
  }

  override joined(): void {
    this.#sweeping = this.app.aside("notif_sweep_fail", this.#sweepCards());
  }

  /** The user has the window before them again. */
  onAppResumed(): void {
    void this.health.refreshDeliveryHealth();
    this.app.aside("wake_trail_fail", this.wake.readWakeTrail());
    this.clearAllMsgNotifs();
    void this.app.program.push.cancelById(wakeId);
  }

  /** Whether names and texts must stay off the screen. */
  get #isHidden(): boolean {
    const { ended, quiet, start } = this.app;
    return start.isClosed || quiet.decoyActive || ended.aborted;
  }

  /** Not in the quiet session, where even a reminder without words would tell of the real account. */
  async showDueNotices(): Promise<void> {
    const { accountPin, ended, quiet, start } = this.app;
    if (start.bootstrapped && !quiet.decoyActive && !ended.aborted)
      await this.scheduled.showDue(() => this.#isHidden || accountPin.isRefused);
  }

  notifySecurity(title: Words, line: Words): void {
    const { lang, push } = this.app.program;
    if (!this.#isHidden) void push.showSecurityNotice(this.app.slot, lang.say(title), lang.say(line));
  }

  /** No alert waits for an answer any more. */
  withdrawSecurity(): void {
    void this.app.program.push.cancelById(securityId);
  }

  /** Tells of something in public. An echo has one notice, which the next one replaces. */
  notifyEcho(echo: string, title: string, body: string): void {
    const { program, settings, slot } = this.app;
    const isUnwanted = settings.notifyPolicy === "bg" && program.platform.front.inFront;
    if (this.#isHidden || settings.notifyPolicy === "off" || isUnwanted) return;
    const id = `echo:${echo}`;
    void program.push.showResilient("echo", { id, slot, payload: id, title, body }, () => !this.#isHidden);
  }

  /** Tells of something that was received or edited, unless the user sees it anyway or doesn't want to know. */
  maybeNotifyMessage(
    conversation: Conversation,
    text: string | undefined,
    { edit = false, wireId }: { edit?: boolean; wireId?: string | undefined } = {},
  ): void {
    const { chatSettings, connection, log, program, requests, safety, settings } = this.app;
    const { contact, group } = conversation;
    const chat = nameOf(contact);
    this.wake.noteWakeLanding(conversation);
    if (this.#isHidden || connection.eraseAt !== undefined) return;
    const isCovered = requests.waits(conversation) || safety.texts.isKeptFromSight(text ?? "");
    const words = isCovered ? undefined : text;
    this.speak(conversation, lineOf(program.lang, words, edit), wireId);
    if (!program.platform.notices.allowed) return;
    const why = this.#whyNot(contact.id);
    if (why) {
      log("notif", "suppressed", { why, from: shortId(chat) });
      return;
    }
    if (chatSettings.isMutedChat(contact.id) || !(contact.accountId || group)) return;

    if (!this.#notices.has(chat)) void program.push.cancelById(wakeId);
    const line = {
      wireId,
      text: lineOf(program.lang, settings.showMessagePreviews ? words : undefined, edit),
    };
    this.#update(conversation, withLine(this.#notices.get(chat), line, edit ? wireId : undefined));
  }

  /** Has a screen reader say what has come, also where notices are off: it tells of nothing that isn't on the screen. */
  speak(conversation: Conversation, words: string, wireId?: string): void {
    const { clock, contacts, navigation, program } = this.app;
    if (navigation.openChatId !== conversation.contact.id || !program.platform.front.inFront) return;
    // Somebody else's words may name a message of the user's.
    const isIt = (one: Message) => wireId !== undefined && !one.mine && one.wireId === wireId;
    const message = conversation.messages.findLast(isIt);
    const id = (this.#spoken.at(-1)?.id ?? 0) + 1;
    const line = { id, text: `${contacts.spokenWriter(conversation, message)}: ${words}` };
    const show = (lines: readonly SpokenLine[]) => {
      this.#spoken = lines;
      this.app.changed();
    };
    show([...this.#spoken, line]);
    clock.after(spokenLasts, () => show(this.#spoken.filter((one) => one !== line)));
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

  /** The message was taken back, or has had its time. The line that tells of its album stays for the others. */
  retractMsgNotif(conversation: Conversation, message: Message): void {
    const { wireId } = message;
    const notice = this.#notices.get(nameOf(conversation.contact));
    if (!notice || !wireId || !notice.lines.some((line) => line.wireId === wireId)) return;
    const album = MediaAlbum.membersOf(conversation.messages, message);
    const other = album.find((one) => one.wireId && one.wireId !== wireId)?.wireId;
    if (other) {
      this.#update(conversation, toldFor(notice, wireId, other));
      return;
    }
    this.app.media.arrivals.albumIsUntold(conversation, message);
    const left = withoutMessage(notice, wireId);
    if (left) this.#update(conversation, left);
    else this.clearMsgNotif(conversation);
    this.app.log("notif", "msg_retracted", { left: left?.count ?? 0 });
  }

  /** Does what the user chose on the notice of a chat. While the chats can't be read, it waits for them. */
  async handleMessageAction(
    action: string,
    chat: string,
    { input = "", jumpWire }: { input?: string | undefined; jumpWire?: string | undefined } = {},
  ): Promise<void> {
    const { conversations, log, navigation, readMarks, start, storeBoot } = this.app;
    await this.app.until(() => storeBoot.isOpen && storeBoot.storeSettled && !start.isClosed);
    if (this.#isHidden) return;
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
      if (!input.trim() || !(await this.#reply(conversation, input.trim()))) return;
    } else if (action !== "msg_read") return;
    readMarks.markRead(conversation);
    log("notif", `${action}_action`, { to });
  }

  /** False when it wasn't sent. It waits among the drafts then, and a notice that leads there says why. */
  async #reply(conversation: Conversation, text: string): Promise<boolean> {
    const { ended, groups, home, linkCards, log, program } = this.app;
    const { contact, group } = conversation;
    let why: string | undefined;
    try {
      if (await linkCards.sendMessageWithCard(conversation, text)) return true;
      why = group && groups.sending.refusalFor(group);
    } catch (error) {
      if (ended.aborted) return false;
      logError(log, "notif_reply_fail", error);
      why = notKept;
    }
    home.drafts.takeBack(contact.id, { text });
    const line = why && { wireId: undefined, text: program.lang.tx(why) };
    // Something new may have come meanwhile.
    if (line) this.#update(conversation, withLine(this.#notices.get(nameOf(contact)), line, undefined));
    return false;
  }

  /** What the host has told of without a window arrives now. */
  async #sweepCards(): Promise<void> {
    const { program, secureStore } = this.app;
    const told = await secureStore.nativeCredits.read();
    if (told.size === 0) return;
    this.#creditNative(told);
    for (const account of told.keys()) void program.push.cancelById(messagePayload(account));
    await secureStore.nativeCredits.remove();
  }

  #creditNative(told: ReadonlyMap<string, number>): void {
    for (const [account, count] of told) this.#credits.set(account, { count, at: this.app.clock.now() });
  }

  #takeNativeCredit(account: string): boolean {
    const credit = this.#credits.get(account);
    const isGood = credit !== undefined && this.app.clock.now() - credit.at < creditLasts;
    if (isGood && credit.count > 1) credit.count--;
    else this.#credits.delete(account);
    return isGood;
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
    const { avatarPhotos, contacts, log, program, settings, slot } = this.app;
    const chat = nameOf(contact);
    const from = shortId(chat);
    await this.#sweeping;
    if (!notice.heard && this.#takeNativeCredit(chat)) {
      notice.heard = true;
      log("notif", "msg_native_superseded", { from });
    }
    const picture = settings.showNotifAvatars
      ? await avatarPhotos.notifAvatarBytes(contact.accountId)
      : undefined;
    // Meanwhile the user may have read it or locked the chats, or there is more to tell.
    const isWanted = () => this.#notices.get(chat) === notice && !this.#isHidden;
    if (!isWanted()) return log("notif", "msg_stale_skip", { from });
    const { count, heard, jumpWire } = notice;
    const shown = await program.push.showNewMessage(
      {
        id: messagePayload(chat),
        slot,
        payload: messagePayload(chat, jumpWire),
        picture,
        silent: heard,
        title: contacts.contactDisplay(contact),
        body: bodyOf(notice, program.lang),
      },
      isWanted,
    );
    if (!shown) return;
    notice.heard = true;
    log("notif", heard ? "msg_reposted" : "msg_shown", { from, n: count, av: picture !== undefined });
  }

  #withdraw(chat: string): void {
    void this.app.program.push.cancelById(messagePayload(chat));
  }
}

/** Stays the same when the history gives the chat another id. */
function nameOf({ accountId, id }: Contact): string {
  return accountId ?? id;
}
