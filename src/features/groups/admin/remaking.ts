import { Family } from "#core/family.ts";
import { asTexts } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import { randomBelow } from "#crypto/primitives/primitives.ts";
import { newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import type { Timer } from "#platform/clock.ts";
import {
  type FormerMember,
  type Group,
  groupConversationId,
  isAdmin,
  isMember,
  mostMembers,
  newGroup,
  type SignedState,
} from "#records/group.ts";
import { type Recent, signedOf, type Wish } from "../state/courses.ts";
import type { GroupMark } from "../state/group-mark.ts";
import type { Standing } from "../state/standing.ts";
import { writeState } from "../state/state-form.ts";
import type { Acting, Deed } from "./changes.ts";
import { isLacking, isUndoing } from "./wishes.ts";

/** How long this device waits at least, since others may be about to do the same. */
const shortestWait = 2000;
const longestWait = 10_000;
/** Of one group, the last ones. An admin can change all members with each state, and each start reads who was one. */
const mostFormer = 1000;
/** Each may have 50,000 characters. */
const mostStates = 16;

/**
 * Sees to it that what was decided holds although somebody, who didn't know of it, has changed the group as well: the user's changes are made
 * again, and whoever is out hears so.
 */
export class Remaking extends Family {
  readonly #waiting = new Map<string, Timer>();
  /** Whom this run has told of which state. */
  readonly #told = new RecentMap<true>(5000);

  override storeClosed(): void {
    for (const timer of this.#waiting.values()) timer.stop();
    this.#waiting.clear();
  }

  override groupChanged(group: Group, before: Group | undefined): void {
    const { formerMembers } = this.app.rows;
    const chat = groupConversationId(group.id);
    const known = formerMembers.get(chat) ?? new Map<string, FormerMember>();
    const leaving = before?.members.filter((member) => !isMember(group, member) && !known.has(member)) ?? [];
    const staying = [...known].filter(([member]) => !isMember(group, member));
    if (leaving.length === 0 && staying.length === known.size) return;
    const out = before && takingOut(group, before);
    const former = [...staying, ...leaving.map((member) => [member, { isTold: false, out }] as const)];
    const kept = former.slice(-mostFormer);
    formerMembers.set(
      chat,
      new Map(
        kept.map(([member, one], place) => [
          member,
          kept.length - place > mostStates ? { isTold: one.isTold } : one,
        ]),
      ),
    );
  }

  /**
   * Tells somebody again that they are out of the group, who writes there or asks for its chains. What told them that they are out has
   * never come: they were away for longer than the relay keeps it, are blocked by whoever has removed them, or have restored an old backup.
   * They hear nothing else of the group, and only once, or they could tell at any time whether a member is there.
   */
  async tellFormer(group: Group, account: string, theirs: number): Promise<void> {
    const { gate, groups, outbox, relayAccountId: me = "", rows } = this.app;
    const { epoch, id } = group;
    const chat = groupConversationId(id);
    const known = rows.formerMembers.get(chat);
    const former = known?.get(account);
    if (!former || former.isTold || !isMember(group, me) || !gate.admitsIn(group, account)) return;
    // Whoever has removed them may have become an admin since, and then only the word of another counts. It isn't signed: whoever passed it on
    // would put out everybody else.
    const alone = newGroup(id, "", [me], [me], epoch, me);
    const own = { e: epoch, meta: writeState(alone, "create", me, new Map()), sig: undefined };
    const out = isAdmin(group, me) ? own : former.out;
    if (!out) return;
    rows.formerMembers.set(chat, new Map(known).set(account, { isTold: true }));
    // The former member was still in the group when whoever removed them was made an admin.
    const appointing = former.out ? groups.courses.appointing(id, former.out, theirs) : [];
    const items = [...appointing, out].map(({ e, meta, sig }) =>
      newItem("groupState", { chat, to: account }, { grp: { id, e }, grp_meta: meta, sig }),
    );
    await outbox.add(items);
  }

  /** What was to be made again before the last end. */
  override joined(): void {
    const { groups } = this.app;
    for (const id of groups.courses.all) {
      const settled = groups.inTurn(id, () => this.settle(id));
      this.app.aside("group_again_fail", settled);
    }
  }

  /** Looks at what a change by others has made of the group. Within its turn. */
  async settle(id: string): Promise<void> {
    const { groups } = this.app;
    await groups.adoption.noteTold(id);
    const group = groups.groupOf(id);
    if (!group) return;
    const standing = groups.courses.standingOf(group);
    await this.#tellWhomIRemoved(group, standing);
    const course = groups.courses.of(group);
    if (!standing.holding || standing.holding.own || course.wishes.length === 0) return;
    const lacking = course.wishes.filter((wish) => this.#isLacking(group, standing, wish));
    const isAble = isAdmin(group, this.app.relayAccountId);
    const wishes = isAble ? lacking : [];
    if (!isAble && lacking.length > 0) await this.#giveUp(group, lacking);
    if (wishes.length < course.wishes.length) await groups.courses.keep(id, { ...course, wishes });
    if (wishes.length > 0) this.#againSoon(id);
  }

  /**
   * The user has left and is still listed: that is told again to all who may not know, and shown to nobody. Anybody can name the group, so
   * only those who were in it with the user are answered, and nobody once its chat is deleted.
   */
  async sayThatILeft(
    { e, id }: GroupMark,
    sender: string,
    { listed, unaware = listed }: { listed: readonly string[]; unaware?: readonly string[] },
  ): Promise<void> {
    const { groups, relayAccountId: me = "" } = this.app;
    if (sender !== me && !isMember(groups.groupOf(id), sender)) return;
    const members = listed.filter((member) => member !== me).slice(0, mostMembers);
    const others = unaware.filter(
      (member) => members.includes(member) && this.#isNews(`${id}|${member}|left|${e}`),
    );
    if (others.length === 0) return;
    const left = newGroup(id, "", members, members.slice(0, 1), e, me);
    await groups.states.tell(id, others, { e, ...groups.states.signed(left, "leave", me) });
  }

  /**
   * Whom this device has removed may have heard since, from somebody who didn't know it, that they are in. Or its own change was still to be
   * made again when that of another, who knew of it, took its place.
   */
  async #tellWhomIRemoved({ id }: Group, { counted, group, holding }: Standing<Recent>): Promise<void> {
    const { groups } = this.app;
    const { recent, settled, wishes } = groups.courses.of(group);
    if (!holding) return;
    const made = recent.flatMap(({ e, own }) => (own?.deed ? [{ deed: own.deed, e }] : []));
    for (const { deed, e } of [...made, ...wishes]) {
      const [name, about] = deed;
      // Whoever has left by themselves is still listed there.
      if (name !== "remove" || holding.state.members.includes(about) || (holding.own && e === holding.e))
        continue;
      const listing = recent.findLast(
        (one) => !one.own && one !== holding && one.e >= e && one.state.members.includes(about),
      );
      // What is settled was sent before.
      const wasSent = e <= settled.epoch || recent.some((one) => one.own && one.e === e);
      if (!listing && wasSent) continue;
      // The first that lacks them, since they have no business with what follows.
      const since = listing?.e ?? e;
      const first = counted.find(({ one }) => one.e >= since && !one.state.members.includes(about));
      const out = signedOf(first?.one ?? holding);
      if (out && this.#isNews(`${id}|${about}|out|${since}`)) await groups.states.tell(id, [about], out);
    }
  }

  /** Whether a wish still has to be made true: nobody has undone it on purpose, and the group isn't as the user wanted it. */
  #isLacking(group: Group, { counted }: Standing<Recent>, { deed, e }: Wish): boolean {
    const { recent } = this.app.groups.courses.of(group);
    const acting = this.#actingIn(group);
    const added = deed[0] === "promote" ? [deed[1]] : addedBy(deed);
    const hasLeft = recent.some(
      (one) => one.state.op === "leave" && one.e >= e && added.includes(one.state.by),
    );
    const others = recent.filter((one) => !one.own && one.e >= e);
    const isUndone = counted.some((step) => others.includes(step.one) && isUndoing(step, deed, others));
    return !hasLeft && !isUndone && acting !== undefined && isLacking(acting, deed);
  }

  /** The user may not make these changes any more. Whom they had added has heard from them alone that they are in. */
  async #giveUp(group: Group, wishes: readonly Wish[]): Promise<void> {
    const { groups, outgoing, relayAccountId: me = "" } = this.app;
    const chat = groups.groupConvo(group.id);
    if (chat) outgoing.insertSystemNotice(chat, "That didn't count: you were no longer an admin");
    const added = wishes.flatMap(({ deed }) => addedBy(deed));
    const e = groups.courses.nextEpoch(group);
    const rest = newGroup(group.id, group.name, [me], [me], e, me);
    await groups.states.tell(group.id, added, { e, ...groups.states.signed(rest, "remove", me) });
  }

  #againSoon(id: string): void {
    if (this.#waiting.has(id)) return;
    const { clock, groups } = this.app;
    const timer = clock.after(shortestWait + randomBelow(longestWait - shortestWait), () => {
      this.#waiting.delete(id);
      this.app.aside(
        "group_again_fail",
        groups.inTurn(id, () => this.#again(id)),
      );
    });
    this.#waiting.set(id, timer);
  }

  async #again(id: string): Promise<void> {
    const { connection, groups, storeBoot } = this.app;
    const chat = groups.groupConvo(id);
    // The next connection looks again.
    if (chat?.group && storeBoot.isOpen && connection.channelJoined) await this.catchUp(id);
  }

  /**
   * Makes again what was lost of the user's changes, before their next one, which would else hold without it. Called within the group's
   * turn. Gives what was made again.
   */
  async catchUp(id: string): Promise<Deed[]> {
    const { groups } = this.app;
    const chat = groups.groupConvo(id);
    if (!chat?.group) return [];
    await this.settle(id);
    this.#waiting.get(id)?.stop();
    this.#waiting.delete(id);
    const { holding } = groups.courses.standingOf(chat.group);
    if (!holding || holding.own) return [];
    const made: Deed[] = [];
    for (const { deed } of groups.courses.of(chat.group).wishes)
      if (await groups.admin.makeAgain(chat, deed)) made.push(deed);
    return made;
  }

  #actingIn(group: Group): Acting | undefined {
    const { contacts, relayAccountId: me } = this.app;
    return me ? { group, me, label: (account) => contacts.groupSenderLabel(account) } : undefined;
  }

  #isNews(mark: string): boolean {
    if (this.#told.has(mark)) return false;
    this.#told.set(mark, true);
    return true;
  }
}

/** The state that has taken somebody out, unless it also tells of others whom they may not know. */
function takingOut({ members, signed }: Group, before: Group): SignedState | undefined {
  const listed = asTexts(signed?.meta.members);
  const areKnown = listed.every((member) => members.includes(member) && isMember(before, member));
  return signed?.meta.op === "remove" && areKnown ? signed : undefined;
}

function addedBy(deed: Deed): readonly string[] {
  return deed[0] === "add" || deed[0] === "letFollow" ? [deed[1]].flat() : [];
}
