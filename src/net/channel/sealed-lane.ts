import { asTexts } from "#core/json.ts";
import type { Timer } from "#platform/clock.ts";
import type { VelmuraHttp } from "../http-client.ts";
import type { PowSolution, PowSolver } from "../pow-solver.ts";
import { FrameLine, type LineParts } from "./frame-line.ts";
import { type FrameReply, joinRef, positive } from "./frames.ts";
import { type Answer, answerOf, answerOfAll } from "./relay-answer.ts";
import { type GroupItem, type Knock, mayWait, portions, type RelayItem, type Terms } from "./relay-item.ts";
import type { RelayProtocol } from "./relay-protocol.ts";

/** So many parcels wait for a connection; then the oldest give way. */
const mostWaiting = 400;
/** An unanswered parcel is sent again at most so often, and only within so long of its first sending. */
const mostRepeats = 2;
const repeatWithin = 30_000;
const restAfter = 30_000;
const lookEvery = 40;

export interface LaneParts extends LineParts {
  http: Pick<VelmuraHttp, "dialSocket" | "send">;
  powSolver: Pick<PowSolver, "fetchAndSolve">;
  protocol: RelayProtocol;
}

export interface LaneOptions {
  relayUrl: string;
  /** Asked before the lane rests in the background. */
  mayIdle?: () => boolean;
  /** Told in a few words what happened, for the log. */
  onEvent: (event: string) => unknown;
}

type Content =
  | { event: "sealed:send"; payload: RelayItem }
  | { event: "sealed:send_batch"; payload: { items: RelayItem[] } }
  | { event: "sealed:send_group"; payload: GroupItem };

/** Something to send, or sent already. */
type Parcel = Content & {
  /** When it went first. */
  at?: number;
  /** How often it went since. */
  repeats: number;
  terms: Terms;
};

/**
 * The anonymous connection to the relay. It keeps what it has sent until the relay has answered, and sends it
 * again for a short while when the connection broke before that. What is out of date by then, or not wanted any more, stays here.
 */
export class SealedLane extends FrameLine<string> {
  /** Envelopes that were given up: too late, crowded out, or refused, where a batch counts as one. */
  failed = 0;
  /** Envelopes that went again. */
  resent = 0;
  #waiting: Parcel[] = [];
  #owed = new Map<string, Parcel>();
  #batchCap = 600;
  #groupCap = 0;
  #caps: readonly string[] = [];
  #solution: PowSolution | undefined;
  /** The relay has asked for a proof of work on this connection. */
  #worked = false;
  #background = false;
  #restTimer: Timer | undefined;

  constructor(
    protected override readonly parts: LaneParts,
    private readonly options: LaneOptions,
  ) {
    const { relayUrl, onEvent } = options;
    super(parts, { relayUrl, path: "/sealed/websocket?vsn=2.0.0", topic: "sealed:lobby", onEvent });
  }

  connect(): void {
    this.open();
  }

  /** Doesn't restart a connection that is being made, or frequent sends would keep the lane from ever joining. */
  ensureConnected(): void {
    if (!this.active) this.open();
  }

  /** Tests a connection that stands: one that has died in silence would lose what it is given. */
  probe(): void {
    this.#restLater();
    if (this.joined) this.beat();
    else this.ensureConnected();
  }

  /** Rests until there is something to send. */
  idle(): void {
    if (!this.active) return;
    this.close();
    this.forgetFailures();
    this.#takeBack();
    this.emit("idle");
  }

  override dispose(): void {
    this.#restTimer?.stop();
    super.dispose();
  }

  /** In the background the lane rests when it has nothing to do. */
  set background(value: boolean) {
    this.#background = value;
    this.#restLater();
  }

  /** Nothing waits to be sent or answered. */
  get quiet(): boolean {
    return this.#waiting.length === 0 && this.#owed.size === 0 && !this.awaitsReplies;
  }

  /** Waits at most so many milliseconds until all is sent and answered, and says whether it is. */
  async settled(limit: number): Promise<boolean> {
    const { clock } = this.parts;
    const end = clock.steady() + limit;
    while (!this.disposed) {
      if (this.joined && this.quiet) return true;
      if (clock.steady() >= end) return false;
      await clock.sleep(lookEvery);
    }
    return false;
  }

  get supportsGroup(): boolean {
    return this.#caps.includes("send_group") && this.#groupCap > 0;
  }

  /** For a sender who keeps the item and sends it again itself: here it neither waits nor is repeated. */
  async deliver(item: RelayItem): Promise<Answer> {
    this.#restLater();
    return answerOf(await this.ask("sealed:send", item));
  }

  async deliverGroup(item: GroupItem): Promise<Answer> {
    this.#restLater();
    const asked = portions(item.to, this.#groupCap).map((to) =>
      this.ask("sealed:send_group", { ...item, to }),
    );
    return answerOfAll((await Promise.all(asked)).map(answerOf));
  }

  send(item: RelayItem, terms: Terms): void {
    this.#say({ event: "sealed:send", payload: item }, terms);
  }

  sendBatch(items: readonly RelayItem[], terms: Terms): void {
    const alone = !this.joined || items.length === 1;
    if (alone) for (const item of items) this.send(item, terms);
    else
      for (const some of portions(items, this.#batchCap))
        this.#say({ event: "sealed:send_batch", payload: { items: some } }, terms);
  }

  sendGroup(item: GroupItem, terms: Terms): void {
    for (const to of portions(item.to, this.#groupCap || 2048))
      this.#say({ event: "sealed:send_group", payload: { ...item, to } }, terms);
  }

  /** Now or never, since its sender waits for the answer. */
  async knock(knock: Knock): Promise<Answer> {
    this.#restLater();
    return answerOf(await this.ask("sealed:knock", knock));
  }

  protected override open(): void {
    this.#takeBack();
    this.#worked = false;
    super.open();
  }

  protected joinPayload(): object {
    return { pow: this.#solution, proto: this.parts.protocol.joinPayload };
  }

  protected accepted({ cap, caps, group_cap }: Record<string, unknown>): void {
    this.#solution = undefined;
    this.#batchCap = positive(cap) ?? this.#batchCap;
    this.#groupCap = positive(group_cap) ?? 0;
    this.#caps = asTexts(caps);
    this.emit("joined");
    for (const parcel of this.#waiting.splice(0)) {
      if (this.#isLate(parcel) || !mayWait(parcel.terms, this.parts.clock.now())) this.failed++;
      else this.#send(parcel);
    }
  }

  protected replied(ref: string, { ok, reason }: FrameReply): void {
    if (ref !== joinRef) {
      this.#owed.delete(ref);
      if (ok) return;
      this.failed++;
      this.emit(`send_error:${reason}`);
    } else if (reason === "pow_required" && !this.#worked) this.#work();
    else this.fail(`join ${reason}`);
  }

  protected heard(): void {}

  protected unreadable(why: string): void {
    this.emit(`error:parse ${why}`);
  }

  protected ended(why?: string): void {
    if (why !== undefined) this.emit(`error:${why}`);
    this.emit("closed");
    this.retry();
  }

  /** Solves the relay's proof of work, and joins with the solution. */
  async #work(): Promise<void> {
    const { over } = this;
    const { http, powSolver } = this.parts;
    this.#worked = true;
    this.emit("pow");
    // The time that solving takes must not count against the relay's time to answer.
    this.stopTimers("join");
    const solving = powSolver.fetchAndSolve(this.options.relayUrl, http, { signal: over });
    const solution = await solving.catch(() => undefined);
    if (over.aborted) return;
    if (!solution) return this.fail("pow unavailable");
    this.#solution = solution;
    this.joinAgain();
  }

  /** Goes at once, or as soon as there is a connection. */
  #say(content: Content, terms: Terms): void {
    this.#restLater();
    const parcel = { ...content, repeats: 0, terms };
    if (this.joined) this.#send(parcel);
    else if (!mayWait(terms, this.parts.clock.now())) this.failed += envelopesIn(parcel).length;
    else {
      this.#keep([...this.#waiting, parcel]);
      this.ensureConnected();
    }
  }

  #send(parcel: Parcel): void {
    if (parcel.repeats > 0) this.resent += envelopesIn(parcel).length;
    const ref = this.push(parcel.event, parcel.payload);
    this.#owed.set(ref, { ...parcel, at: parcel.at ?? this.parts.clock.now() });
  }

  /** Puts what was sent and not answered back at the front of the queue. */
  #takeBack(): void {
    const again: Parcel[] = [];
    for (const parcel of this.#owed.values()) {
      const envelopes = envelopesIn(parcel);
      if (parcel.repeats === mostRepeats || this.#isLate(parcel)) this.failed += envelopes.length;
      else again.push(...envelopes.map((one) => ({ ...one, repeats: parcel.repeats + 1 })));
    }
    this.#owed.clear();
    if (again.length === 0) return;
    this.#keep([...again, ...this.#waiting]);
    this.emit(`resent:${again.length}`);
  }

  #keep(parcels: Parcel[]): void {
    this.#waiting = parcels.slice(-mostWaiting);
    this.failed += parcels.length - this.#waiting.length;
  }

  /** Whether it is too late to send a parcel again. Never for one that wasn't sent yet. */
  #isLate({ at }: Parcel): boolean {
    return at !== undefined && this.parts.clock.now() - at > repeatWithin;
  }

  #restLater(): void {
    this.#restTimer?.stop();
    if (this.#background) this.#restTimer = this.parts.clock.after(restAfter, () => this.#maybeRest());
  }

  #maybeRest(): void {
    if (this.quiet && this.options.mayIdle?.() !== false) this.idle();
    else this.#restLater();
  }
}

/** Splits a batch into single envelopes, for sending them again. */
function envelopesIn(parcel: Parcel): Parcel[] {
  if (parcel.event !== "sealed:send_batch") return [parcel];
  return parcel.payload.items.map((item) => ({ ...parcel, event: "sealed:send", payload: item }));
}
