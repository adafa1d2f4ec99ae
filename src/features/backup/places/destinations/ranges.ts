import type { HttpAnswer } from "#platform/platform.ts";

/** Asks for the bytes up to `end` and without it. */
export function rangeOf(start: number, end: number): Record<string, string> {
  return { range: `bytes=${start}-${end - 1}` };
}

/** The bytes that were asked for. Not every service knows ranges, and of one that sends all of it no more is read than needed. */
export async function bytesBetween(answer: HttpAnswer, start: number, end: number): Promise<Uint8Array> {
  if (answer.status === 206) return answer.bytes({ most: end - start });
  const bytes = new Uint8Array(end - start);
  let at = 0;
  let kept = 0;
  const enough = new Error("that was enough");
  await answer
    .pieces((piece) => {
      const part = piece.subarray(Math.max(0, start - at), Math.max(0, end - at));
      bytes.set(part, kept);
      kept += part.length;
      at += piece.length;
      if (at >= end) throw enough;
    })
    .catch((error) => {
      if (kept < bytes.length) throw error;
    });
  return bytes.subarray(0, kept);
}
