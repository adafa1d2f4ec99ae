import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";
import type { SendOptions } from "./fan-out.ts";
import type { Keep } from "./outbox/outbox.ts";
import { addresseeOf, newItem } from "./outbox/outbox-kinds.ts";
import { bodyBytes } from "./wire-body.ts";

/** How long a message that was taken back before it came is waited for. */
const deletedAheadLasts = 600_000;

export interface QueueOptions {
  /** The user's other devices do the same. In a group they always do. */
  siblings?: boolean;
  /** Writes what the control tells of together with it. Also called where there is nobody to tell. */
  keep?: Keep | undefined;
}

/** A control for one person, which needs no chat. */
export interface DirectControl {
  to: string;
  ctl: Json;
  /** Until it has left, `outbox.withdraw("", wire)` takes it out. */
  wire?: string;
  /** It also goes to somebody who is blocked, or whose chat is deleted. */
  takesBack?: boolean;
}

/** What is sent beside messages: edits, reactions, receipts, typing and the like. */
export class Controls extends Family {
  /** Somebody has photographed a chat that should be kept from that. */
  screenshotAlert: string | undefined;
  /** With which people seal the previews of what they send here. */
  readonly peerNpks = this.app.rows.peerNpks.all;
  /** Until when, by account and wire id. */
  readonly #deletedAhead = new RecentMap<number>(256);

  /**
   * Tells the other side what the user has decided, through the outbox: it arrives, and in order. Done once it is on the
   * disk, and fails when it can't be kept.
   */
  async queue(conversation: Conversation, ctl: Json, { siblings, keep }: QueueOptions = {}): Promise<void> {
    const [chat, to] = [conversation.contact.id, addresseeOf(conversation)];
    if (to === undefined) return void (await keep?.([]));
    const kind = ctl.op === "unsend" ? "unsend" : "control";
    await this.app.outbox.add(
      [newItem(kind, { chat, to, wire: asText(ctl.target) }, { ctl, siblings })],
      keep,
    );
  }

  /** Queues all of these, or none of them. What one person is told so keeps its order, whatever becomes of their chat. */
  async queueAll(all: readonly DirectControl[]): Promise<void> {
    const itemOf = ({ ctl, takesBack, to, wire }: DirectControl) =>
      newItem(takesBack ? "unsend" : "control", { chat: "", to, wire }, { ctl });
    if (all.length > 0) await this.app.outbox.add(all.map(itemOf));
  }

  /** Tells the other side what may get lost; nothing happens in a chat with nobody on the other side. */
  async sendControl(conversation: Conversation, ctl: Json, options?: SendOptions): Promise<void> {
    const peer = conversation.contact.accountId;
    if (conversation.group)
      await this.app.groups.sending.sendGroupControl(conversation.group.id, ctl, options);
    else if (peer) await this.sendControlTo(peer, ctl, options);
  }

  /** The same for an account, with which there may be no chat. Gives whether an envelope was made. */
  async sendControlTo(peer: string, ctl: Json, options?: SendOptions): Promise<boolean> {
    const { fanOut, gate } = this.app;
    return fanOut.pass(peer, bodyBytes(gate.controlBody(peer, ctl)), options);
  }

  /** For what must not leave late: the channel neither keeps it for the next connection nor repeats it. */
  async sendNowOrNever({ contact, group }: Conversation, ctl: Json, options: SendOptions): Promise<void> {
    const { fanOut, gate, groups, relayChannel } = this.app;
    const peer = contact.accountId;
    if (!(await relayChannel?.whenCarrying())) return;
    if (group) {
      const parcel = { body: { ctl }, options };
      const posted = await groups.sending.groupFanOut(group.id, parcel, []);
      for (const member of posted?.singly ?? []) await groups.sending.postToMember(group.id, member, parcel);
    } else if (peer) await fanOut.post(peer, bodyBytes(gate.controlBody(peer, ctl)), options);
  }

  /** A message was taken back, and it isn't here yet. */
  noteDeletedAhead(account: string, wireId: string | undefined): void {
    if (!wireId) return;
    this.#deletedAhead.set(`${account}|${wireId}`, this.app.clock.now() + deletedAheadLasts);
    this.app.log("msg", "delete_ahead_noted");
  }

  /** It may come more than once. */
  wasDeletedAhead(account: string, wireId: string | undefined): boolean {
    return (this.#deletedAhead.get(`${account}|${wireId}`) ?? 0) > this.app.clock.now();
  }

  /** Gives whether the key is new. */
  async notePreviewKey(account: string, key: string): Promise<boolean> {
    if (this.peerNpks.get(account) === key) return false;
    this.app.rows.peerNpks.set(account, key);
    await this.app.rows.saved();
    return true;
  }

  /** The chat has shown it. */
  clearScreenshotAlert(): void {
    if (this.screenshotAlert === undefined) return;
    this.screenshotAlert = undefined;
    this.app.changed();
  }
}
