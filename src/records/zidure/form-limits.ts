import { asObject } from "#core/json.ts";

/** A post is short, or long and with sections. */
export type V4Form = "clip" | "chapter";

/** How much one form of post may hold. */
export interface EchoFormLimits {
  /** As people count characters. */
  readonly chars: number;
  readonly voiceSeconds: number;
  readonly videoSeconds: number;
}

export const EchoFormLimits = { of };

/** The limits for a "chapter", or else for a clip. The table is that of the service, which may set others. */
function of(table: unknown, form: string): EchoFormLimits {
  const isChapter = form === "chapter";
  const forms = asObject(table);
  const given = asObject(forms && Object.hasOwn(forms, form) ? forms[form] : undefined);
  const limit = (name: string, usual: number, most: number) => {
    const value = given?.[name];
    return Number.isInteger(value) && (value as number) >= 1 && (value as number) <= most
      ? (value as number)
      : usual;
  };
  return {
    chars: limit("chars", isChapter ? 20_000 : 500, 20_000),
    voiceSeconds: limit("voice_s", isChapter ? 600 : 120, 900),
    videoSeconds: limit("video_s", 60, 60),
  };
}

/** One character may have many parts; no text of people's has so many on average. */
const partsOfOne = 10;
/** In the units of JavaScript: no text of any form is longer. */
export const longestPost = 20_000 * partsOfOne;

/** Each step of a segmenter copies the text that it was given: a long one as a whole would keep a relay busy for a minute. */
const pieceLength = 1000;

/** Whether a text has no more characters, as people count them. */
export function fitsIn(text: string, most: number): boolean {
  if (text.length <= most) return true;
  if (text.length > most * partsOfOne) return false;
  const segmenter = new Intl.Segmenter();
  let length = 0;
  for (let from = 0; from < text.length && length <= most; ) {
    const piece = text.slice(from, from + pieceLength);
    const starts = Array.from(segmenter.segment(piece), ({ index }) => index);
    // The last character may go on in the next piece, and what looks like one may be half of an emoji. So the last two are counted there.
    const next = starts.at(-2) ?? 0;
    const goesOn = next > 0 && from + piece.length < text.length;
    length += goesOn ? starts.length - 2 : starts.length;
    from += goesOn ? next : piece.length;
  }
  return length <= most;
}
