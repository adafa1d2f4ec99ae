import { Family } from "#core/family.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Moment } from "#records/last-change.ts";
import type { Message } from "#records/message.ts";
import { KeptSet } from "#storage/kept-set.ts";
import type { Words } from "#ui/language/lang.ts";
import { nextTime } from "../receiving/control.ts";

/** Who may change or take back what was read already, here and at the other side. */
export class Originals extends Family {
  /** People whose messages stay here as they were read. By accounts. */
  readonly keepOriginals = new KeptSet(this.app.secureStore.keepOriginals);
  /** People with whom the user's own messages do. */
  readonly peersKeepOriginals = new KeptSet(this.app.secureStore.peersKeepOriginals);

  override async load(): Promise<void> {
    await this.keepOriginals.load();
    await this.peersKeepOriginals.load();
  }

  keepsOriginalsFrom(accountId: string | undefined): boolean {
    return this.keepOriginals.has(accountId);
  }

  keepsOriginalOf(accountId: string | undefined, { seenAt }: Pick<Message, "seenAt">): boolean {
    return seenAt !== undefined && this.keepsOriginalsFrom(accountId);
  }

  /** The user's choice, made here or on another device. */
  async putKeepOriginals(accountId: string, on: boolean): Promise<void> {
    if (!(await this.keepOriginals.put(accountId, on))) return;
    this.app.log("trust", on ? "keep_originals_on" : "keep_originals_off", { acct: shortId(accountId) });
    this.app.changed();
  }

  /** Whether what the other side takes back or changes is gone here too. They are told. */
  async setPeerMayDeleteEdit(conversation: Conversation, may: boolean): Promise<void> {
    const { accountId } = conversation.contact;
    const { book, contacts, controls } = this.app;
    if (!accountId || contacts.isOfficial(accountId)) return;
    const at = nextTime(this.app, book.last("originals", accountId)?.at);
    // Told first: they would believe that their message is gone, and it would still be here.
    await controls.queue(conversation, { op: "keeporig", on: !may, at }, { siblings: true });
    await this.followKeepOriginals(accountId, !may, { at });
  }

  /**
   * Follows a choice that the user has made, here or on another device. One that comes late has reached the other side meanwhile, so they are
   * told again what holds.
   */
  async followKeepOriginals(accountId: string, on: boolean, { at }: Moment): Promise<void> {
    const last = this.app.book.last("originals", accountId);
    if (last && last.at > at) {
      const holds = last.value === true;
      const ctl = { op: "keeporig", on: holds, at: last.at };
      if (on !== holds) await this.app.controls.queueAll([{ to: accountId, ctl }]);
      return;
    }
    await this.putKeepOriginals(accountId, on);
    this.app.book.heard("originals", accountId, on || null, at);
  }

  /** The other side's choice. */
  async notePeerKeeps(accountId: string, on: boolean): Promise<void> {
    if (on && !this.app.protection.mayAsk(accountId, this.peersKeepOriginals)) return;
    if (!(await this.peersKeepOriginals.put(accountId, on))) return;
    const event = on ? "peer_keeps_originals" : "peer_keeps_originals_off";
    this.app.log("trust", event, { acct: shortId(accountId) });
    this.app.changed();
  }

  /** Tells who still has an own message as it was, before the user changes it or takes it back. */
  keepsOriginalNote(conversation: Conversation, { readAt, status }: Message): Words | undefined {
    if (readAt === undefined && status !== "read") return undefined;
    const names = this.#keepersIn(conversation);
    if (names.length === 0) return undefined;
    return names.length === 1
      ? ["{0} keeps the original of messages you send them, so their copy stays as it was.", ...names]
      : [
          "{0} keep the original of messages you send them, so their copies stay as they were.",
          names.join(", "),
        ];
  }

  #keepersIn({ contact, group }: Conversation): string[] {
    const { contacts, relayAccountId } = this.app;
    if (!group)
      return this.peersKeepOriginals.has(contact.accountId) ? [contacts.contactDisplay(contact)] : [];
    return group.members
      .filter((account) => account !== relayAccountId && this.peersKeepOriginals.has(account))
      .map((account) => contacts.groupSenderLabel(account));
  }
}
