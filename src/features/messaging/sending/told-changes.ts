import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { groupConversationId, groupIdOf, isMember } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { copyAbout } from "./outbox/outbox-kinds.ts";
import { longestWay, Repeats } from "./outbox/repeats.ts";

/** So many are remembered, and of those that take a message back, so many for each chat. */
const mostRemembered = 200;

/** A control that the relay has taken, and when by its time. */
interface Told {
  readonly item: OutboxItem;
  readonly ctl: Json;
  readonly at: number;
}

/** A message that the others were told to delete. */
interface Unsent {
  readonly chat: string;
  readonly wire: string;
  readonly at: number;
}

/**
 * Which messages the user has changed in chats of two, and which they have taken back in any chat. A device that has missed it is told once
 * more, or a text that was taken back would stay there: only messages go again by themselves, and `protection.askAgain` tells what was
 * chosen for the chat.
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
    const { chat, content, wire } = item;
    const { connection, conversations } = this.app;
    const ctl = asObject(content.ctl);
    if (!wire || ctl?.target === undefined || !conversations.byId(chat)) return;
    if (ctl.op === "unsend") this.noteUnsent(chat, wire);
    else if (groupIdOf(chat) === undefined)
      this.#told = [...this.#told, { item, ctl, at: connection.sharedNow }].slice(-mostRemembered);
  }

  /** By this device, or by another one of the user, which may be gone when somebody asks. */
  noteUnsent(chat: string, wire: string): void {
    const { connection, rows } = this.app;
    const all = [...(rows.unsent.get(chat) ?? []), [wire, connection.sharedNow] as const];
    rows.unsent.set(chat, new Map(all.slice(-mostRemembered)));
  }

  /** A device of the peer couldn't open what came since then. Their others have had it, and would show it as new. */
  async tellAgain(peer: string, device: string, since: unknown): Promise<void> {
    const { controls, conversations, gate, groups, log, outgoing, peerDevices, relayAccountId } = this.app;
    const chat = conversations.byAccount(peer)?.contact.id;
    const isTheirs = peerDevices.peerDevices.get(peer)?.some(({ id }) => id === device);
    if (typeof since !== "number" || !chat || !isTheirs || !gate.admits(peer)) return;
    const from = this.#repeats.missingSince(device, since) - longestWay;
    const isMissed = (at: number, name: string) => at >= from && this.#repeats.mayGo(device, name);
    const changed = this.#told.filter(({ at, item }) => item.chat === chat && isMissed(at, item.id));
    const shared = groups.all.filter((group) => [peer, relayAccountId].every((one) => isMember(group, one)));
    const unsent = this.#unsentIn([chat, ...shared.map(({ id }) => groupConversationId(id))]).filter(
      ({ at, wire }) => isMissed(at, wire),
    );
    // Before anything is waited for, since it may ask many times at once.
    this.#repeats.note(device, [...changed.map(({ item }) => item.id), ...unsent.map(({ wire }) => wire)]);
    const how = { late: noLimit, onlyDev: device };
    let n = unsent.length;
    for (const told of changed)
      if (await this.#holds(told)) {
        await controls.sendControl(peer, told.ctl, how);
        n++;
      }
    for (const { chat, wire: target } of unsent) {
      const ctl = { op: "unsend", target };
      const group = groups.groupOf(groupIdOf(chat) ?? "");
      if (group) await outgoing.sendOnce(peer, { grp: { id: group.id, e: group.epoch }, ctl }, how);
      else await controls.sendControl(peer, ctl, how);
    }
    if (n > 0) log("msg", "changes_again", { n });
  }

  /** The same for another device of the user. What they have taken back from the others alone stays there. */
  async tellOwnAgain(device: string): Promise<void> {
    const { conversations, outbox, rows } = this.app;
    const copies = this.#unsentIn(rows.unsent.all.keys()).flatMap(({ chat, wire: target }) => {
      const conversation = conversations.byId(chat);
      const op = rows.withdrawn.get(chat)?.has(target) ? "withdrawn" : "unsend";
      return conversation
        ? copyAbout(this.app, conversation, target, { ctl: { op, target }, onlyDev: device })
        : [];
    });
    if (copies.length > 0) await outbox.add(copies);
  }

  /** The last ones, in their order. */
  #unsentIn(chats: Iterable<string>): Unsent[] {
    const { unsent } = this.app.rows;
    return [...chats]
      .flatMap((chat) => Array.from(unsent.get(chat) ?? [], ([wire, at]) => ({ chat, wire, at })))
      .sort((one, other) => one.at - other.at)
      .slice(-mostRemembered);
  }

  /** Nobody has changed it since, on whatever device. An edit would tell as much as the text that is gone. */
  async #holds({ item: { chat, wire = "" }, ctl: { at } }: Told): Promise<boolean> {
    const { gate, messageStore } = this.app;
    const message = await messageStore.messageByWire(chat, wire, undefined);
    if (!message || !gate.mayLeave(chat, message)) return false;
    return at === undefined || [...message.changedAt.values()].some((time) => time === at);
  }
}
