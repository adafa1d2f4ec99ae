import { Family } from "#core/family.ts";
import { PlatformError } from "#platform/platform.ts";
import { greetingId, newMessage } from "#records/message.ts";
import { officialContactId, officialHandle, welcomeText } from "./official-account.ts";

const patience = 30_000;

/** The chat with the account that speaks for Velmura. Everybody has it. */
export class OfficialChat extends Family {
  #seeding: Promise<void> | undefined;

  override storeOpened(): Promise<void> {
    return this.seedOfficialChat();
  }

  override joined(): Promise<void> {
    return this.seedOfficialChat();
  }

  /** Puts the chat there, or mends what is known of the account. */
  async seedOfficialChat(): Promise<void> {
    if (!this.app.storeBoot.isOpen) return;
    this.#seeding ??= this.#seed().finally(() => {
      this.#seeding = undefined;
    });
    const seeding = this.#seeding;
    try {
      await this.app.clock.within(patience, () => seeding);
    } catch (error) {
      if (!(error instanceof PlatformError && error.code === "timeout")) throw error;
      // The seeding goes on by itself, and whoever waited for it may already find the chat.
      this.app.log("error", "official_seed_timeout");
    }
  }

  async #seed(): Promise<void> {
    const { conversations, contacts, handles, log, requests } = this.app;
    const { accountId: account } = this.app.program.build.official;
    if (!this.app.rows.isOpen) return;
    this.app.peerKeys.pinOfficialKey();
    handles.pinOfficialHandle(account);
    if (!contacts.verifiedPeers.has(account)) contacts.setVerified(account, true);
    if (!conversations.byAccount(account)) {
      await this.#begin(account);
      log("lifecycle", "official_seeded");
    } else await this.#rename(account);
    await requests.release(account);
    this.app.changed();
  }

  async #begin(accountId: string): Promise<void> {
    const { clock, conversations, messageStore, onboarding, quiet } = this.app;
    // A welcome that has only just come would give the quiet session away.
    const at = (quiet.decoyActive && onboarding.rulesNoticeAt) || clock.now();
    const name = { nickname: officialHandle, handle: officialHandle };
    const contact = { id: officialContactId, ...name, online: false, accountId };
    const greeting = newMessage(greetingId, false, welcomeText(this.app.discovery.verify), at);
    // Before its chat, which a program that ends in between would leave without a welcome for good.
    await messageStore.insertMessage(officialContactId, greeting);
    const chat = conversations.create(contact, { unread: quiet.decoyActive ? 0 : 1, sortTs: at });
    await conversations.add(chat, greeting);
  }

  /** Unless the user gave it another name. */
  async #rename(account: string): Promise<void> {
    const { contacts, conversations, log, messageStore } = this.app;
    for (const chat of conversations.all) {
      const { accountId, handle, id, nickname } = chat.contact;
      const named = nickname === officialHandle && handle === officialHandle;
      if (accountId !== account || named || contacts.renamedContacts.has(id)) continue;
      chat.contact = { ...chat.contact, nickname: officialHandle, handle: officialHandle };
      await messageStore.upsertContact(chat.contact, { unread: chat.unread });
      log("lifecycle", "official_renamed", { to: officialHandle });
    }
  }
}
