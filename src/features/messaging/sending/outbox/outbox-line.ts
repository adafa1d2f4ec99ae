import type { AppState } from "#core/hall.ts";
import { OncePer } from "#core/once-per.ts";
import { Rounds } from "#core/serial.ts";
import type { Answer } from "#net/channel/relay-answer.ts";
import type { Timer } from "#platform/clock.ts";
import { shortId } from "#platform/log-text.ts";
import type { Json } from "#records/message.ts";
import { type OutboxItem, wholeGroup } from "#records/outbox-item.ts";
import { type Posted, roadOf } from "../roads.ts";
import { newItem, outboxKinds, type Parcel } from "./outbox-kinds.ts";
import { lookUpPause } from "./redrive-rules.ts";

/** So many items leave before the first answer is waited for. */
const mostInFlight = 32;
/** How long it rests once two connections in a row have ended under what it sent. */
const rest = 10_000;

/** What a line needs of the outbox. */
export interface LineOwner {
  /** Whether the sender of an item is still completing it. */
  isHeld(item: OutboxItem): boolean;
  /** Has these items take the place of one that is about to be done. */
  follow(items: readonly OutboxItem[]): void;
  /** An envelope of it is on its way, whatever becomes of that. */
  left(item: OutboxItem): void;
  /** The item has left its line. */
  done(item: OutboxItem, copy?: Json): void;
  /** A round is over: what came of it can go to the disk in one write. */
  save(): void;
}

interface InFlight extends Posted {
  readonly item: OutboxItem;
  readonly parcel: Pick<Parcel, "copy" | "singlyWith">;
}

/**
 * The items of one chat for one account, or for its whole group. They leave in order, and are done with in order: when one has to go again, so do
 * all behind it, even those that the relay took. Readers ignore a repeat, but not an edit that overtook its text.
 */
export class OutboxLine {
  readonly #items = new Map<string, OutboxItem>();
  readonly #flushes = new Rounds(() => this.#sendAll());
  /** When something doesn't leave, the peer's devices are looked up. */
  readonly #lookUps: OncePer;
  /** The peer's devices, when none of them is there any more. */
  #formerDevices: ReadonlyMap<string, string> | undefined;
  #isHeldUp = false;
  /** On its way when the connection ended. Nothing was taken since. */
  #lost: Posted | undefined;
  #resting: Timer | undefined;

  constructor(
    private readonly app: AppState,
    private readonly owner: LineOwner,
    readonly chat: string,
    readonly to: string,
  ) {
    this.#lookUps = new OncePer(app.clock, lookUpPause);
  }

  get items(): OutboxItem[] {
    return [...this.#items.values()];
  }

  get isEmpty(): boolean {
    return this.#items.size === 0;
  }

  /** Whether the last try has left something behind, for which the line has to wait. */
  get isHeldUp(): boolean {
    return this.#isHeldUp;
  }

  has(item: OutboxItem): boolean {
    return this.#items.get(item.id) === item;
  }

  add(item: OutboxItem): void {
    this.#items.set(item.id, item);
  }

  /** Takes items out of the line. They don't leave any more, unless they are on their way already. */
  drop(goes: (item: OutboxItem) => boolean): void {
    for (const item of this.items) if (goes(item)) this.#finish(item);
  }

  /** For a message that will never leave. An edit or a card would tell as much as its text. */
  dropAbout(wire: string): void {
    this.drop((item) => item.wire === wire && item.kind !== "unsend");
  }

  /** For a message that will never leave, and stays here: what is said about it still goes to the user's other devices. */
  dropMessage(wire: string): void {
    this.drop((item) => item.wire === wire && item.kind === "message");
  }

  /** In memory only. */
  forget(): void {
    this.#items.clear();
  }

  /** Sends until nothing is left or something fails. Gives how many items the relay took. */
  flush(): Promise<number> {
    return this.#flushes.run();
  }

  async #sendAll(): Promise<number> {
    let count = 0;
    for (let goesOn = true; goesOn && (await this.#hasWay()) && (await this.#getsThrough()); ) {
      const inFlight: InFlight[] = [];
      const isOpen = await this.#post(inFlight);
      goesOn = isOpen;
      for (const one of inFlight) {
        const answer = await this.#settle(one);
        if (answer === "taken") {
          count++;
          this.#lost = undefined;
        }
        if (answer === "later" && !this.app.relayChannel?.carries) this.#noteLost(one);
        if (answer === "later" || answer === "again") {
          goesOn = answer === "again";
          break;
        }
      }
      this.owner.save();
    }
    this.#isHeldUp = !this.isEmpty && this.app.relayChannel?.carries === true;
    return count;
  }

  async #hasWay(): Promise<boolean> {
    if (this.isEmpty || this.#isForNobody) return false;
    return (await this.app.relayChannel?.whenCarrying()) === true;
  }

  /**
   * Whether the peer has no device that could read this. It holds until there is news of their devices, which makes a new map of them, or
   * these are due to be looked up again. A peer without any may still get what is written to the account as a whole, unless this device has
   * promised that it writes nothing like that.
   */
  get #isForNobody(): boolean {
    const { peerDevices, sessions } = this.app;
    const known = peerDevices.peerDeviceSpk.get(this.to);
    const isOut = known ? known === this.#formerDevices : sessions.certified.isPromised(this.to);
    return isOut && !this.#lookUps.isDue(this.to);
  }

  /**
   * A relay without room ends each connection on which something comes. To encrypt everything anew for each would take a session further
   * than its reader can follow, so one envelope goes ahead as it was.
   */
  async #getsThrough(): Promise<boolean> {
    if (this.#resting) return false;
    const lost = this.#lost;
    if (!lost?.again) return true;
    const isThrough = await lost.again();
    if (isThrough) this.#lost = undefined;
    else this.#noteLost(lost);
    return isThrough;
  }

  #noteLost(one: Posted): void {
    const { clock, outbox } = this.app;
    if (this.#lost) {
      this.#resting ??= clock.after(rest, () => {
        this.#resting = undefined;
        outbox.wakeChat(this.chat);
      });
    }
    this.#lost = one;
  }

  /** Puts the next items on their way. Gives whether another round could send more. */
  async #post(inFlight: InFlight[]): Promise<boolean> {
    let hasFailed = false;
    const uploading = new Set<string | undefined>();
    for (const item of this.#items.values()) {
      if (hasFailed || inFlight.length === mostInFlight) return true;
      const { exception, isLast, pack } = outboxKinds[item.kind];
      const road = roadOf(item);
      const waitsForUpload = isLast ? uploading.size > 0 : uploading.has(item.wire);
      // The item waits for the user to accept or unblock, and an unsend may pass it.
      if (!road.admits(this.app, item) || waitsForUpload) continue;
      const parcel = this.owner.isHeld(item) ? "wait" : await pack(this.app, item);
      if (parcel === "wait") return false;
      if (parcel === "uploading") {
        uploading.add(item.wire);
        continue;
      }
      if (parcel === "void") {
        if (item.kind === "message" && item.wire) this.dropAbout(item.wire);
        this.#finish(item);
        continue;
      }
      const stands = () => this.#items.has(item.id) && parcel.options?.isWanted?.() !== false;
      const isWanted = () => !hasFailed && stands();
      const options = { ...parcel.options, exception, isWanted };
      // What only the user's other devices are told keeps its place too, so that their copies come in order.
      const posted: Posted | undefined = parcel.body
        ? await road.post(this.app, item, { ...parcel, options }, inFlight)
        : { answer: Promise.resolve<Answer>("taken") };
      if (posted && parcel.body) this.owner.left(item);
      // Taken back meanwhile: the next round sees what is left of it.
      if (!posted && !stands()) return true;
      if (!posted && this.app.relayChannel?.carries)
        this.app.log("error", "send_no_session", { to: shortId(this.to) });
      const answer = (posted?.answer ?? Promise.resolve<Answer>("later")).then((answer) => {
        hasFailed ||= answer === "later";
        return answer;
      });
      const repeat = posted?.again;
      // What went wrong in this round keeps nothing back in the next.
      const again =
        repeat &&
        (() => {
          hasFailed = false;
          return repeat();
        });
      inFlight.push({ ...posted, item, parcel, answer, again });
      if (!posted) return true;
    }
    return inFlight.length > 0;
  }

  /** "again" when another try is worth it at once. */
  async #settle({ item, parcel, singly = [], ...posted }: InFlight): Promise<Answer | "again"> {
    const { log, peerDevices, relayChannel } = this.app;
    const kind = outboxKinds[item.kind];
    const relayAnswer = await posted.answer;
    let answer = relayAnswer;
    if (!this.#items.has(item.id)) return answer === "taken" ? answer : "again";
    if (answer === "later" && !relayChannel?.carries) return answer;
    if ((answer === "later" || answer === "no_recipient") && (await this.#hasOtherDevices())) return "again";
    if (answer === "later" && peerDevices.gonePeers.has(this.to)) answer = "no_recipient";
    if (answer === "no_recipient") answer = roadOf(item).nobodyThere(this.app, item);
    if (answer === "later") {
      log("msg", "outbox_waits", { to: shortId(this.to), kind: item.kind });
      if (relayAnswer === "no_recipient") this.#formerDevices = peerDevices.peerDeviceSpk.get(this.to);
      // What waits for its reader to be back waits for as long as that takes.
      if (!this.#isForNobody) await this.#countFailure();
    } else if (answer === "taken") {
      this.#lookUps.forget(this.to);
      this.owner.follow(
        singly.map((to) => newItem(item.kind, { ...item, to }, parcel.singlyWith ?? item.content)),
      );
      kind.taken?.(this.app, item);
      this.#finish(item, parcel.copy);
    } else {
      log("msg", "outbox_refused", { to: shortId(this.to), kind: item.kind, why: answer });
      await kind.refused?.(this.app, item, answer);
      // What the user did to a message holds on their other devices, also when its reader is gone.
      this.#finish(item, item.kind === "message" ? undefined : parcel.copy);
    }
    return answer;
  }

  async #countFailure(): Promise<void> {
    const { media, outbox } = this.app;
    const wires = this.items.flatMap(({ kind, wire }) => (kind === "message" && wire) || []);
    const tried = wires.filter((wire) => !media.uploads.isInFlight(wire));
    await outbox.countFailure(this.chat, tried);
  }

  /** The envelopes may have been made for devices that are gone. When the relay doesn't tell, the next try asks again. */
  async #hasOtherDevices(): Promise<boolean> {
    if (this.to === wholeGroup || !this.#lookUps.take(this.to)) return false;
    const renewal = await this.app.peerDevices.lookUpAnew(this.to);
    if (renewal === "none") this.#lookUps.forget(this.to);
    return renewal === "changed";
  }

  #finish(item: OutboxItem, copy?: Json): void {
    if (this.#items.delete(item.id)) this.owner.done(item, copy);
  }
}
