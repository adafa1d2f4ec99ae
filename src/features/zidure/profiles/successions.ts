import { day, hour, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, asObjects, asText } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { randomBytes } from "#crypto/primitives/primitives.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { echoPseudonymPair, voiceBoxKeyPair, voiceKeyPair } from "#crypto/zidure/zidure-keys.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import type { Former } from "#records/former-keys.ts";

const soonest = minute;
const latest = 6 * hour;
const week = 7 * day;
/** So long at most does one that is late wait again. */
const putOffFor = 3 * day;

/** Tells the service that a new key has taken the place of an old one. Both have signed it. */
type Entry = Readonly<Record<string, unknown>>;

/**
 * New words give the user new keys everywhere in public. This tells the service of each, at times of its own: all at once they
 * would show which marks belong together.
 */
export class Successions extends Family {
  /** What is queued while others are sent must not get lost. */
  readonly #turns = new Serial();
  #timer: Timer | undefined;
  #sending: Promise<void> | undefined;

  override storeClosed(): void {
    this.#timer?.stop();
    this.#timer = undefined;
  }

  /** Each device has echoes of its own, and hands over what it knows. The service is told by several of them, and takes it once. */
  override async keysLeft(former: Former): Promise<void> {
    const keys = this.app.formerKeys.echoKeysOf(former);
    if (!keys || !this.app.zidure.publicDocument.isWritable)
      throw new Error("what is followed can't be read");
    await this.queueVoiceMove(...keys);
    await this.queueEchoSuccessions(...keys);
  }

  /** Between two Zidure keys of the account. The user may have answered wherever they have ever followed, also on another device. */
  async queueEchoSuccessions(old: Uint8Array, next: Uint8Array): Promise<void> {
    const { clock, log, zidure } = this.app;
    try {
      const moving = zidure.profile.voiceMove?.id;
      const followed = new Set([...zidure.follows.attuned.keys(), ...zidure.holdings.followed.value]);
      const echoes = [...followed].filter((id) => id !== moving);
      if (echoes.length === 0) return;
      const times = echoSuccessionTimes(echoes.length, clock.now());
      const entries = echoes.map((echo, index) => ({
        ...succession(echo, echoPseudonymPair(old, echo), echoPseudonymPair(next, echo)),
        at: times[index] ?? 0,
      }));
      await this.#change((queue) => [...queue, ...entries.filter((entry) => !isIn(queue, entry))]);
      log("echo", "successions_queued", { n: entries.length });
    } catch (error) {
      logError(log, "successions_queue_fail", error);
      throw error;
    }
  }

  /** The user's @handle goes first, and takes the key of its inbox along. */
  async queueVoiceMove(old: Uint8Array, next: Uint8Array): Promise<void> {
    const { clock, log, zidure } = this.app;
    const { lastVoice, voiceMove } = zidure.profile;
    if (!lastVoice) return;
    try {
      const from = voiceKeyPair(old);
      const to = voiceKeyPair(next);
      const link = succession(lastVoice.id, from, to);
      const isFirst = link.old === lastVoice.conductor;
      // A profile that is still on its way to the old words goes on from there.
      if (!isFirst && !voiceMove) return;
      const box = EchoPublicCrypto.pubB64(voiceBoxKeyPair(next));
      const box_sig = EchoPublicCrypto.sign(to, EchoPublicCrypto.voiceBoxMessage(lastVoice.id, box));
      const entry = { ...link, box, box_sig, at: clock.now() + minute };
      await this.#change((queue) => {
        if (isIn(queue, entry)) return queue;
        return isFirst ? [entry, ...queue] : [...queue, entry];
      });
      await zidure.profile.beginVoiceMove();
      log("echo", "voice_move_queued");
    } catch (error) {
      logError(log, "voice_move_queue_fail", error);
      throw error;
    }
  }

  /** The @handle turned out to have stayed with these keys. Each move since then takes it one step further. */
  async bringVoiceAlong(from: Former): Promise<void> {
    const { formerKeys } = this.app;
    const first = formerKeys.all.findIndex(({ signing }) => signing === from.signing);
    for (const former of first < 0 ? [] : formerKeys.all.slice(first)) {
      const keys = formerKeys.echoKeysOf(former);
      if (keys) await this.queueVoiceMove(...keys);
    }
    void this.sendEchoSuccessions();
  }

  /** Sends what is due, and comes back for the rest. It never fails. */
  sendEchoSuccessions(): Promise<void> {
    this.#sending ??= this.#send()
      .catch((error) => logError(this.app.log, "successions_fail", error))
      .finally(() => {
        this.#sending = undefined;
      });
    return this.#sending;
  }

  async #send(): Promise<void> {
    const { clock, ended } = this.app;
    if (this.app.relayChannel?.joined) await this.#sendDue();
    const left = await this.#read();
    this.#timer?.stop();
    this.#timer = undefined;
    if (left.length === 0 || ended.aborted || !this.app.storeBoot.isOpen) return;
    const next = Math.min(...left.map(({ at }) => asInteger(at) ?? clock.now()));
    const wait = Math.min(latest, Math.max(soonest, next - clock.now()));
    this.#timer = clock.after(wait, () => this.sendEchoSuccessions());
  }

  /**
   * After days without a connection many are due. Sent together they would show which marks are one person's, so one goes, and the
   * others wait for new times. Whose the @handle is, everybody may know, so it doesn't wait. But no mark goes with it.
   */
  async #sendDue(): Promise<void> {
    const now = this.app.clock.now();
    const held = new Set<string>();
    const marks: Entry[] = [];
    let hasMovedVoice = false;
    for (const entry of await this.#read()) {
      const echo = asText(entry.echo);
      const isDue = (asInteger(entry.at) ?? 0) <= now;
      // Entries of one echo build on each other, so none overtakes another.
      if (echo === undefined) await this.#drop(entry);
      else if (!isDue || held.has(echo)) held.add(echo);
      else if (entry.box === undefined) {
        marks.push(entry);
        held.add(echo);
      } else if (await this.#tell(entry)) {
        hasMovedVoice = true;
        await this.#drop(entry);
      } else held.add(echo);
    }
    const next = hasMovedVoice ? undefined : marks.shift();
    if (marks.length > 0) await this.#putOff(marks);
    if (next && (await this.#tell(next))) await this.#drop(next);
  }

  async #putOff(entries: readonly Entry[]): Promise<void> {
    const times = echoSuccessionTimes(entries.length, this.app.clock.now(), putOffFor);
    const late = new Map(entries.map((entry, index) => [JSON.stringify(entry), times[index]]));
    await this.#change((queue) =>
      queue.map((one) => ({ ...one, at: late.get(JSON.stringify(one)) ?? one.at })),
    );
  }

  /** Whether the service needs to hear no more of it. */
  async #tell(entry: Entry): Promise<boolean> {
    const echo = String(entry.echo);
    const name = this.app.zidure.as(echo, { voice: entry.box !== undefined });
    const names = ["old", "new", "sig_old", "sig_new", "box", "box_sig"];
    const body = Object.fromEntries(names.map((name) => [name, asText(entry[name])]));
    if (!name) return false;
    try {
      const st = await name.ask((api, token) => api.succession(echo, token, body));
      this.app.log("echo", "succession_sent", { st });
      return true;
    } catch {
      return false;
    }
  }

  async #drop(entry: Entry): Promise<void> {
    const sent = JSON.stringify(entry);
    await this.#change((queue) => queue.filter((one) => JSON.stringify(one) !== sent));
  }

  #change(change: (queue: Entry[]) => Entry[]): Promise<void> {
    return this.#turns.run(async () => {
      const queue = change(await this.#read());
      await this.app.secureStore.echoSuccessions.save(queue.length > 0 ? JSON.stringify(queue) : undefined);
    });
  }

  /** Fails for a queue that can't be read, which then stays as it is. */
  async #read(): Promise<Entry[]> {
    return asObjects(JSON.parse((await this.app.secureStore.echoSuccessions.read()) ?? "[]"));
  }
}

/** A move that was cut off is queued a second time. */
function isIn(queue: readonly Entry[], { echo, old, new: next }: Entry): boolean {
  return queue.some((one) => one.echo === echo && one.old === old && one.new === next);
}

/** Draws a time for each of so many moves, between a minute and `within` from now. None of them says anything about another. */
export function echoSuccessionTimes(count: number, now: number, within = week): number[] {
  return Array.from({ length: count }, () => {
    const [high = 0, low = 0] = new Uint32Array(randomBytes(8).buffer);
    const part = ((high >>> 11) * 2 ** 32 + low) / 2 ** 53;
    return now + minute + Math.floor(part * (within - minute));
  });
}

function succession(echo: string, from: Parameters<typeof EchoPublicCrypto.sign>[0], to: typeof from) {
  const [old, next] = [from, to].map(EchoPublicCrypto.pubB64) as [string, string];
  const text = EchoPublicCrypto.successionMessage(echo, old, next);
  const [sig_old, sig_new] = [from, to].map((pair) => EchoPublicCrypto.sign(pair, text));
  return { echo, old, new: next, sig_old, sig_new };
}
