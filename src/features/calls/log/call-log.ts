import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { AppState } from "#core/hall.ts";
import { RecentMap } from "#core/recent-map.ts";
import { missedIdFor } from "#features/notifications/push-service.ts";
import type { Timer } from "#platform/clock.ts";
import { isFullDisk } from "#platform/platform.ts";
import { type CallLogEntry, type Conversation, missed } from "#records/conversation.ts";
import { retentionWindow } from "#records/relay-retention.ts";
import type { CallEngine } from "../engine/call-engine.ts";
import type { CallEndReason, CallSession } from "../engine/call-session.ts";
import type { GroupCallEngine } from "../group/group-call-engine.ts";
import { callerName } from "../ringing/caller-name.ts";
import { leaveCallCard, markAnsweredElsewhere, newCallCard, type PlacedCard } from "./call-cards.ts";

/** What the log needs to know of a call between two. */
export type EndedCall = Pick<CallSession, "callId" | "incoming" | "peer" | "show" | "video"> &
  Partial<Pick<CallSession, "connectedAt" | "offerTs">>;

interface RecentMiss {
  readonly noted: number;
  readonly entry: CallLogEntry;
  readonly card: PlacedCard | undefined;
}

/** A call that was missed longer ago than this raises no notice. */
const freshFor = minute;
/** For so long a missed call may turn out to have been answered on another device. */
const correctableFor = 10 * minute;
const mostCorrectable = 32;
const mostGroupCalls = 64;
/** How long what a full disk has refused waits for its next try. */
const retryPause = 30_000;

/** Keeps what each call leaves on this device: a row in the Calls tab, a card in its chat, a notice when it was missed. */
export class CallLog extends Family {
  #entries: readonly CallLogEntry[] = [];
  #seenAt = 0;
  /** Settles when a new entry has its id. */
  readonly #inserts = new WeakMap<CallLogEntry, Promise<void>>();
  /**
   * Rows and cards that a full disk has refused, with their calls. They are written once there is room, also after a lock, so they
   * hold on to no chat.
   */
  readonly #refused = new Map<() => Promise<void>, CallLogEntry>();
  #retry: Timer | undefined;
  /** By call id, the oldest first. */
  readonly #recentMissed = this.untilLock(new Map<string, RecentMiss>());
  /** By call id: whether anybody was talked to. */
  readonly #groupCallsLogged = new RecentMap<boolean>(mostGroupCalls);

  constructor(app: AppState, engine: CallEngine, group: GroupCallEngine) {
    super(app);
    group.follow({
      ended: ({ answered, cid, durationSec, gid, outgoing, video }) =>
        this.recordGroupCall(gid, cid, {
          video,
          incoming: !outgoing,
          connected: answered,
          duration: durationSec,
          reason: answered ? "hangup" : "noAnswer",
          ts: app.clock.now() - durationSec * 1000,
        }),
    });
    engine.follow({
      ended: (call, reason, seconds) => this.recordCall(call, reason, seconds),
      control: (from, { kind, callId }) => kind === "answered" && this.#answeredAfterAll(from, callId),
    });
  }

  /** The newest first. Every change makes a new list. */
  get entries(): readonly CallLogEntry[] {
    return this.#entries;
  }

  override async storeOpened(): Promise<void> {
    const { messageStore, quiet, secureStore, storeBoot } = this.app;
    if (quiet.decoyActive) return;
    await this.#writeRefused();
    const seenAt = await secureStore.callsSeenAt.read();
    const stored = await messageStore.loadCallLog();
    if (!storeBoot.isOpen) return;
    // A call that has ended during the reading isn't in it, nor is one that waits for room.
    const unwritten = new Set(
      [...this.#entries, ...this.#refused.values()].filter(({ id }) => id === undefined),
    );
    this.#show([...unwritten, ...stored]);
    if (seenAt === undefined) this.#see(stored[0]?.ts ?? 0);
    else this.#seenAt = seenAt;
  }

  override storeClosed(): void {
    this.#show([]);
  }

  override hangUp(): Promise<void> {
    return this.#writeRefused();
  }

  override async chatDeleted(chat: Conversation): Promise<void> {
    const peer = peerKeyOf(chat);
    if (!peer) return;
    void this.app.program.push.cancelById(missedIdFor(peer));
    this.#drop((entry) => entry.peer === peer);
    for (const [write, entry] of this.#refused) if (entry.peer === peer) this.#refused.delete(write);
    await this.app.messageStore.deleteCallsWith(peer);
  }

  override async metAgain(from: string, to: string): Promise<void> {
    for (const entry of this.#entries) if (entry.peer === from) entry.peer = to;
    this.#show(this.#entries);
    await this.app.messageStore.callsGoTo(from, to);
  }

  recordCall(call: EndedCall, reason: CallEndReason, seconds: number): void {
    const { clock, connection, log } = this.app;
    const { callId, incoming, peer, video } = call;
    // The log goes by the clock here, and what a caller tells is no time of that one.
    const lead = incoming ? clock.now() - connection.sharedNow : 0;
    const ts = callTime(call.offerTs, clock.now() - lead) + lead;
    const connected = call.connectedAt !== undefined;
    const entry = { peer, video, incoming, reason, connected, ts, duration: seconds };
    // By a clock of one's own that is ahead, no missed call would be news.
    const age = connection.relayNow - callTime(call.offerTs, connection.relayNow);
    const age_s = Math.trunc(age / 1000);
    log("call", "logged", { ...logFields(entry), age_s });
    const card = this.#keep(callId, entry);
    if (!missed(entry)) return;
    if (age > freshFor) log("call", "missed_card_skipped_stale", { age_s });
    if (reason === "declined") return;
    if (age <= freshFor) this.#notifyMissed(call);
    this.#noteMissed(callId, { noted: clock.now(), entry, card });
  }

  /** Once for each call, however often the user joins it, and once more for one that was missed at first. */
  recordGroupCall(groupId: string, callId: string, call: Omit<CallLogEntry, "id" | "peer">): void {
    const wasConnected = this.#groupCallsLogged.get(callId);
    if (wasConnected || (wasConnected === false && !call.connected)) return;
    this.#groupCallsLogged.set(callId, call.connected);
    const entry = { ...call, peer: `g:${groupId}` };
    this.app.log("gcall", "logged", logFields(entry));
    this.#keep(callId, entry);
  }

  /** The chat of an entry's peer. */
  callConvo(peer: string): Conversation | undefined {
    const { conversations } = this.app;
    return isGroupPeer(peer) ? conversations.byId(peer) : conversations.byAccount(peer);
  }

  /** The user is in a call of this group or just joining it, or has been, perhaps on another device. */
  hasTalkedIn(groupId: string): boolean {
    const isTalk = ({ connected, peer, reason }: CallLogEntry) =>
      peer === `g:${groupId}` && (connected || reason === "answeredElsewhere");
    return this.app.calls.group.live?.state.gid === groupId || this.#entries.some(isTalk);
  }

  /** Empty for a peer without a chat. */
  nameOf(peer: string): string {
    const chat = this.callConvo(peer);
    return chat ? this.app.contacts.contactDisplay(chat.contact) : "";
  }

  /** A tap on a call's card leads to what was shared during it, or else to the calls of its chat. */
  openCallCard(chat: Conversation, callId: string, filedFrom?: string): void {
    const { conversations, navigation, rows } = this.app;
    if (rows.callAttachments.has(callId)) {
      navigation.openCallRecords(callId, chat.contact.id);
      return;
    }
    this.app.log("nav", "call_logs", { from: "card" });
    const source = (filedFrom && conversations.byId(filedFrom)) || chat;
    navigation.openCalls({ peer: peerKeyOf(source), backToChat: chat.contact.id });
  }

  get hasUnseenMissedCall(): boolean {
    return this.#entries.some((entry) => entry.ts > this.#seenAt && missed(entry));
  }

  markCallsSeen(): void {
    const newest = this.#entries[0]?.ts ?? 0;
    if (newest > this.#seenAt) this.#see(newest);
  }

  /** The rows go once the history has let go of them, so that none comes back at the next start. */
  async clearCallLog(): Promise<void> {
    const cleared = new Set(this.#entries);
    await this.app.messageStore.clearCallLog();
    this.app.log("call", "log_cleared");
    this.#drop((entry) => cleared.has(entry));
  }

  async deleteCallLogEntry(entry: CallLogEntry): Promise<void> {
    const id = await this.#storedId(entry);
    if (id !== undefined) await this.app.messageStore.deleteCallLogEntry(id);
    this.#drop((other) => other === entry);
  }

  #keep(callId: string, entry: CallLogEntry): PlacedCard | undefined {
    const insert = async () => {
      entry.id ??= await this.app.messageStore.insertCallLog(entry);
    };
    this.#inserts.set(entry, this.app.aside("call_log_fail", this.#write(entry, insert)));
    // What was seen by a clock that was ahead would be newer than this for as long.
    if (missed(entry) && this.#seenAt > this.app.clock.now()) this.#see(entry.ts - 1);
    this.#show([entry, ...this.#entries]);
    const chat = this.callConvo(entry.peer);
    if (!chat) return undefined;
    const { id } = chat.contact;
    const message = newCallCard(this.app, callId, entry);
    const leave = () => leaveCallCard(this.app, id, message);
    this.app.aside("call_card_fail", this.#write(entry, leave));
    return { chat, message };
  }

  async #write(entry: CallLogEntry, write: () => Promise<void>): Promise<void> {
    this.#refused.delete(write);
    try {
      await write();
    } catch (error) {
      if (isFullDisk(error)) {
        this.#refused.set(write, entry);
        this.#retry?.stop();
        this.#retry = this.app.clock.after(retryPause, () => this.#writeRefused());
      }
      throw error;
    }
  }

  async #writeRefused(): Promise<void> {
    if (!this.app.storeBoot.isOpen) return;
    const writes = [...this.#refused].map(([write, entry]) => this.#write(entry, write));
    await Promise.all(writes.map((written) => this.app.aside("call_log_fail", written)));
  }

  /** The id of an entry in the history. None for one that it never took, or that was removed: its id may belong to a newer row by now. */
  async #storedId(entry: CallLogEntry): Promise<number | undefined> {
    await this.#inserts.get(entry);
    const { id = -1 } = entry;
    return id >= 0 && this.#entries.includes(entry) ? id : undefined;
  }

  #notifyMissed(call: EndedCall): void {
    const { program, slot, start } = this.app;
    if (program.platform.front.inFront || start.isClosed) return;
    const name = callerName(this.app, call) ?? program.lang.tx("Velmura call");
    void program.push.showMissedCall(slot, name, call.peer, call.video);
  }

  #noteMissed(callId: string, miss: RecentMiss): void {
    for (const [id, { noted }] of this.#recentMissed) {
      const isOld = miss.noted - noted > correctableFor;
      if (isOld || this.#recentMissed.size >= mostCorrectable) this.#recentMissed.delete(id);
    }
    this.#recentMissed.set(callId, miss);
  }

  /** The caller says that a call which was missed here was taken by another of the user's devices. */
  #answeredAfterAll(from: string, callId: string): void {
    const { clock, log, program } = this.app;
    const miss = this.#recentMissed.get(callId);
    if (miss?.entry.peer !== from) return;
    this.#recentMissed.delete(callId);
    if (clock.now() - miss.noted > correctableFor) return;
    miss.entry.reason = "answeredElsewhere";
    this.#show(this.#entries);
    this.app.aside("call_log_fail", this.#storeReason(miss.entry));
    if (miss.card) this.app.aside("call_card_fail", markAnsweredElsewhere(this.app, miss.card));
    const missedAgain = [...this.#recentMissed.values()].some(({ entry }) => entry.peer === from);
    if (!missedAgain) void program.push.cancelById(missedIdFor(from));
    log("call", "missed_was_answered_elsewhere");
  }

  async #storeReason(entry: CallLogEntry): Promise<void> {
    const id = await this.#storedId(entry);
    if (id !== undefined) await this.app.messageStore.updateCallLogReason(id, entry.reason);
  }

  /** Takes these out of sight. What the history hasn't taken yet isn't written any more. */
  #drop(goes: (entry: CallLogEntry) => boolean): void {
    for (const entry of this.#entries) if (goes(entry)) entry.id ??= -1;
    this.#show(this.#entries.filter((entry) => !goes(entry)));
  }

  #see(ts: number): void {
    const { log, secureStore } = this.app;
    this.#seenAt = ts;
    this.app.changed();
    secureStore.callsSeenAt
      .save(ts)
      .catch((error) => log("call", "calls_seen_save_fail", { e: error?.name }));
  }

  #show(entries: readonly CallLogEntry[]): void {
    this.#entries = entries.toSorted((a, b) => b.ts - a.ts);
    this.app.changed();
  }
}

export function isGroupPeer(peer: string): boolean {
  return peer.startsWith("g:");
}

/** What the log calls the other side of this chat. */
function peerKeyOf({ contact, group }: Conversation): string | undefined {
  return group ? contact.id : contact.accountId;
}

/** The offer's time is the caller's word. No true one lies ahead, or further back than the relay keeps envelopes. */
function callTime(offerSeconds: number | undefined, now: number): number {
  const offered = offerSeconds === undefined ? now : Math.trunc(offerSeconds * 1000);
  return offered <= now && now - offered < retentionWindow ? offered : now;
}

function logFields({ incoming, video, reason, duration }: CallLogEntry) {
  return { dir: incoming ? "in" : "out", v: video, why: reason, dur: duration };
}
