import { asInteger, asObject, asText, asTexts, readJsonObject } from "#core/json.ts";
import type { Json, Message } from "../message.ts";
import { isGroupId, readAccountName } from "../wire-names.ts";

export const callRepeats = ["none", "daily", "weekdays", "weekly", "monthly"] as const;
export type CallRepeat = (typeof callRepeats)[number];

export const repeatLabels: Readonly<Record<CallRepeat, string>> = {
  none: "Does not repeat",
  daily: "Every day",
  weekdays: "Every weekday (Mon to Fri)",
  weekly: "Every week",
  monthly: "Every month",
};

export const longestName = 60;
export const longestAgenda = 600;
const longestId = 64;
const mostInvitees = 4096;
/** The farthest time that a date can hold. */
const lastDate = 8_640_000_000_000_000;

/** What its organiser can change, each on its own. */
export const planParts = ["name", "agenda", "at", "repeat", "video"] as const;
export type PlanPart = (typeof planParts)[number];

/** When a part was changed last. One without a time is as it was planned first. */
type PlanTimes = Readonly<Partial<Record<PlanPart, number>>>;

/** A planned call, which the user knows as a VidovAr. It is the same on every device, but for `writtenAt`. */
export interface CallSchedule {
  readonly id: string;
  /** Empty where the organiser's device sent none. */
  readonly name: string;
  readonly agenda: string;
  /** When it is held first. */
  readonly at: number;
  readonly repeat: CallRepeat;
  readonly video: boolean;
  /** The account that made it. */
  readonly org: string;
  /** The group whose call it is. */
  readonly gid: string;
  /** It was made for that group's chat. Otherwise the group was made for the call alone. */
  readonly isGroup: boolean;
  /** Accounts, with the organiser. */
  readonly invitees: readonly string[];
  readonly cancelled: boolean;
  /** When its latest card was written, by the relay's clock. */
  readonly writtenAt: number;
  readonly changedAt?: PlanTimes;
  /** The user took it off their list. It is kept for its cards, of which older ones still have it as it was planned first. */
  readonly removed?: boolean;
  /** Who still gets its latest card from this device: accounts, or its group. */
  readonly owed?: readonly string[];
}

/** Reads a card as it came from somebody; nothing when it is none. */
export function scheduleFromWire(value: unknown, now: number): CallSchedule | undefined {
  const { id, n, ag, at, rp, v, org, gid, grp, inv, x, ch } = asObject(value) ?? {};
  const isNamed = typeof id === "string" && id !== "" && id.length <= longestId;
  const organiser = readAccountName(org);
  if (!isNamed || typeof n !== "string" || organiser === undefined) return undefined;
  if (!isGroupId(gid) || typeof at !== "number") return undefined;
  // A time that no date can hold would break every list.
  if (!(Math.abs(at) < lastDate)) return undefined;
  const invited = (Array.isArray(inv) ? inv : []).slice(0, mostInvitees);
  return {
    id,
    gid,
    org: organiser,
    name: cut(n, longestName),
    agenda: cut(asText(ag) ?? "", longestAgenda),
    at: Math.trunc(at),
    repeat: callRepeats.find((repeat) => repeat === rp) ?? "none",
    video: v === true,
    isGroup: grp === true,
    invitees: [...new Set(invited.flatMap((one) => readAccountName(one) ?? []))],
    cancelled: x === true,
    writtenAt: now,
    ...(ch !== undefined && { changedAt: readTimes(ch) }),
  };
}

function readTimes(value: unknown): PlanTimes {
  const times = asObject(value) ?? {};
  const known = planParts.flatMap((part) => {
    const time = asInteger(times[part]);
    return time === undefined ? [] : [[part, time]];
  });
  return Object.fromEntries(known);
}

export function scheduleToWire(schedule: CallSchedule): Json {
  const { id, name, agenda, at, repeat, video, org, gid, isGroup, invitees, cancelled, changedAt } = schedule;
  return {
    id,
    n: name,
    ag: agenda || undefined,
    at,
    rp: repeat === "none" ? undefined : repeat,
    v: video || undefined,
    org,
    gid,
    grp: isGroup || undefined,
    inv: invitees,
    x: cancelled || undefined,
    ch: changedAt,
  };
}

export function scheduleFromJson(json: unknown): CallSchedule | undefined {
  // Earlier versions kept another time, by the clock here. Any card is newer than theirs.
  const { owed, removed, written } = asObject(json) ?? {};
  const schedule = scheduleFromWire(json, asInteger(written) ?? 0);
  return (
    schedule && {
      ...schedule,
      ...(removed === true && { removed }),
      ...(owed !== undefined && { owed: asTexts(owed) }),
    }
  );
}

/** The form in which it is kept. */
export function scheduleToJson(schedule: CallSchedule): Json {
  return {
    ...scheduleToWire(schedule),
    written: schedule.writtenAt,
    removed: schedule.removed,
    owed: schedule.owed,
  };
}

export type ScheduleCard = Pick<Message, "text" | "ts"> & Partial<Pick<Message, "sentAt">>;

/** The text of the card's message. */
export function encodeScheduleCard(schedule: CallSchedule): string {
  return JSON.stringify(scheduleToWire(schedule));
}

export function decodeScheduleCard({ sentAt, text, ts }: ScheduleCard): CallSchedule | undefined {
  return scheduleFromWire(readJsonObject(text), sentAt ?? ts);
}

/** What a user has typed, as it is kept. */
export function cut(text: string, length: number): string {
  const trimmed = text.trim();
  return trimmed.length > length ? trimmed.slice(0, length).replace(/[\ud800-\udbff]$/, "") : trimmed;
}
