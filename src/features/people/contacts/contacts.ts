import { Family } from "#core/family.ts";
import { SerialByName } from "#core/serial.ts";
import { shortId } from "#platform/log-text.ts";
import { unlessOver } from "#platform/over.ts";
import { isValidAccountId } from "#records/cards/contact-card.ts";
import {
  type Contact,
  type Conversation,
  isFocus,
  isGroup,
  isSaved,
  newConversation,
} from "#records/conversation.ts";
import { callOnly, type Group, groupIdOf, membersExcept } from "#records/group.ts";
import type { Message } from "#records/message.ts";
import { isReservedName, reservedMessage } from "#records/zidure/reserved-names.ts";
import { diskIsFull } from "#ui/attempt.ts";
import type { VelmuraInvite } from "../invites/invite-link.ts";
import { meetAgain } from "./meet-again.ts";
import { isTakenName } from "./official-account.ts";

const answerLimit = 5000;

/** Somebody who can be mentioned in a chat. */
export interface MentionCandidate {
  account: string;
  handle: string;
}

/** The people the user knows, and what they are called here. */
export class Contacts extends Family {
  /** Chats whose name the user chose, which counts more than what the person is called. */
  readonly renamedContacts = this.app.rows.renamedContacts.all;
  /** Whose safety number the user has compared. */
  readonly verifiedPeers = this.app.rows.verified.all;
  contactRingtones = new Map<string, string>();
  readonly #meetings = new SerialByName();
  /** The user has another account than before, perhaps at a relay where they have been already. */
  #isNewHere = false;

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.contactRingtones = await secureStore.contactRingtones.read();
  }

  override accountReplaced(): void {
    this.#isNewHere = true;
  }

  override joined(): void {
    if (this.#isNewHere) this.app.aside("meet_again_fail", this.#recogniseAll());
    this.#isNewHere = false;
  }

  /** Whoever comes back to a relay finds their friends there under the ids that they had. */
  async #recogniseAll(): Promise<void> {
    const { conversations, peerDevices, rows, storeBoot } = this.app;
    await storeBoot.whenOpen();
    const { peerSigningKeys } = rows;
    const friends = new Set(
      conversations.all.map(({ contact: { accountId = "" } }) => peerSigningKeys.get(accountId)),
    );
    for (const [account, key] of [...peerSigningKeys.all]) {
      if (!friends.has(key) || conversations.byAccount(account)) continue;
      await peerDevices.bundles.get(account).catch(() => {});
      if (!peerDevices.gonePeers.has(account)) await this.recognise(account);
    }
  }

  /** Forgets a contact's ringtone with their chat: somebody who is added again begins with the usual one. */
  override async chatDeleted({ contact: { accountId = "" } }: Conversation): Promise<void> {
    if (this.contactRingtones.delete(accountId))
      await this.app.secureStore.contactRingtones.keep(this.contactRingtones);
  }

  /** The keys that the user has compared are the same. */
  override async metAgain(from: string, to: string): Promise<void> {
    const { handles, rows, secureStore } = this.app;
    if (rows.verified.delete(from)) rows.verified.set(to, true);
    handles.hearHandle(to, handles.peerHandles.get(from));
    const ringtone = this.contactRingtones.get(from);
    if (ringtone === undefined) return;
    this.contactRingtones.delete(from);
    this.contactRingtones.set(to, ringtone);
    await secureStore.contactRingtones.keep(this.contactRingtones);
  }

  /** Looks whether this account is somebody whom the user knew under one that the relay has no more. Gives whether that is news. */
  recognise(accountId: string): Promise<boolean> {
    return this.#meetings.run(accountId, () => meetAgain(this.app, accountId));
  }

  isOfficial(accountId: string | undefined): boolean {
    return accountId === this.app.program.build.official.accountId;
  }

  /** Returns the reason for the user if it fails. A label that somebody else has chosen isn't `byUser`. */
  async addContact(
    label: string,
    handle: string,
    accountId?: string,
    { byUser = true } = {},
  ): Promise<string | undefined> {
    const nickname = label.trim();
    // One person has one id, however it was typed.
    const id = accountId?.trim().toLowerCase();
    const refusal = this.#refusal(nickname, id);
    if (refusal) return refusal;
    if (id && byUser && (await this.#adoptLabelOnly(id, nickname))) return undefined;
    if (id && (await this.recognise(id))) return this.#welcomeBack(id, byUser ? nickname : "");

    const short = id?.slice(0, 6);
    const contact: Contact = {
      id: this.app.conversations.newChatId(),
      nickname: nickname || short || "New contact",
      handle: handle || `velmura:${short ?? "new…id"}`,
      online: false,
      accountId: id,
    };
    const problem = await this.#store(contact);
    if (problem) return problem;
    if (nickname) await this.#keepName(contact.id);
    this.app.changed();
    if (id) this.#introduce(id);
    return undefined;
  }

  async addContactFromInvite(invite: VelmuraInvite, nickname = ""): Promise<string | undefined> {
    const { accountId, handle, preAuth } = invite;
    if (await this.#isElsewhere(accountId)) return elsewhere;
    if (preAuth) this.app.invites.notePreAuthOut(accountId, preAuth);
    const problem = await this.addContact(nickname, "", accountId);
    if (!problem) this.app.handles.hearHandle(accountId, handle);
    return problem;
  }

  /** The relay has said that it knows no such account. Without an answer, the contact is added all the same. */
  async #isElsewhere(accountId: string): Promise<boolean> {
    if (!isValidAccountId(accountId) || this.hasContact(accountId)) return false;
    const { clock, ended, peerDevices, storeBoot } = this.app;
    await clock.within(answerLimit, () => peerDevices.bundles.get(accountId)).catch(() => {});
    // The lock may have closed the chats meanwhile.
    await this.app.until(() => storeBoot.storeSettled || ended.aborted);
    return peerDevices.gonePeers.has(accountId);
  }

  async renameContact(conversation: Conversation, name: string): Promise<string | undefined> {
    const nickname = name.trim();
    const { contact } = conversation;
    if (!nickname) return undefined;
    if (isTakenName(nickname, this.isOfficial(contact.accountId))) {
      this.app.log("security", "confusable_rename_refused");
      return reservedMessage(isFocus(contact) ? "Reruv name" : "contact name");
    }
    await this.app.messageStore.renameContact(contact.id, nickname);
    conversation.contact = { ...conversation.contact, nickname };
    await this.#keepName(contact.id);
    this.app.log("contact", "renamed");
    this.app.changed(conversation);
    return undefined;
  }

  /** The name under which a chat is listed. */
  contactDisplay(contact: Contact): string {
    const { id, nickname, accountId = "" } = contact;
    if (isGroup(contact)) {
      const group = this.app.groups.groupOf(groupIdOf(id) ?? "");
      return (group && this.callOnlyTitle(group)) ?? `::${nickname || "Group"}`;
    }
    const given = this.renamedContacts.has(id) && nickname;
    return (!given && this.app.handles.shown(accountId)) || (nickname && `:${nickname}`);
  }

  /**
   * The name of a contact for the middle of a sentence: without the sign of a :Handle. The nickname alone is only the beginning of an
   * account id for somebody whom the user hasn't named.
   */
  plainName(contact: Contact): string {
    return this.contactDisplay(contact).replace(/(^|, ):+/g, "$1");
  }

  /** A group that was made for a call has no name of its own, and is called by its members. */
  callOnlyTitle(group: Group): string | undefined {
    if ((group.flags & callOnly) === 0) return undefined;
    const others = membersExcept(group, this.app.relayAccountId).map((one) => this.groupSenderLabel(one));
    const more = others.length > 3 ? ` +${others.length - 3}` : "";
    return others.slice(0, 3).join(", ") + more || "Call";
  }

  /** What a member of a group is called there. */
  groupSenderLabel(accountId: string | undefined): string {
    if (!accountId) return "";
    const { conversations, handles, relayAccountId } = this.app;
    if (accountId === relayAccountId) return "You";
    const handle = handles.shown(accountId);
    if (handle) return handle;
    const contact = conversations.byAccount(accountId)?.contact;
    return contact?.nickname ? this.contactDisplay(contact) : accountId.slice(0, 6);
  }

  /** Who wrote a message, as its chat shows it: "You", ":anna", or in a notebook whoever wrote what was filed. */
  writerOf({ contact, group }: Conversation, { filedFromLabel, mine, senderId }: Partial<Message>): string {
    if (!mine) return group && senderId ? this.groupSenderLabel(senderId) : this.contactDisplay(contact);
    // What the user has filed of their own is labelled "You", in English.
    return filedFromLabel && filedFromLabel !== "You" ? filedFromLabel : this.app.program.lang.tx("You");
  }

  /** Who wrote a message, or whom the chat is with, as one says it: without the sign of a :Handle. */
  spokenWriter(conversation: Conversation, message: Partial<Message> = {}): string {
    return this.writerOf(conversation, message).replace(/^:+/, "");
  }

  /** Whether a message can be forwarded to them, or a group made with them. */
  isPickable({ contact, group }: Conversation): boolean {
    return !group && !isFocus(contact) && Boolean(contact.accountId) && !this.isOfficial(contact.accountId);
  }

  hasContact(accountId: string): boolean {
    return this.app.conversations.byAccount(accountId) !== undefined;
  }

  /** What others are told that a person is called: never the name that the user gave them. */
  contactCardLabel({ accountId = "" }: Contact): string {
    const handle = this.app.handles.peerHandles.get(accountId);
    if (handle && !isReservedName(handle)) return handle;
    return accountId.length < 6 ? "Contact" : accountId.slice(0, 6);
  }

  setVerified(accountId: string, on: boolean): void {
    if (on && this.app.rows.falseSigningKeys.has(accountId)) return;
    this.app.rows.verified.set(accountId, on || undefined);
    this.app.log("trust", on ? "verified" : "unverified");
    this.app.changed();
  }

  setContactRingtone(accountId: string, ringtone: string): void {
    if (ringtone === "default") this.contactRingtones.delete(accountId);
    else this.contactRingtones.set(accountId, ringtone);
    const { secureStore } = this.app;
    this.app.aside("ringtones_unsaved", secureStore.contactRingtones.keep(this.contactRingtones));
    this.app.changed();
  }

  mentionCandidates({ contact, group }: Conversation, prefix: string): MentionCandidate[] {
    const accounts = new Set(group ? group.members : [contact.accountId ?? ""]);
    accounts.delete(this.app.relayAccountId ?? "");
    return [...accounts]
      .map((account) => ({ account, handle: this.app.handles.peerHandles.get(account) ?? "" }))
      .filter(({ handle }) => handle !== "" && handle.toLowerCase().startsWith(prefix.toLowerCase()))
      .sort((a, b) => compare(a.handle.toLowerCase(), b.handle.toLowerCase()));
  }

  /** By handles in lower case, for what stands in a text. */
  mentionHandleToAccount(conversation: Conversation): Map<string, string> {
    const found = this.mentionCandidates(conversation, "").map(
      ({ account, handle }) => [handle.toLowerCase(), account] as const,
    );
    const { handles, relayAccountId } = this.app;
    const accounts = new Map(found);
    if (relayAccountId && handles.myHandle) accounts.set(handles.myHandle.toLowerCase(), relayAccountId);
    return accounts;
  }

  #refusal(nickname: string, id: string | undefined): string | undefined {
    const { log } = this.app;
    if (isTakenName(nickname, this.isOfficial(id))) {
      log("security", "confusable_rename_refused", { where: "add" });
      return "That name is reserved for official Velmura channels";
    }
    if (id === undefined) return undefined;
    if (!isValidAccountId(id)) {
      log("contact", "bad_id_blocked");
      return "That Account ID looks incomplete. Copy the full ID from the other device (Settings → Account → tap Your Account ID to copy).";
    }
    if (id === this.app.relayAccountId) {
      log("contact", "self_blocked");
      return "That’s your own Account ID — paste the other device’s ID.";
    }
    if (!this.hasContact(id)) return undefined;
    log("contact", "dup_blocked", { acct: shortId(id) });
    return alreadyThere;
  }

  /** A chat is listed at once, and goes again if it can't be kept. */
  async #store(contact: Contact): Promise<string | undefined> {
    const { clock, conversations, log, messageStore, protection, storeBoot } = this.app;
    const acct = shortId(contact.accountId);
    storeBoot.lastWriteError = "";
    const conversation = newConversation(contact, clock.now(), []);
    conversations.list(conversation);
    const standing = { sortTs: clock.now(), unread: 0 };
    const stored = await unlessOver(messageStore.upsertContactId(contact, standing));
    if (stored === contact.id) {
      log("contact", "added", { acct });
      protection.inheritProtectDefault(conversation);
      this.app.aside("book_fail", this.app.book.chatBegun(conversation));
      return undefined;
    }
    conversations.unlist(conversation);
    if (stored === undefined) log("error", "contact_add_unsaved", { acct });
    else {
      await conversations.reload();
      log("contact", "add_reconciled", { acct });
    }
    this.app.changed();
    if (stored !== undefined) return alreadyThere;
    return storeBoot.lastWriteError.includes("disk is full") ? diskIsFull : notSaved;
  }

  /** Gives why the name isn't taken. */
  async #welcomeBack(accountId: string, nickname: string): Promise<string | undefined> {
    const { conversations, requests } = this.app;
    const chat = conversations.byAccount(accountId);
    if (!chat) return undefined;
    requests.acceptRequest(chat);
    this.#introduce(accountId);
    return this.renameContact(chat, nickname);
  }

  /**
   * Earlier versions stored contacts by name alone. Such a contact gets the first account id that is added under
   * its name.
   */
  async #adoptLabelOnly(accountId: string, label: string): Promise<boolean> {
    const name = plain(label);
    const { clock, conversations, log, messageStore, protection } = this.app;
    const conversation = conversations.all.find(
      ({ contact, group }) =>
        !group && !contact.accountId && !isOwn(contact) && plain(contact.nickname) === name,
    );
    if (!name || !conversation) return false;
    const before = conversation.contact;
    conversations.reassign(conversation, {
      ...before,
      accountId,
      handle: `velmura:${accountId.slice(0, 6)}`,
    });
    const standing = { unread: conversation.unread, sortTs: clock.now() };
    if (!(await unlessOver(messageStore.upsertContact(conversation.contact, standing)))) {
      conversations.reassign(conversation, before);
      log("error", "adopt_unsaved", { acct: shortId(accountId) });
      return false;
    }
    protection.inheritProtectDefault(conversation);
    this.app.aside("book_fail", this.app.book.chatBegun(conversation));
    await this.#keepName(before.id);
    log("contact", "adopted_label_only", { acct: shortId(accountId) });
    this.app.changed(conversation);
    await this.#sendStranded(conversation);
    this.#introduce(accountId);
    return true;
  }

  /** Sends the texts that were written before the contact had an account id. */
  async #sendStranded(conversation: Conversation): Promise<void> {
    const { chatHistory, clock, messageStore } = this.app;
    await chatHistory.loadWindow(conversation);
    const stranded = conversation.messages.filter(isStranded);
    if (stranded.length === 0) return;
    for (const message of stranded) {
      // The old one goes only once the new one is kept.
      const { forwardHops: fwdHops, linkPreview, perms, replyToText, replyToWire, text, viewOnce } = message;
      const options = { fwdHops, linkPreview, perms, replyToText, replyToWire, viewOnce };
      if (!(await this.app.outgoing.sendMessage(conversation, text, options))) return;
      this.app.conversations.takeOut(conversation, (one) => one === message);
      this.app.changed(conversation);
      await messageStore.deleteMessage(conversation.contact.id, message.id, clock.now());
    }
    this.app.log("msg", "stranded_resent", { n: stranded.length });
  }

  #introduce(accountId: string): void {
    const { avatars, book, devices, groups, profile } = this.app;
    this.app.aside("book_fail", book.decided("answered", accountId, true));
    this.app.aside("group_welcome_fail", groups.welcome.lookBack());
    this.app.aside("device_list_fail", devices.broadcastDeviceList({ toPeer: accountId }));
    if (avatars.hasAvatar) this.app.aside("profile_fail", profile.sendAvatarTo(accountId));
    avatars.peers.catchUp(accountId);
  }

  async #keepName(contact: string): Promise<void> {
    this.app.rows.renamedContacts.set(contact, true);
    this.app.handles.namesChanged();
    await this.app.rows.saved();
  }
}

const elsewhere =
  "Your relay doesn’t know the account that you want to add, so no message could reach it. You both need to use the same relay.";
export const notSaved = "Could not save this contact yet — please try again in a moment.";
const alreadyThere = "You already have a chat with this contact.";

function isStranded({ mine, deleted, wireId, status, mediaKind, text }: Message): boolean {
  return mine && !deleted && !wireId && status === "sending" && mediaKind === "none" && text.trim() !== "";
}

/** Notebooks and the notes to oneself, which aren't people. */
function isOwn(contact: Contact): boolean {
  return isFocus(contact) || isSaved(contact);
}

function plain(name: string): string {
  return name.trim().toLowerCase();
}

function compare(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
