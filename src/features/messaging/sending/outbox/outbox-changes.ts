import type { AppState } from "#core/hall.ts";
import { Rounds } from "#core/serial.ts";
import { setStatus } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";

/**
 * What the relay's answers have changed in the outbox, gathered so that a burst of them costs one write. Nothing is lost
 * with it: an item that is still on the disk after a restart only goes once more.
 */
export class OutboxChanges {
  readonly added: OutboxItem[] = [];
  readonly removed: string[] = [];
  /** Items whose messages count as sent from now on. */
  readonly sent: OutboxItem[] = [];
  readonly #writes = new Rounds(() => this.#write());

  constructor(private readonly app: AppState) {}

  get isEmpty(): boolean {
    return this.added.length + this.removed.length + this.sent.length === 0;
  }

  /** What can't be written stays for the next time. */
  save(): void {
    if (!this.isEmpty) this.app.aside("outbox_save_fail", this.#writes.run());
  }

  async #write(): Promise<void> {
    if (this.isEmpty) return;
    const now = this.app.connection.sharedNow;
    const added = [...this.added];
    const removed = [...this.removed];
    const sent = [...this.sent];
    const wires = sent.flatMap(({ wire }) => wire ?? []);
    await this.app.messageStore.changeOutbox({ added, removed, sent: wires }, now);
    this.added.splice(0, added.length);
    this.removed.splice(0, removed.length);
    this.sent.splice(0, sent.length);
    // Only now, or a message that was being loaded meanwhile would keep its old status.
    for (const item of sent) this.#showSent(item, now);
  }

  /** Shows a message as sent, unless a receipt has come first. */
  #showSent({ chat, wire }: OutboxItem, now: number): void {
    const message = this.app.conversations
      .byId(chat)
      ?.messages.findLast(({ mine, wireId }) => mine && wireId === wire);
    if (message?.status !== "sending") return;
    setStatus(message, "sent", now);
    this.app.changed(message);
  }
}
