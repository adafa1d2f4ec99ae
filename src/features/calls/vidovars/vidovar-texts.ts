/*
 * Turns planned calls into what a list, a card or a search field shows: which calls pass, under
 * which heading they stand, whom they are with, when they are held and how they stand. Nothing
 * here keeps state. The moment and the language are handed in, so a text is only as fresh as the
 * `now` of its caller.
 */
import type { AppState } from "#core/hall.ts";
import { type Period, periodLabel } from "#features/media/data/grouping.ts";
import { pingDistance, pingWhen } from "#features/pings/time-texts.ts";
import { type CallSchedule, repeatLabels } from "#records/calls/call-schedule.ts";
import type { IconName } from "#ui/elements/icons/icon.tsx";
import type { Lang, Words } from "#ui/language/lang.ts";
import { isOpenAt } from "./occurrences.ts";
import type { Planned } from "./vidovars.ts";

export const vidovArFilters = {
  all: { label: "All VidovArs", icon: "event", none: "No VidovAr matches." },
  ins: { label: "Hosted", icon: "callMade", none: "No hosted VidovAr matches." },
  outs: { label: "Attendee", icon: "callReceived", none: "No attendee VidovAr matches." },
} as const satisfies Record<string, { label: string; icon: IconName; none: string }>;
export type VidovArFilter = keyof typeof vidovArFilters;

export const vidovArSorts = {
  upcoming: { label: "Coming up first", icon: "schedule" },
  week: { label: "By Week", icon: "calendarViewWeek" },
  month: { label: "By Month", icon: "calendarMonth" },
  year: { label: "By Year", icon: "calendarToday" },
} as const satisfies Record<string, { label: string; icon: IconName }>;
export type VidovArSort = keyof typeof vidovArSorts;

export function vidovArPasses({ org }: CallSchedule, filter: VidovArFilter, me: string | undefined): boolean {
  // Compares two answers: is the user the organiser, and is `ins` asked for? For somebody else's
  // call under `outs` both are false, so they are equal and it passes; under `ins` they differ.
  return filter === "all" || (org === me) === (filter === "ins");
}

/** Whether a planned call is found: every word of the query has to be somewhere in it. */
export function vidovArMatches({ agenda, name }: CallSchedule, query: string, who: string): boolean {
  // The line breaks keep a word of the query from matching across the end of the name and the
  // start of the agenda.
  const text = `${name}\n${agenda}\n${who}`.toLowerCase();
  // An empty query splits into one empty word, which is in every text, so then each call is found.
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => text.includes(word));
}

/**
 * Has to stay ordered from long to short, since the search takes the first that fits.
 */
const hints = [
  "Search :Handles, names, agenda",
  "Search :Handles, names",
  "Search VidovArs",
  "Search",
] as const;

/** The longest that fits. */
export function vidovArSearchHint(widthOf: (hint: string) => number, width: number): string {
  return hints.find((hint) => widthOf(hint) <= width) ?? "Search";
}

export interface Section {
  readonly title: string;
  readonly planned: Planned[];
}

/** What is planned "By Month" stands where it is held first, also when it repeats. */
export function vidovArSections(
  planned: readonly Planned[],
  period: Period,
  now: number,
  lang: Lang,
): Section[] {
  const sections = new Map<string, Planned[]>();
  // The map keeps the order in which titles are first set, so sorting the calls also sorts the
  // sections: the latest date comes first in both.
  for (const one of planned.toSorted((a, b) => b.schedule.at - a.schedule.at)) {
    const title = periodLabel(period, one.schedule.at, now, lang);
    sections.set(title, [...(sections.get(title) ?? []), one]);
  }
  return Array.from(sections, ([title, planned]) => ({ title, planned }));
}

/** "With Ana, Ben and 3 more", "::Sailors" */
export function vidovArWho(app: AppState, { gid, invitees, isGroup }: CallSchedule): string {
  const { contacts, groups, program, relayAccountId } = app;
  const { lang } = program;
  if (isGroup) {
    const group = groups.groupOf(gid);
    return group ? `::${group.name}` : lang.tx("A group");
  }
  const others = invitees.filter((one) => one !== relayAccountId);
  const [first, second] = others.slice(0, 2).map((one) => contacts.groupSenderLabel(one));
  if (first === undefined) return lang.tx("Just you");
  if (second === undefined) return lang.tx("With {0}", first);
  // With five others, two are named and the text ends in "3 more". With exactly two nobody is left
  // to count.
  return others.length === 2
    ? lang.tx("With {0} and {1}", first, second)
    : lang.tx("With {0}, {1} and {2} more", first, second, others.length - 2);
}

/** "Tomorrow, 9:00 AM · Every week" */
export function vidovArWhenLine({ next, schedule }: Planned, now: number, lang: Lang): string {
  const { at, repeat } = schedule;
  // A call that is over has no `next`, so it shows the date it was planned for.
  const when = pingWhen(next ?? at, now, lang);
  return repeat === "none" ? when : `${when} · ${lang.tx(repeatLabels[repeat])}`;
}

export interface VidovArStatus {
  readonly text: Words;
  readonly tone: "danger" | "accent" | "muted";
  readonly isOver: boolean;
  readonly canStart: boolean;
}

/** How things stand, with the call that goes on: the user's own, that of others, or none. */
export function vidovArStatus(
  { next, schedule }: Planned,
  call: "own" | "others" | undefined,
  now: number,
  lang: Lang,
): VidovArStatus {
  const canStart = isOpenAt(next, now);
  const status = (text: Words, tone: VidovArStatus["tone"] = "muted") => {
    return { text, tone, isOver: next === undefined, canStart };
  };
  // The first case that holds wins. A cancelled call without a `next` would read "Ended" if the
  // order were turned round, and a running call would read "Starting now" while it can still be
  // started.
  if (schedule.cancelled) return status("Cancelled", "danger");
  if (next === undefined) return status("Ended");
  if (call === "own") return status("You are on this call", "accent");
  if (call === "others") return status("On now", "accent");
  if (canStart) return status("Starting now", "accent");
  return status(["Starts {0}", pingDistance(next, now, lang)]);
}
