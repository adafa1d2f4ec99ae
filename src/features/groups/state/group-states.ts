import { Family } from "#core/family.ts";
import { asObject, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { RecentMap } from "#core/recent-map.ts";
import { Rounds } from "#core/serial.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { newItem } from "#features/messaging/sending/outbox/outbox-kinds.ts";
import { noLimit } from "#net/channel/relay-item.ts";
import type { Conversation } from "#records/conversation.ts";
import {
  callOnly,
  type Group,
  groupConversationId,
  groupIdOf,
  isAdmin,
  isMember,
  membersExcept,
  type SignedState,
} from "#records/group.ts";
import type { Json } from "#records/message.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import type { Deed } from "../admin/changes.ts";
import { wishesWith } from "../admin/wishes.ts";
import type { Recent } from "./courses.ts";
import { type GroupMark, groupMark } from "./group-mark.ts";
import { type GroupOp, inKeptForm, readState, signedTextOf, writeState } from "./state-form.ts";

/** How soon a member is asked again for whom nothing could be sealed. */
const askPause = 3000;

/** Tells members how a group stands: after each change by the user, and when one of them turns out to be behind. */
export class GroupStates extends Family {
  /** What was forwarded or asked for in this run. */
  readonly #nudges = new RecentMap<true>(5000);
  readonly #tellings = new Rounds(() => this.#tellAll());

  /** The lock or the end may have come before a contact was told. */
  override joined(): void {
    this.app.aside("group_told_fail", this.#tellings.run());
  }

  /**
   * Signs the group as the user has changed it, and keeps it in one write with the items that take it to the members, to
   * whoever was one until now, and to the user's other devices. Called within the group's turn; fails when it can't be kept.
   * A `deed` is done again if somebody undoes it unknowingly.
   */
  async broadcastGroupMeta(
    next: Group,
    op: GroupOp,
    notices: readonly string[],
    deed?: Deed,
  ): Promise<Conversation | undefined> {
    const { clock, connection, gate, groups, log, outbox, outgoing, relayAccountId: me } = this.app;
    if (!me) throw new Error("there is no account");
    const grp = groupMark(next);
    const chat = groupConversationId(next.id);
    const { meta, sig } = this.signed(next, op, me);
    const body = { grp, grp_meta: meta, sig, ...outgoing.idWire() };
    const known = groups.groupOf(next.id);
    const concerned = new Set([...next.members, ...(known?.members ?? [])]);
    // Whoever changes a group shows themselves to its members. Out of a stranger's the user gets unheard.
    if (op !== "leave") groups.welcome.admit(next.id);
    // Whoever is blocked is told nothing, and hears of it from the other members.
    const recipients = [...concerned].filter((account) => account !== me && gate.admitsIn(next, account));
    const isWaiting = outbox.waitingIn(chat, ({ kind }) => kind !== "copy").length > 0;
    const followsLastWords = (op === "leave" || op === "dissolve") && isWaiting;
    const items = [
      ...(followsLastWords
        ? [newItem("lastGroupState", { chat, to: wholeGroup }, { body, recipients })]
        : recipients.map((to) => newItem("groupState", { chat, to }, body))),
      ...outbox.copyOf({ chat, to: "" }, { grp, meta, sig }),
    ];
    const signed = sig === undefined ? next.signed : { e: next.epoch, meta, sig };
    const state = readState(meta);
    const at = items.length > 0 ? Number.POSITIVE_INFINITY : connection.sharedNow;
    const made: Recent | undefined = state && {
      e: next.epoch,
      state: inKeptForm(state),
      sig,
      at,
      came: clock.now(),
      mayClaim: op === "claim",
      own: { copies: items.length, deed },
    };
    const before = known && groups.courses.of(known);
    const course = made &&
      before && {
        ...before,
        recent: [...before.recent, made],
        // The oldest pin makes room for a fourth one.
        wishes: wishesWith(before.wishes, deed, { e: next.epoch, at: clock.now() }).filter(
          ({ deed: one }) => one[0] !== "pin" || !one[2] || next.pins.includes(one[1] ?? ""),
        ),
      };
    const conversation = await groups.known.keep({ ...next, signed }, { items, notices, course });
    log("group", "meta_sent", { op, to: recipients.length, e: next.epoch });
    return conversation;
  }

  /**
   * Writes and signs a state. A linked device may lack the account's signing key: members take its states from the user only, never passed
   * on.
   */
  signed(group: Group, op: GroupOp, me: string): { meta: Json; sig: string | undefined } {
    const meta = writeState(group, op, me, this.#handlesOf(group));
    const { identity } = this.app;
    const text = signedTextOf(meta);
    const sig =
      identity && text !== undefined ? orNone(() => toBase64(identity.sign(utf8(text)))) : undefined;
    return { meta, sig };
  }

  /** Tells those of them who may hear it of a state, however long that takes. */
  async tell(
    id: string,
    accounts: readonly string[],
    { e, meta, sig }: Omit<SignedState, "sig"> & { readonly sig: string | undefined },
  ): Promise<void> {
    const { gate, groups, outbox, outgoing } = this.app;
    const chat = groupConversationId(id);
    const group = groups.groupOf(id);
    const body = { grp: { id, e }, grp_meta: meta, sig, ...outgoing.idWire() };
    const meant = accounts.filter((account) =>
      group ? gate.admitsIn(group, account) : gate.admits(account),
    );
    if (meant.length > 0) await outbox.add(meant.map((to) => newItem("groupState", { chat, to }, body)));
  }

  /**
   * Asks all members how the user's groups stand, after an absence for which the relay has kept nothing. Whoever knows of something later
   * answers with it.
   */
  async ask(): Promise<void> {
    const { absence, clock, connection, groups, outgoing, peerDevices, storeBoot } = this.app;
    await storeBoot.whenOpen();
    const asked = groups.all
      .filter((group) => this.#isInUse(group))
      .map(async (group) => {
        const body = { grp: groupMark(group), ctl: { op: "grp_sync" } };
        const ask = async (member: string) => {
          // The member may have another computer by now.
          await peerDevices.ensurePeerDeviceBundles(member);
          const say = async () =>
            connection.channelJoined &&
            (await outgoing.sendOnce(member, body, { late: noLimit, exception: "member" }));
          // Nothing can be sealed for many of them until the account's list of devices names this one's new certificate.
          while (!(await say()) && absence.isAskingGroups) await clock.sleep(askPause);
        };
        await Promise.all(membersExcept(group, this.app.relayAccountId).map(ask));
      });
    await Promise.all(asked);
  }

  /**
   * Tells a contact of their groups again, who has a new device or has missed much. Perhaps nobody else tells them of their groups, and
   * they can open nothing from one that they don't know. Without its timer, what they write there would also stay for ever.
   */
  async tellAgain(contact: string): Promise<void> {
    this.app.rows.groupsUntold.set(contact, true);
    await this.#tellings.run();
  }

  async #tellAll(): Promise<void> {
    const { clock, connection, disappearing, groups, outbox, relayAccountId: me, rows, storeBoot } = this.app;
    const { groupsUntold } = rows;
    // The contact may have been removed while this device was away.
    while (groupsUntold.all.size > 0 && outbox.listening.isCatchingUp) await clock.sleep(500);
    for (const contact of [...groupsUntold.all.keys()]) {
      // The next join goes on with it.
      if (!connection.channelJoined || !storeBoot.isOpen) return;
      const shared = groups.all.filter((group) => isMember(group, contact) && this.#isInUse(group));
      const states = shared.flatMap((group) =>
        groups.courses.signedSince(group, 0).map((state) => [group.id, state] as const),
      );
      for (const [id, state] of states) await this.tell(id, [contact], state);
      const timers = shared.flatMap((group) => {
        const chat = groupConversationId(group.id);
        const ctl = isAdmin(group, me) && disappearing.controlFor(chat);
        return ctl ? newItem("control", { chat, to: contact }, { ctl, siblings: false }) : [];
      });
      await outbox.add(timers);
      groupsUntold.delete(contact);
    }
  }

  /** Whether a group is in use. That of a call is over with it, unless one is planned there. */
  #isInUse(group: Group): boolean {
    const { calls, groups } = this.app;
    const isOver = (group.flags & callOnly) !== 0 && !calls.vidovArs.isPlannedIn(group.id);
    return !isOver && groups.sending.refusalFor(group) === undefined;
  }

  /** What was written after such a change waits for it. */
  isListening(chat: string): boolean {
    const { outbox } = this.app;
    const states = outbox.waitingIn(chat, ({ kind }) => kind === "groupState");
    return states.some((item) => outbox.listening.keepsBack(item));
  }

  /** Notes that a state of this device has left. Once it is with everybody, it counts from then on. */
  noteLeft({ chat, content }: OutboxItem): void {
    const { groups, outbox } = this.app;
    const state = stateIn(content);
    const isWaiting = (item: OutboxItem) => item.kind !== "copy" && isOf(item.content, state);
    if (outbox.waitingIn(chat, isWaiting).length > 0) return;
    const id = groupIdOf(chat) ?? "";
    this.app.aside(
      "group_told_fail",
      groups.inTurn(id, () => groups.remaking.settle(id)),
    );
  }

  /** The items that have yet to take a state of this device to somebody. */
  waitingOf(id: string, made: Recent): OutboxItem[] {
    return this.app.outbox.waitingIn(groupConversationId(id), ({ content }) => isOf(content, made));
  }

  /**
   * How the group stands, for another device of the user. Without a signature it counts only there: a device without the words has made
   * the last change, or it was made by somebody who isn't an admin, whom nobody believes about a group that they don't know. A signed one
   * may also still list somebody who has left.
   */
  forOwnDevice(group: Group): Pick<SignedState, "e" | "meta"> & { readonly sig?: string } {
    const { epoch: e, members, signed } = group;
    const listed = readState(signed?.meta)?.members ?? [];
    const isWhole = listed.length === members.length && listed.every((member) => isMember(group, member));
    if (signed?.e === e && isWhole && isAdmin(group, asText(signed.meta.by))) return signed;
    const by = group.admins[0] ?? this.app.relayAccountId ?? "";
    return { e, meta: writeState(group, "create", by, this.#handlesOf(group)) };
  }

  /**
   * Compares a member's epoch with the one here. Who is behind is sent what they lack, as it was signed, and who is ahead is asked for
   * theirs. Whoever was a member hears that they aren't any more, and others learn nothing.
   */
  groupEpochCheck(sender: string, { id, e: theirs }: GroupMark): void {
    const { groups, outgoing, relayAccountId: me } = this.app;
    const group = groups.groupOf(id);
    if (sender === me) return;
    if (!group || group.epoch === 0) {
      this.#askAboutUnknown(sender, { id, e: theirs });
      return;
    }
    const { epoch: e } = group;
    if (!isMember(group, sender)) {
      if (theirs < e) this.app.aside("group_told_fail", groups.remaking.tellFormer(group, sender, theirs));
      return;
    }
    if (theirs < e)
      for (const { e: epoch, meta, sig } of groups.courses.signedSince(group, theirs)) {
        const body = { grp: { id, e: epoch }, grp_meta: meta, sig, ...outgoing.idWire() };
        const mark = `${id}|${sender}|${epoch}|${asText(meta.by)}|out`;
        this.#nudge(sender, mark, body, "meta_forward", { their: theirs, e });
      }
    else if (theirs > e && isMember(group, me)) this.#ask(sender, { id, e: theirs }, e);
  }

  /**
   * Asks about a group that isn't known here. It may have begun while the user was away for longer than the relay keeps what told them. The
   * gate keeps strangers from an answer.
   */
  #askAboutUnknown(sender: string, mark: GroupMark): void {
    const { rows, storeBoot, zidure } = this.app;
    const isOut = rows.groupExits.has(mark.id) || zidure.privateVaros.hasFaded(mark.id);
    if (mark.e > 0 && storeBoot.isOpen && !isOut) this.#ask(sender, mark, 0);
  }

  /** The request needs no handler: it shows its reader a lower epoch. */
  #ask(sender: string, { id, e: theirs }: GroupMark, e: number): void {
    const body = { grp: { id, e }, ctl: { op: "grp_sync" } };
    this.#nudge(sender, `${id}|${sender}|${theirs}|ask`, body, "meta_ask", { their: theirs, e });
  }

  #nudge(to: string, mark: string, body: Json, event: string, fields: { their: number; e: number }): void {
    if (this.#nudges.has(mark)) return;
    this.#nudges.set(mark, true);
    const send = async () => {
      const posted = await this.app.outgoing.sendOnce(to, body, { late: 0, exception: "member" });
      if (!posted || (await posted.answer) === "later") this.#nudges.delete(mark);
      else this.app.log("group", event, fields);
    };
    this.app.aside("group_nudge_fail", send());
  }

  #handlesOf({ members }: Group): Map<string, string> {
    const { handles, relayAccountId } = this.app;
    return new Map(
      members.flatMap((member) => {
        const handle = member === relayAccountId ? handles.myHandle : handles.peerHandles.get(member);
        return handle ? [[member, handle]] : [];
      }),
    );
  }
}

/** An item names its state by the epoch, of which one device makes only one. */
function stateIn(content: Json): { e: unknown; sig?: unknown } {
  const { grp, grp_meta, meta, sig } = asObject(content.body) ?? content;
  return { e: (grp_meta ?? meta) === undefined ? undefined : asObject(grp)?.e, sig };
}

function isOf(content: Json, { e, sig }: { readonly e: unknown; readonly sig?: unknown }): boolean {
  const state = stateIn(content);
  return state.e === e && state.sig === sig;
}
