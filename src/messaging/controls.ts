import { Family } from "../app/family.ts";
import { asObject, asText, readJsonObject } from "../crypto/encoding.ts";
import { Rounds } from "../platform/serial.ts";
import type { Conversation } from "../records/conversation.ts";
import type { Json } from "../records/message.ts";
import type { SendOptions } from "./outgoing.ts";
import { RecentMap } from "./recent-map.ts";
import { bodyBytes } from "./wire-body.ts";

/** Of what waits for a connection. */
const untoldRows = "out:";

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
  readonly #untold = new Rounds(() => this.#tellWhatWaits());

  async load(): Promise<void> {
    const { secureStore } = this.app;
    this.peerNpks = await secureStore.peerNpks.read();
    this.pfpViews = await secureStore.pfpViews.read();
  }

  joined(): void {
    this.app.aside("control_fail", this.#untold.run());
  }

  /** The relay may have let this device in before. */
  storeOpened(): void {
    this.joined();
  }

  /**
   * Tells the other side what the user has decided, and with `siblings` their own devices too. Without a connection it
   * waits for the next one, also when the window is closed before.
   */
  async tell(conversation: Conversation, operation: Json, { siblings = false } = {}): Promise<void> {
    const { link, messageStore, outgoing } = this.app;
    const to = conversation.contact.accountId;
    if (!to) return;
    if (link.channelJoined) return this.#tell(to, operation, siblings);
    const row = JSON.stringify({ to, operation, siblings });
    await messageStore.saveSession(untoldRows + outgoing.newWireId(), row);
  }

  async #tell(to: string, operation: Json, siblings: boolean): Promise<void> {
    await this.#send(to, operation);
    if (siblings) await this.app.selfSync.selfSyncSent(to, { ctl: operation });
  }

  async #tellWhatWaits(): Promise<void> {
    const { link, messageStore } = this.app;
    for (const [name, row] of await messageStore.loadSessionsByPrefix(untoldRows)) {
      if (!link.channelJoined) return;
      const { to, operation, siblings } = readJsonObject(row) ?? {};
      await this.#tell(asText(to) ?? "", asObject(operation) ?? {}, siblings === true);
      await messageStore.deleteSession(name);
    }
  }

  /** Tells the other side, if there is a way; nothing happens in a chat with nobody on the other side. */
  async sendControl(conversation: Conversation, operation: Json, options?: SendOptions): Promise<void> {
    const peer = conversation.contact.accountId;
    if (peer) await this.#send(peer, operation, options);
  }

  async #send(peer: string, operation: Json, options?: SendOptions): Promise<void> {
    const { outgoing } = this.app;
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
