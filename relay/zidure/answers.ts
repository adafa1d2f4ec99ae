import type { Store } from "../server/disk/store.ts";
import { Answer } from "../server/requests/calls.ts";
import { pictureIn } from "./media-types.ts";
import { readPosts, type ShownRow, shownPosts } from "./shown.ts";

/** How many bytes of text an answer has. More takes a slow line longer than devices wait. */
const mostText = 2_000_000;

interface Page {
  readonly rows: readonly ShownRow[];
  readonly last: ShownRow | undefined;
}

/** A picture under an address that changes with it. */
export function pictureAnswer(bytes: Uint8Array, headers: Record<string, string> = {}): Answer {
  const { type } = pictureIn(bytes);
  return bytesAnswer(type, [bytes], bytes.length, headers);
}

/** What strangers uploaded is never anything but of the type that was found in it. */
export function bytesAnswer(
  type: string,
  bytes: Iterable<Uint8Array> | AsyncIterable<Uint8Array>,
  size: number,
  headers: Record<string, string> = {},
): Answer {
  return new Answer(200, bytes, {
    "content-type": type,
    "content-length": `${size}`,
    "x-content-type-options": "nosniff",
    "content-security-policy": "default-src 'none'; sandbox",
    ...headers,
  });
}

/**
 * The posts that an answer has room for. Half of it is shared out, so that a few very long posts don't take the place of all others.
 * Whatever needs more than its share follows in its order.
 */
export function fitting<Sized extends { readonly bytes: number }>(
  found: readonly Sized[],
  room = mostText,
): Sized[] {
  const taken = new Set<Sized>();
  let left = room / 2;
  for (const one of found.toSorted((one, other) => one.bytes - other.bytes)) {
    if (one.bytes > left / (found.length - taken.size)) break;
    taken.add(one);
    left -= one.bytes;
  }
  left += room / 2;
  return found.filter((one) => {
    if (taken.has(one)) return true;
    left -= one.bytes;
    return left >= 0;
  });
}

/** The posts that an answer has room for. The others aren't even read. */
export function readFitting(
  store: Store,
  found: readonly { n: number; bytes: number }[],
  room?: number,
): ShownRow[] {
  const rows = fitting(found, room).flatMap(({ n }) => {
    const row = store.get<ShownRow>(`${shownPosts} WHERE p.n = ?`, n);
    return row ? { row, bytes: Buffer.byteLength(JSON.stringify(row.body)) } : [];
  });
  // Some characters take six times as much in an answer.
  return fitting(rows, room).map(({ row }) => row);
}

/** So many posts are on a page, unless they are long. */
export const pageSize = 50;

/** The posts of a page, by their numbers. `last` is where the next one goes on, if there may be one. */
export function pageOf(store: Store, found: readonly { n: number }[]): Page {
  const rows = [...readPosts(store, found)];
  const isLast = found.length < pageSize && rows.length === found.length;
  return { rows, last: isLast ? undefined : rows.at(-1) };
}

/** Where a page of posts goes on: below a time, and a post that has it. New posts don't move that. */
export function readCursor(cursor: string | null): [at: number, n: number] {
  const [, at, n] = /^(\d{1,15})\.(\d{1,15})$/.exec(cursor ?? "") ?? [];
  return at && n ? [Number(at), Number(n)] : [Number.MAX_SAFE_INTEGER, 0];
}

export function cursorAfter({ last }: Page): string | null {
  return last ? `${last.created}.${last.n}` : null;
}
