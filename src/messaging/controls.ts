import { Family } from "../app/family.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json } from "../records/message.ts";
import type { SendOptions } from "./outgoing.ts";
import { RecentMap } from "./recent-map.ts";
import { bodyBytes } from "./wire-body.ts";

/** How long a message that was taken back before it came is waited for. */
const deletedAheadLasts = 600_000;

/** What is sent beside messages: edits, reactions, receipts, typing and the like. */
export class Controls extends Family {
  /** Somebody has photographed a chat that should be kept from that. */
  screenshotAlert: string | undefined;
  /** With which people seal the previews of what they send here. */
  peerNpks = new Map<string, string>();
  /** When people last looked at the user's picture. */
  pfpViews = new Map<string, number>();
  /** Until when, by account and wire id. */
  readonly #deletedAhead = new RecentMap<number>(256);

  async load(): Promise<void> {
    const { secureStore } = this.app;
    this.peerNpks = await secureStore.peerNpks.read();
    this.pfpViews = await secureStore.pfpViews.read();
  }

  /** Tells the other side; nothing happens in a chat with nobody on the other side. */
  async sendControl(conversation: Conversation, operation: Json, options?: SendOptions): Promise<void> {
    const { outgoing } = this.app;
    const peer = conversation.contact.accountId;
    if (!peer) return;
    const body = { ctl: operation, ...outgoing.idWire() };
    await outgoing.sealFanOut(peer, bodyBytes(body), options);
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
    this.peerNpks.set(account, key);
    await this.app.secureStore.peerNpks.save(this.peerNpks);
    return true;
  }

  async notePictureView(account: string): Promise<void> {
    this.pfpViews.set(account, this.app.clock.now());
    await this.app.secureStore.pfpViews.save(this.pfpViews);
  }
}
