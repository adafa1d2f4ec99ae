import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import { shortId } from "#platform/log-text.ts";
import { Over } from "#platform/over.ts";
import { type Group, isAdmin, isMember } from "#records/group.ts";
import { clampSentAt } from "#records/message-clock.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { silentDaysForClaim } from "../admin/admin-silence.ts";
import { type Course, type Recent, settledAt, signedOf } from "./courses.ts";
import type { GroupMark } from "./group-mark.ts";
import { groupAfter, type Standing } from "./standing.ts";
import { inKeptForm, readState, type State } from "./state-form.ts";
import { noticeOfJoining, noticesOfChange } from "./state-notices.ts";
import { groupFrom, isLetInAgain, longestLeap, losingRights, withAllOf } from "./state-rules.ts";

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
  readonly #early = new RecentMap<Offer>(64);

  /** Done once what comes of the state is on the disk. */
  async adoptGroupMeta(sender: string, mark: GroupMark, { meta, relayAt, sig }: Told): Promise<void> {
    const { clock, connection, groups, incoming, log, relayAccountId: me } = this.app;
    const state = this.#read(meta);
    if (!state) return log("group", "adopt_reject", { why: "malformed", from: shortId(sender) });
    const { gid = mark.id, e = mark.e, op } = state;
    if (gid !== mark.id || e !== mark.e) return log("group", "adopt_reject", { why: "moved", op });
    if (this.#isOutdated(groups.groupOf(mark.id), mark.e, state)) return;
    // Before the turn, since the author's key may have to be fetched.
    const proof = await this.#verifyGroupMeta(sender, state, asText(sig));
    if (!proof) return;
    const kept = inKeptForm(state);
    const at = Math.min(relayAt ?? connection.sharedNow, connection.sharedNow);
    const offer = {
      ...mark,
      sender,
      state,
      recent: {
        ...{ e: mark.e, state: kept, at, came: clock.now() },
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
    this.#early.clear();
  }

  /** It has been heard before, or what was made of the group since is settled. */
  #isOutdated(group: Group | undefined, e: number, { op, signedText }: State): boolean {
    if (!group) return false;
    const { recent, settled } = this.app.groups.courses.of(group);
    if (recent.some(({ state }) => state.signedText === signedText)) return true;
    return e <= settled.epoch && op !== "leave" && isMember(group, this.app.relayAccountId);
  }

  #read(meta: unknown): State | undefined {
    const { handles, log, relayAccountId } = this.app;
    const state = readState(meta);
    if (!state) return undefined;
    for (const member of state.members) {
      const handle = asText(state.hs?.[member]);
      if (handle && member !== relayAccountId && !handles.peerHandles.has(member))
        handles.learnHandle(member, handle);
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
    const { log, relayAccountId } = this.app;
    const hearsay = sender === relayAccountId ? "hearsay" : undefined;
    const key = sig === undefined ? undefined : await this.#signingKeyOf(by);
    if (key === undefined || sig === undefined) {
      const proof = by === sender ? "sender" : hearsay;
      log("group", "sig_fallback", { ok: !!proof, why: sig === undefined ? "no_sig" : "no_key" });
      return proof;
    }
    const holds = signedBy(key, sig, signedText);
    log("group", holds ? "sig_ok" : "sig_bad", { op });
    return holds ? { sig } : hearsay;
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
    if (!storeBoot.isOpen) throw new Over("the history is closed");
    const { e, id, sender, state } = offer;
    const group = groups.groupOf(id);
    if (!me || this.#isOutdated(group, e, state)) return;
    // A new device needs it to begin with. Later, a linked device could speak for any admin.
    if (offer.isHearsay && group && group.epoch > 0) return this.#refuse(offer, "hearsay");
    const isOwnLeave = state.op === "leave" && state.by === me;
    if (isOwnLeave && sender !== me) return;
    const left = rows.groupsLeft.get(id);
    if (left !== undefined && !isOwnLeave) {
      // Only somebody whom the user has let in can take them back.
      const isUnaware =
        state.members.at(-1) !== me || e <= left || !isLetInAgain(state, sender) || !gate.admits(state.by);
      if (isUnaware && !state.members.includes(me)) return;
      if (isUnaware) return groups.remaking.sayThatILeft(offer, state.members, state.members);
      await this.#begin(offer, me);
      rows.groupsLeft.delete(id);
      return;
    }
    const lacksUser = !state.members.includes(me) && (state.members.length > 0 || isOwnLeave);
    // A Conductor may change a Varo before they hear that the user has left it.
    if (!group && zidure.privateVaros.hasFaded(id)) return;
    if (!group && lacksUser) return void this.#early.set(`${id}|${e}|${state.by}`, offer);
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
      notices: [noticeOfJoining(group, op, contacts.groupSenderLabel(by))],
      course: settledAt(group),
    });
    log("group", "adopt_create", { n: group.members.length, op });
    for (const [name, early] of [...this.#early]) {
      if (early.id !== id) continue;
      this.#early.delete(name);
      await this.#judge(early);
    }
  }

  async #hear(before: Group, offer: Offer, me: string): Promise<void> {
    const { groups, log } = this.app;
    const { e, id, sender, state } = offer;
    const { by, op } = state;
    const course = groups.courses.of(before);
    const old = groupAfter(course.settled, course.recent);
    if (op === "leave" && !this.#mayLeave(before, offer, old)) return this.#refuse(offer, "unauthorized");
    const mayClaim = op === "claim" && !isAdmin(before, by) && (await this.#isDeserted(before));
    const one = { ...offer.recent, mayClaim };
    const heard = this.#withoutUntold(id, { ...course, recent: [...course.recent, one] }, one);
    const now = groupAfter(heard.settled, heard.recent);
    const isIn = isMember(now.group, me);
    const counts = op === "leave" || now.counted.some((step) => step.one === one);
    const isAdded = isIn ? counts && state.members.at(-1) === me : e > before.epoch;
    if (!isMember(before, me) && op === "add" && isAdded && (isIn || isLetInAgain(state, sender)))
      return this.#letIn(before, offer);

    if (!counts) {
      this.#refuse(offer, "unauthorized");
      // An earlier state of somebody else may still let its author make it.
      const isKnown = [before, course.settled, ...course.recent.map((other) => other.state)];
      if (isKnown.some(({ members }) => members.includes(by))) await groups.courses.keep(id, heard);
      return;
    }
    const signed = (now.holding && signedOf(now.holding)) ?? before.signed;
    const { admins, epoch, members } = now.group;
    const after = isIn
      ? this.#withVia({ ...now.group, avatarPath: before.avatarPath, signed })
      : // Whoever is out learns no more of the group than that.
        { ...before, admins, epoch, members, signed };
    await groups.known.keep(after, {
      at: offer.at,
      notices: this.#noticesOf(before, { old, now, one, me }),
      course: heard,
    });
    if (op === "leave" && by === me && !isIn) this.app.rows.groupsLeft.set(id, e);
    log("group", "adopt_update", {
      e,
      n: members.length,
      op: isIn ? op : by === me ? "leave_self" : "removed_me",
    });
    await groups.remaking.settle(id);
  }

  /** What nobody has heard of yet is made again on top of what has come from others meanwhile. */
  #withoutUntold(id: string, course: Course, one: Recent): Course {
    const { groups, outbox } = this.app;
    const untold = course.recent.flatMap((made) => {
      const items = made.own && made.state.op !== "leave" ? groups.states.waitingOf(id, made) : [];
      return items.length > 0 && items.length === made.own?.copies ? [{ made, items }] : [];
    });
    if (untold.length === 0 || one.state.op === "leave") return course;
    const recent = course.recent.filter((other) => !untold.some(({ made }) => made === other));
    const counts = groupAfter(course.settled, recent).counted.some((step) => step.one === one);
    if (!counts) return course;
    outbox.dropFrom(
      `g:${id}`,
      untold.flatMap(({ items }) => items),
    );
    return { ...course, recent };
  }

  /** Members pass it on to others who haven't heard of it. Of a group that has changed since, only its author can say so. */
  #mayLeave(group: Group, { e, sender, state: { by } }: Offer, { holding }: Standing<Recent>): boolean {
    const isTheirs = by === sender || e > (holding?.e ?? group.epoch);
    return isTheirs && isMember(group, by) && e - group.epoch <= longestLeap;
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
    if (!wasIn && op !== "add") return [noticeOfJoining(now.group, op, label(by))];
    return steps.flatMap((step, place) =>
      noticesOfChange(step.one.state.op, {
        ...{ before: place === 0 ? before : step.before, after: step.after },
        ...{ by: step.one.state.by, label, me },
      }),
    );
  }

  /**
   * A former member can't know who has become an admin since, or who has come and gone, so they take the author's word, as for a new
   * group.
   */
  async #letIn(before: Group, { at, e, recent, state }: Offer): Promise<void> {
    const { contacts, groups, log, relayAccountId: me = "" } = this.app;
    const after = { ...this.#withVia(withAllOf(before, state, e)), signed: signedOf(recent) };
    const label = (account: string) => contacts.groupSenderLabel(account);
    await groups.known.keep(after, {
      at,
      notices: noticesOfChange(state.op, { before, after, by: state.by, label, me }),
      course: settledAt(after),
    });
    log("group", "adopt_update", { e, n: after.members.length, op: state.op });
  }

  /** A private Varo that this device follows because another group does. */
  #withVia(group: Group): Group {
    const via = this.app.zidure.privateVaros.viaOf(group.id);
    return group.echo && via !== undefined ? { ...group, echo: { ...group.echo, v: via } } : group;
  }

  async #isDeserted({ id }: Group): Promise<boolean> {
    const { groups, log } = this.app;
    const chat = groups.groupConvo(id);
    const days = chat && (await groups.silence.groupAdminSilentDays(chat));
    if (days !== undefined && days >= silentDaysForClaim) return true;
    log("group", "claim_reject", { d: days ?? null });
    return false;
  }

  #refuse({ state: { op } }: Offer, why: string): void {
    this.app.log("group", "adopt_reject", { why, op });
  }
}
