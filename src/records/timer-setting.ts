import { asInteger, asObject } from "#core/json.ts";
import { unsaid } from "./message.ts";

/** The timer of a chat as somebody has set it. All times are by the relay's clock. */
export interface TimerSetting {
  /** 0 for "off". */
  readonly seconds: number;
  readonly at: number;
  /** What was written since then goes by it, also where its writer hadn't heard of it. */
  readonly since: number;
}

/** An earlier version has kept only the time of the last one. What holds in the chat is its length. */
export interface KeptSetting extends Omit<TimerSetting, "seconds"> {
  readonly seconds?: number | undefined;
}

/** As `since`: the relay hasn't taken the user's choice yet, so nobody else can know it. */
export const untold = Number.MAX_SAFE_INTEGER;

/** So many settings of a chat are remembered, for texts that come late. */
const most = 20;

/** Reads the timer settings of one chat, the earliest first. */
export function readTimerSettings(json: unknown): readonly KeptSetting[] | undefined {
  const at = asInteger(json);
  if (at !== undefined) return [{ at, since: at }];
  if (!Array.isArray(json)) return undefined;
  return json.flatMap((one) => {
    const { at, seconds, since } = asObject(one) ?? {};
    return typeof at === "number" && typeof since === "number"
      ? [{ at, since, seconds: asInteger(seconds) }]
      : [];
  });
}

/** With one more, which may have been set before others that are known. */
export function withSetting(all: readonly TimerSetting[], next: TimerSetting): readonly TimerSetting[] {
  const earlier = all.filter(({ at }) => at < next.at);
  const later = all.filter(({ at }) => at > next.at);
  return [...earlier, next, ...later].slice(-most);
}

/** What was written after this goes by a later setting. */
export function endOf(all: readonly TimerSetting[], { at }: TimerSetting): number {
  return Math.min(untold, ...all.filter((one) => one.at > at).map(({ since }) => since));
}

/**
 * The setting by which a message goes, if its writer knew only earlier ones. An earlier version doesn't say that: where such a text has no timer,
 * "off" holds from the moment at which it was set, however late this device hears of it.
 */
export function settingFor(
  all: readonly TimerSetting[],
  knownTo: number | undefined,
  sentAt: number,
): TimerSetting | undefined {
  if (knownTo === undefined) return undefined;
  const holds = ({ at, seconds, since }: TimerSetting) =>
    (seconds === 0 && knownTo === unsaid ? at : since) < sentAt;
  const last = all.findLast(holds);
  return last && last.at > knownTo ? last : undefined;
}
