import type { AppState } from "#core/hall.ts";
import { asObject } from "#core/json.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import { groupConversationId, groupIdOf, isAdmin } from "#records/group.ts";
import { changeable, type Json, type Message } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { copyAbout, newItem } from "./outbox/outbox-kinds.ts";
import { longestWay, Repeats } from "./outbox/repeats.ts";

/** So many are remembered, and of those that take a message back, so many for each chat. */
const mostRemembered = 200;

/** A control that the relay has taken, and when by its time. */
interface Told {
  readonly item: OutboxItem;
  readonly ctl: Json;
  readonly at: number;
}

/** Something that tells of a change, and when it was made. */
interface Change {
  readonly at: number;
  readonly chat: string;
  readonly ctl: Json;
  /** The name by which its repeats are counted. */
  readonly name: string;
}

/** The messages themselves remember these, in backups too. */
const kept = ["edit", "react", "pay_done"];

/** A message that the others were told to delete. */
interface Unsent {
  readonly chat: string;
  readonly wire: string;
  readonly at: number;
}

/**
 * Which messages the user has changed, and which they have taken back. A device that has missed it is told once
 * more, or a text that was taken back would stay there: only messages go again by themselves, and `protection.askAgain` tells what was
 * chosen for a chat of two.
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
    else if (groupIdOf(chat) === undefined && !kept.includes(String(ctl.op)))
      this.#told = [...this.#told, { item, ctl, at: connection.sharedNow }].slice(-mostRemembered);
  }

  /** Notes that the user has taken a message back, on this device or on another one, which may be gone when somebody asks. */
  noteUnsent(chat: string, wire: string): void {
    const { connection, rows } = this.app;
    const all = [...(rows.unsent.get(chat) ?? []), [wire, connection.sharedNow] as const];
    rows.unsent.set(chat, new Map(all.slice(-mostRemembered)));
  }

  /** A device of the peer couldn't open what came since then. Their others have had it, and would show it as new. */
  async tellAgain(peer: string, device: string, since: unknown): Promise<void> {
    const { connection, controls, conversations, gate, groups, log, outgoing, peerDevices } = this.app;
    const isTheirs = peerDevices.peerDevices.get(peer)?.some(({ id }) => id === device);
    if (typeof since !== "number" || !isTheirs || !gate.admits(peer, "member")) return;
    const chat = gate.admits(peer) ? conversations.byAccount(peer)?.contact.id : undefined;
    const shared = groups.sharedWith(peer).map(({ id }) => groupConversationId(id));
    const chats = [...(chat === undefined ? [] : [chat]), ...shared];
    const changed = (await Promise.all(chats.map((one) => this.#changedIn(one, peer)))).flat();
    const from = this.#repeats.missingSince(device, since) - longestWay;
    const missed = [...changed, ...this.#unsentIn(chats).map(takenBack)].filter(
      ({ at, name }) => at >= from && this.#repeats.mayGo(device, name),
    );
    // Before anything else is waited for, since it may ask many times at once.
    this.#repeats.note(
      device,
      missed.map(({ name }) => name),
    );
    const how = { late: noLimit, onlyDev: device };
    for (const { at, chat, ...told } of missed) {
      // The peer may have blocked the user when it was done.
      const ctl = { ...told.ctl, ago: Math.max(0, connection.sharedNow - at) };
      const group = groups.groupOf(groupIdOf(chat) ?? "");
      const body = group && { grp: { id: group.id, e: group.epoch }, ctl };
      if (body) await outgoing.sendOnce(peer, body, { ...how, exception: "member" });
      else await controls.sendControl(peer, ctl, how);
    }
    if (missed.length > 0) log("msg", "changes_again", { n: missed.length });
  }

  /** Before the user leaves a group: tells a member what they have changed there. It is queued, and so arrives before that. */
  async tellLast(chat: string, member: string): Promise<void> {
    const { connection, outbox } = this.app;
    const changes = [...(await this.#changedIn(chat, member)), ...this.#unsentIn([chat]).map(takenBack)];
    const items = changes.map(({ at, ctl }) => {
      const ago = Math.max(0, connection.sharedNow - at);
      return newItem("control", { chat, to: member }, { ctl: { ...ctl, ago }, siblings: false });
    });
    await outbox.add(items);
  }

  /** What the user has changed there, and nobody since, on whatever device. An edit would tell as much as a text that is gone. */
  async #changedIn(chat: string, peer: string): Promise<Change[]> {
    const { cards, disappearing, gate, groups, messageStore, relayAccountId } = this.app;
    const group = groups.groupOf(groupIdOf(chat) ?? "");
    const changes: Change[] = [];
    const timer = group && isAdmin(group, relayAccountId) && disappearing.controlFor(chat);
    const timerSetAt = disappearing.setAt(chat) ?? 0;
    if (timer) changes.push({ at: timerSetAt, chat, ctl: timer, name: `timer ${chat} ${timerSetAt}` });
    for (const message of await messageStore.loadChanged(chat, mostRemembered)) {
      const { sentAt = message.ts, wireId: target } = message;
      const hadIt = !group || groups.hearsSince(group, peer) <= sentAt;
      if (!hadIt || !gate.mayLeave(chat, message)) continue;
      const votes = group && message.mediaKind === "poll" ? cards.polls.votesCastIn(message) : [];
      const told = votes.map(([at, choice]) => [at, { op: "poll_vote", ...choice }] as const);
      for (const [at, ctl] of [...changesOf(message, group && relayAccountId), ...told])
        if (at !== undefined)
          changes.push({ at, chat, ctl: { ...ctl, target, at }, name: `${ctl.op} ${target} ${at}` });
    }
    for (const { at, ctl, item } of this.#told)
      if (item.chat === chat && (await this.#holds(item, ctl.at)))
        changes.push({ at, chat, ctl, name: item.id });
    return changes;
  }

  /** Tells another device of the user once more what they have taken back. What they took back from the others alone stays there. */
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

  async #holds({ chat, wire = "" }: OutboxItem, at: unknown): Promise<boolean> {
    const { gate, messageStore } = this.app;
    const message = await messageStore.messageByWire(chat, wire, undefined);
    if (!message || !gate.mayLeave(chat, message)) return false;
    return at === undefined || [...message.changedAt.values()].some((time) => time === at);
  }
}

function takenBack({ at, chat, wire }: Unsent): Change {
  return { at, chat, ctl: { op: "unsend", target: wire }, name: wire };
}

/** What the user may have changed of a message, and when. In a group, reactions go by their `member`. */
function changesOf(
  { changedAt, mine, reaction, reactionsBy, text }: Message,
  member: string | undefined,
): (readonly [at: number | undefined, ctl: { readonly op: string } & Json])[] {
  const emoji = member ? reactionsBy.get(member) : reaction;
  const reacted = changedAt.get(member ? changeable.reactionBy(member) : changeable.reaction);
  return [
    [mine ? changedAt.get(changeable.text) : undefined, { op: "edit", text }],
    [reacted, { op: "react", emoji: emoji ?? null }],
    [mine ? undefined : changedAt.get(changeable.paid), { op: "pay_done" }],
  ];
}
