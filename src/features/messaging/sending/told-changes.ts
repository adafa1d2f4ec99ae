import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import { groupIdOf } from "#records/group.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import { whenThereIsRoom } from "../receiving/when-there-is-room.ts";
import { newItem } from "./outbox/outbox-kinds.ts";
import { Repeats } from "./outbox/repeats.ts";

/** So many are remembered, and of those that take a message back, so many for each person. */
const mostRemembered = 200;
/** An envelope may have been on its way for so long. In milliseconds. */
const longestWay = 60_000;

/**
 * What the user has changed or taken back in chats of two. A device that couldn't open it is told once more, or a text that was taken back
 * would stay there: only messages go again by themselves.
 */
export class ToldChanges {
  /** With the relay's time, until the lock. What was taken back is in the rows, so that it outlives that. */
  #told: readonly { item: OutboxItem; at: number }[] = [];
  readonly #repeats = new Repeats();

  constructor(private readonly app: AppState) {}

  forget(): void {
    this.#told = [];
  }

  /** The relay has taken it. */
  note(item: OutboxItem): void {
    const { chat, content, to, wire } = item;
    const ctl = asObject(content.ctl);
    const isChange = ctl?.target !== undefined || ctl?.op === "disappear";
    if (!isChange || content.again || to === wholeGroup || groupIdOf(chat) !== undefined) return;
    const { connection, rows } = this.app;
    const at = connection.sharedNow;
    if (ctl.op !== "unsend") this.#told = [...this.#told, { item, at }].slice(-mostRemembered);
    else if (wire) {
      const all = [...(rows.unsent.get(to) ?? []), [wire, at] as const];
      rows.unsent.set(to, new Map(all.slice(-mostRemembered)));
    }
  }

  /** A device of the peer couldn't open what came since then. */
  async tellAgain(peer: string, device: string, since: unknown): Promise<void> {
    const { gate, log, outbox, protection, rows } = this.app;
    if (typeof since !== "number" || !gate.admits(peer)) return;
    const from = this.#repeats.missingSince(device, since) - longestWay;
    const isMissed = (at: number, name: string) => at >= from && this.#repeats.mayGo(device, name);
    const again = new Map<string, OutboxItem>();
    for (const { at, item } of this.#told)
      if (item.to === peer && isMissed(at, item.id) && (await this.#stands(item)))
        again.set(item.id, newItem(item.kind, item, { ctl: item.content.ctl, again: true }));
    for (const [wire, at] of rows.unsent.get(peer) ?? [])
      if (isMissed(at, wire)) {
        const ctl = { op: "unsend", target: wire };
        again.set(wire, newItem("unsend", { chat: "", to: peer, wire }, { ctl, again: true }));
      }
    protection.askAgain(peer);
    if (again.size === 0) return;
    await whenThereIsRoom(this.app, () => outbox.add([...again.values()]));
    this.#repeats.note(device, again.keys());
    log("msg", "changes_again", { n: again.size });
  }

  /** An edit would tell as much as the text that is gone. */
  async #stands({ chat, wire }: OutboxItem): Promise<boolean> {
    const { conversations, messageStore } = this.app;
    if (!wire) return conversations.byId(chat) !== undefined;
    const message = await messageStore.messageByWire(chat, wire, undefined);
    return message !== undefined && !message.deleted;
  }
}
