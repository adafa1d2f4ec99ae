import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { Serial } from "#core/serial.ts";
import { shortId } from "#platform/log-text.ts";
import { type Conversation, isGroup, syncKeyFor, syncKeyOf } from "#records/conversation.ts";
import { KeptSet } from "#storage/kept-set.ts";
import { newItem } from "../sending/outbox/outbox-kinds.ts";

const mostStrangers = 1000;
/** Whoever asks on and on is told again so many milliseconds apart. */
const tellingPause = minute;

/** Asks people not to save or photograph what they are sent, and remembers who asked the same. */
export class Protection extends Family {
  /** People who are asked, by their accounts. */
  readonly protectedByMe = new KeptSet(this.app.secureStore.protectedByMe);
  /** The people for whom the user has chosen; the choice for all no longer counts for them. */
  readonly protectOverridden = new KeptSet(this.app.secureStore.protectOverridden);
  /** People who ask. */
  readonly protectedByPeer = new KeptSet(this.app.secureStore.protectedByPeer);
  /** Each choice for all goes by what the one before it has changed. */
  readonly #forAll = new Serial();
  readonly #toldAgain = new OncePer(this.app.clock, tellingPause);
  /** Who has asked too soon, by their accounts. */
  readonly #owed = new Set<string>();

  override async load(): Promise<void> {
    for (const set of this.#sets()) await set.load();
  }

  #sets(): KeptSet[] {
    return [this.protectedByMe, this.protectOverridden, this.protectedByPeer];
  }

  override storeOpened(): void {
    this.app.aside("nosave_migrate_fail", this.#migrateLegacyNoSave());
  }

  /** Messages that may not be saved were kept in a list before each said so itself. */
  async #migrateLegacyNoSave(): Promise<void> {
    const wires = await this.app.secureStore.noSave.read();
    if (wires.size === 0) return;
    const rows = await this.app.messageStore.migrateNoSaveWires([...wires]);
    if (rows > 0) this.app.log("trust", "nosave_migrated", { rows });
  }

  override async chatDeleted({ contact: { accountId } }: Conversation): Promise<void> {
    if (accountId) await Promise.all(this.#sets().map((set) => set.put(accountId, false)));
  }

  isProtectedByPeer(accountId: string | undefined): boolean {
    return this.protectedByPeer.has(accountId);
  }

  /** The other side's choice. */
  async notePeerAsks(accountId: string, on: boolean): Promise<void> {
    if (on && !this.mayAsk(accountId, this.protectedByPeer)) return;
    await this.protectedByPeer.put(accountId, on);
    this.app.log("trust", on ? "peer_protect_on" : "peer_protect_off", { from: shortId(accountId) });
    this.app.changed();
  }

  /**
   * Whether this account may ask for protection. Friends do so as soon as this device is new, which may not have their chats yet. Strangers
   * can say it too.
   */
  mayAsk(accountId: string, known: Iterable<string>): boolean {
    const { conversations, relayAccountId } = this.app;
    if (conversations.byAccount(accountId)) return true;
    const strangers = [...known].filter((one) => !conversations.byAccount(one));
    return accountId !== relayAccountId && strangers.length < mostStrangers;
  }

  /** Whether this chat must not be captured while it is shown. */
  shouldSecure({ contact }: Conversation): boolean {
    return this.isProtectedByPeer(contact.accountId);
  }

  /** This chat was photographed here. Whoever asked that nobody does so learns of it. */
  async notifyPeerOfScreenshot(conversation: Conversation): Promise<void> {
    const { accountId } = conversation.contact;
    if (!this.isProtectedByPeer(accountId)) return;
    this.app.log("trust", "sent_screenshot_alert", { acct: shortId(accountId) });
    await this.app.controls.queue(conversation, { op: "sshot" });
  }

  /** Done once it is on the disk: the user may open that chat only after the next start. */
  async noteScreenshot({ contact }: Conversation): Promise<void> {
    const { log, rows } = this.app;
    rows.photographed.set(contact.id, true);
    log("trust", "peer_screenshot", { from: shortId(contact.accountId) });
    this.app.changed();
    await rows.saved();
  }

  /** The chat has shown it. */
  clearScreenshotAlert({ contact }: Conversation): void {
    this.app.rows.photographed.delete(contact.id);
    this.app.changed();
  }

  async setProtectByHand(conversation: Conversation, on: boolean): Promise<void> {
    const { accountId } = conversation.contact;
    if (!accountId) return;
    await this.app.book.decided("protect", syncKeyOf(conversation) ?? "", on, async () => {
      await this.protectOverridden.put(accountId, true);
      await this.setProtectOutgoing(conversation, on);
    });
  }

  /** The user has chosen so on another device. The other side may have heard otherwise from this one since, and may hear it twice. */
  async follow(conversation: Conversation | undefined, on: boolean): Promise<void> {
    const { accountId } = conversation?.contact ?? {};
    if (!conversation || !accountId) return;
    await this.protectOverridden.put(accountId, true);
    if (this.protectedByMe.has(accountId) !== on) await this.setProtectOutgoing(conversation, on);
  }

  /** Tells the user's choice again, since another of their devices has told an older one. */
  tellAgain(conversation: Conversation): Promise<void> {
    return this.setProtectOutgoing(conversation, this.protectedByMe.has(conversation.contact.accountId));
  }

  /**
   * Has what the user chose for all people hold for everybody for whom they haven't chosen apart. Some may have a chat on this device
   * alone.
   */
  async followForAll(on: boolean): Promise<void> {
    await this.app.settings.set("protectDefault", on);
    await this.#forAll.run(() => this.#protect(this.#chatsThatFollow(on), on));
  }

  /**
   * For somebody who may have missed what the user asks of them, or no longer does: on a new device, in a session that broke, or while there was
   * no chat. It also says that their messages stay here as they were read, and how long those of the chat stay.
   */
  askAgain(account: string): void {
    if (this.#owed.has(account)) return;
    if (this.#toldAgain.take(account)) return void this.app.aside("protect_fail", this.#askAgain(account));
    this.#owed.add(account);
    this.app.clock.after(tellingPause, async () => {
      await this.app.storeBoot.whenOpen();
      this.#owed.delete(account);
      this.askAgain(account);
    });
  }

  async #askAgain(account: string): Promise<void> {
    const { book, conversations, disappearing, gate, originals, outbox } = this.app;
    const chat = conversations.byAccount(account)?.contact.id ?? "";
    const protects = this.protectedByMe.has(account);
    const wasChosen = book.last("protect", syncKeyFor(chat, account) ?? "") ?? book.last("protect", "");
    const asks = [
      (protects || (wasChosen && gate.admits(account))) && { op: "protect", on: protects },
      originals.keepsOriginalsFrom(account) && { op: "keeporig", on: true },
      disappearing.controlFor(chat),
    ];
    // In the line of the chat, behind which the user's next choice goes.
    await outbox.add(asks.flatMap((ctl) => (ctl ? newItem("control", { chat, to: account }, { ctl }) : [])));
  }

  /** For all people, but for those for whom the user has chosen one by one, and strangers who wait for an answer. */
  async setProtectAll(on: boolean): Promise<void> {
    const { book, conversations } = this.app;
    await book.decided("protect", "", on, () => this.followForAll(on));
    const event = on ? "protect_all_on" : "protect_all_off";
    this.app.log("trust", event, { n: conversations.all.length });
  }

  #chatsThatFollow(on: boolean): Conversation[] {
    return this.#chatsWithPeople().filter(
      ({ contact: { accountId } }) =>
        !this.protectOverridden.has(accountId) && this.protectedByMe.has(accountId) !== on,
    );
  }

  /** How many chats the choice for all is about, and how many of those are protected, by it or by hand. */
  coverage(): { chats: number; covered: number } {
    const chats = this.#chatsWithPeople();
    const covered = chats.filter(({ contact }) => this.protectedByMe.has(contact.accountId));
    return { chats: chats.length, covered: covered.length };
  }

  /** Chats with one person, without the requests that wait for an answer. */
  #chatsWithPeople(): Conversation[] {
    const { conversations, requests } = this.app;
    return conversations.all.filter(
      ({ contact }) => contact.accountId && !isGroup(contact) && !requests.isRequest(contact.accountId),
    );
  }

  /**
   * A new chat takes what was chosen for all: one with a stranger when they are let in, or they would be told. When that was on another
   * device (`isTold`), they are asked from there.
   */
  inheritProtectDefault(conversation: Conversation, { isTold = false } = {}): void {
    const { book, contacts, requests, settings } = this.app;
    const { accountId } = conversation.contact;
    if (!accountId || isGroup(conversation.contact) || contacts.isOfficial(accountId)) return;
    if (!settings.protectDefault || requests.isRequest(accountId)) return;
    if (this.protectOverridden.has(accountId) || this.protectedByMe.has(accountId)) return;
    if (book.last("protect", syncKeyOf(conversation) ?? "")) return;
    const asking = isTold
      ? this.protectedByMe.put(accountId, true)
      : this.setProtectOutgoing(conversation, true);
    this.app.aside("protect_fail", asking);
  }

  async setProtectOutgoing(conversation: Conversation, on: boolean): Promise<void> {
    if (conversation.contact.accountId) await this.#protect([conversation], on);
  }

  /**
   * Who is asked is on the disk first, and in one write. Otherwise a kill would leave chats that look protected to the user
   * while the others take pictures of them.
   */
  async #protect(conversations: Conversation[], on: boolean): Promise<void> {
    const asked = conversations.flatMap(({ contact: { accountId: to, id: chat } }) =>
      to ? { chat, to } : [],
    );
    await this.app.outbox.add(asked.map((one) => newItem("control", one, { ctl: { op: "protect", on } })));
    const accounts = asked.map(({ to }) => to);
    await this.protectedByMe.putAll(accounts, on);
    for (const id of accounts)
      this.app.log("trust", on ? "protect_on" : "protect_off", { acct: shortId(id) });
    this.app.changed();
  }
}
