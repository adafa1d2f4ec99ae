import * as v from "valibot";
import { listOf, maybe, upTo } from "#features/messaging/kinds/wire-fields.ts";
import type { Json } from "#records/message.ts";

const entriesPerPage = 100;
const longestPart = 49_152;
const longestName = 80;

/** Somebody with whom the account has a chat. */
export interface RosterEntry {
  readonly a: string;
  /** Their :Handle. */
  readonly h?: string | undefined;
  /** What the user calls them. */
  readonly n?: string | undefined;
  /** Blocked. */
  readonly b?: true | undefined;
  /** What they have said that they can do. */
  readonly c?: readonly string[] | undefined;
}

const accountForm = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{6,80}$/));
const groupForm = v.pipe(v.string(), v.regex(/^[A-Za-z0-9_-]{8,64}$/));

const entryForm = v.object({
  a: accountForm,
  h: maybe(v.string()),
  n: maybe(v.pipe(v.string(), v.maxLength(longestName), v.trim(), v.minLength(1))),
  b: maybe(v.literal(true)),
  c: maybe(listOf(upTo(64), 64)),
});

const groupEntryForm = v.object({
  g: groupForm,
  e: v.pipe(v.number(), v.minValue(0), v.transform(Math.trunc), v.safeInteger()),
  meta: v.record(v.string(), v.unknown()),
  sig: maybe(v.string()),
  /** The user wants to be in it. */
  w: maybe(v.literal(true)),
  /** For a private Varo: the group through which the user came to follow it. */
  v: maybe(groupForm),
  /** Since when each member has been in it. */
  j: maybe(v.record(accountForm, v.number())),
});

export type GroupEntry = v.InferOutput<typeof groupEntryForm>;

/** There is always one page, so that an account without people answers as well. */
export function pagesOf(entries: readonly RosterEntry[]): RosterEntry[][] {
  const pages = [];
  for (let from = 0; from < Math.max(entries.length, 1); from += entriesPerPage)
    pages.push(entries.slice(from, from + entriesPerPage));
  return pages;
}

/** Cut by size, since the states of groups differ much. */
export function partsOf(groups: readonly GroupEntry[]): GroupEntry[][] {
  const parts: GroupEntry[][] = [[]];
  let length = 0;
  for (const group of groups) {
    const own = JSON.stringify(group).length;
    if (length > 0 && length + own > longestPart) {
      parts.push([]);
      length = 0;
    }
    parts.at(-1)?.push(group);
    length += own;
  }
  return parts;
}

/** Leaves out what can't be read. Nothing for a page without a list. */
export function readPage({ list }: Json): RosterEntry[] | undefined {
  if (!Array.isArray(list)) return undefined;
  return list.slice(0, entriesPerPage).flatMap((entry) => {
    const { success, output } = v.safeParse(entryForm, entry);
    return success ? output : [];
  });
}

export function readGroups({ list }: Json): GroupEntry[] | undefined {
  if (!Array.isArray(list)) return undefined;
  return list.flatMap((entry) => {
    const { success, output } = v.safeParse(groupEntryForm, entry);
    return success ? output : [];
  });
}
