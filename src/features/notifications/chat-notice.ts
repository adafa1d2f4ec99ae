import { clip } from "#records/cards/link-preview.ts";
import type { Lang } from "#ui/language/lang.ts";

/** The oldest ones go first. */
const mostLines = 64;
const mostShown = 7;
/** A peer's text may be of any size, and the desktop lays out all that it is given. */
const longestLine = 300;

interface Line {
  readonly wireId: string | undefined;
  readonly text: string;
}

/** What the user is told of one chat since they last looked. Each change makes a new one. */
export interface ChatNotice {
  /** The oldest first. */
  readonly lines: readonly Line[];
  /** Of messages; the lines may be fewer. */
  readonly count: number;
  /** The message to which a tap leads, when it isn't the last one. */
  readonly jumpWire?: string | undefined;
  /** It has made its sound. */
  heard: boolean;
}

export function withLine(
  notice: ChatNotice | undefined,
  line: Line,
  jumpWire: string | undefined,
): ChatNotice {
  const lines = [...(notice?.lines ?? []), line].slice(-mostLines);
  return { lines, count: (notice?.count ?? 0) + 1, jumpWire, heard: false };
}

/** The notice with its lines of one message standing for another. */
export function toldFor(notice: ChatNotice, wireId: string, other: string): ChatNotice {
  const lines = notice.lines.map((line) => (line.wireId === wireId ? { ...line, wireId: other } : line));
  return { ...notice, lines };
}

/** An edited message has more than one line. Nothing is left when no other message has any. */
export function withoutMessage({ count, heard, lines }: ChatNotice, wireId: string): ChatNotice | undefined {
  const left = lines.filter((line) => line.wireId !== wireId);
  const gone = lines.length - left.length;
  return left.length > 0 && count > gone ? { lines: left, count: count - gone, heard } : undefined;
}

/** The newest stands first, since what is too long is cut at its end. */
export function bodyOf({ count, lines }: ChatNotice, lang: Lang): string {
  const [newest = "", ...earlier] = lines
    .slice(-mostShown)
    .map(({ text }) => text)
    .toReversed();
  const first = count > 1 ? `${newest}  ·  ${lang.tx("{0} new", count)}` : newest;
  return [first, ...earlier].join("\n");
}

export function lineOf(lang: Lang, written: string | undefined, isEdit: boolean): string {
  const text = clip(written ?? "", longestLine);
  if (isEdit) return text ? lang.tx("Edited: {0}", text) : lang.tx("Edited a message");
  return text || lang.tx("New message");
}
