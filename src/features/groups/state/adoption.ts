import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import { shortId } from "#platform/log-text.ts";
import { type Group, groupConversationId, isAdmin, isMember } from "#records/group.ts";
import { clampSentAt, keyOf } from "#records/message-clock.ts";
import type { OutboxItem } from "#records/outbox-item.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { type Course, type Recent, renewed, settledAt, signedOf } from "./courses.ts";
import type { GroupMark } from "./group-mark.ts";
import type { WithChange } from "./known-groups.ts";
import { groupAfter, type Standing } from "./standing.ts";
import { inKeptForm, readState, type State } from "./state-form.ts";
import { noticeOfJoining, noticesOfChange } from "./state-notices.ts";
import { groupFrom, isAheadOfTime, isLetInAgain, longestLeap, losingRights } from "./state-rules.ts";

/** A state as it came. */
interface Told {
  readonly meta: unknown;
  readonly sig: unknown;
  /** When the relay took it. */
  readonly relayAt: number | undefined;
}

/** A state that is known to come from the account which it names as its author. */
interface Offer extends GroupMark {
  readonly sender: string;
  readonly state: State;
  readonly recent: Recent;
  /** Another device of the user has told of it, and nothing shows that it is its author's. */
  readonly isHearsay: boolean;
  /**
   * Where its notices stand, so that whoever was away reads "You were added" before what was written since. It is the relay's
   * time: with one of their own, an admin could hide far up in the chat whom they have added.
   */
  readonly at: number | undefined;
}

/** Takes in what others have made of a group, and brings the group here up to what all of that makes together. */
export class Adoption extends Family {
  /** States without the user of groups that are unknown. The one that adds them may still be on its way. */
  readonly #awaitingAdd = new RecentMap<Offer>(64);

  /** Done once what comes of the state is on the disk. */
  async adoptGroupMeta(sender: string, mark: GroupMark, { meta, relayAt, sig }: Told): Promise<void> {
    const { clock, connection, groups, incoming, log, relayAccountId: me } = this.app;
    const state = this.#read(meta);
    if (!state) return log("group", "adopt_reject", { why: "malformed", from: shortId(sender) });
    const { gid = mark.id, e = mark.e, op } = state;
    if (gid !== mark.id || e !== mark.e) return log("group", "adopt_reject", { why: "moved", op });
    if (isAheadOfTime(mark.e, connection.sharedNow))
      return log("group", "adopt_reject", { why: "ahead", op });
    if (this.#isOutdated(groups.groupOf(mark.id), mark.e, state)) return;
    // Before the turn, since the author's key may have to be fetched.
    const proof = await this.#verifyGroupMeta(sender, state, asText(sig));
    // The state's author is asked for it: they may have moved to new words since, and what they send themselves needs no signature.
    if (!proof) return groups.states.groupEpochCheck(state.by, mark);
    const kept = inKeptForm(state);
    const at = Math.min(relayAt ?? connection.sharedNow, connection.sharedNow);
    const offer = {
      ...mark,
      sender,
      state,
      recent: {
        e: mark.e,
        state: kept,
        at,
        came: clock.now(),
        sig: typeof proof === "string" || kept !== state ? undefined : proof.sig,
      },
      isHearsay: proof === "hearsay",
      at: clampSentAt(connection.sharedNow, relayAt, undefined),
    };
    // Whoever was away would lose what these wrote while they still could.
    const group = groups.groupOf(mark.id);
    const losers = losingRights(group, state);
    const awaited = me !== undefined && losers.includes(me) ? (group?.members ?? []) : losers;
    if (awaited.length > 0) await incoming.afterEarlierOf(awaited, sender);
    await groups.inTurn(mark.id, () => this.#judge(offer));
  }

  forget(): void {
    this.#awaitingAdd.clear();
  }

  /** Whether a state is out of date: it has been heard before, or what was made of the group since is settled. */
  #isOutdated(group: Group | undefined, e: number, { members, op, signedText }: State): boolean {
    if (!group) return false;
    const { recent, settled } = this.app.groups.courses.of(group);
    // Somebody else may vouch for a takeover that wasn't believed.
    if (recent.some(({ mayClaim, state }) => state.signedText === signedText && (op !== "claim" || mayClaim)))
      return true;
    // An "add" may take the place of all that was heard.
    const isAdded = op === "add" && members.at(-1) === this.app.relayAccountId;
    return e <= settled.epoch && op !== "leave" && !isAdded && isMember(group, this.app.relayAccountId);
  }

  #read(meta: unknown): State | undefined {
    const { handles, log, relayAccountId } = this.app;
    const state = readState(meta);
    if (!state) return undefined;
    for (const member of state.members) {
      const handle = asText(state.hs?.[member]);
      if (handle && member !== relayAccountId) handles.hearHandle(member, handle);
    }
    if (isReservedName(asText(state.meta.name) ?? ""))
      log("security", "reserved_group_name_refused", { op: state.op });
    return state;
  }

  /**
   * What shows that a state is its author's: their signature, or else that they have sent it themselves. The user's other devices also tell
   * of groups as they know them, where nobody could sign the last change, or its author has moved to new words since.
   */
  async #verifyGroupMeta(
    sender: string,
    { by, op, signedText }: State,
    sig: string | undefined,
  ): Promise<{ sig: string } | "sender" | "hearsay" | undefined> {
    const { log, peerMoves, relayAccountId } = this.app;
    // A signature that doesn't hold is worth as much as none: the author may have moved to new words since, or just before.
    const unsigned = by === sender ? "sender" : sender === relayAccountId ? "hearsay" : undefined;
    const key = sig === undefined ? undefined : await this.#signingKeyOf(by);
    if (key === undefined || sig === undefined) {
      log("group", "sig_fallback", { ok: !!unsigned, why: sig === undefined ? "no_sig" : "no_key" });
      return unsigned;
    }
    let holds = signedBy(key, sig, signedText);
    if (!holds) {
      await peerMoves.maybeApplyRotation(by);
      holds = signedBy(await this.#signingKeyOf(by), sig, signedText);
    }
    log("group", holds ? "sig_ok" : "sig_bad", { op });
    return holds ? { sig } : unsigned;
  }

  async #signingKeyOf(account: string): Promise<string | undefined> {
    const { identity, peerDevices, peerKeys, relayAccountId, rows, settings } = this.app;
    if (account === relayAccountId) return identity && toBase64(identity.signingPub);
    if (rows.falseSigningKeys.has(account)) return undefined;
    if (!peerKeys.peerSigningKeys.has(account) && settings.connectedMode)
      await peerDevices.ensurePeerDeviceBundles(account);
    return peerKeys.peerSigningKeys.get(account);
  }

  async #judge(offer: Offer): Promise<void> {
    const { gate, groups, relayAccountId: me, rows, storeBoot, zidure } = this.app;
    // Behind the lock every group would seem unknown.
    storeBoot.expectOpen();
    const { e, id, sender, state } = offer;
    await this.noteTold(id);
    const group = groups.groupOf(id);
    if (!me || this.#isOutdated(group, e, state)) return;
    // A new device needs it to begin with. Later, a linked device could speak for any admin.
    if (offer.isHearsay && group && group.epoch > 0) return this.#refuse(offer, "hearsay");
    const isOwnLeave = state.op === "leave" && state.by === me;
    // Members may tell it to a device that has an old backup.
    if (isOwnLeave && sender !== me && offer.recent.sig === undefined) return;
    const exit = rows.groupExits.get(id);
    if (exit?.hasLeft && !isOwnLeave) {
      const isAdded =
        e > exit.e && state.members.at(-1) === me && isLetInAgain(state, sender) && gate.admits(state.by);
      const isBelieved = e - exit.e <= longestLeap || exit.admins.includes(state.by);
      if (isAdded && isBelieved) return this.#letIn(group, offer, me);
      // A leave counts only above the "add" that it answers.
      const isAdd = state.op === "add" && state.members.at(-1) === me;
      const mark = { id, e: isAdd ? e + 1 : e };
      if (state.members.includes(me))
        await groups.remaking.sayThatILeft(mark, sender, { listed: state.members });
      return;
    }
    const lacksUser = !state.members.includes(me) && (state.members.length > 0 || isOwnLeave);
    // A Conductor may change a Varo before they hear that the user has left it.
    if (!group && zidure.privateVaros.hasFaded(id)) return;
    if (!group && lacksUser) return void this.#awaitingAdd.set(`${id}|${e}|${state.by}`, offer);
    if (!group) return this.#begin(offer, me);
    // The signature of such a state holds for any group and epoch, so whoever was once a member could bring it again.
    const isLoose = state.gid === undefined || state.e === undefined;
    if (isLoose && group.epoch > 0 && sender !== me && !isMember(group, sender))
      return this.#refuse(offer, "not_member");
    await this.#hear(group, offer, me);
  }

  async #begin(offer: Offer, me: string): Promise<void> {
    const { contacts, groups, log } = this.app;
    const { e, id, recent, sender, state } = offer;
    const { admins, by, op } = state;
    if (admins.length > 0 && !admins.includes(by)) return this.#refuse(offer, "actor_not_admin");
    const group = { ...this.#withVia(groupFrom(id, state, e, [me, sender])), signed: signedOf(recent) };
    await groups.known.keep(group, {
      at: offer.at,
      notices: [noticeOfJoining(group, op, by === me ? undefined : contacts.groupSenderLabel(by))],
      course: settledAt(group),
    });
    log("group", "adopt_create", { n: group.members.length, op });
    for (const [name, waiting] of [...this.#awaitingAdd]) {
      if (waiting.id !== id) continue;
      this.#awaitingAdd.delete(name);
      await this.#judge(waiting);
    }
  }

  async #hear(before: Group, offer: Offer, me: string): Promise<void> {
    const { groups, log, outbox } = this.app;
    const { e, id, sender, state } = offer;
    const { by, op } = state;
    const isOwnLeave = op === "leave" && by === me;
    const course = groups.courses.of(before);
    const old = groupAfter(course.settled, course.recent);
    if (op === "leave" && !this.#mayLeave(before, offer, old)) return this.#refuse(offer, "unauthorized");
    const chat = op === "claim" && !isAdmin(before, by) ? groups.groupConvo(id) : undefined;
    const isPassedOn = sender !== by && isMember(before, sender);
    const mayClaim = chat && (await groups.silence.wereSilent(chat, offer.recent.at, isPassedOn));
    const one = { ...offer.recent, mayClaim };
    const others = course.recent.filter((other) => other.state.signedText !== state.signedText);
    const { heard, untold } = this.#withoutUntold(id, { ...course, recent: [...others, one] }, one);
    const now = groupAfter(heard.settled, heard.recent);
    const isIn = isMember(now.group, me);
    const counts = op === "leave" ? isMember(before, by) : now.counted.some((step) => step.one === one);
    if (this.#letsIn(before, offer, { counts, isIn, me })) return this.#letIn(before, offer, me);
    if (!counts) {
      this.#refuse(offer, "unauthorized");
      // An earlier state of somebody else may still let its author make it.
      const isKnown = [before, course.settled, ...course.recent.map((other) => other.state)];
      if (isKnown.some(({ members }) => members.includes(by))) await groups.courses.keep(id, heard);
      return;
    }
    const after = this.#recordOf(before, now, me);
    const notices = this.#noticesOf(before, { old, now, one, me });
    // Anybody may make the first state. Nobody can come before it later.
    const isFirst = course.settled.epoch === 0 && op !== "leave";
    // A text has come before it. The chat still begins with "You were added".
    const [text] = (before.epoch === 0 && isIn && groups.groupConvo(id)?.messages) || [];
    const at = text ? keyOf(text, "sent") - 1 : offer.at;
    await this.#put(after, { at, notices, course: isFirst ? settledAt(after) : heard }, isOwnLeave);
    outbox.dropFrom(groupConversationId(id), untold);
    log("group", "adopt_update", {
      e,
      n: after.members.length,
      op: isIn ? op : by === me ? "leave_self" : "removed_me",
    });
    await groups.remaking.settle(id);
  }

  /** The user's changes count from when they are with everybody, and as the last ones before. Within the group's turn. */
  async noteTold(id: string): Promise<void> {
    const { clock, connection, groups, outbox, relayAccountId: me } = this.app;
    const before = groups.groupOf(id);
    // Before the outbox is there, nothing would seem to wait.
    if (!before || !me || !outbox.isOpen) return;
    const course = groups.courses.of(before);
    const isWaiting = (made: Recent) => groups.states.waitingOf(id, made).some(({ kind }) => kind !== "copy");
    const told = course.recent.filter(
      (one) => one.own && one.at === Number.POSITIVE_INFINITY && !isWaiting(one),
    );
    const [first] = told;
    if (!first) return;
    const at = connection.sharedNow;
    const came = clock.now();
    const recent = course.recent.map((one) => (told.includes(one) ? { ...one, at, came } : one));
    const next = { ...course, recent, wishes: renewed(course.wishes, told, came) };
    const old = groups.courses.standingOf(before);
    const now = groupAfter(next.settled, next.recent);
    if (old.holding?.state === now.holding?.state) return groups.courses.keep(id, next);
    const isBack = !isMember(before, me) && isMember(now.group, me);
    const notices = isBack
      ? [noticeOfJoining(now.group, "", "")]
      : this.#noticesOf(before, { old, now, one: first, me });
    await this.#put(this.#recordOf(before, now, me), { notices, course: next });
  }

  #recordOf(before: Group, { group, holding }: Standing<Recent>, me: string): Group {
    const signed = (holding && signedOf(holding)) ?? before.signed;
    if (isMember(group, me)) return this.#withVia({ ...group, avatarPath: before.avatarPath, signed });
    // Whoever is out learns no more of the group than that.
    const { admins, epoch, members } = group;
    return { ...before, admins, epoch, members, signed };
  }

  /** Puts it in the place of the record, and remembers how the user has gone. */
  async #put(after: Group, change: WithChange, hasLeft = false): Promise<void> {
    const { groups, relayAccountId: me, rows } = this.app;
    const { admins, epoch: e, id } = after;
    // The record changes in place.
    const wasIn = isMember(groups.groupOf(id), me);
    const isIn = isMember(after, me);
    await groups.known.keep(after, change);
    if (isIn && !wasIn) rows.groupExits.delete(id);
    if (!isIn && wasIn) groups.courses.noteExit(id, { e, admins, hasLeft, at: change.at });
  }

  /** What nobody has heard of yet is made again on top of what has come from others meanwhile. Gives the items that would tell of it. */
  #withoutUntold(id: string, course: Course, one: Recent): { heard: Course; untold: OutboxItem[] } {
    const { groups, outbox } = this.app;
    const untold = course.recent.flatMap((made) => {
      const items = made.own && made.state.op !== "leave" ? groups.states.waitingOf(id, made) : [];
      const isUntold = items.length > 0 && !items.some((item) => outbox.wasPosted(item));
      return isUntold && items.length === made.own?.copies ? [{ made, items }] : [];
    });
    const recent = course.recent.filter((other) => !untold.some(({ made }) => made === other));
    const wishes = renewed(
      course.wishes,
      untold.map(({ made }) => made),
      this.app.clock.now(),
    );
    const counts = groupAfter(course.settled, recent).counted.some((step) => step.one === one);
    return counts
      ? { heard: { ...course, recent, wishes }, untold: untold.flatMap(({ items }) => items) }
      : { heard: course, untold: [] };
  }

  /**
   * Members pass it on to others who haven't heard of it. Of a group that has changed since, only its author can say so, also once a later
   * change has come that knew of it.
   */
  #mayLeave(group: Group, { e, sender, state: { by } }: Offer, { holding }: Standing<Recent>): boolean {
    const isTheirs = by === sender || e > (holding?.e ?? group.epoch);
    return isTheirs && e - group.epoch <= (isMember(group, by) ? longestLeap : 0);
  }

  /** In the words of each change that has come to count. */
  #noticesOf(
    before: Group,
    { me, now, old, one }: { old: Standing<Recent>; now: Standing<Recent>; one: Recent; me: string },
  ): string[] {
    const { contacts } = this.app;
    const label = (account: string) => contacts.groupSenderLabel(account);
    const wasIn = isMember(before, me);
    const { by, op } = one.state;
    if (wasIn && !isMember(now.group, me)) {
      if (op === "leave" && by === me) return ["You left the group"];
      const { state } = now.counted.find(({ after }) => !isMember(after, me))?.one ?? one;
      return [
        state.op === "remove"
          ? `${label(state.by)} removed you`
          : "You are no longer a member of this group.",
      ];
    }
    if (!isMember(now.group, me)) return [];
    if (op === "leave") return noticesOfChange(op, { before, after: now.group, by, label, me });
    const steps = now.counted.filter(
      (step) => !step.one.own && !old.counted.some((known) => known.one === step.one),
    );
    if (before.epoch === 0) return [noticeOfJoining(now.group, op, by === me ? undefined : label(by))];
    if (!wasIn && op !== "add") return [noticeOfJoining(now.group, op, label(by))];
    return steps.flatMap(({ after, before: from, one: { e, state } }) => {
      // Who has left by themselves may still be listed, and isn't taken out by this.
      const isThere = (member: string) => isMember(after, member) || !state.members.includes(member);
      const people = { members: from.members.filter(isThere), admins: from.admins.filter(isThere) };
      const isAfterGap = [before, from].every(({ epoch }) => epoch + 1 !== e);
      const change = { before: { ...from, ...people }, after, isAfterGap, by: state.by, label, me };
      return noticesOfChange(state.op, change);
    });
  }

  /**
   * Whether the group begins anew with this "add". A former member can't know who has become an admin since, or who has come and gone, so they
   * take the author's word. But whoever ran it when they went is believed before all that others have told since.
   */
  #letsIn(
    before: Group,
    { e, id, sender, state }: Offer,
    { counts, isIn, me }: { counts: boolean; isIn: boolean; me: string },
  ): boolean {
    const { gate, groups, rows } = this.app;
    if (!state.members.includes(me) || !isLetInAgain(state, sender) || before.epoch === 0) return false;
    const isLast = state.members.at(-1) === me;
    const wasIn = isMember(before, me);
    if (counts) return isIn && !wasIn && isLast;
    const exit = rows.groupExits.get(id);
    // Those who ran the group when the user went may pass on again what they told before.
    if (isLast && exit?.admins.includes(state.by)) return e > exit.e;
    // Somebody may have been quicker than the admin, with a group of the same id.
    if (wasIn) return isLast && gate.admits(state.by) && !groups.isWelcome(before);
    return !isIn && e > before.epoch && e - before.epoch <= longestLeap;
  }

  async #letIn(before: Group | undefined, offer: Offer, me: string): Promise<void> {
    const { contacts, groups, log, rows } = this.app;
    const { at, e, id, recent, sender, state } = offer;
    const { by, op } = state;
    const exit = rows.groupExits.get(id);
    const isKnown = before && !isMember(before, me) && (exit?.admins ?? before.admins).includes(by);
    const begun = this.#withVia(groupFrom(id, state, e, [me, sender], before));
    const after = {
      ...begun,
      avatarPath: before?.avatarPath,
      createdBy: (isKnown && before.createdBy) || begun.createdBy,
      signed: signedOf(recent),
    };
    const label = (account: string) => contacts.groupSenderLabel(account);
    const notices = isKnown
      ? noticesOfChange(op, { before, after, by, label, me })
      : [noticeOfJoining(after, op, label(by))];
    await groups.known.keep(after, { at, notices, course: settledAt(after) });
    if (!exit || exit.admins.includes(by)) rows.groupExits.delete(id);
    else rows.groupExits.set(id, { ...exit, hasLeft: false });
    log("group", "adopt_update", { e, n: after.members.length, op });
  }

  /** A private Varo that this device follows because another group does. */
  #withVia(group: Group): Group {
    const via = this.app.zidure.privateVaros.viaOf(group.id);
    return group.echo && via !== undefined ? { ...group, echo: { ...group.echo, v: via } } : group;
  }

  #refuse({ state: { op } }: Offer, why: string): void {
    this.app.log("group", "adopt_reject", { why, op });
  }
}
