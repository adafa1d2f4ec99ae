import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { GroupControl } from "#features/messaging/receiving/control.ts";
import type { Timer } from "#platform/clock.ts";
import type { Conversation } from "#records/conversation.ts";
import { callOnly, type Group, groupConversationId, isCallWith, isMember } from "#records/group.ts";
import type { CallEngine } from "../../engine/call-engine.ts";
import { ageOfOffer, ringSeconds, staleAfter } from "../../engine/offer-rules.ts";
import { callCid } from "../../engine/signalling/call-id.ts";
import type { GroupCallEngine } from "../group-call-engine.ts";
import { crossing } from "../known-calls.ts";
import { type GroupMessageOf, readGroupCallMessage } from "../signalling/group-call-messages.ts";

interface Invite {
  readonly cid: string;
  readonly video: boolean;
  /** When it came, in milliseconds. */
  readonly at: number;
  /** It came too late to ring. */
  readonly isLate?: boolean;
  readonly timer: Timer;
}

/** In seconds. Whether another device of the user has joined lies right behind a late invitation in the queue. */
const heldFor = 4;

const mostJoined = 100;

type RingEnd = "answeredElsewhere" | "declined" | "noAnswer";

/** What members and the user's other devices say about calls comes here first. It rings for those to which the user is asked. */
export class GroupRing extends Family {
  /** One for each group at most. */
  readonly #invites = new Map<string, Invite>();
  /** The calls that another device of the user has joined. That may be heard of before the call itself. */
  readonly #joinedElsewhere = new RecentMap<true>(mostJoined);

  constructor(app: AppState, engine: GroupCallEngine, between: CallEngine) {
    super(app);
    // A call between two that rang has had the tone and the notice until now.
    between.follow({ phase: (_, before) => before === "incoming" && this.#ringOn() });
    engine.follow({
      phase: (phase, { cid, gid }) => {
        if (phase !== "active") return;
        const isAsked = this.#invites.get(gid)?.cid === cid;
        // For whoever has begun it nothing rings, and the relay would learn who is calling those for whom it does.
        if (isAsked || this.app.calls.group.infoFor(gid)?.starter !== this.app.relayAccountId)
          this.app.calls.connection.ringDone(callCid(cid));
        if (isAsked) this.#take(gid);
        for (const invite of this.#invites.values()) this.app.calls.ring.silence(callCid(invite.cid));
      },
      otherRing: (cid) => this.app.calls.connection.ringDone(callCid(cid)),
    });
  }

  /** The call that rings, unless the user is in another one. */
  get ringing(): { gid: string; cid: string; video: boolean } | undefined {
    const first = this.app.calls.live ? undefined : this.#firstThatRings;
    return first && { gid: first[0], cid: callCid(first[1].cid), video: first[1].video };
  }

  get #firstThatRings(): [gid: string, invite: Invite] | undefined {
    return [...this.#invites].find(([, { isLate }]) => !isLate);
  }

  override storeOpened(): void {
    this.#ringAgain();
  }

  override joined(): void {
    if (this.app.storeBoot.isOpen) this.#ringAgain();
  }

  /**
   * The history is about to close, and what rings is missed, unless the next window rings on. Nobody has turned it down, so the relay
   * isn't told that it is done.
   */
  override hangUp(reopens = false): void {
    if (reopens) return;
    for (const [gid, { cid }] of this.#invites) this.#end(gid, cid, "noAnswer");
  }

  override storeClosed(): void {
    for (const gid of this.#invites.keys()) this.#take(gid);
  }

  /** Ends the ring of a group that is no longer the user's. */
  override groupChanged(group: Group): void {
    const cid = this.#invites.get(group.id)?.cid;
    if (cid && (group.ended || !isMember(group, this.app.relayAccountId)))
      this.#over(group.id, cid, "noAnswer");
  }

  override groupForgotten(gid: string): void {
    this.#take(gid);
  }

  /** Ends the rings of a chat that is deleted. A call that was made for a few people is theirs as much as a call between two. */
  override chatDeleted({ contact: { accountId = "" }, group }: Conversation): void {
    const { groups } = this.app;
    for (const gid of [...this.#invites.keys()])
      if (gid === group?.id || isCallWith(groups.groupOf(gid), accountId)) this.#take(gid);
  }

  /** Takes what is said about a group's call. This never waits for the call, since the group's next letter waits for this. */
  receive(control: GroupControl<unknown>): void {
    const { conversation, fields, from, group, isOwnCopy, relayAt } = control;
    const engine = this.app.calls.group;
    const message = readGroupCallMessage(fields);
    // A member speaks only for the group in which the letter came.
    if (message?.gid !== group.id) return;
    const { cid, gid } = message;
    if (isOwnCopy) {
      engine.onSiblingCtl(message, relayAt);
      if (message.kind === "join" || message.kind === "invite") this.app.requests.acceptRequest(conversation);
      if (message.kind === "join") {
        this.#joinedElsewhere.set(cid, true);
        this.#over(gid, cid, "answeredElsewhere");
      }
      if (message.kind === "leave" && message.end) this.#over(gid, cid, "noAnswer");
      return;
    }
    if (message.kind === "invite" && this.#joinedElsewhere.get(cid))
      this.#record(
        gid,
        { cid, video: message.video, at: relayAt ?? this.app.clock.now() },
        "answeredElsewhere",
      );
    if (message.kind === "invite" && this.#isStale(message, relayAt)) {
      if (this.app.connection.isClockDoubtful) this.app.aside("clock_fail", this.#hearAgain(control));
      else {
        // The user may have declined it behind the lock.
        const early = this.app.calls.answering.takeEarly(callCid(cid));
        if (engine.cid === cid || this.#isHeld(gid, cid)) return;
        this.#over(gid, cid, "noAnswer");
        this.#cameLate(control, message);
        if (early && early !== "answer") this.#over(gid, cid, "declined");
      }
      return;
    }
    const known = engine.infoFor(gid)?.cid;
    engine.handleCtl(from, message, relayAt);
    const isOver = message.kind === "leave" && (message.end || !engine.infoFor(gid));
    if (isOver && !this.#isHeld(gid, cid)) this.#over(gid, cid, "noAnswer");
    if (message.kind === "invite") this.#invited({ conversation, from, group }, message, { known, relayAt });
  }

  /** Takes a late invitation again once the clock was checked. If that was set just before, the invitation only seemed late. */
  async #hearAgain(control: GroupControl<unknown>): Promise<void> {
    const { connection } = this.app;
    await connection.checkClock();
    if (!connection.isClockDoubtful) this.receive(control);
  }

  /** What the user has chosen on the notice of a call. False when no group's call rings under that name. */
  ringAction(answer: boolean, ringCid: string, { camera = true } = {}): boolean {
    const call = this.#ringing(ringCid);
    if (!call) return false;
    this.app.log("gcall", "ring_target", { by_cid: true });
    this.#landed(call.chat, call.cid, answer, camera);
    return true;
  }

  /** The user has declined on another device. The group isn't told. False when no group's call rings under that name. */
  endRing(ringCid: string): boolean {
    const [gid, invite] = [...this.#invites].find(([, { cid }]) => callCid(cid) === ringCid) ?? [];
    if (gid && invite) this.#over(gid, invite.cid, "declined");
    return invite !== undefined;
  }

  /** The user has tapped the notice itself. */
  ringOpen(ringCid: string): void {
    const call = this.#ringing(ringCid);
    if (!call) return;
    this.app.log("gcall", "ring_open");
    this.#openChat(call.chat);
  }

  #ringing(ringCid: string): { chat: Conversation; cid: string } | undefined {
    const { group } = this.app.calls;
    const call = group.live ? undefined : group.ringTarget(ringCid);
    const chat = call && this.app.groups.groupConvo(call.gid);
    return chat && { chat, cid: call.cid };
  }

  #isStale({ ts }: GroupMessageOf<"invite">, relayAt: number | undefined): boolean {
    const { connection, log } = this.app;
    const age = ageOfOffer(connection.relayNow, relayAt, ts);
    if (!age || age.seconds <= staleAfter) return false;
    log("gcall", "invite_stale", { age_s: age.seconds, by: age.by });
    return true;
  }

  #invited(
    { conversation, from, group }: Pick<GroupControl, "conversation" | "from" | "group">,
    { cid, gid, to, video }: GroupMessageOf<"invite">,
    { known, relayAt }: { known: string | undefined; relayAt: number | undefined },
  ): void {
    const { calls, clock, contacts, outgoing, relayAccountId } = this.app;
    const isAgain = known === cid && to === relayAccountId;
    // Somebody's joining may be heard of first. Who has answered on another device is only asked anew.
    const isWanted = isAgain || !calls.group.infoFor(gid)?.responded.has(relayAccountId ?? "");
    if (!isWanted || calls.group.isIn(cid) || calls.group.infoFor(gid)?.cid !== cid) return;
    if (calls.joining.takeMovedInto(group, from)) return;

    const before = this.#invites.get(gid);
    if (before && before.cid !== cid) {
      calls.connection.ringDone(callCid(before.cid));
      // Those who have called the group at the same time meet in this call, so theirs weren't missed.
      if ((relayAt ?? clock.now()) - before.at <= crossing * 1000) this.#take(gid);
      else this.#end(gid, before.cid, "noAnswer");
    }
    const who = contacts.groupSenderLabel(from);
    const what = isAgain ? "asked you to join the call" : video ? "started a video call" : "started a call";
    outgoing.insertSystemNotice(conversation, `${who} ${what}`);
    const isLeft = !isAgain && calls.joining.takeLeftBehind(gid);
    if (isLeft || !this.#mayRing(from, group, video)) {
      calls.connection.ringDone(callCid(cid));
      return;
    }

    this.#expect(gid, { cid, video, at: relayAt ?? clock.now() }, ringSeconds);
    this.#begin(conversation, gid, { cid, video });
  }

  /** Whether the ring is held back: it came too late, and another device of the user may have joined. */
  #isHeld(gid: string, cid: string): boolean {
    const invite = this.#invites.get(gid);
    return invite?.cid === cid && invite.isLate === true;
  }

  /** Notes an invitation that came too late. The call was missed, unless another device of the user has joined. */
  #cameLate(
    { from, group, relayAt }: Pick<GroupControl, "from" | "group" | "relayAt">,
    { cid, gid, video }: GroupMessageOf<"invite">,
  ): void {
    const { calls, clock, relayAccountId = "" } = this.app;
    const before = this.#invites.get(gid);
    const isKnown = calls.group.infoFor(gid)?.responded.has(relayAccountId) || (before && !before.isLate);
    if (isKnown || calls.joining.takeLeftBehind(gid) || !this.#mayRing(from, group, video)) return;
    if (before) this.#end(gid, before.cid, "noAnswer");
    this.#expect(gid, { cid, video, at: relayAt ?? clock.now(), isLate: true }, heldFor);
  }

  #mayRing(from: string, group: Group, video: boolean): boolean {
    const { blocks, conversations, groups } = this.app;
    // Anybody can make a group with the user in it, and name it after their mother. One for a call alone is in no list, so nothing could
    // be blocked there either; but whoever has a chat here may ask the user into it, unless their own calls are blocked.
    const isFromPeer = isUnlisted(group) && conversations.byAccount(from) !== undefined;
    // Somebody who is blocked can't have others ring either, in a group that they have made, such as for a call that they had planned.
    const isBlocked =
      isUnlisted(group) &&
      [from, isFromPeer ? from : group.createdBy].some((one) =>
        video ? blocks.blocksVideo(one) : blocks.blocksAudio(one),
      );
    return !isBlocked && (isFromPeer || groups.isWelcome(group));
  }

  /** Has a group's call ring, unless the user has chosen behind the lock already. */
  #begin(chat: Conversation, gid: string, { cid, video }: Pick<Invite, "cid" | "video">): void {
    const early = this.app.calls.answering.takeEarly(callCid(cid));
    if (early === "done") this.#over(gid, cid, "declined");
    else if (early) this.#landed(chat, cid, early === "answer", false);
    else this.#raise(chat, cid, video);
    this.app.changed();
  }

  #expect(gid: string, invite: Omit<Invite, "timer">, seconds: number): void {
    const { at, cid, video } = invite;
    const { clock, rows } = this.app;
    this.#invites.get(gid)?.timer.stop();
    const timer = clock.after(seconds * 1000, () => this.#over(gid, cid, "noAnswer"));
    this.#invites.set(gid, { ...invite, timer });
    const ring = { gid, cid, video, startedAt: Math.trunc(at / 1000), people: [] };
    rows.groupRings.set(groupConversationId(gid), ring);
    this.app.aside("ring_keep_fail", rows.saved());
  }

  /** What rang in the window before this one rings for what is left of its time, or is missed. */
  #ringAgain(): void {
    const { connection, groups, program, rows } = this.app;
    for (const { cid, gid, startedAt, video } of [...rows.groupRings.all.values()]) {
      const left = ringSeconds - connection.relayNow / 1000 + startedAt;
      const chat = groups.groupConvo(gid);
      // Only with a connection is it certain how late it is.
      if (!chat || this.#invites.has(gid) || (left <= 0 && !connection.channelJoined)) continue;
      this.#expect(gid, { cid, video, at: startedAt * 1000 }, Math.min(Math.max(0, left), ringSeconds));
      if (left > 0) this.#begin(chat, gid, { cid, video });
      // After a crash its notice is still there.
      else void program.push.cancelIncomingCall(callCid(cid));
    }
  }

  /** For a user who is in a call, a notice has to do. */
  #raise(conversation: Conversation, cid: string, video: boolean): void {
    const { calls, contacts, log, notices, program, settings } = this.app;
    const { lang } = program;
    if (calls.live) {
      const text = video
        ? "🎥 Group call started — join from the chat"
        : "📞 Group call started — join from the chat";
      notices.maybeNotifyMessage(conversation, lang.tx(text));
      return;
    }
    log("gcall", "ring_surface", { video });
    const name = settings.callHidePeerIdentity
      ? lang.tx("Velmura group call")
      : contacts.contactDisplay(conversation.contact);
    calls.ring.raiseGroup({ cid: callCid(cid), name, video });
  }

  #landed(chat: Conversation, cid: string, answer: boolean, camera: boolean): void {
    const { calls, log, pages } = this.app;
    const { group } = chat;
    if (!group) return;
    log("gcall", "ring_applied", { answer });
    if (answer) {
      this.#take(group.id);
      calls.connection.ringDone(callCid(cid));
      if ((group.flags & callOnly) === 0 && !pages.isKept) this.#openChat(chat);
      this.app.aside("answer_join_fail", calls.joining.joinAnsweredGroup(group.id, { camera }));
    } else {
      this.#over(group.id, cid, "declined");
      calls.group.sendDecline(group.id);
    }
  }

  #openChat({ contact }: Conversation): void {
    this.app.navigation.openChatAt(contact.id);
  }

  /** The ring of this call has ended without an answer here. */
  #over(gid: string, cid: string, why: RingEnd): void {
    const rang = this.#invites.get(gid)?.cid === cid;
    this.app.calls.connection.ringDone(callCid(cid));
    this.#end(gid, cid, why);
    if (rang) this.#ringOn();
  }

  /** Has a group that still calls ring again, once it can be seen and heard. */
  #ringOn(): void {
    const { calls, groups, start } = this.app;
    const next = calls.ring.isSilent && !calls.live && !start.isClosed ? this.#firstThatRings : undefined;
    const chat = next && groups.groupConvo(next[0]);
    if (chat) this.#raise(chat, next[1].cid, next[1].video);
  }

  #end(gid: string, cid: string, why: RingEnd): void {
    const { calls, log } = this.app;
    calls.ring.silence(callCid(cid));
    const invite = this.#invites.get(gid);
    if (invite?.cid !== cid) return;
    this.#take(gid);
    log("gcall", "ring_over", { why });
    this.#record(gid, invite, why);
  }

  #record(gid: string, { at, cid, video }: Pick<Invite, "at" | "cid" | "video">, why: RingEnd): void {
    const { calls, clock, connection } = this.app;
    // The log goes by the clock here.
    const ts = Math.min(clock.now(), connection.fromShared(at));
    const call = { video, ts, reason: why, incoming: true, connected: false, duration: 0 };
    if (calls.group.cid !== cid) calls.log.recordGroupCall(gid, cid, call);
  }

  /** Nothing of it rings any more. */
  #take(gid: string): void {
    const invite = this.#invites.get(gid);
    if (!invite) return;
    invite.timer.stop();
    this.#invites.delete(gid);
    this.app.rows.groupRings.delete(groupConversationId(gid));
    this.app.calls.ring.silence(callCid(invite.cid));
    this.app.changed();
  }
}

function isUnlisted(group: Group | undefined): boolean {
  return group !== undefined && (group.flags & callOnly) !== 0;
}
