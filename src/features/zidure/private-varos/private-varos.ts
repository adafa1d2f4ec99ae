import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { Rounds } from "#core/serial.ts";
import { echoTag } from "#crypto/identity/identity-codes.ts";
import { isUndoing } from "#features/groups/admin/wishes.ts";
import type { Recent } from "#features/groups/state/courses.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, isAdmin, isMember, mostMembers } from "#records/group.ts";
import type { Json, Message } from "#records/message.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import type { EchoKey } from "#records/zidure/echo-key.ts";
import { KeptSet } from "#storage/kept-set.ts";

/** A member of a group can make it follow any number of Varos that never answer. */
const mostAwaited = 200;

export const amplified = "🔊";

/**
 * Private Varos: sealed groups in which Conductors post to those who follow. Whoever holds the key of one may follow it, and
 * an admin can have a whole group do so.
 */
export class PrivateVaros extends Family {
  /** Varos that came through a group and that the user has left: no group can make this device follow them again. */
  readonly optOut = new KeptSet(this.app.secureStore.echoOptOut);
  /** Varos that the user has left in this run. */
  readonly #faded = new Set<string>();
  /** Through which group each was asked for that hasn't answered yet. */
  readonly #vias = this.app.rows.varoVias;
  readonly #asking = new Rounds(() => this.#askForAll());

  override load(): Promise<void> {
    return this.optOut.load();
  }

  /** What couldn't be asked while there was no connection. */
  override joined(): void {
    this.askForGroups();
  }

  /** Asks for what the user's groups follow, as far as nobody has answered yet. */
  askForGroups(): void {
    this.app.aside("attune_fail", this.#asking.run());
  }

  override groupChanged({ echo, id, members }: Group): void {
    const { relayAccountId: me } = this.app;
    if (echo && me && members.includes(me)) this.#vias.delete(id);
  }

  get echoConvos(): Conversation[] {
    return this.app.conversations.all.filter(({ group }) => group?.echo);
  }

  /** Whether the user has just left a Varo, which a late message mustn't bring back. */
  hasFaded(groupId: string): boolean {
    return this.#faded.has(groupId);
  }

  /** The group through which this device came to ask for a Varo. */
  viaOf(groupId: string): string | undefined {
    return this.#vias.get(groupId)?.via;
  }

  /** The user's mark in a private Varo. */
  echoTagFor(groupId: string): string {
    const { echoSecret } = this.app.zidure.keys;
    return echoSecret ? echoTag(echoSecret, groupId) : "";
  }

  /** What invites others to it, while there is somebody to let them in. */
  echoKeyFor({ group }: Conversation): EchoKey | undefined {
    const c = group?.admins[0] || group?.createdBy;
    if (!group?.echo || group.ended || !c) return undefined;
    return { g: group.id, c, k: group.echo.k, hd: group.echo.hd, n: group.name };
  }

  /** Asks the Conductor to let the user in. The Varo appears once one of their devices answers. */
  async attuneWithKey(key: EchoKey): Promise<string | undefined> {
    const { book, groups, relayAccountId: me, relayChannel, selfSync } = this.app;
    if (!me || !relayChannel) return "Connect to the relay first.";
    if (key.c === me) return "That is your own Varo's key.";
    if (isMember(groups.groupConvo(key.g)?.group, me)) return `You already follow :::${key.hd}.`;
    await book.decided("unfollowed", key.g, null, () => this.wantBack(key.g));
    // Otherwise the user's other devices would refuse it, and tell everybody that the user has left.
    await selfSync.selfSyncSent(me, { grp: { id: key.g, e: 0 }, ctl: { op: "echo_attune" } });
    return (await this.#ask(key)) ? undefined : "Could not reach the Conductor right now — try again.";
  }

  /** The user has asked to follow it, here or on another of their devices, whether or not they have left it before. */
  async wantBack(groupId: string): Promise<void> {
    const { groups, rows } = this.app;
    this.#faded.delete(groupId);
    this.#vias.delete(groupId);
    rows.groupExits.delete(groupId);
    groups.welcome.admit(groupId);
    await this.optOut.put(groupId, false);
  }

  /** For a Conductor: somebody shows the key and wants to follow. Nobody is told that it was the wrong one. */
  async onEchoAttune(from: string, groupId: string, fields: Json, relayAt = Infinity): Promise<void> {
    const { connection, groups, log, outbox, relayAccountId: me } = this.app;
    const chat = groups.groupConvo(groupId);
    const group = chat?.group;
    if (!chat || !group?.echo || group.ended || !isAdmin(group, me)) return;
    if (asText(fields.key) !== group.echo.k) return log("echo", "attune_reject", { why: "key" });
    if (isMember(group, from)) {
      const isTold = ({ kind, to }: OutboxItem) => kind === "groupState" && to === from;
      // This is another device of theirs, which nobody has told of the Varo.
      if (outbox.waitingIn(chat.contact.id, isTold).length === 0)
        for (const state of groups.courses.signedSince(group, 0))
          await groups.states.tell(groupId, [from], state);
      return log("echo", "attune_restate");
    }
    if (group.members.length >= mostMembers) return log("echo", "attune_reject", { why: "full" });
    // Another of their requests, or of the Conductor's devices, has let them in, and they are out again since.
    const { recent } = groups.courses.of(group);
    const { counted } = groups.courses.standingOf(group);
    const hasLeft = recent.some(({ at, state: { by, op } }) => op === "leave" && by === from && at > relayAt);
    // Until everybody has heard of it, a removal counts as the last thing that happened. But they may ask anew.
    const madeAt = ({ at, came }: Recent) => Math.min(at, connection.toShared(came));
    const wasRemoved = counted.some(
      (step) => madeAt(step.one) > relayAt && isUndoing(step, ["letFollow", from], []),
    );
    if (hasLeft || wasRemoved) return log("echo", "attune_reject", { why: "late" });
    const refusal = await groups.admin.change(chat, ["letFollow", from]);
    if (refusal === undefined)
      return log("echo", "attuned", { n: chat.group?.members.length, e: chat.group?.epoch });
    // Then the request is kept and taken again.
    if (refusal) throw new Error(refusal);
  }

  /** Makes every member's device follow a private Varo. Gives why it can't. */
  async cascadeEcho(target: Conversation, varo: Conversation): Promise<string | undefined> {
    const { controls, log, outgoing, relayAccountId: me } = this.app;
    const { group } = target;
    if (!me || !group || group.echo || group.ended) return "Could not make the group follow.";
    if (!isAdmin(group, me)) return "Only a group admin can make the group follow a Varo.";
    const key = this.echoKeyFor(varo);
    if (!key) return "That Varo has no shareable key.";
    await controls.queue(target, { op: "echo_cascade", ...key });
    outgoing.insertSystemNotice(
      target,
      `This group now follows :::${key.hd} · every member can unfollow it with one tap.`,
    );
    log("echo", "cascade_sent", { members: group.members.length });
    return undefined;
  }

  /** An admin has made a group follow a private Varo, and so this device, unless the user doesn't want that. */
  async onEchoCascade(chat: Conversation, from: string, key: EchoKey): Promise<void> {
    const { contacts, groups, log, outgoing, relayAccountId: me, rows, zidure } = this.app;
    const via = chat.group?.id;
    const told = `${contacts.groupSenderLabel(from)} made this group follow :::${key.hd}`;
    const notice = (rest: string) => outgoing.insertSystemNotice(chat, told + rest);
    this.#forgetLeft(me);
    const isKnown = key.c === me || isMember(groups.groupOf(key.g), me);
    // What was asked before may have been refused, which nobody is told, and the key be another one now.
    const hasRoom = this.#vias.has(key.g) || this.#vias.all.size < mostAwaited;
    const isNew = via !== undefined && !isKnown && hasRoom;
    if (!zidure.access.echoConsented) {
      log("echo", "cascade_noconsent");
      // Another of the user's devices may bring it here. Whoever unfollows it on this one stays out all the same.
      if (isNew) this.#vias.set(key.g, { via });
      return notice(
        " — you have not agreed to Zidure yet, so nothing changed for you. Open the Zidure tab to read how it works.",
      );
    }
    if (this.optOut.has(key.g)) {
      log("echo", "cascade_optout");
      return notice(" — you had unfollowed it, so nothing changed for you.");
    }
    if (!isNew) return;
    const { g, ...rest } = key;
    this.#faded.delete(g);
    this.#vias.set(g, { via, key: rest });
    const isWelcome = chat.group !== undefined && groups.isWelcome(chat.group);
    // With one of their own, strangers could bring the user back into any group.
    if (isWelcome) rows.groupExits.delete(g);
    await rows.saved();
    notice(
      isWelcome
        ? " · your device follows it too. Open Zidure to unfollow any time."
        : " · your device follows it too once you have written here.",
    );
    this.askForGroups();
  }

  /** Leaves a private Varo and takes it off this device. False when the user couldn't leave. */
  async fadeEcho(conversation: Conversation): Promise<boolean> {
    const { book, conversations, groups, log, relayAccountId: me } = this.app;
    const { group } = conversation;
    if (!group?.echo) return false;
    const via = group.echo.v !== undefined;
    if (via) await book.decided("unfollowed", group.id, true, () => this.optOut.put(group.id, true));
    if (isMember(group, me) && !group.ended && !(await groups.admin.groupLeave(conversation))) return false;
    this.#faded.add(group.id);
    await conversations.deleteConversation(conversation);
    log("echo", "faded", { via });
    return true;
  }

  /** Posts there, or replies to a post. False when nobody can write there any more. */
  async sendResonance(
    conversation: Conversation,
    text: string,
    { parent }: { parent?: string } = {},
  ): Promise<boolean> {
    if (!text.trim() || !conversation.group?.echo) return false;
    const { log, outgoing } = this.app;
    if (!(await outgoing.sendMessage(conversation, text, { parentWire: parent }))) return false;
    log("echo", parent === undefined ? "resonance" : "reverb");
    return true;
  }

  /** Likes a post or a reply, or takes that back. */
  async amplify(conversation: Conversation, message: Message): Promise<void> {
    const { conversations, messages } = this.app;
    await messages.react(conversation, conversations.asItStands(conversation, message) ?? message, amplified);
    this.app.changed(conversation);
  }

  /** What nobody has answered takes room only for as long as the user is in the group that asked for it. */
  #forgetLeft(me: string | undefined): void {
    const { groups } = this.app;
    for (const [g, { via }] of [...this.#vias.all])
      if (!isMember(groups.groupOf(via), me)) this.#vias.delete(g);
  }

  async #askForAll(): Promise<void> {
    const { clock, groups, outbox, relayAccountId: me } = this.app;
    for (const [g, { key }] of [...this.#vias.all]) {
      if (!key) continue;
      // On another device, the user may have followed and left it since.
      while (outbox.listening.isCatchingUp) await clock.sleep(500);
      const asked = this.#vias.get(g);
      const group = groups.groupOf(asked?.via ?? "");
      // Whoever has left the group has left with it what it follows.
      if (!asked?.key || this.optOut.has(g) || !group || !isMember(group, me)) continue;
      // Strangers could name themselves as the Conductor, and hear each time that the user is there.
      if (!groups.isWelcome(group)) continue;
      if (await this.#ask({ ...asked.key, g })) this.#vias.set(g, { via: asked.via });
    }
  }

  async #ask({ c, g, k }: EchoKey): Promise<boolean> {
    const { log, outgoing } = this.app;
    const body = { grp: { id: g, e: 0 }, ctl: { op: "echo_attune", key: k }, ...outgoing.idWire() };
    const ok = await outgoing.sealFanOut(c, body, { exception: "varoKey" });
    log("echo", "attune_sent", { ok, via: this.#vias.has(g) || undefined });
    return ok;
  }
}

export function amplitudeOf({ reactionsBy }: Message): number {
  return [...reactionsBy.values()].filter((emoji) => emoji === amplified).length;
}
