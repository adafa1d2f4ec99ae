import type { Build } from "#build";
import { asObject } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { logError } from "#platform/log-error.ts";
import { FrameLine, type LineParts } from "./frame-line.ts";
import type { FrameReply } from "./frames.ts";
import { type Answer, answerOf, longestEnvelope } from "./relay-answer.ts";
import { type RelayEvent, readEvents, readRefusal } from "./relay-event.ts";
import {
  type GroupItem,
  type Knock,
  mayWait,
  noLimit,
  portions,
  type RelayItem,
  type Terms,
} from "./relay-item.ts";
import type { RelayProtocol } from "./relay-protocol.ts";
import { type RelaySettings, readSettings } from "./relay-settings.ts";
import type { SealedLane } from "./sealed-lane.ts";

/** So many frames wait for a connection; then the oldest give way. */
const mostWaiting = 200;
const presencesAtOnce = 64;

const sentences = new Map([
  ["connect timeout", "connect timeout — forcing reconnect"],
  ["heartbeat timeout", "heartbeat timeout — zombie socket, forcing reconnect"],
]);

export interface ChannelParts extends LineParts {
  build: Pick<Build, "number" | "version" | "platform" | "rail">;
  protocol: RelayProtocol;
}

/**
 * Seals an envelope so that the relay doesn't learn who wrote it. Gives nothing when it has to go openly, and false when
 * it must not leave: its reader takes sealed ones, and the keys aren't at hand.
 */
type Seal = (to: string, ciphertext: string, dev: string | undefined) => Promise<string | false | undefined>;

export interface ChannelOptions {
  relayUrl: string;
  token: string;
  accountId: string;
  deviceId?: string | undefined;
  /** Asked at each join. */
  deviceToken?: () => string | undefined;
  presPrivate?: boolean;
  /** The way for envelopes that don't show their sender. It lives and ends with the channel. */
  lane?: SealedLane;
  seal?: Seal;
  /** May be written to openly even when the relay wants everything sealed. */
  officialAccountId?: string;
  /** Told how many envelopes stayed here, since the relay wants them sealed. */
  onSealedOnlyHeld?: (count: number) => void;
  onEvent: (event: RelayEvent) => unknown;
}

/**
 * An account's live link to its relay: brings what waits for this device, and takes what the account has to say.
 *
 *     const lane = new SealedLane(parts, { relayUrl, onEvent });
 *     const channel = new RelayChannel(parts, { relayUrl, token, accountId, deviceId, lane, seal, onEvent });
 *     lane.connect();
 *     channel.connect();
 *
 * Nothing here fails for want of a connection: what is said without one waits for the next, as long as its terms allow. Only
 * `deliver` says what became of an envelope.
 */
export class RelayChannel extends FrameLine<RelayEvent> {
  /** What the relay said when it last let this device in. */
  settings: RelaySettings = readSettings({});
  #presPrivate: boolean;
  /** What the relay was told of it last. */
  #presTold = false;
  #background = false;
  /** The relay has turned this device away, and only a new channel can come back from that. */
  #stopped = false;
  /** How long the relay wants it to stay away once the connection has ended. */
  #relayDelay: number | undefined;
  #waiting: [event: string, payload: object, terms: Terms][] = [];
  #sealing = new Serial();

  constructor(
    protected override readonly parts: ChannelParts,
    private readonly options: ChannelOptions,
  ) {
    const { relayUrl, token, accountId, presPrivate = false, onEvent } = options;
    const path = `/socket/websocket?token=${encodeURIComponent(token)}&vsn=2.0.0`;
    super(parts, { relayUrl, path, topic: `queue:${accountId}`, onEvent });
    this.#presPrivate = presPrivate;
  }

  connect(): void {
    if (!this.#stopped) this.open();
  }

  /** Reconnects at once when it waits to retry. Open connections are tested with a heartbeat. */
  ensureConnected(): void {
    this.options.lane?.probe();
    if (this.#stopped) return;
    if (this.joined) this.beat();
    else {
      this.forgetFailures();
      this.open();
    }
  }

  /** Like `ensureConnected`, for callers that poll: it leaves alone a connection that is still being made. */
  probe(): void {
    if (this.joining) this.options.lane?.probe();
    else this.ensureConnected();
  }

  /** Gives whether the relay answers. What it has sent until now is here by then. */
  async answers(): Promise<boolean> {
    return (await this.ask("presence:mode", { private: this.#presPrivate })) !== undefined;
  }

  override renew(): void {
    this.options.lane?.renew();
    if (!this.#stopped) super.renew();
  }

  /** Nothing waits to be sent or answered. What is still being sealed doesn't count: see `sendChain`. */
  get quiet(): boolean {
    return this.#waiting.length === 0 && !this.awaitsReplies && this.options.lane?.quiet !== false;
  }

  /** In the background it reconnects more slowly, and the lane disconnects while it has nothing to send. */
  set background(value: boolean) {
    this.#background = value;
    if (this.options.lane) this.options.lane.background = value;
  }

  override dispose(): void {
    this.#stopped = true;
    this.options.lane?.dispose();
    super.dispose();
  }

  /** Tells the relay that an envelope is handled, and needn't be delivered again. */
  ack(id: string): void {
    this.#say("message:ack", { id });
  }

  receipt(to: string, id: string, kind: string): void {
    if (!this.settings.sealedOnly) this.#say("receipt", { to, id, kind });
  }

  typing(to: string, on: boolean): void {
    if (!this.settings.sealedOnly) this.#say("typing", { to, state: on ? "start" : "stop" });
  }

  /** Nobody needs to be woken for this call any more. */
  ringDone(cid: string): void {
    this.#say("ring:done", { cid });
  }

  setPresPrivate(value: boolean): void {
    this.#presPrivate = value;
    this.#tellPresence();
  }

  queryPresence(accountId: string): void {
    this.#say("presence:get", { account_id: accountId });
  }

  queryPresenceMany(ids: readonly string[]): void {
    if (this.parts.protocol.has("presence_many"))
      for (const some of portions(ids, presencesAtOnce))
        this.#say("presence:get_many", { account_ids: some });
    else for (const id of ids) this.queryPresence(id);
  }

  /** Whether an envelope would leave at once, sealed or not. */
  get carries(): boolean {
    return this.joined && this.options.lane?.joined !== false;
  }

  /** Wakes a lane that rests, and waits for one that is on its way back. */
  async whenCarrying(): Promise<boolean> {
    const { lane } = this.options;
    if (this.joined && lane) {
      lane.ensureConnected();
      await lane.whenJoined();
    }
    return this.carries;
  }

  /** A hello to somebody who was found by their number. It has only the anonymous way. */
  async knock(knock: Knock): Promise<Answer> {
    const { lane } = this.options;
    return lane && (await this.whenCarrying()) ? lane.knock(knock) : "later";
  }

  /**
   * Seals an envelope if it can, sends it now or never, and gives the relay's answer. It has a frame of its own, since
   * the relay answers "ok" to a batch of which it took only a part.
   */
  async deliver(item: RelayItem): Promise<Answer> {
    const { answer } = await this.#sealing.run(async () => {
      const sealed = await this.#seal(item);
      if (sealed === false) return { answer: "later" as const };
      // In an object, so that the next envelope doesn't wait for the answer.
      return { answer: this.#deliverNow(sealed ?? item, sealed && this.options.lane) };
    });
    return answer;
  }

  async #deliverNow(item: RelayItem, lane: SealedLane | undefined): Promise<Answer> {
    if (item.ciphertext.length > longestEnvelope) return "too_large";
    if (lane) return lane.deliver(item);
    return this.#allowedOpenly([item]).length > 0 ? answerOf(await this.ask("message:send", item)) : "later";
  }

  /** Seals what can be sealed. Envelopes leave in the order of the calls. */
  sendBatch(items: readonly RelayItem[], terms: Terms): void {
    const { lane, seal } = this.options;
    if (lane && seal) this.#sealing.run(() => this.#sendSealed(items, lane, terms));
    else this.#sendOpenly(items, terms);
  }

  /** Sends one envelope to many accounts; false when the relay can't, and each has to get its own. */
  sendGroup(item: GroupItem, terms: Terms): boolean {
    const { lane } = this.options;
    if (!lane?.supportsGroup) return false;
    lane.sendGroup(item, terms);
    return true;
  }

  /** Sends one envelope to many accounts now or never, and gives the relay's answer. */
  async deliverGroup(item: GroupItem): Promise<Answer> {
    const { lane } = this.options;
    if (item.ciphertext.length > longestEnvelope) return "too_large";
    return lane?.supportsGroup ? lane.deliverGroup(item) : "later";
  }

  get supportsGroup(): boolean {
    return this.options.lane?.supportsGroup === true;
  }

  get supportsBatch(): boolean {
    return this.settings.caps.has("send_batch");
  }

  /** Settles when all that has been sent so far is sealed and on its way. */
  get sendChain(): Promise<void> {
    return this.#sealing.idle();
  }

  protected joinPayload(): object {
    const { build, protocol } = this.parts;
    const { deviceId, deviceToken } = this.options;
    this.#presTold = this.#presPrivate;
    return {
      build: build.number,
      version: `${build.version}+${build.number}`,
      platform: build.platform,
      rail: build.rail,
      ...(deviceId && { device_id: deviceId, device_token: deviceToken?.() || undefined }),
      pres: this.#presPrivate ? "private" : undefined,
      proto: protocol.joinPayload,
      inv: 1,
    };
  }

  protected accepted(response: Record<string, unknown>): void {
    this.settings = readSettings(response);
    this.parts.protocol.noteJoin(response.proto);
    this.#tellPresence();
    this.emit({ type: "joined" });
    for (const [event, payload, terms] of this.#waiting.splice(0))
      if (mayWait(terms, this.parts.clock.now())) this.push(event, payload);
  }

  protected replied(_ref: string, { ok, response }: FrameReply): void {
    const refusal = ok ? undefined : readRefusal(response);
    if (!refusal) return;
    this.#stopped = true;
    // No more time-outs or heartbeats: it is up to the relay to close the connection now.
    this.stopTimers("join", "heartbeat");
    this.emit(refusal);
  }

  protected heard(event: string, payload: unknown): void {
    if (event === "drain") this.#drain(asObject(payload)?.reconnect_in_ms ?? undefined);
    else for (const told of readEvents(event, payload, this.options.deviceId)) this.emit(told);
  }

  protected unreadable(why: string): void {
    this.emit({ type: "error", error: `parse: ${why}` });
  }

  protected ended(why?: string): void {
    if (why !== undefined) this.emit({ type: "error", error: sentences.get(why) ?? why });
    this.emit({ type: "closed" });
    if (this.#stopped) return;
    const pause = this.retry({ slowly: this.#background, asked: this.#relayDelay });
    this.#relayDelay = undefined;
    this.emit({ type: "reconnecting", data: pause });
  }

  /** Without a connection, the next join says so. It may have changed since the last one was asked for. */
  #tellPresence(): void {
    if (!this.joined || this.#presPrivate === this.#presTold) return;
    this.#presTold = this.#presPrivate;
    this.push("presence:mode", { private: this.#presPrivate });
  }

  #drain(ms: unknown): void {
    if (ms !== undefined && !Number.isInteger(ms)) throw new TypeError("a delay that is no integer");
    this.#relayDelay = ms as number | undefined;
    this.parts.log("relay", "drain", { in_ms: this.#relayDelay });
  }

  /** Envelopes that can't be sealed are sent with their sender visible. */
  async #sendSealed(items: readonly RelayItem[], lane: SealedLane, terms: Terms): Promise<void> {
    const sealed: RelayItem[] = [];
    const open: RelayItem[] = [];
    for (const item of items) {
      const one = await this.#seal(item);
      if (one) sealed.push(one);
      else if (one === undefined) open.push(item);
    }
    if (terms.isWanted?.() === false) return;
    lane.sendBatch(sealed, terms);
    this.#sendOpenly(open, terms);
  }

  async #seal(item: RelayItem): Promise<RelayItem | false | undefined> {
    const { lane, seal } = this.options;
    if (!lane || !seal) return undefined;
    const ciphertext = await seal(item.to, item.ciphertext, item.dev).catch((error) => {
      logError(this.parts.log, "seal", error);
      return undefined;
    });
    return ciphertext === undefined || ciphertext === false ? ciphertext : { ...item, ciphertext };
  }

  #allowedOpenly(items: readonly RelayItem[]): readonly RelayItem[] {
    const { officialAccountId, onSealedOnlyHeld } = this.options;
    const allowed = this.settings.sealedOnly ? items.filter(({ to }) => to === officialAccountId) : items;
    const held = items.length - allowed.length;
    if (held > 0) onSealedOnlyHeld?.(held);
    return allowed;
  }

  /** The relay sees whom these are from. */
  #sendOpenly(items: readonly RelayItem[], terms: Terms): void {
    const allowed = this.#allowedOpenly(items);
    if (allowed.length > 1 && this.supportsBatch) this.#say("message:send_batch", { items: allowed }, terms);
    else for (const item of allowed) this.#say("message:send", item, terms);
  }

  /** Says something at once, or as soon as there is a connection. */
  #say(event: string, payload: object, terms: Terms = { until: noLimit }): void {
    if (this.joined) {
      this.push(event, payload);
      return;
    }
    if (!mayWait(terms, this.parts.clock.now())) return;
    if (this.#waiting.length === mostWaiting) {
      this.#waiting.shift();
      this.parts.log("relay", "pending_drop", { cap: mostWaiting, kind: event });
    }
    this.#waiting.push([event, payload, terms]);
  }
}
