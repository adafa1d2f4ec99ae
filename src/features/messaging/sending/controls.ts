import { Family } from "#core/family.ts";
import { asObject, asText, readJsonObject } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import { SerialByName } from "#core/serial.ts";
import type { Conversation } from "#records/conversation.ts";
import type { Json } from "#records/message.ts";
import type { SendOptions } from "./outgoing.ts";
import { bodyBytes } from "./wire-body.ts";

/** Of what the other side is still to be told. */
const untoldRows = "out:";

/** How long a message that was taken back before it came is waited for. */
const deletedAheadLasts = 600_000;

/** What is sent beside messages: edits, reactions, receipts, typing and the like. */
export class Controls extends Family {
  /** Somebody has photographed a chat that should be kept from that. */
  screenshotAlert: string | undefined;
  /** With which people seal the previews of what they send here. */
  readonly peerNpks = this.app.rows.peerNpks.all;
  /** When people last looked at the user's picture. */
  pfpViews = new Map<string, number>();
  /** Until when, by account and wire id. */
  readonly #deletedAhead = new RecentMap<number>(256);
  readonly #turns = new SerialByName();
  /** Peers for whom something waits behind the message that it is about. */
  readonly #held = new Set<string>();

  override async load(): Promise<void> {
    const { secureStore } = this.app;
    this.pfpViews = await secureStore.pfpViews.read();
  }

  override joined(): void {
    this.app.aside("control_fail", this.sendQueued());
  }

  /** The relay may have let this device in before. */
  override storeOpened(): void {
    this.joined();
  }

  /**
   * Tells the other side what the user has decided, and with `siblings` their own devices too: in the order in which they
   * did so, and when there is no way now, as soon as there is one, also if the window is closed before.
   */
  async queue(conversation: Conversation, operation: Json, { siblings = false } = {}): Promise<void> {
    const { messageStore, outgoing } = this.app;
    const peer = conversation.contact.accountId;
    if (!peer) return;
    const row = JSON.stringify({ operation, siblings });
    await messageStore.saveSession(`${untoldRows}${peer}|${outgoing.newWireId()}`, row);
    await this.#sendInTurn(peer);
  }

  /** Tries once more all that couldn't be told. */
  async sendQueued(): Promise<void> {
    const rows = await this.app.messageStore.loadSessionsByPrefix(untoldRows);
    const peers = new Set([...rows.keys()].map((name) => name.slice(untoldRows.length, name.indexOf("|"))));
    for (const peer of peers) await this.app.aside("control_fail", this.#sendInTurn(peer));
  }

  /** A message for the peer is no longer under way. */
  sendHeld(peer: string): void {
    if (this.#held.delete(peer)) this.app.aside("control_fail", this.#sendInTurn(peer));
  }

  #sendInTurn(peer: string): Promise<void> {
    const { messageStore } = this.app;
    return this.#turns.run(peer, async () => {
      for (const [name, row] of await messageStore.loadSessionsByPrefix(`${untoldRows}${peer}|`)) {
        if (!(await this.#sendRow(peer, row))) return;
        await messageStore.deleteSession(name);
      }
    });
  }

  async #sendRow(peer: string, row: string): Promise<boolean> {
    const { connection, outbox, selfSync } = this.app;
    const { operation, siblings } = readJsonObject(row) ?? {};
    const ctl = asObject(operation) ?? {};
    // The other side drops what is said of a message that it doesn't have yet.
    if (outbox.underWay.has(asText(ctl.target) ?? "")) {
      this.#held.add(peer);
      return false;
    }
    if (!connection.channelJoined || !(await this.#send(peer, ctl))) return false;
    if (siblings === true) await selfSync.selfSyncSent(peer, { ctl });
    return true;
  }

  /** Tells the other side, if there is a way; nothing happens in a chat with nobody on the other side. */
  async sendControl(conversation: Conversation, operation: Json, options?: SendOptions): Promise<void> {
    const peer = conversation.contact.accountId;
    if (peer) await this.#send(peer, operation, options);
  }

  #send(peer: string, operation: Json, options?: SendOptions): Promise<boolean> {
    const { outgoing } = this.app;
    const body = { ctl: operation, ...outgoing.idWire() };
    return outgoing.sealFanOut(peer, bodyBytes(body), options);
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

  async notePictureView(account: string): Promise<void> {
    this.pfpViews.set(account, this.app.clock.now());
    await this.app.secureStore.pfpViews.save(this.pfpViews);
  }
}
