import { Answer, type Fields } from "../server/requests/calls.ts";
import { pictureIn } from "./media-types.ts";
import type { ShownRow } from "./shown.ts";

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

/** Where a page of posts goes on: below a time, and a post that has it. New posts don't move that. */
export function readCursor(cursor: string | null): [at: number, n: number] {
  const [, at, n] = /^(\d{1,15})\.(\d{1,15})$/.exec(cursor ?? "") ?? [];
  return at && n ? [Number(at), Number(n)] : [Number.MAX_SAFE_INTEGER, 0];
}

export function cursorAfter(rows: readonly ShownRow[], pageSize: number): Fields[string] {
  const last = rows.at(-1);
  return last && rows.length === pageSize ? `${last.created}.${last.n}` : null;
}
