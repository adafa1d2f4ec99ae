import { minute } from "#core/durations.ts";
import { asText, readInteger, readJsonObject } from "#core/json.ts";
import { OncePer } from "#core/once-per.ts";
import { isPinRefused, type PinsKept } from "#features/security/pin/account/pin-refused.ts";
import { BackOff } from "#net/channel/back-off.ts";
import { socketUrl } from "#net/channel/frame-line.ts";
import type { VelmuraHttp } from "#net/http-client.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import type { Platform } from "#platform/platform.ts";
import type { Json } from "#records/message.ts";
import type { SecureStore } from "#storage/secure-store.ts";
import type { Previews } from "./previews.ts";
import type { PushService, WakeKind } from "./push-service.ts";
import { type Ringer, WakeRing } from "./wake-ring.ts";

/** The relay closes the line with this code when it doesn't know the token. */
const unknownToken = 1008;
const connectLimit = 15_000;
/** A line may die in silence, as over a sleep. Until that is noticed, no call rings. */
const longestSilence = 30_000;
/** A line that stood for so long was a good one, and the next try comes soon. */
const steadyAfter = minute;
/** Each wake may make a sound and costs a write. An honest relay pauses twice as long, and says only a few words. */
const wakePause = 5000;
const longestFrame = 1000;
const longestTrail = 20;
/** A ring that the desktop can't show yet is tried again so soon. */
const ringPause = 2000;

/** A word of the relay's, with the call or the message that it is about. */
interface Heard {
  readonly cid: string;
  readonly id: number | undefined;
  readonly heardOf: HeardOf;
  readonly ring: WakeRing;
  readonly sleeper: Sleeper;
}

interface WakeWord {
  /** What is shown for it, unless that is on the screen already. */
  readonly shows?: WakeKind;
  /** "Notify me: Off" silences it, and so does a user who needn't be told right now. */
  readonly canBeOff?: true;
  /** False when it changes nothing. */
  readonly isNews?: (heard: Heard) => boolean | Promise<boolean>;
  /** What else it starts. */
  readonly starts?: (heard: Heard) => void;
  /** For so many milliseconds, the relay says nothing of what comes after it. */
  readonly pause?: number;
}

/** On each new connection the relay says anew that a message waits, and what has happened to the account's security. */
class HeardOf {
  readonly #last = new Map<WakeKind, number>();

  /** Whether this is news. An older relay doesn't number its words. */
  isNew(kind: WakeKind, id = Number.POSITIVE_INFINITY): boolean {
    if (id <= (this.#last.get(kind) ?? 0)) return false;
    if (Number.isFinite(id)) this.#last.set(kind, id);
    return true;
  }
}

const message: WakeWord = {
  shows: "message",
  canBeOff: true,
  isNews: ({ heardOf, id }) => heardOf.isNew("message", id),
  pause: 10_000,
};

/** The relay says nothing more to a device that was signed out, as by a new PIN. */
const signedOut: WakeWord = { shows: "signedOut" };

/** All that the relay says, and what comes of it. Any other word is one of a newer relay's. */
const words: ReadonlyMap<string, WakeWord> = new Map<string, WakeWord>([
  ["", { shows: "unknown", canBeOff: true }],
  ["msg", message],
  ["message", message],
  ["call", { shows: "call", isNews: ({ ring }) => !ring.isActive }],
  [
    "ring",
    {
      isNews: ({ cid, id, ring }) => ring.isNew({ cid, offer: id }),
      starts: ({ cid, id, ring }) => ring.begin({ cid, offer: id }),
    },
  ],
  ["ring_end", { isNews: ({ cid, ring }) => ring.end(cid) }],
  ["missed", { isNews: ({ cid, ring }) => ring.endMissed(cid), shows: "missed" }],
  ["sec", { shows: "security", isNews: ({ heardOf, id }) => heardOf.isNew("security", id) }],
  ["lost", { starts: ({ sleeper }) => sleeper.checkLost() }],
]);

function wordOf({ k, missed }: Json): string {
  const word = asText(k) ?? "";
  return word === "ring_end" && missed === true ? "missed" : word;
}

/** All that a wake needs of an account: none of its keys, and no login. */
export interface Sleeper {
  readonly platform: Pick<Platform, "clock" | "log" | "net" | "notices">;
  readonly http: Pick<VelmuraHttp, "dialSocket">;
  readonly push: PushService;
  readonly secureStore: PinsKept &
    Pick<SecureStore, "notifyPolicy" | "pushToken" | "removedHere" | "ringtone" | "wakeTrail">;
  readonly slot: string;
  readonly relayUrl: string;
  /** Asks the relay whether this device is to erase itself. */
  readonly checkLost: () => void;
  /** The user needn't be told of a message right now, whatever they have chosen. */
  readonly isHushed?: () => boolean;
  /** Tells who has written, where that may be told. */
  readonly previews?: Previews;
  /** What rings for a call. Without it, that is a notice alone. */
  readonly ringer?: Ringer;
}

/** Holds a socket on which the relay says that something waits, until the end or until the relay disowns the token. */
export async function holdWakeLine(sleeper: Sleeper, end: AbortSignal): Promise<void> {
  const { clock, log, net } = sleeper.platform;
  const token = await sleeper.secureStore.pushToken.read();
  const backOff = new BackOff();
  const tone = (await sleeper.secureStore.ringtone.read()) ?? "velmura";
  const ring = new WakeRing(clock, sleeper.ringer ?? noticeRinger(sleeper, tone), end);
  const known = { heardOf: new HeardOf(), ring, ...teller(sleeper, end) };
  let pause = new AbortController();
  const hurry = () => {
    backOff.reset();
    pause.abort();
  };
  // Nobody waits for minutes in a new network. A host that is gone tells nothing more.
  net.follow(hurry, end).catch(() => {});
  while (token && !end.aborted) {
    const began = clock.steady();
    // A relay that can't be reached is tried again like one that has closed the line.
    const code = await listen(sleeper, token, known, end).catch(() => undefined);
    if (code === unknownToken) {
      log("push", "wake_line_refused");
      // Whoever has seen that this device was removed needn't hear it at each start.
      if (!(await sleeper.secureStore.removedHere.read())) await known.tell(signedOut);
      return;
    }
    if (clock.steady() - began > steadyAfter) backOff.reset();
    pause = new AbortController();
    const { ms } = backOff.next({ slowly: true });
    await clock.sleep(ms, AbortSignal.any([pause.signal, end])).catch(() => {});
  }
}

function noticeRinger({ platform, push, slot }: Sleeper, tone: string): Ringer {
  const { clock, notices } = platform;
  let ringing: { cid: string; isShown: boolean } | undefined;
  return {
    raise(cid, declined) {
      const ring = { cid, isShown: false };
      ringing = ring;
      async function show(): Promise<void> {
        if (ringing !== ring) return;
        ring.isShown = await push.showIncomingCall(slot, { cid, tone, declined });
        if (!ring.isShown && notices.allowed) clock.after(ringPause, show);
      }
      void show();
    },
    async lower(cid) {
      const ring = ringing;
      ringing = undefined;
      // The ringing is looked up and stopped at once, since the same call may ring anew right after this.
      const [isShown] = await Promise.all([push.wakeRingActive(cid), push.cancelIncomingCall(cid)]);
      // Nobody can have answered or declined what was never on the screen.
      return isShown || ring?.isShown === false;
    },
  };
}

/** One connection. Gives the code with which it was closed. */
async function listen(
  sleeper: Sleeper,
  token: string,
  { heardOf, lookLater, ring, tell }: Pick<Heard, "heardOf" | "ring"> & Teller,
  end: AbortSignal,
): Promise<number> {
  const { clock, log } = sleeper.platform;
  const wakes = new OncePer(clock, wakePause);
  async function hear(data: Json): Promise<void> {
    const word = wordOf(data);
    const row = words.get(word);
    const heard = { cid: asText(data.cid) ?? "", id: readInteger(asText(data.id)), heardOf, ring, sleeper };
    const isNews = row?.isNews?.(heard) ?? true;
    // The end of a call may come right behind it, so what is known already isn't waited for.
    if (!row || (isNews !== true && !(await isNews))) return;
    if (!wakes.take(row.shows ?? word)) return lookLater(row);
    row.starts?.(heard);
    await tell(row);
    if (!end.aborted) await noteInTrail(sleeper, word || "unknown");
  }
  const failed = (error: unknown) => {
    if (!end.aborted) logError(log, "wake_fail", error);
  };
  const socket = await sleeper.http.dialSocket({
    url: socketUrl({ relayUrl: sleeper.relayUrl, path: "/push/websocket" }),
    limits: { connect: connectLimit, silence: longestSilence },
    signal: end,
    async onMessage(frame) {
      const data = typeof frame === "string" && frame.length <= longestFrame && readJsonObject(frame);
      if (data) await hear(data).catch(failed);
    },
  });
  // Whatever fails on a socket ends it, and `closed` tells of that.
  const close = () => socket.close().catch(() => {});
  end.addEventListener("abort", close);
  try {
    await (end.aborted ? close() : socket.send(token).catch(close));
    ring.sayThrough(async ({ cid, offer }) => {
      // Whom a new PIN is to keep out mustn't end the calls that ring on the owner's other devices.
      if (await isPinRefused(sleeper.secureStore)) return;
      const id = offer === undefined ? {} : { id: String(offer) };
      void socket.send(JSON.stringify({ k: "declined", cid, ...id })).catch(close);
    });
    return (await socket.closed()).code;
  } finally {
    end.removeEventListener("abort", close);
  }
}

interface Teller {
  /** Tells the user of a word, and goes on trying while the desktop shows nothing, as when it has just started. */
  tell(row: WakeWord): Promise<void>;
  /** Looks again after the relay's pause, since a friend may write right after somebody of whom nothing is told. */
  lookLater(row: WakeWord): void;
}

function teller(sleeper: Sleeper, end: AbortSignal): Teller {
  const { clock, log, notices } = sleeper.platform;
  const backOff = new BackOff();
  const untold = new Set<WakeWord>();
  const looks = new Map<WakeWord, Timer>();
  function lookLater(row: WakeWord): void {
    if (!row.pause) return;
    looks.get(row)?.stop();
    looks.set(
      row,
      clock.after(row.pause, () => tellLater(row, true)),
    );
  }
  async function tell(row: WakeWord, again = false): Promise<void> {
    const isTold = await velmuraBackgroundWake(sleeper, row, end, again);
    if (isTold) {
      backOff.reset();
      if (!again) lookLater(row);
    } else if (notices.allowed && !untold.has(row)) {
      untold.add(row);
      clock.after(backOff.next({ slowly: true }).ms, () => {
        untold.delete(row);
        return tellLater(row, again);
      });
    }
  }
  async function tellLater(row: WakeWord, again: boolean): Promise<void> {
    if (end.aborted) return;
    await tell(row, again).catch((error) => {
      if (!end.aborted) logError(log, "wake_fail", error);
    });
  }
  return { lookLater, tell };
}

/**
 * Tells the user of it, unless that is on the screen already. Gives false when the desktop couldn't show it. `again` is for what may
 * have come since the relay spoke.
 */
async function velmuraBackgroundWake(
  { isHushed, previews, push, secureStore, slot }: Sleeper,
  { canBeOff, shows }: WakeWord,
  end: AbortSignal,
  again: boolean,
): Promise<boolean> {
  if (!shows || (canBeOff && ((await secureStore.notifyPolicy.read()) === "off" || isHushed?.())))
    return true;
  const show = async () =>
    (await push.wakeCardActive(shows)) || end.aborted || push.showGenericNotification(slot, shows);
  const isTold = shows === "message" ? await previews?.tell(end, show) : undefined;
  return isTold ?? (again || show());
}

/** For the log, which the account reads when it is next open. */
async function noteInTrail({ platform, secureStore }: Sleeper, word: string): Promise<void> {
  const trail = [...(await secureStore.wakeTrail.read()), `${platform.clock.now()}|${word}`];
  await secureStore.wakeTrail.save(trail.slice(-longestTrail));
}
