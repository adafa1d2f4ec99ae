import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { OncePer } from "#core/once-per.ts";
import { RecentMap } from "#core/recent-map.ts";
import { copyResend } from "#crypto/sessions/copy-resend.ts";
import type { Wake } from "#net/channel/relay-item.ts";
import { logError } from "#platform/log-error.ts";
import { shortId } from "#platform/log-text.ts";
import type { Conversation } from "#records/conversation.ts";
import { byUser, type Message } from "#records/message.ts";
import { isExpired, retentionWindow } from "#records/relay-retention.ts";
import { withQuoteAsItStands } from "../../messages/may-quote.ts";
import type { SendOptions } from "../fan-out.ts";
import type { Posted } from "../roads.ts";
import { bodyBytes } from "../wire-body.ts";
import { messageBody } from "./message-body.ts";
import { isCopy, isInLongEnough, isQuiet, lookUpPause, mayGoAgain } from "./redrive-rules.ts";
import { Repeats } from "./repeats.ts";

type SentMessage = Message & { wireId: string };

export interface RedriveOptions {
  onlyPeer?: string;
  minAgeSec?: number;
}

interface Resend {
  /** When a new device joined. What its user had read by then doesn't go to it. */
  readonly joinedAt?: number | undefined;
  readonly wires?: ReadonlySet<string> | undefined;
}

/** Somebody's device that asked for copies while they couldn't go: for all since then, or only for those with these wire ids. */
interface Owed extends Resend {
  readonly peer: string;
  readonly device: string;
  readonly since: unknown;
}

/** A peer may ask for everything again as often as it likes, and gets it so many milliseconds apart at least. */
const rearmPause = 10 * minute;
/** Milliseconds after a join. */
const receiptsTake = 20_000;

/** Sends again what left and reached nobody: its envelopes may be lost, or made for devices that are gone. */
export class Redrive extends Family {
  /** How often each message went again, by peer and wire id. */
  #tries = new Map<string, Map<string, number>>();
  /** Looks up anew which devices a peer has. */
  readonly #lookUps = new OncePer(this.app.clock, lookUpPause);
  /** No device asks again so soon. When it does so later, nothing of what went to it has opened. */
  readonly #resentToDevice = new OncePer(this.app.clock, 15_000);
  readonly #repeats = new Repeats();
  readonly #rearms = new OncePer(this.app.clock, rearmPause);
  /** Wire ids of copies for which a repair has asked too early. */
  readonly #askedFor = new RecentMap<true>(1000);
  /** Devices of peers that have asked for copies too early, by both their names. */
  readonly #owed = new Map<string, Owed>();
  /** Texts that are just being written anew. */
  readonly #renewed = new Set<string>();
  /** When the relay took a message in this run, by wire id. What was written without a line has left much later. */
  readonly #leftAt = new RecentMap<number>(10_000);

  override joined(): void {
    this.#lookUps.clear();
  }

  noteLeft(wire: string): void {
    this.#leftAt.set(wire, this.app.clock.now());
  }

  /** The history has an index of such messages, so a pass costs next to nothing while there are none. */
  async redriveUndelivered({ onlyPeer, minAgeSec = 20 }: RedriveOptions = {}): Promise<void> {
    const { clock, connection, conversations, gate, log, media, messageStore, peerDevices } = this.app;
    if (!connection.channelJoined) return;
    await this.#sendOwed();
    const now = clock.now();
    let n = 0;
    for (const [id, stored] of await messageStore.loadUndelivered(now - retentionWindow)) {
      const chat = conversations.byId(id);
      const message = stored as SentMessage;
      const peer = chat?.group ? undefined : chat?.contact.accountId;
      if (!chat || !peer || (onlyPeer !== undefined && peer !== onlyPeer) || !this.#mayGet(peer)) continue;
      const { wireId: wire } = message;
      if (isCopy(message) && !peerDevices.isFromUser(wire)) continue;
      // An earlier pass is taking its file to the relay.
      if (media.uploads.isInFlight(wire) || this.#awaitsReceipt(message)) continue;
      const pass = { now, minAgeSec: this.#askedFor.has(wire) ? 0 : minAgeSec };
      if (!gate.mayLeave(id, message) || !mayGoAgain(message, pass, this.#leftAt.get(wire))) continue;
      if (!this.#isCurrent(message)) {
        if (minAgeSec === 0) this.#askedFor.set(wire, true);
        continue;
      }
      this.#askedFor.delete(wire);
      if (await this.#sendAgain(chat, peer, message, now)) n++;
    }
    if (n > 0) log("msg", "redrive_done", { n });
  }

  /** The peer has other devices, or sessions, than those for which its messages were made. */
  redriveAnew(peer: string): void {
    const n = this.resetRedriveBudget(peer);
    if (n === 0) return;
    this.app.log("msg", "redrive_rearmed", { to: shortId(peer), n });
    this.app.aside("redrive_fail", this.redriveUndelivered({ onlyPeer: peer, minAgeSec: 0 }));
  }

  #mayGet(peer: string): boolean {
    const { connection, contacts, gate, peerDevices } = this.app;
    const isOut = peerDevices.gonePeers.has(peer) || contacts.isOfficial(peer);
    return connection.channelJoined && gate.admits(peer) && !isOut;
  }

  /**
   * The device that wrote a message may have changed it or taken it back while this one was away. So a copy only goes again once this
   * device has heard of that.
   */
  #isCurrent(message: SentMessage): boolean {
    return !isCopy(message) || (this.#isInLongEnough && !this.app.incoming.isBehind);
  }

  /** The relay brings it soon after a join. Without it, a file that all have had would go up once more for nobody. */
  #awaitsReceipt({ mediaKey }: SentMessage): boolean {
    const { clock, connection } = this.app;
    return mediaKey !== undefined && clock.steady() - connection.letInAt < receiptsTake;
  }

  get #isInLongEnough(): boolean {
    const { clock, connection } = this.app;
    return isInLongEnough(clock.steady() - connection.letInAt);
  }

  async #sendOwed(): Promise<void> {
    if (!this.#isInLongEnough || this.app.incoming.isBehind) return;
    await this.app.outbox.missed.sendRest();
    for (const [name, { device, peer, since, ...resend }] of [...this.#owed]) {
      this.#owed.delete(name);
      await this.resendOpenedElsewhere(peer, device, since, resend);
    }
  }

  async #sendAgain(chat: Conversation, peer: string, message: SentMessage, now: number): Promise<boolean> {
    const { ts, wireId: wire } = message;
    const tries = this.#tries.get(peer)?.get(wire) ?? 0;
    const wake = isQuiet(tries) ? "none" : await this.#wakeStale(peer);
    if (!wake) return false;
    // First, since a try that fails is one too. The budget may be a new one by now.
    const budget = this.#tries.get(peer) ?? new Map<string, number>();
    this.#tries.set(peer, budget.set(wire, tries + 1));
    if (!(await this.#resendPending(chat, peer, message, { wake }))) return false;
    const age = Math.floor((now - ts) / 1000);
    this.app.log("msg", "redrive", { to: shortId(peer), wire, try: tries + 1, age_s: age, wake });
    return true;
  }

  /** Sends a message again under its own wire id, so that it isn't shown twice. Gives whether it is on its way. */
  async #resendPending(
    chat: Conversation,
    peer: string,
    message: SentMessage,
    options: SendOptions,
  ): Promise<Posted | undefined> {
    const { connection, fanOut, gate, media, messageStore, outgoing } = this.app;
    const { id } = chat.contact;
    const extras = await media.uploads.extrasAnew(chat, message);
    // An edit may have come since the pass began.
    const fresh = extras && (await messageStore.messageByWire(id, message.wireId, byUser));
    const leaving = fresh && (await withQuoteAsItStands(this.app, chat, fresh));
    const body = leaving && messageBody(leaving, outgoing.senderWire(peer), connection.sharedNow, extras);
    const how = {
      ...options,
      about: { chat: id, wire: message.wireId },
      // What a dead line has left unanswered would go again right after the next join.
      isWanted: () => gate.mayLeave(id, message) && (!isCopy(message) || this.#isInLongEnough),
    };
    return body && fanOut.post(peer, bodyBytes(body), how);
  }

  /** Looks whether the peer has other devices by now. Only then is it worth waking them. */
  async #wakeStale(peer: string): Promise<Wake | undefined> {
    const { log, peerDevices } = this.app;
    const to = shortId(peer);
    if (!this.#lookUps.take(peer)) return undefined;
    log("msg", "redrive_stale_peer", { to });
    try {
      return (await peerDevices.ensurePeerDeviceBundles(peer)) ? "msg" : undefined;
    } catch (error) {
      logError(log, "devlist_refresh_fail", error, { to });
      return undefined;
    }
  }

  /** The peer can't open what it gets. However often a message went before, none of that may have opened. */
  rearm(peer: string): void {
    if (this.#rearms.take(peer)) this.resetRedriveBudget(peer);
  }

  /** Gives how many messages for the peer may be tried as often as if they were new. */
  resetRedriveBudget(peer: string): number {
    const tried = this.#tries.get(peer)?.size ?? 0;
    this.#tries.delete(peer);
    this.#lookUps.forget(peer);
    return tried;
  }

  /** Sends one device of a peer what its others have had since then, the last 50 at most. */
  async resendOpenedElsewhere(
    peer: string,
    device: string,
    since: unknown,
    { joinedAt = 0, wires }: Resend = {},
  ): Promise<void> {
    const { connection, conversations, gate, log, peerDevices } = this.app;
    const now = connection.sharedNow;
    const floor = copyResend.floorOf(since, now, retentionWindow);
    const left = new Set<string>();
    const owe = (of = wires) =>
      void this.#owed.set(`${peer}|${device}`, { peer, device, since, joinedAt, wires: of });
    if (!connection.channelJoined) return owe();
    if (!this.#mayGet(peer) || floor === undefined) return;
    const to = shortId(peer);
    if (!peerDevices.peerDevices.get(peer)?.some(({ id }) => id === device)) {
      log("msg", "resend_dev_unknown", { to });
      return;
    }
    const chat = conversations.byAccount(peer);
    if (!chat) return;
    const keyOf = ({ wireId }: SentMessage) => `${wireId}|${device}`;
    const delivered = await this.#deliveredSince(chat.contact.id, floor);
    const missed = delivered.filter(
      (message) =>
        // Its reader may have opened it on another device, before this one was there.
        !message.viewOnce &&
        (message.readAt ?? joinedAt) >= joinedAt &&
        // What is owed hasn't left, so it needs no pause.
        (wires?.has(message.wireId) ?? this.#resentToDevice.isDue(keyOf(message))) &&
        gate.mayLeave(chat.contact.id, message) &&
        this.#repeats.mayGo(device, message.wireId),
    );
    if (missed.length === 0) return;
    const chosen = copyResend.newest(missed, ({ sentAt, ts }) => sentAt ?? ts);
    let n = 0;
    for (const message of chosen) {
      if (!this.#isCurrent(message)) {
        owe(left.add(message.wireId));
        continue;
      }
      this.#resentToDevice.note(keyOf(message));
      this.#repeats.note(device, [message.wireId]);
      const posted = await this.#resendPending(chat, peer, message, { wake: "none", onlyDev: device });
      if (posted) n++;
      else owe(left.add(message.wireId));
      void posted?.answer.then((answer) => answer === "later" && owe(left.add(message.wireId)));
    }
    const older = missed.length - chosen.length;
    log("msg", "resend_dev", {
      to,
      n,
      ...(older > 0 && { left: older }),
      from_s: Math.floor((now - floor) / 1000),
    });
  }

  /** What was written before may have left since. */
  async #deliveredSince(chat: string, floor: number): Promise<SentMessage[]> {
    const { connection, messageStore } = this.app;
    const written = await messageStore.loadDelivered(chat, floor);
    const known = new Set(written.map(({ wireId }) => wireId));
    const from = connection.fromShared(floor);
    const late = [...this.#leftAt].flatMap(([wire, at]) => (at >= from && !known.has(wire) ? wire : []));
    const left = await messageStore.messagesByWire(chat, late, byUser);
    const arrived = left.filter(
      ({ deleted, status }) => !deleted && (status === "delivered" || status === "read"),
    );
    return [...arrived, ...written] as SentMessage[];
  }

  /** Whether a text can be sent again that the relay has forgotten before anybody fetched it. */
  canResendUndelivered(conversation: Conversation, message: Message): boolean {
    const { mediaKind, text, viewOnce } = message;
    return (
      isExpired(conversation, message, this.app.clock.now()) &&
      !viewOnce &&
      mediaKind === "none" &&
      text.trim() !== ""
    );
  }

  /** Writes it anew. The old one goes only once the new one is kept, and everywhere: a later try of it may still be on the relay. */
  async resendUndelivered(conversation: Conversation, message: Message): Promise<void> {
    const { log, messages, messageStore, outgoing } = this.app;
    const { forwardHops: fwdHops, id, linkPreview, perms, replyToText, replyToWire, text, wireId } = message;
    const chat = conversation.contact.id;
    const name = `${chat} ${id}`;
    const isThere = !conversation.removed.has(id) && !this.#renewed.has(name);
    if (!isThere || !this.canResendUndelivered(conversation, message)) return;
    this.#renewed.add(name);
    try {
      const origin = wireId === undefined ? undefined : await messageStore.originOf(chat, wireId, byUser);
      const options = { fwdHops, linkPreview, origin, perms, replyToText, replyToWire };
      if (!(await outgoing.sendMessage(conversation, text, options))) return;
      await messages.unsend(conversation, message);
      log("msg", "resend_undelivered", {});
    } finally {
      this.#renewed.delete(name);
    }
  }
}
