import { Family } from "#core/family.ts";
import { asObject } from "#core/json.ts";
import type { Lack } from "#features/messaging/receiving/control.ts";
import { applyControl } from "#features/messaging/receiving/control-kinds.ts";
import {
  type KeptLetter,
  type Letter,
  letterOf,
  readLetter,
  writeLetter,
} from "#features/messaging/receiving/letter.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import { shortId } from "#platform/log-text.ts";
import type { EarlyArrival } from "#records/early-arrival.ts";
import { callOnly, type Group, isAdmin, isMember } from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { type GroupMark, readGroupMark } from "../state/group-mark.ts";
import { receiveGroupMessage } from "./group-message.ts";

/**
 * Takes what members and the user's other devices write in groups. Senders are heard side by side, so a letter may
 * overtake the state that lets its sender in, or the message that it reacts to. Then it is kept and judged again.
 */
export class GroupLetters extends Family {
  /** Groups that have changed since their early letters were last judged. */
  readonly #changed = new Set<string>();

  override groupChanged({ id }: Group): void {
    this.#judgeAgainSoon(id);
  }

  /** After a start or the lock: the end may have come before they were judged again. */
  resume(): void {
    const letters = this.app.groups.earlyArrivals.where(
      ({ lacks }) => lacks === "state" || lacks === "message",
    );
    for (const id of new Set(letters.map(({ group }) => group))) this.#judgeAgainSoon(id);
  }

  /** For every letter with "grp", whether it came pairwise or under its sender's chain. Done once what it says is kept. */
  async handleGroupIncoming(letter: Letter): Promise<void> {
    const { gate, groups, incoming, log, relayAccountId, rows, zidure } = this.app;
    const { body, from } = letter;
    const mark = readGroupMark(body.grp);
    if (!mark) return log("group", "letter_malformed", { from: shortId(from) });
    const isOwn = from === relayAccountId;
    // Somebody else may have let the user in again before that.
    if (rows.groupExits.get(mark.id)?.hasLeft) await incoming.afterEarlierOf("all", from);
    const isState = Object.hasOwn(body, "grp_meta");
    if (isState)
      await groups.adoption.adoptGroupMeta(from, mark, {
        meta: body.grp_meta,
        sig: body.sig,
        relayAt: letter.relayAt,
      });
    const ctl = asObject(body.ctl);
    // This request comes from somebody who isn't a member yet.
    if (ctl?.op === "echo_attune")
      return zidure.privateVaros.onEchoAttune(from, mark.id, ctl, letter.relayAt);
    if (!isState) groups.states.groupEpochCheck(from, mark);
    if (Object.hasOwn(body, "mid")) groups.silence.noteHeard(mark.id, from);
    if (hasContent(body)) await this.#takeInTurn(mark, letter);
    const isExchange = Object.hasOwn(body, "gsk") || Object.hasOwn(body, "gskq");
    const isFellow = !isOwn && isMember(groups.groupOf(mark.id), from);
    if (isFellow && !letter.underChain && !isExchange && gate.admits(from, "member"))
      groups.exchange.gkTell(from);
  }

  /** Does here what another device of the user did in a group. */
  async handleGroupSelfSync(copy: Json, relayAt: number | undefined, device?: string): Promise<void> {
    const { groups, relayAccountId: from, storeBoot, zidure } = this.app;
    const mark = readGroupMark(copy.grp);
    if (!mark || !from) return;
    if (asObject(copy.ctl)?.op === "echo_attune") {
      storeBoot.expectOpen();
      return zidure.privateVaros.wantBack(mark.id);
    }
    if (Object.hasOwn(copy, "meta")) {
      await groups.adoption.adoptGroupMeta(from, mark, { meta: copy.meta, sig: copy.sig, relayAt });
      return;
    }
    const letter = letterOf(this.app, { from, device, relayAt, text: JSON.stringify(copy) });
    if (letter) await this.#takeInTurn(mark, letter);
  }

  #takeInTurn(mark: GroupMark, letter: Letter): Promise<void> {
    const { groups } = this.app;
    return groups.inTurn(mark.id, async () => {
      await this.#judgeAgain(mark.id);
      const lack = await this.#take(mark, letter);
      if (lack) await this.#keep(mark.id, letter, lack);
    });
  }

  /** Gives what it has to wait for, if anything. */
  async #take(mark: GroupMark, letter: Letter): Promise<Lack | undefined> {
    const { groups, relayAccountId, rows, storeBoot } = this.app;
    // Behind the lock every group would seem unknown.
    storeBoot.expectOpen();
    const { from } = letter;
    const exit = from === relayAccountId ? undefined : rows.groupExits.get(mark.id);
    if (exit?.hasLeft) {
      if (mark.e < exit.e) return undefined;
      const listed = groups.groupOf(mark.id)?.members ?? [];
      await groups.remaking.sayThatILeft(mark, from, { listed, unaware: [from] });
      // The user may have been let in again, and the news of it is on its way.
      return mark.e > exit.e ? { lacks: "state" } : undefined;
    }
    const group = groups.groupOf(mark.id) ?? (await this.#beginProvisional(mark.id, letter));
    const isMeant = group && this.#concernsUser(group, mark, letter);
    const lack = isMeant ? await this.#takeIn(group, letter) : ({ lacks: "state" } as const);
    // Somebody else's change or leave may have the same epoch as the state that lets the sender in.
    if (lack?.lacks !== "state" || !group || mark.e >= group.epoch) return lack;
    const { body } = letter;
    if (Object.hasOwn(body, "gsk")) this.app.log("crypto", "gk_dist_refused");
    else if (!isMember(group, from)) this.app.log("group", "drop_nonmember", { from: shortId(from) });
    return undefined;
  }

  /**
   * Whether a letter of the group is for the user. Once they are out of it, only what was sent before that is. The epoch alone doesn't tell:
   * a member who hasn't heard of it yet goes on writing under an earlier one.
   */
  #concernsUser(group: Group, { e }: GroupMark, { from, relayAt = 0 }: Letter): boolean {
    const { relayAccountId: me, rows } = this.app;
    const { at = Number.POSITIVE_INFINITY } = rows.groupExits.get(group.id) ?? {};
    return from === me || isMember(group, me) || (e < group.epoch && relayAt <= at);
  }

  async #beginProvisional(groupId: string, { body, from }: Letter): Promise<Group | undefined> {
    const { groups, relayAccountId, zidure } = this.app;
    if (zidure.privateVaros.hasFaded(groupId)) return undefined;
    const isText = typeof body.text === "string" && body.text !== "" && from !== relayAccountId;
    return isText ? (await groups.known.beginProvisional(groupId, from))?.group : undefined;
  }

  async #takeIn(group: Group, letter: Letter): Promise<Lack | undefined> {
    const { calls, groups, relayAccountId } = this.app;
    const { body, from, wireId } = letter;
    const isOwnCopy = from === relayAccountId;
    const isMessage = !["gsk", "gskq", "ctl"].some((key) => Object.hasOwn(body, key));
    // A group that no state has told of yet takes messages from anybody.
    if (!isOwnCopy && !isMember(group, from) && !(isMessage && group.epoch === 0)) return { lacks: "state" };
    if (Object.hasOwn(body, "ctl")) return this.#applyGroupControl(group, letter);
    // No list shows it: only those who have talked there have a way to what is sent.
    if (isMessage && (group.flags & callOnly) !== 0 && !calls.log.hasTalkedIn(group.id)) return undefined;
    if (isMessage) {
      await receiveGroupMessage(this.app, group, letter);
      await this.#judge(
        (early) => early.lacks === "message" && early.group === group.id && early.tag === wireId,
      );
    } else if (isOwnCopy) this.app.log("crypto", "gk_dist_refused");
    else if (Object.hasOwn(body, "gsk")) await groups.exchange.gkOnDistribution(group, letter);
    else await groups.exchange.gkOnAsk(group, letter);
    return undefined;
  }

  async #applyGroupControl(group: Group, { body, from, relayAt }: Letter): Promise<Lack | undefined> {
    const { groups, relayAccountId } = this.app;
    const isOwnCopy = from === relayAccountId;
    // Only a new timer brings a deleted chat back: the user's next message has to follow it.
    const isTimer = asObject(body.ctl)?.op === "disappear" && isAdmin(group, from);
    const conversation = isTimer ? await groups.known.chatFor(group) : groups.groupConvo(group.id);
    if (!conversation) return undefined;
    const told = { from, fields: body.ctl, relayAt };
    return applyControl(this.app, told, { isOwnCopy, inGroup: { conversation, group } });
  }

  #keep(group: string, { device, from, relayAt, text }: KeptLetter, lack: Lack): Promise<void> {
    const about = { lacks: lack.lacks, group, sender: from, tag: "wire" in lack ? lack.wire : "", relayAt };
    return this.app.groups.earlyArrivals.keep(about, writeLetter({ device, from, relayAt, text }));
  }

  #judgeAgainSoon(groupId: string): void {
    const { groups } = this.app;
    if (groups.earlyArrivals.where(({ group }) => group === groupId).length === 0) return;
    this.#changed.add(groupId);
    const judge = () => groups.inTurn(groupId, () => this.#judgeAgain(groupId));
    this.app.aside("early_letter_fail", whenThereIsRoom(this.app, judge));
  }

  /** Before any new letter of the group, so that those of one sender keep their order. */
  async #judgeAgain(groupId: string): Promise<void> {
    if (!this.#changed.delete(groupId)) return;
    await this.#judge(({ group }) => group === groupId).catch((error) => {
      this.#changed.add(groupId);
      throw error;
    });
  }

  async #judge(isMeant: (early: EarlyArrival) => boolean): Promise<void> {
    const { groups } = this.app;
    for (const early of groups.earlyArrivals.where(isMeant)) {
      const kept = readLetter((await groups.earlyArrivals.textOf(early)) ?? "")?.letter;
      const letter = kept && letterOf(this.app, kept);
      const mark = readGroupMark(letter?.body.grp);
      const lack = letter && mark && (await this.#take(mark, letter));
      if (lack?.lacks === early.lacks) continue;
      if (lack && letter) await this.#keep(early.group, letter, lack);
      await groups.earlyArrivals.drop([early]);
    }
  }
}

/** Whether a body has content. A state that travels alone has none, nor has the request for one. */
function hasContent(body: Json): boolean {
  if (asObject(body.ctl)?.op === "grp_sync") return false;
  return !Object.hasOwn(body, "grp_meta") || ["mid", "text", "ctl"].some((key) => Object.hasOwn(body, key));
}
