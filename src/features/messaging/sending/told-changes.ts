import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { groupIdOf } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import { longestWay, Repeats } from "./outbox/repeats.ts";

/** So many are remembered, and of those that take a message back, so many for each person. */
const mostRemembered = 200;

/** A control that the relay has taken, and when by its time. */
interface Told {
  readonly item: OutboxItem;
  readonly ctl: Json;
  readonly at: number;
}

/**
 * Which messages the user has changed or taken back in chats of two. A device that couldn't open it is told once more, or a text that was
 * taken back would stay there: only messages go again by themselves, and `protection.askAgain` tells what was chosen for the chat.
 */
export class ToldChanges {
  /** Until the lock. What was taken back is in the rows, so that it outlives that. */
  #told: readonly Told[] = [];
  readonly #repeats = new Repeats();

  constructor(private readonly app: AppState) {}

  forget(): void {
    this.#told = [];
  }

  /** The relay has taken it. */
  note(item: OutboxItem): void {
    const { chat, content, to, wire } = item;
    const { connection, conversations, rows } = this.app;
    const ctl = asObject(content.ctl);
    const isInChat = to !== wholeGroup && groupIdOf(chat) === undefined && conversations.byId(chat);
    if (!wire || ctl?.target === undefined || !isInChat) return;
    const at = connection.sharedNow;
    if (ctl.op !== "unsend") this.#told = [...this.#told, { item, ctl, at }].slice(-mostRemembered);
    else {
      const all = [...(rows.unsent.get(chat) ?? []), [wire, at] as const];
      rows.unsent.set(chat, new Map(all.slice(-mostRemembered)));
    }
  }

  /** A device of the peer couldn't open what came since then. Their others have had it, and would show it as new. */
  async tellAgain(peer: string, device: string, since: unknown): Promise<void> {
    const { controls, conversations, gate, log, peerDevices, rows } = this.app;
    const chat = conversations.byAccount(peer)?.contact.id;
    const isTheirs = peerDevices.peerDevices.get(peer)?.some(({ id }) => id === device);
    if (typeof since !== "number" || !chat || !isTheirs || !gate.admits(peer)) return;
    const from = this.#repeats.missingSince(device, since) - longestWay;
    const isMissed = (at: number, name: string) => at >= from && this.#repeats.mayGo(device, name);
    const changed = this.#told.filter(({ at, item }) => item.chat === chat && isMissed(at, item.id));
    const unsent = [...(rows.unsent.get(chat) ?? [])].flatMap(([wire, at]) =>
      isMissed(at, wire) ? wire : [],
    );
    // Before anything is waited for, since it may ask many times at once.
    this.#repeats.note(device, [...changed.map(({ item }) => item.id), ...unsent]);
    const tell = (ctl: Json) => controls.sendControl(peer, ctl, { late: noLimit, onlyDev: device });
    let n = unsent.length;
    for (const told of changed)
      if (await this.#holds(told)) {
        await tell(told.ctl);
        n++;
      }
    for (const target of unsent) await tell({ op: "unsend", target });
    if (n > 0) log("msg", "changes_again", { n });
  }

  /** Nobody has changed it since, on whatever device. An edit would tell as much as the text that is gone. */
  async #holds({ item: { chat, wire = "" }, ctl: { at } }: Told): Promise<boolean> {
    const { gate, messageStore } = this.app;
    const message = await messageStore.messageByWire(chat, wire, undefined);
    if (!message || !gate.mayLeave(chat, message)) return false;
    return at === undefined || [...message.changedAt.values()].some((time) => time === at);
  }
}
