import { Family } from "#core/family.ts";
import { asText } from "#core/json.ts";
import { RecentMap } from "#core/recent-map.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { signedBy } from "#crypto/primitives/signed-by.ts";
import { shortId } from "#platform/log-text.ts";
import { Over } from "#platform/over.ts";
import { type Group, isAdmin, isMember, peopleWithout, type SignedState } from "#records/group.ts";
import { clampSentAt } from "#records/message-clock.ts";
import { isReservedName } from "#records/zidure/reserved-names.ts";
import { silentDaysForClaim } from "../admin/admin-silence.ts";
import type { GroupMark } from "./group-mark.ts";
import { mayBeKept, readState, type State } from "./state-form.ts";
import { noticeOfJoining, noticesOfChange } from "./state-notices.ts";
import { groupFrom, isLetInAgain, losingRights, rightOf, withAllOf, withPeopleOf } from "./state-rules.ts";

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
  /** None for one that can't be passed on. */
  readonly signed: SignedState | undefined;
  /** Another device of the user has told of it, and nothing shows that it is its author's. */
  readonly isHearsay: boolean;
  /**
   * Where its notices stand, so that whoever was away reads "You were added" before what was written since. It is the relay's
   * time: with one of their own, an admin could hide far up in the chat whom they have added.
   */
  readonly at: number | undefined;
}

/** "refused" may be so only because an earlier state is still on its way. */
type Verdict = "adopted" | "refused" | "void";

/** Decides which states of a group count, and brings the group here up to them. */
export class Adoption extends Family {
  /**
   * Senders are heard side by side, so a new admin's first change may overtake the one that made them admin. What was
   * refused is judged again after each adoption. After a restart, comparing epochs makes up for it.
   */
  readonly #refused = new RecentMap<Offer>(64);

  /** Done once what comes of the state is on the disk. */
  async adoptGroupMeta(sender: string, mark: GroupMark, { meta, relayAt, sig }: Told): Promise<void> {
    const { connection, groups, log } = this.app;
    const state = this.#read(meta);
    if (!state) return log("group", "adopt_reject", { why: "malformed", from: shortId(sender) });
    const { gid = mark.id, e = mark.e, op } = state;
    if (gid !== mark.id || e !== mark.e) return log("group", "adopt_reject", { why: "moved", op });
    if (this.#isOutdated(groups.groupOf(mark.id), { ...mark, sender, state })) return;
    // Before the turn, since the author's key may have to be fetched.
    const proof = await this.#verifyGroupMeta(sender, state, asText(sig));
    if (!proof) return;
    const signed =
      typeof proof === "string" || !mayBeKept(state)
        ? undefined
        : { e: mark.e, meta: state.meta, sig: proof.sig };
    const offer = {
      ...mark,
      sender,
      state,
      signed,
      isHearsay: proof === "hearsay",
      at: clampSentAt(connection.sharedNow, relayAt, undefined),
    };
    // Whoever was away would lose what these wrote while they still could.
    const losers = losingRights(groups.groupOf(mark.id), state);
    if (losers.length > 0) await this.app.incoming.afterEarlierOf(losers, sender);
    await groups.inTurn(mark.id, async () => {
      const verdict = await this.#judge(offer);
      if (verdict === "refused") this.#refused.set(`${mark.id}|${mark.e}|${state.by}`, offer);
      if (verdict === "adopted") await this.#judgeRefused(offer);
    });
  }

  forget(): void {
    this.#refused.clear();
  }

  #isOutdated(
    group: Group | undefined,
    { e, sender, state }: Pick<Offer, "e" | "sender" | "state">,
  ): boolean {
    const { crossings } = this.app.groups;
    if (!group || e > group.epoch) return false;
    return !crossings.isTiedLeave(group, state, e, sender) && !crossings.overtaken(group, state, e);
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
    if (!isReservedName(state.name)) return state;
    log("security", "reserved_group_name_refused", { op: state.op });
    return { ...state, name: "" };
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

  async #judgeRefused({ at, id: groupId }: Offer): Promise<void> {
    const waiting = [...this.#refused].filter(([, { id }]) => id === groupId);
    for (const [name, offer] of waiting.sort(([, one], [, other]) => one.e - other.e))
      if ((await this.#judge({ ...offer, at })) !== "refused") this.#refused.delete(name);
  }

  async #judge(offer: Offer): Promise<Verdict> {
    const { groups, relayAccountId: me, storeBoot } = this.app;
    // Behind the lock every group would seem unknown.
    if (!storeBoot.isOpen) throw new Over("the history is closed");
    const { e, id, sender, state } = offer;
    const group = groups.groupOf(id);
    if (!me || this.#isOutdated(group, offer)) return "void";
    // A new device needs it to begin with. Later, a linked device could speak for any admin.
    if (offer.isHearsay && group && group.epoch > 0) {
      this.#refuse(offer, "hearsay");
      return "void";
    }
    if (!group || e > group.epoch) return this.#apply(group, offer, me);
    if (groups.crossings.isTiedLeave(group, state, e, sender)) return this.#leftMeanwhile(group, offer, me);
    const overtaken = groups.crossings.overtaken(group, state, e) ?? state;
    const verdict = await this.#apply(
      group,
      { ...offer, e: group.epoch, signed: undefined, state: overtaken },
      me,
    );
    if (verdict === "adopted") groups.crossings.noteCaughtUp(group, e);
    return verdict;
  }

  async #apply(group: Group | undefined, offer: Offer, me: string): Promise<Verdict> {
    const { id, sender, state } = offer;
    const isOwnLeave = state.op === "leave" && state.by === me;
    const lacksUser = !state.members.includes(me) && (state.members.length > 0 || isOwnLeave);
    // A Conductor may change a Varo before they hear that the user has left it.
    if (!group && this.app.zidure.privateVaros.hasFaded(id)) return "void";
    if (!group) return lacksUser ? "void" : this.#begin(offer, me);
    // The signature of such a state holds for any group and epoch, so whoever was once a member could bring it again.
    const isLoose = state.gid === undefined || state.e === undefined;
    if (isLoose && group.epoch > 0 && sender !== me && !isMember(group, sender)) {
      this.#refuse(offer, "not_member");
      // For good, or it would count as soon as its sender is let in again.
      return "void";
    }
    if (!lacksUser) return state.members.length > 0 ? this.#update(group, offer, me) : "void";
    return isOwnLeave ? this.#leftElsewhere(group, offer) : this.#removed(group, offer);
  }

  async #begin(offer: Offer, me: string): Promise<Verdict> {
    const { contacts, groups, log } = this.app;
    const { e, id, sender, signed, state } = offer;
    const { admins, by, op } = state;
    if (admins.length > 0 && !admins.includes(by)) return this.#refuse(offer, "actor_not_admin");
    const group = { ...this.#withVia(groupFrom(id, state, e, [me, sender])), signed };
    await groups.known.keep(group, {
      at: offer.at,
      notices: [noticeOfJoining(group, op, contacts.groupSenderLabel(by))],
    });
    log("group", "adopt_create", { n: group.members.length, op });
    return "adopted";
  }

  async #update(before: Group, offer: Offer, me: string): Promise<Verdict> {
    const { contacts, groups, log } = this.app;
    const { e, sender, signed = before.signed, state } = offer;
    const { by, op } = state;
    const from = before.epoch;
    const right = isLetInAgain(before, state, [me, sender]) ? "admin" : rightOf(before, state, e);
    if (!right || (right === "claim" && !(await this.#isDeserted(before))))
      return this.#refuse(offer, "unauthorized");
    const after = {
      ...this.#withVia((right === "admin" ? withAllOf : withPeopleOf)(before, state, e)),
      signed,
    };
    const label = (account: string) => contacts.groupSenderLabel(account);
    await groups.known.keep(after, {
      at: offer.at,
      notices: noticesOfChange(op, { after, before, by, label, me }),
    });
    if (right === "leave") groups.crossings.noteLeave(before.id, by, from, e);
    log("group", "adopt_update", { e, n: after.members.length, op });
    return "adopted";
  }

  /** The author hadn't heard of the other change, so all that counts is that they are out. */
  async #leftMeanwhile(before: Group, { at, e, state: { by, op } }: Offer, me: string): Promise<Verdict> {
    const { contacts, groups, log } = this.app;
    const after = { ...before, ...peopleWithout(before, by) };
    const label = (account: string) => contacts.groupSenderLabel(account);
    const notices =
      by === me ? ["You left the group"] : noticesOfChange(op, { after, before, by, label, me });
    await groups.known.keep(after, { at, notices });
    groups.crossings.noteLeave(before.id, by, e, e);
    log("group", "adopt_update", { e, n: after.members.length, op });
    return "adopted";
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

  /** On another of the user's devices. */
  async #leftElsewhere(group: Group, { at, e, sender, state }: Offer): Promise<Verdict> {
    const { groups, log, relayAccountId } = this.app;
    if (sender !== relayAccountId) return "void";
    await groups.known.keep(withPeopleOf(group, state, e), { at, notices: ["You left the group"] });
    log("group", "adopt_update", { e, op: "leave_self" });
    return "adopted";
  }

  async #removed(group: Group, offer: Offer): Promise<Verdict> {
    const { contacts, groups, log, relayAccountId } = this.app;
    const { e, signed = group.signed, state } = offer;
    if (!isMember(group, relayAccountId)) return "void";
    if (!isAdmin(group, state.by)) return this.#refuse(offer, "unauthorized");
    const notice =
      state.op === "remove"
        ? `${contacts.groupSenderLabel(state.by)} removed you`
        : "You are no longer a member of this group.";
    await groups.known.keep(
      { ...withPeopleOf(group, state, e), signed },
      { at: offer.at, notices: [notice] },
    );
    log("group", "adopt_update", { e, op: "removed_me" });
    return "adopted";
  }

  #refuse({ state: { op } }: Offer, why: string): Verdict {
    this.app.log("group", "adopt_reject", { why, op });
    return "refused";
  }
}
