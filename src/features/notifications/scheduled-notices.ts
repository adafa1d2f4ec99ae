import { minute } from "#core/durations.ts";
import { asInteger, asText, asTexts, readInteger } from "#core/json.ts";
import { Serial } from "#core/serial.ts";
import { type Platform, PlatformError, type Task } from "#platform/platform.ts";
import type { Json } from "#records/message.ts";
import type { SecureStore } from "#storage/secure-store.ts";
import { asWords, type Lang, verbatim, type Words } from "#ui/language/lang.ts";
import { type PushService, securityId } from "./push-service.ts";

const taskPrefix = "notice:";
const callPrefix = "scall:";
const pingPrefix = "ping:";

/**
 * It begins so long after `at`, in milliseconds, and nobody can join it after `until`. One that repeats is reminded of `later` too, one
 * time after the other.
 */
export interface CallReminder {
  readonly id: string;
  readonly title: Words;
  readonly lead: number;
  readonly at: number;
  readonly until: number;
  readonly later?: readonly number[];
}

/** A notice that is shown at a set time. Its id is its payload too. Its words are put into the language of the moment in which it is shown. */
interface ScheduledNotice {
  readonly id: string;
  readonly at: number;
  /** It isn't shown any more after this. */
  readonly until?: number | undefined;
  /** When it is shown again after that. */
  readonly later?: readonly number[] | undefined;
  readonly title: Words;
  readonly body: Words;
  /** What is shown in their place behind the lock: nothing that the user or a friend has written. */
  readonly lockedTitle: Words;
  readonly lockedBody: Words;
  /** Something begins so long after it. In place of both bodies, it says in how many minutes that is when it is shown. */
  readonly lead?: number | undefined;
}

/** What the window shows of it. */
export type DueNotice = Pick<ScheduledNotice, "id" | "at" | "until" | "title" | "body" | "lead">;

interface Parts {
  readonly platform: Pick<Platform, "clock" | "notices" | "tasks">;
  readonly lang: Lang;
  readonly push: PushService;
  readonly secureStore: SecureStore;
  readonly slot: string;
  /** Shows in the open window what the system may not show. Without a notice, it takes back the one with this id. */
  readonly showHere?: (id: string, notice?: DueNotice) => void;
}

function isSame(one: ScheduledNotice): (other: ScheduledNotice) => boolean {
  const partsOf = ({ id, at, later = [], title, body, lead }: ScheduledNotice) =>
    [id, at, ...later, title, body, lead].join();
  return (other) => partsOf(one) === partsOf(other);
}

/** What it says now. */
export function bodyNow({ at, body, lead }: Pick<DueNotice, "at" | "body" | "lead">, now: number): Words {
  if (lead === undefined) return body;
  const minutes = Math.round((at + lead - now) / minute);
  if (minutes < 1) return "Open Velmura to start or join it.";
  return ["Starts in {0}. Open Velmura to start or join it.", [inWords(minutes)]];
}

function inWords(minutes: number): string {
  const hours = minutes / 60;
  if (Number.isInteger(hours)) return hours === 1 ? "1 hour" : `${hours} hours`;
  return minutes === 1 ? "1 minute" : `${minutes} minutes`;
}

export function isNoticeTask({ name }: Task): boolean {
  return name.startsWith(taskPrefix);
}

/**
 * The notices of one account that are shown at a set time, also without a window. Each has a task that knows only its id
 * and its time, since tasks lie on the disk in the clear; the texts are in the key store. Scheduling gives whether it worked.
 */
export class ScheduledNotices {
  readonly #turns = new Serial();

  constructor(private readonly parts: Parts) {}

  schedulePing(ping: { id: string; name: string; action: string; at: number }): Promise<boolean> {
    const name = ping.name.trim();
    const lockedTitle = "Pinging you to act";
    return this.#schedule("ping", {
      id: pingPrefix + ping.id,
      at: ping.at,
      lockedTitle,
      title: name ? ["Pinging you to act · {0}", name] : lockedTitle,
      body: verbatim(ping.action.trim() || name),
      lockedBody: "Open Velmura to read it",
    });
  }

  cancelPing(ping: string): Promise<void> {
    return this.#cancel(pingPrefix + ping);
  }

  /** Cancels the reminders of all pings but these, as an end in the middle of a change may have left some. */
  cancelPingsBut(pings: readonly string[]): Promise<void> {
    return this.#cancelBut(pingPrefix, pings);
  }

  /** Cancels the reminders of all planned calls but these, also what is due already, as of somebody who was blocked since. */
  cancelCallsBut(schedules: readonly string[]): Promise<void> {
    return this.#cancelBut(callPrefix, schedules);
  }

  async #cancelBut(prefix: string, ids: readonly string[]): Promise<void> {
    const kept = new Set(ids.map((id) => prefix + id));
    for (const { id } of await this.#read())
      if (id.startsWith(prefix) && !kept.has(id)) await this.#cancel(id);
  }

  /**
   * Has these calls reminded of, and no others. What is due already is left to be shown, and moves on by itself. All of them go in one
   * write, since anybody may send the user many.
   */
  async scheduleCallReminders(calls: readonly CallReminder[]): Promise<boolean> {
    const { platform, push, secureStore, slot } = this.parts;
    const all = calls.map(
      (call): ScheduledNotice => ({
        ...call,
        id: callPrefix + call.id,
        body: "",
        lockedTitle: "VidovAr",
        lockedBody: "",
      }),
    );
    try {
      await this.#turns.run(async () => {
        const before = await this.#read();
        const now = platform.clock.now();
        const left = before.filter(({ id, at }) => at <= now || !id.startsWith(callPrefix));
        const wanted = all.filter(({ id }) => !left.some((one) => one.id === id));
        const fresh = wanted.filter((notice) => !before.some(isSame(notice)));
        if (fresh.length === 0 && left.length + wanted.length === before.length) return;
        for (const { id, at } of fresh)
          await platform.tasks.schedule({ name: taskPrefix + id, slot, at, isBrief: true });
        await secureStore.scheduledNotices.save([...left, ...wanted]);
        const kept = new Set([...left, ...wanted].map(({ id }) => id));
        for (const { id } of before)
          if (!kept.has(id)) await platform.tasks.cancel({ name: taskPrefix + id, slot });
      });
      return true;
    } catch (error) {
      push.reportError("scall/schedule", error);
      return false;
    }
  }

  cancelScheduleReminder(schedule: string): Promise<void> {
    return this.#cancel(callPrefix + schedule);
  }

  scheduleSecurity(at: number): Promise<boolean> {
    const title = "Choose your new Velmura PIN";
    const body = "Your PIN reset is ready. Open Velmura to choose your new PIN.";
    return this.#schedule("security", {
      id: securityId,
      at,
      title,
      body,
      lockedTitle: title,
      lockedBody: body,
    });
  }

  cancelSecurity(): Promise<void> {
    return this.#cancel(securityId);
  }

  /** Cancels a notice. It won't be shown, and is withdrawn if it has been. */
  async #cancel(id: string): Promise<void> {
    const { platform, push, showHere, slot } = this.parts;
    showHere?.(id);
    try {
      await this.#turns.run(async () => {
        await this.#forget(id);
        await platform.tasks.cancel({ name: taskPrefix + id, slot });
      });
    } catch (error) {
      push.reportError(`${id.split(":")[0]}/cancel`, error);
    }
    await push.cancelById(id);
  }

  /** Keeps of each only what is shown behind the lock. Gives them as they were. */
  withdrawTexts(): Promise<Json[]> {
    const { scheduledNotices } = this.parts.secureStore;
    return this.#turns.run(async () => {
      const all = await scheduledNotices.read();
      await scheduledNotices.save(
        all.map((one) => ({ ...one, title: one.lockedTitle, body: one.lockedBody })),
      );
      return all;
    });
  }

  /**
   * Shows each whose time has come, once. Fails when one couldn't be shown, which waits for the next call. What the user doesn't allow is
   * shown in the window instead, and waits for one that is open and unlocked. Whoever reads the key store
   * anew gives the task, and has that one shown alone: what a full disk has refused to forget would sound again with each of the others.
   */
  showDue(isLocked: () => boolean, task?: Task): Promise<void> {
    const { lang, platform, push, showHere, slot } = this.parts;
    return this.#turns.run(async () => {
      let areAllShown = true;
      for (const stored of await this.#read()) {
        const now = platform.clock.now();
        if (stored.at > now || (task && task.name !== taskPrefix + stored.id)) continue;
        const isOver = stored.until !== undefined && stored.until < now;
        // After a long sleep, a later time of one that repeats may be due as well.
        const notice = isOver ? await this.#moveOn(stored) : stored;
        if (!notice || notice.at > now) continue;
        const { id, lockedTitle, lockedBody } = notice;
        const words = isLocked() ? { ...notice, title: lockedTitle, body: lockedBody } : notice;
        const texts = { title: lang.say(words.title), body: lang.say(bodyNow(words, now)) };
        const shown = await push.showResilient("scheduled", { id, slot, payload: id, ...texts });
        if (shown) await this.#moveOn(notice);
        else if (platform.notices.allowed) areAllShown = false;
        else {
          if (!isLocked()) showHere?.(id, notice);
          // Nobody may have answered it by then.
          const [next] = notice.later ?? [];
          if (next !== undefined) await this.#wakeAt(id, next);
        }
      }
      if (!areAllShown) throw new PlatformError("not-available", "a notice couldn't be shown");
    });
  }

  /** The user has opened or closed it in the window. */
  noteSeen(id: string): Promise<void> {
    return this.#turns.run(async () => {
      const notice = (await this.#read()).find((one) => one.id === id);
      if (notice && notice.at <= this.parts.platform.clock.now()) await this.#moveOn(notice);
    });
  }

  async #schedule(tag: string, notice: ScheduledNotice): Promise<boolean> {
    const { platform, push, secureStore, slot } = this.parts;
    try {
      await this.#turns.run(async () => {
        const before = await this.#read();
        // Each start schedules all of them again, and whoever has many would wait for as many writes.
        const isKept = before.some(isSame(notice));
        const task = { name: taskPrefix + notice.id, slot, at: notice.at, isBrief: true };
        // The task first: without its texts it shows nothing, while texts without a task would be shown late.
        await platform.tasks.schedule(task, { keepExisting: isKept });
        if (isKept) return;
        const others = before.filter(({ id }) => id !== notice.id);
        await secureStore.scheduledNotices.save([...others, notice]);
      });
      return true;
    } catch (error) {
      push.reportError(`${tag}/schedule`, error);
      return false;
    }
  }

  /** The next time of one that repeats takes its place, and is given: nobody may open the account until then. */
  async #moveOn(notice: ScheduledNotice): Promise<ScheduledNotice | undefined> {
    const { platform, secureStore, showHere } = this.parts;
    const { id, until = notice.at, later: times = [] } = notice;
    showHere?.(id);
    const shownFor = until - notice.at;
    const [at, ...later] = times.filter((time) => time + shownFor >= platform.clock.now());
    if (at === undefined) {
      await this.#forget(id);
      return undefined;
    }
    const next = { ...notice, at, later, until: at + shownFor };
    await secureStore.scheduledNotices.keep((await this.#read()).map((one) => (one.id === id ? next : one)));
    await this.#wakeAt(id, at);
    return next;
  }

  async #wakeAt(id: string, at: number): Promise<void> {
    const { platform, push, slot } = this.parts;
    const task = { name: taskPrefix + id, slot, at, isBrief: true };
    await platform.tasks.schedule(task).catch((error) => push.reportError("scall/schedule", error));
  }

  async #forget(id: string): Promise<void> {
    const all = await this.#read();
    const others = all.filter((notice) => notice.id !== id);
    // Once it was shown, a full disk mustn't have it shown again, nor hold back the others.
    if (others.length < all.length) await this.parts.secureStore.scheduledNotices.keep(others);
  }

  async #read(): Promise<ScheduledNotice[]> {
    const text = (value: unknown) => asText(value) ?? "";
    return (await this.parts.secureStore.scheduledNotices.read()).map((stored) => ({
      id: text(stored.id),
      at: asInteger(stored.at) ?? 0,
      until: asInteger(stored.until),
      later: asTexts(stored.later).flatMap((time) => readInteger(time) ?? []),
      title: asWords(stored.title),
      body: asWords(stored.body),
      lockedTitle: asWords(stored.lockedTitle),
      lockedBody: asWords(stored.lockedBody),
      lead: asInteger(stored.lead),
    }));
  }
}
