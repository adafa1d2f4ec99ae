import { asText } from "#core/json.ts";
import { SerialByName } from "#core/serial.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { EchoTopics } from "#records/zidure/topics.ts";
import { Keeper } from "../state/kept-document.ts";
import { listOf, textSet } from "../state/kept-forms.ts";
import { Broadcast } from "./broadcast.ts";

const mostDampened = 200;
/** Somebody who wants fewer is shown so many different ones a day. */
const fewest = 3;
/** Tokens are few. So many a day may be spent on counting in echoes that the user doesn't read otherwise. */
const mostMinted = 10;

/** What was counted on one day. */
class DayOfCounts {
  readonly seen = new Set<string>();
  /** The kind, ":" and the broadcast. */
  readonly counted = new Set<string>();
  minted = 0;

  constructor(readonly date: string) {}
}

/**
 * Which of the posts that somebody pays for the user is shown, and counting that they were. The service learns that one more
 * device has seen one, and never which.
 */
export class Broadcasts extends Keeper {
  readonly #dial = this.document.keep<"all" | "fewer">("bc_dial", {
    empty: () => "all",
    take: (stored, present, { replace }) => (replace ? (stored === "fewer" ? "fewer" : "all") : present),
    write: (dial) => (dial === "fewer" ? dial : undefined),
  });
  /** The oldest first. */
  readonly #dampened = this.document.keep("bc_dampened", listOf(asText));
  readonly #topicsOff = this.document.keep("bc_topics_off", textSet);
  /** Counts what was shown today. It outlasts the lock, which comes many times a day. */
  #day = new DayOfCounts("");
  /** So that taking it back never overtakes what is taken back. */
  readonly #dampening = new SerialByName();

  get bcDial(): "all" | "fewer" {
    return this.#dial.value;
  }

  get bcTopicsOff(): ReadonlySet<string> {
    return this.#topicsOff.value;
  }

  broadcastDampened(id: string): boolean {
    return this.#dampened.value.includes(id);
  }

  /** The user wants none on its topic. */
  isTopicOff(broadcast: Broadcast): boolean {
    return this.bcTopicsOff.has(Broadcast.topic(broadcast) ?? "");
  }

  /** The user wants none on its topic, or nothing from whoever has posted it. */
  isUnwanted(broadcast: Broadcast): boolean {
    return this.isTopicOff(broadcast) || !this.app.zidure.wants(broadcast.card);
  }

  /** What an answer of the service offers, if the user is to see it. */
  broadcastOf(offered: unknown): Broadcast | undefined {
    const { connection, zidure } = this.app;
    const broadcast = Broadcast.fromJson(offered);
    if (!broadcast || Broadcast.over(broadcast, connection.toldByRelay)) return undefined;
    if (this.broadcastDampened(broadcast.id) || this.isUnwanted(broadcast)) return undefined;
    const { seen } = this.#today;
    if (this.bcDial === "fewer" && !seen.has(broadcast.id) && seen.size >= fewest) return undefined;
    zidure.feeds.withLikes([broadcast.card]);
    return broadcast;
  }

  setBroadcastDial(wanted: string): void {
    const dial = wanted === "fewer" ? "fewer" : "all";
    if (dial === this.bcDial) return;
    this.#dial.value = dial;
    this.app.log("echo", "broadcast_dial", { fewer: dial === "fewer" });
    this.#keep();
  }

  setBroadcastTopicOff(code: string, off: boolean): void {
    const topics = this.#topicsOff.value;
    if (!EchoTopics.byCode(code) || topics.has(code) === off) return;
    if (off) topics.add(code);
    else topics.delete(code);
    this.app.log("echo", "broadcast_topic", { off });
    this.#keep();
  }

  /** Notes that a broadcast has been before the user's eyes. */
  async broadcastSeen(broadcast: Broadcast): Promise<void> {
    this.#today.seen.add(broadcast.id);
    await this.#count(broadcast, "seen");
  }

  async broadcastTapped(broadcast: Broadcast): Promise<void> {
    await this.#count(broadcast, "tap");
  }

  /** The user wants no more of it, which also counts against it, once. */
  async dampenBroadcast(broadcast: Broadcast, { undo = false } = {}): Promise<void> {
    const { id } = broadcast;
    const others = this.#dampened.value.filter((one) => one !== id);
    this.#dampened.value = undo ? others : [...others, id].slice(-mostDampened);
    this.app.log("echo", "broadcast_dampen", { undo });
    this.#keep();
    if (this.#isOwn(broadcast)) return;
    await this.#dampening.run(id, () => this.#tellDampened(broadcast, undo));
  }

  async #tellDampened({ card, id }: Broadcast, undo: boolean): Promise<void> {
    const echo = card.echo.id;
    const mark = this.app.zidure.as(echo, { voice: false });
    if (!mark) return;
    const tok = EchoPublicCrypto.blindToken(mark.pair, `bc-dampen:${id}`);
    try {
      await mark.ask((api, token) => api.broadcastDampen(echo, id, token, tok, undo));
    } catch {
      // The broadcast stays dampened on this device, which is what the user wants of it.
    }
  }

  /** Each kind counts once a day. The mark is the same on all of the user's devices, and another one each day. */
  async #count(broadcast: Broadcast, kind: "seen" | "tap"): Promise<void> {
    const { access, keys } = this.app.zidure;
    const { card, id } = broadcast;
    const { counted, date } = this.#today;
    const echo = card.echo.id;
    const mark = keys.in(echo);
    if (this.#isOwn(broadcast) || counted.has(`${kind}:${id}`)) return;
    counted.add(`${kind}:${id}`);
    if (!mark) return;
    try {
      const token = await this.#tokenFor(echo);
      const tok = EchoPublicCrypto.blindToken(mark.pair, `bc-${kind}:${id}:${date}`);
      if (token) await access.echoApi.broadcastMark(echo, id, kind, token, tok);
    } catch {
      // What isn't counted costs the business nothing, and is no matter of the user's.
    }
  }

  async #tokenFor(echo: string): Promise<string | undefined> {
    const { tokens } = this.app.zidure;
    const today = this.#today;
    if (!tokens.holds(echo)) {
      if (today.minted >= mostMinted) return undefined;
      today.minted++;
    }
    return await tokens.attuneToken(echo);
  }

  #isOwn({ card }: Broadcast): boolean {
    const { activity, profile } = this.app.zidure;
    return activity.isConductorOf(card.echo) || profile.isMyVoice(card.echo);
  }

  get #today(): DayOfCounts {
    const date = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    if (date !== this.#day.date) this.#day = new DayOfCounts(date);
    return this.#day;
  }

  #keep(): void {
    this.document.save();
    this.app.changed();
  }
}
