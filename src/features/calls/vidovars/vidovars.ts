import * as v from "valibot";
import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { Rounds } from "#core/serial.ts";
import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { sendCard } from "#features/cards/send-card.ts";
import type { ReadMessage } from "#features/messaging/kinds/read-message.ts";
import { cutTo, time } from "#features/messaging/kinds/wire-fields.ts";
import type { PlaceAndTime } from "#features/messaging/receiving/received-message.ts";
import { whenThereIsRoom } from "#features/messaging/receiving/when-there-is-room.ts";
import type { CallReminder } from "#features/notifications/scheduled-notices.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import {
  type CallRepeat,
  type CallSchedule,
  callRepeats,
  cut,
  decodeScheduleCard,
  encodeScheduleCard,
  longestAgenda,
  longestName,
  type PlanPart,
  planParts,
  type ScheduleCard,
} from "#records/calls/call-schedule.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, isCallWith, isMember } from "#records/group.ts";
import { isAhead, nextAfter } from "#records/last-change.ts";
import type { OwnMessage } from "#storage/history/messages/undelivered.ts";
import { capacityFor } from "../group/known-calls.ts";
import { givingWay } from "./giving-way.ts";
import { isOpenAt, occurrence, occurrences, runsFor } from "./occurrences.ts";
import { reminderLeads } from "./reminder-leads.ts";

/** What the organiser decides, and can change later. */
export interface CallPlan {
  readonly name: string;
  readonly agenda: string;
  readonly at: number;
  readonly repeat: CallRepeat;
  readonly video: boolean;
}

/** All that can change of a planned call, as one device of the user tells another. */
export const planAsItStands = v.object({
  name: cutTo(longestName),
  agenda: cutTo(longestAgenda),
  at: time,
  repeat: v.picklist(callRepeats),
  video: v.boolean(),
  cancelled: v.boolean(),
  changedAt: v.optional(v.partial(v.object(v.entriesFromList(planParts, time)))),
});
type PlanAsItStands = v.InferOutput<typeof planAsItStands>;

/** A planned call, and when it is held next; nothing for one that is over. */
export interface Planned {
  readonly schedule: CallSchedule;
  readonly next: number | undefined;
}

/** A planned call that was held once leaves the list after so long. Its row stays, since older cards may name a later date. */
const listedFor = 30 * day;
const notAMember = "You are not a member of that group.";
/** For picking a time and writing to everybody. */
const soonest = minute;
/**
 * So many reminders wait at a time: the nearest of each organiser, in turn, so that nobody who plans many keeps those of others away.
 * Whenever a call begins, the next ones get theirs.
 */
const mostReminders = 50;
/** Of a call that repeats, for as long as nobody opens Velmura. */
const remindedAhead = 14;

/** The calls that are planned, which the user knows as VidovArs. Whoever is invited has a card in a chat, and a reminder. */
export class VidovArs extends Family {
  #wake: Timer | undefined;
  readonly #reminding = new Rounds(() => this.#remind());
  readonly #sending = new Rounds(() => whenThereIsRoom(this.app, () => this.#sendOwedCards()));

  /** The planned calls of the user's list. What strangers and blocked people plan isn't there, unless it is for a group that is welcome. */
  get callSchedules(): ReadonlyMap<string, CallSchedule> {
    const { connection, rows } = this.app;
    const now = connection.relayNow;
    const isListed = (schedule: CallSchedule) =>
      !schedule.removed && !isLongOver(schedule, now) && this.#isLetIn(schedule);
    return new Map([...rows.callSchedules.all].filter(([, schedule]) => isListed(schedule)));
  }

  override storeOpened(): void {
    if (!this.app.rows.isOpen) return;
    this.remind();
    // Whom a lock or the end of a window has cut off.
    this.#tellInvited();
  }

  override joined(): void {
    if (this.app.rows.isOpen) this.#tellInvited();
  }

  override storeClosed(): void {
    this.#wake?.stop();
  }

  /** Plans the reminders anew: whoever is out of a group isn't reminded of its calls, until they are in it again. */
  override groupChanged(group: Group, before: Group | undefined): void {
    const { relayAccountId: me, rows } = this.app;
    const isSame = isOpenTo(group, me) === isOpenTo(before, me);
    if (!isSame && [...rows.callSchedules.all.values()].some(({ gid }) => gid === group.id)) this.remind();
  }

  /** What was planned in a chat says who is in it and what was written there. */
  override async chatDeleted({ contact: { accountId }, group }: Conversation): Promise<void> {
    const isOfChat = ({ gid, invitees, isGroup, org }: CallSchedule) => {
      if (group || isGroup) return isGroup && gid === group?.id;
      const others = invitees.filter((one) => one !== this.app.relayAccountId);
      return org === accountId || (others.length === 1 && others[0] === accountId);
    };
    await this.#drop([...this.app.rows.callSchedules.all.values()].filter(isOfChat));
  }

  /** Invites these chats: people, or one group. Gives a text for the user when it can't. */
  async scheduleCall(plan: CallPlan, picked: readonly Conversation[]): Promise<string | undefined> {
    const { clock, connection, log, relayAccountId: me } = this.app;
    if (!me) return "Connect to the relay before making a VidovAr.";
    const problem = planProblem(plan, clock.now());
    if (problem) return problem;
    const invited = await this.#invite(me, picked, plan.video);
    if (typeof invited === "string") return invited;
    const schedule: CallSchedule = {
      id: b64u(randomBytes(12)),
      ...tidied(plan),
      ...invited,
      org: me,
      cancelled: false,
      writtenAt: connection.sharedNow,
    };
    await this.#keep({ ...schedule, owed: toldOf(schedule) });
    log("scall", "made", { n: schedule.invitees.length, group: schedule.isGroup, rp: schedule.repeat });
    this.#tellInvited();
    return undefined;
  }

  /** Changes what differs from what the user has `seen`. The rest may have been changed on another device meanwhile. */
  async updateSchedule(seen: CallSchedule, wanted: CallPlan): Promise<string | undefined> {
    const { clock, log, relayAccountId } = this.app;
    const schedule = this.app.rows.callSchedules.get(seen.id);
    if (!schedule || schedule.org !== relayAccountId)
      return "Only the person who made this VidovAr can change it.";
    if (schedule.cancelled) return "This VidovAr was cancelled.";
    if (this.#isOut(schedule)) return notAMember;
    const changes = changesOf(seen, tidied(wanted));
    const plan = { ...tidied(schedule), ...changes };
    const problem = planProblem(plan, clock.now(), schedule) ?? this.#crowdProblem(schedule, plan);
    if (problem) return problem;
    const writtenAt = this.#timeAfter(schedule);
    const times = Object.fromEntries(Object.keys(changes).map((part) => [part, writtenAt]));
    const changed = { ...schedule, ...plan, writtenAt, changedAt: { ...schedule.changedAt, ...times } };
    await this.#keep({ ...changed, owed: toldOf(changed) });
    log("scall", "edit", { rp: changed.repeat });
    this.#tellInvited();
    return undefined;
  }

  async cancelSchedule({ id }: CallSchedule): Promise<string | undefined> {
    const { log, relayAccountId } = this.app;
    const schedule = this.app.rows.callSchedules.get(id);
    if (schedule?.org !== relayAccountId) return "Only the person who made this VidovAr can cancel it.";
    if (!schedule || schedule.cancelled) return undefined;
    const cancelled = { ...schedule, cancelled: true, writtenAt: this.#timeAfter(schedule) };
    await this.#keep({ ...cancelled, owed: toldOf(cancelled) });
    log("scall", "cancel");
    this.#tellInvited();
    return undefined;
  }

  /** From the list of this device alone. */
  async forgetSchedule({ id }: CallSchedule): Promise<void> {
    const schedule = this.app.rows.callSchedules.get(id);
    if (schedule) await this.#keep({ ...schedule, removed: true });
  }

  /** Anybody who is invited may begin it. Gives a text for the user when it can't. */
  async startScheduledCall(given: CallSchedule): Promise<string | undefined> {
    const { calls, clock, log } = this.app;
    // A planned call that was removed from the list still has its card in the chat.
    const schedule = this.#asItStands(given);
    if (schedule.cancelled) return "This VidovAr was cancelled.";
    if (this.#isOut(schedule)) return notAMember;
    const { gid, video } = schedule;
    const now = clock.now();
    const next = occurrence(schedule, now);
    if (next === undefined) return "This VidovAr is over.";
    if (!isOpenAt(next, now)) return "A VidovAr can be started from two minutes before it begins.";
    if (!this.#groupOf(schedule))
      return "This VidovAr’s call is not on this device yet. Try again in a moment.";
    if (calls.group.gid === gid) return undefined;
    if (calls.live)
      return calls.live.shown.isGroup
        ? "Leave the call you are on first."
        : "Finish the call you are on first.";
    let ok = false;
    try {
      // A call that may be over is called anew: whoever is still there shows the way.
      const goesOn = calls.group.infoFor(gid)?.isDoubtful === false;
      ok = await (goesOn ? calls.group.join(gid) : calls.group.start(gid, video));
    } catch (error) {
      logError(log, "scall_start_failed", error);
      return "Could not start the call. Check the microphone permission and try again.";
    }
    log("scall", "start", { ok });
    if (!ok) return "Could not start the call. Try again.";
    calls.groupSurface.request(gid);
    return undefined;
  }

  /** When the call that is running or next begins; nothing for one that is over, as it is for whoever is out of its group. */
  nextOf(schedule: CallSchedule, now: number): number | undefined {
    return this.#isOut(schedule) ? undefined : occurrence(schedule, now);
  }

  /** The next one first. */
  get schedulesUpcoming(): Planned[] {
    return this.#planned()
      .filter(({ next }) => next !== undefined)
      .toSorted((a, b) => (a.next ?? 0) - (b.next ?? 0));
  }

  /** The latest first. */
  get schedulesPast(): Planned[] {
    return this.#planned()
      .filter(({ next }) => next === undefined)
      .toSorted((a, b) => b.schedule.at - a.schedule.at);
  }

  /** Whether a call of this group is still to come. */
  isPlannedIn(groupId: string): boolean {
    return this.schedulesUpcoming.some(({ schedule }) => schedule.gid === groupId);
  }

  /**
   * By chat, the latest card of each call to come that the user has planned with this person, if they have had it. Their next computer knows
   * nothing of it, or has a backup in which a cancelled call still stands.
   */
  async cardsFor(account: string): Promise<[chat: string, cards: OwnMessage[]][]> {
    const { clock, conversations, gate, groups, messageStore, relayAccountId: me } = this.app;
    const expected = [...this.callSchedules.values()].filter(
      (one) => one.org === me && this.nextOf({ ...one, cancelled: false }, clock.now()) !== undefined,
    );
    const own = gate.admits(account) ? conversations.byAccount(account) : undefined;
    const shared = groups.sharedWith(account).map(({ id }) => groups.groupConvo(id));
    const found: [string, OwnMessage[]][] = [];
    for (const chat of [own, ...shared].flatMap((one) => one ?? [])) {
      const schedules = expected.filter(({ gid, invitees, isGroup }) =>
        isGroup ? gid === chat.group?.id : !chat.group && invitees.includes(account),
      );
      if (schedules.length === 0) continue;
      const cards = await messageStore.loadScheduleCards(chat.contact.id);
      const latest = new Map(
        cards.flatMap(([, card]) => (card.mine ? [[decodeScheduleCard(card)?.id, card]] : [])),
      );
      const had = schedules.flatMap(({ id }) => {
        const card = latest.get(id);
        const hasCome = chat.group ? card?.deliveredBy.has(account) : card?.deliveredAt !== undefined;
        return card?.wireId && hasCome ? { id: card.id, wire: card.wireId } : [];
      });
      found.push([chat.contact.id, had]);
    }
    return found;
  }

  /** Every card of a planned call shows how things stand now. */
  scheduleOf(message: ScheduleCard): CallSchedule | undefined {
    const card = decodeScheduleCard(message);
    return card && this.#asItStands(card);
  }

  /** The planned call of a card, as it stands now. Others who were invited know its id too, and may have planned one under it. */
  #asItStands(card: CallSchedule): CallSchedule {
    const held = this.app.rows.callSchedules.get(card.id);
    return held?.org === card.org ? held : card;
  }

  async setScheduleReminderMin(minutes: number): Promise<void> {
    if (!reminderLeads.has(minutes)) return;
    await this.app.settings.set("scheduleReminderMin", minutes);
    this.remind();
  }

  /**
   * Takes in the card of a new message, which was sent in this group or in a chat of two. Gives the message with the words
   * of its notice; nothing when the card isn't its sender's, or isn't for the user.
   */
  async takeCard(
    from: string,
    read: ReadMessage,
    { groupId, sentAt }: PlaceAndTime,
  ): Promise<ReadMessage | undefined> {
    const { connection, log } = this.app;
    const card = decodeScheduleCard({ text: read.fields.text, ts: sentAt ?? connection.sharedNow });
    if (!card || !isFrom(from, card, groupId)) {
      log("scall", "card_refused");
      return undefined;
    }
    const held = this.app.rows.callSchedules.get(card.id);
    if (!this.#isForUser(card, held)) return undefined;
    const stands = latestOf(card, held, connection.sharedNow);
    // Each invitee's chat has a card of its own, and a copy of one may come after the user has removed the call.
    const staysRemoved = held?.removed && encodeScheduleCard(card) === encodeScheduleCard(held);
    if (stands !== held) await this.#keep(staysRemoved ? { ...stands, removed: true } : stands);
    await this.#makeRoom();
    const isUpdate = held !== undefined && !stands.cancelled;
    if (groupId === undefined) this.app.aside("scall_reminder_fail", this.#remindOnceKnown(from));
    log("scall", "card_in", { x: stands.cancelled, u: isUpdate });
    const words = stands.cancelled
      ? "📅 VidovAr cancelled: {0}"
      : isUpdate
        ? "📅 VidovAr updated: {0}"
        : "📅 VidovAr: {0}";
    return { ...read, notice: (_, lang) => lang.tx(words, card.name) };
  }

  /** As another device of the user knows it. The relay may have dropped the card that told this one. */
  async follow(id: string, plan: PlanAsItStands, writtenAt: number): Promise<void> {
    const held = this.app.rows.callSchedules.get(id);
    if (!held) return;
    const stands = latestOf(
      { ...held, ...plan, writtenAt } as CallSchedule,
      held,
      this.app.connection.sharedNow,
    );
    if (stands !== held) await this.#keep(stands);
  }

  /** The cards that came with a copy of the history fill the list, as new ones do. */
  async takeRestored(): Promise<void> {
    const { connection, conversations, messageStore, relayAccountId: me = "", rows } = this.app;
    for (const [chat, message] of await messageStore.loadScheduleCards()) {
      const { contact, group } = conversations.byId(chat) ?? {};
      const author = message.mine ? me : (message.senderId ?? contact?.accountId);
      const card = decodeScheduleCard(message);
      if (!contact || !author || !card || !isFrom(author, card, group?.id)) continue;
      const held = rows.callSchedules.get(card.id);
      const stands = latestOf(card, held, connection.sharedNow);
      if (this.#isForUser(card, held) && stands !== held)
        rows.callSchedules.set(card.id, { ...held, ...stands });
    }
    await rows.saved();
    await this.#makeRoom();
    this.remind();
  }

  /** The cards of those that go say what they did when they came. */
  async #makeRoom(): Promise<void> {
    const { conversations, groups, relayAccountId: me, requests, rows } = this.app;
    const others = [...rows.callSchedules.all.values()].filter(({ org }) => org !== me);
    const isContact = (org: string) => conversations.byAccount(org) !== undefined && !requests.isRequest(org);
    const isInGroup = (org: string) =>
      groups.all.some((group) => isMember(group, org) && groups.isWelcome(group));
    await this.#drop(givingWay(others, (org) => !isContact(org) && !isInGroup(org)));
  }

  async #drop(gone: readonly CallSchedule[]): Promise<void> {
    if (gone.length === 0) return;
    const { book, notices, rows } = this.app;
    for (const { id } of gone) {
      rows.callSchedules.delete(id);
      book.forget("planned", id);
    }
    this.app.changed();
    for (const { id } of gone) await notices.scheduled.cancelScheduleReminder(id);
    await rows.saved();
  }

  #isForUser({ invitees, org }: CallSchedule, held: CallSchedule | undefined): boolean {
    const isInvited = invitees.length === 0 || invitees.includes(this.app.relayAccountId ?? "");
    return isInvited && (!held || held.org === org);
  }

  /** The time of what the user changes now. */
  #timeAfter({ writtenAt }: CallSchedule): number {
    return nextAfter(writtenAt, this.app.connection.sharedNow);
  }

  /** Gives each call that comes its one reminder. For whatever changes who may remind the user, or when. */
  remind(): void {
    this.app.aside("scall_reminder_fail", this.#reminding.run());
  }

  #planned(): Planned[] {
    const now = this.app.clock.now();
    return Array.from(this.callSchedules.values(), (schedule) => ({
      schedule,
      next: this.nextOf(schedule, now),
    }));
  }

  /** Gives who is invited, and the group whose call it will be, which is made for picked people. Or gives a text for the user. */
  async #invite(
    me: string,
    picked: readonly Conversation[],
    video: boolean,
  ): Promise<string | Pick<CallSchedule, "gid" | "invitees" | "isGroup">> {
    const { people } = this.app.calls;
    const groups = picked.flatMap(({ group }) => group ?? []);
    const accounts = picked.flatMap(({ contact, group }) => (group ? [] : (contact.accountId ?? [])));
    const others = [...new Set(accounts)].filter((account) => account !== me);
    const [group] = groups;
    if (groups.length + Math.min(others.length, 1) > 1 && group)
      return "Pick one group, or :Handles and circles.";
    if (group) {
      if (!isOpenTo(group, me)) return notAMember;
      return { gid: group.id, invitees: [...group.members], isGroup: true };
    }
    if (others.length === 0) return "Pick who to invite.";
    const refusal = this.#refusalFor(others.length + 1, video);
    if (refusal) return refusal;
    const made = (await people.createCallOnly(others))?.group;
    return made
      ? { gid: made.id, invitees: [...made.members], isGroup: false }
      : "Could not make the VidovAr. Try again.";
  }

  /** Why a planned call can't change its kind: one with video holds fewer people. */
  #crowdProblem({ invitees, isGroup, video }: CallSchedule, plan: CallPlan): string | undefined {
    if (isGroup || plan.video === video) return undefined;
    return this.#refusalFor(invitees.length, plan.video);
  }

  /** Without a connection it isn't known whether the relay has a call server. It counts again when the call begins. */
  #refusalFor(people: number, video: boolean): string | undefined {
    const { calls, connection } = this.app;
    const most = connection.channelJoined ? undefined : capacityFor(video, true);
    return calls.people.refusalFor(people, video, most);
  }

  /** The call's group goes on without the user, or has ended. */
  #isOut({ gid }: CallSchedule): boolean {
    const group = this.app.groups.groupOf(gid);
    return group !== undefined && !isOpenTo(group, this.app.relayAccountId);
  }

  /** Anybody can write the id of any group into a card, so only one that fits is ever called. */
  #groupOf({ gid, isGroup, org }: CallSchedule): Group | undefined {
    const group = this.app.groups.groupConvo(gid)?.group;
    return isGroup || isCallWith(group, org) ? group : undefined;
  }

  /** Settles once it is on the disk. One that can't be kept is as it was before. */
  async #keep(schedule: CallSchedule): Promise<void> {
    const { book, notices, rows } = this.app;
    const before = rows.callSchedules.get(schedule.id);
    rows.callSchedules.set(schedule.id, schedule);
    this.app.changed();
    try {
      await rows.saved();
    } catch (error) {
      rows.callSchedules.set(schedule.id, before);
      this.app.changed();
      throw error;
    }
    if (before) {
      const { cancelled, changedAt, id, writtenAt } = schedule;
      const plan = { ...tidied(schedule), cancelled, ...(changedAt && { changedAt: { ...changedAt } }) };
      book.heard("planned", id, plan, writtenAt);
      // An earlier one may be on the screen, and no longer true.
      await notices.scheduled.cancelScheduleReminder(id);
    }
    this.remind();
  }

  /** The call stands by then, so a failure isn't the user's to mend: whoever tried again would plan a second one. */
  #tellInvited(): void {
    this.app.aside("scall_card_fail", this.#sending.run());
  }

  /** One after the other, each with how the call stands by then. What is left when the window closes goes with the next start. */
  async #sendOwedCards(): Promise<void> {
    const { conversations, groups, log, rows, storeBoot } = this.app;
    const { callSchedules } = rows;
    for (;;) {
      const schedule = [...callSchedules.all.values()].find(({ owed = [] }) => owed.length > 0);
      const [to = "", ...owed] = schedule?.owed ?? [];
      // Behind the lock nobody would have a chat.
      if (!schedule || !storeBoot.isOpen) return;
      const { id, isGroup } = schedule;
      const chat = isGroup ? groups.groupConvo(to) : conversations.byAccount(to);
      if (chat && (await sendCard(this.app, chat, "callSchedule", encodeScheduleCard(schedule))))
        log("scall", "card_out", { group: isGroup });
      // After a change meanwhile, they get another one.
      if (callSchedules.get(id) === schedule) callSchedules.set(id, { ...schedule, owed });
    }
  }

  /** The first card of somebody comes before their chat, which shows whether they are a stranger. */
  async #remindOnceKnown(organiser: string): Promise<void> {
    const { conversations, relayAccountId } = this.app;
    if (organiser === relayAccountId) return;
    await this.app.until(() => conversations.byAccount(organiser) !== undefined);
    this.remind();
  }

  async #remind(): Promise<void> {
    const { blocks, clock, notices, settings, storeBoot } = this.app;
    // What fell due while the computer slept is shown before the next reminder of that call takes its place.
    await this.app.aside("notif_due_fail", notices.showDueNotices());
    // Behind the lock everybody would be a stranger.
    if (!storeBoot.isOpen) return;
    const now = clock.now();
    const lead = settings.scheduleReminderMin * minute;
    // Nobody who is blocked can have the user's computer ring.
    const wanted = [...this.callSchedules.values()].filter(
      (schedule) => !this.#isOut(schedule) && !blocks.blocksMessages(schedule.org),
    );
    const coming = wanted
      .flatMap((schedule) => {
        const times = occurrences(schedule, now, remindedAhead).filter((time) => time > now);
        const [next] = times;
        return next === undefined ? [] : { schedule, next, times };
      })
      .sort((a, b) => a.next - b.next);
    this.#wake?.stop();
    const [first] = coming;
    this.#wake =
      first &&
      clock.at(first.next + 1, () => {
        this.remind();
        this.app.changed();
      });
    const counts = new Map<string, number>();
    await notices.scheduled.scheduleCallReminders(
      coming
        .flatMap(({ schedule, times }) => {
          const [next, ...others] = times.filter((time) => time - lead > now);
          if (next === undefined) return [];
          const turn = counts.get(schedule.org) ?? 0;
          counts.set(schedule.org, turn + 1);
          return { schedule, next, others, turn };
        })
        .sort((a, b) => a.turn - b.turn)
        .slice(0, mostReminders)
        .map(({ schedule, next, others }) => this.#reminderOf(schedule, next, others)),
    );
    await notices.scheduled.cancelCallsBut(wanted.map(({ id }) => id));
  }

  #isLetIn({ gid, isGroup, org }: CallSchedule): boolean {
    const { gate, groups } = this.app;
    const group = isGroup ? groups.groupOf(gid) : undefined;
    return gate.admits(org) || (group !== undefined && groups.isWelcome(group));
  }

  #reminderOf({ id, name }: CallSchedule, next: number, others: readonly number[]): CallReminder {
    const lead = this.app.settings.scheduleReminderMin * minute;
    return {
      id,
      lead,
      title: name ? ["VidovAr · {0}", name] : "VidovAr",
      at: next - lead,
      until: next + runsFor,
      later: others.map((time) => time - lead),
    };
  }
}

/** Who gets its cards: the chats of the people, or that of the group. */
function toldOf({ gid, invitees, isGroup, org }: CallSchedule): readonly string[] {
  return isGroup ? [gid] : invitees.filter((one) => one !== org);
}

function isOpenTo(group: Group | undefined, account: string | undefined): boolean {
  return isMember(group, account) && group?.ended === false;
}

function isLongOver(schedule: CallSchedule, now: number): boolean {
  const { at, repeat } = schedule;
  return repeat === "none" && at < now - listedFor && occurrence(schedule, now) === undefined;
}

/** Only the organiser's cards count, and those of a group's own call only in its chat. */
function isFrom(author: string, { gid, isGroup, org }: CallSchedule, groupId: string | undefined): boolean {
  return org === author && (!isGroup || gid === groupId);
}

/**
 * Cards may come in any order, and two devices of the organiser may each have changed another part without knowing of the other: both
 * changes hold. What was cancelled stays so.
 */
function latestOf(card: CallSchedule, held: CallSchedule | undefined, now: number): CallSchedule {
  if (!held || card.cancelled) return card;
  if (held.cancelled) return held;
  if (isAhead(held.writtenAt, now)) return card;
  const [older, newer] = held.writtenAt > card.writtenAt ? [card, held] : [held, card];
  // Nothing is later than its card, or no other change would hold after it.
  const timeOf = ({ changedAt, writtenAt }: CallSchedule, part: PlanPart) =>
    Math.min(changedAt?.[part] ?? 0, writtenAt);
  const kept = planParts.filter((part) => timeOf(older, part) > timeOf(newer, part));
  if (kept.length === 0) return newer;
  const of = <Parts extends object>(parts: Parts) =>
    Object.fromEntries(kept.map((part) => [part, parts[part as keyof Parts]]));
  const changedAt = { ...newer.changedAt, ...of(older.changedAt ?? {}) };
  return { ...newer, ...of(older), changedAt, ...(held.owed && { owed: held.owed }) };
}

/** What is wrong with a plan, for whoever makes it. A call that repeats has begun long ago, and may keep its time. */
export function planProblem(
  { at, name, repeat }: Pick<CallPlan, "at" | "name" | "repeat">,
  now: number,
  before?: CallSchedule,
): string | undefined {
  if (!name.trim()) return "Give the VidovAr a short name.";
  const goesOn = at === before?.at && repeat !== "none";
  return goesOn || at > now + soonest ? undefined : "Pick a date and time in the future.";
}

function changesOf(before: CallPlan, plan: CallPlan): Partial<CallPlan> {
  const names = Object.keys(plan) as (keyof CallPlan)[];
  return Object.fromEntries(
    names.flatMap((name) => (plan[name] === before[name] ? [] : [[name, plan[name]]])),
  );
}

function tidied({ agenda, at, name, repeat, video }: CallPlan): CallPlan {
  return { name: cut(name, longestName), agenda: cut(agenda, longestAgenda), at, repeat, video };
}
