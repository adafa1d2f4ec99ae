/*
 * Chooses and orders the pings for a list, and splits a list into groups under date or chat keys.
 * Both functions leave the array they are given as it is. Groups follow the order of their input,
 * so pings have to be sorted before they are grouped.
 */
import { type HubSort, weekStart } from "#features/media/data/grouping.ts";
import type { Ping } from "#records/cards/ping.ts";

export type PingFilter = "upcoming" | "done" | "all";
export type PingSort = "soonest" | "latest";

export interface PingSieve {
  readonly filter: PingFilter;
  readonly sort: PingSort;
  readonly query: string;
  /** The ids of the chats to show; empty for all. A scope overrides them. */
  readonly handles: ReadonlySet<string>;
  /** The id of the only chat to show. */
  readonly scope: string | undefined;
}

export function pingsShown(
  pings: readonly Ping[],
  { filter, handles, query, scope, sort }: PingSieve,
): Ping[] {
  // A blank query becomes an empty string, which every text includes, so it hides nothing.
  const needle = query.trim().toLowerCase();
  const isOfShownChat = ({ conversationId: chat }: Ping) =>
    scope === undefined ? handles.size === 0 || handles.has(chat) : chat === scope;
  // `filter` makes a new array, so the sorting below doesn't reorder the caller's.
  return pings
    .filter((ping) => (filter === "all" || ping.done === (filter === "done")) && isOfShownChat(ping))
    .filter(({ action, name, preview = "" }) =>
      [name, action, preview].some((text) => text.toLowerCase().includes(needle)),
    )
    .sort((a, b) => (sort === "soonest" ? a.at - b.at : b.at - a.at));
}

/**
 * Keys follow local time and aren't padded: October's "2025-10" would sort before "2025-9" as
 * text. Take the order from the map, not from the keys.
 */
const groupKeys: Record<HubSort, (due: Date, chat: string) => string> = {
  date: (due) => dayKey(due),
  week: (due) => `w${dayKey(weekStart(due))}`,
  month: (due) => `${due.getFullYear()}-${due.getMonth() + 1}`,
  year: (due) => `${due.getFullYear()}`,
  handle: (_, chat) => chat,
};

/** By their keys, in the order of their first pings. */
export function pingGroups(pings: readonly Ping[], grouping: HubSort): Map<string, [Ping, ...Ping[]]> {
  const groups = new Map<string, [Ping, ...Ping[]]>();
  for (const ping of pings) {
    const key = groupKeys[grouping](new Date(ping.at), ping.conversationId);
    const group = groups.get(key);
    if (group) group.push(ping);
    else groups.set(key, [ping]);
  }
  return groups;
}

function dayKey(date: Date): string {
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()].join("-");
}
