import type { Links } from "#net/links/links.ts";

/** A piece of a message, as it was written. */
export type Span =
  { kind: "plain" | "person" | "group"; text: string } | { kind: "link"; text: string; url: string };

/** Who can be mentioned in a chat. */
export interface Mentionable {
  /** In lower case. */
  handles: readonly string[];
  groupName: string;
}

const mentionStart = /(?<![^ \n]):/g;
/** Thousands of links or mentions take seconds to draw, so the text after this many spans stays plain. */
const mostSpans = 600;
/** Cuts runs of combining marks at 30. No script needs more, and drawing time grows with the square of a run. */
const pile = /([\p{M}\p{Join_Control}]{30})[\p{M}\p{Join_Control}]+/gu;

export function mayMention(text: string): boolean {
  return text.search(mentionStart) >= 0;
}

/** Cuts a text into its mentions, its links and what lies between them. */
export function textSpans(text: string, links: Links, mentionable: Mentionable): Span[] {
  const spans = allSpans(text.replace(pile, "$1"), links, mentionable);
  const rest = spans.splice(mostSpans).map(({ text }) => text);
  return rest.length > 0 ? [...spans, { kind: "plain", text: rest.join("") }] : spans;
}

function allSpans(text: string, links: Links, { handles, groupName }: Mentionable): Span[] {
  const names = handles.filter(Boolean).sort((a, b) => b.length - a.length);
  const pieces: Span[][] = [];
  let done = 0;
  for (const { index } of text.matchAll(mentionStart)) {
    // The name of a group may hold what looks like a mention.
    const mention = index >= done && mentionAt(text, index, names, groupName);
    if (!mention) continue;
    pieces.push([...linkify(text.slice(done, index), links), mention]);
    done = index + mention.text.length;
  }
  return [...pieces.flat(), ...linkify(text.slice(done), links)];
}

function mentionAt(text: string, colon: number, handles: string[], groupName: string): Span | undefined {
  const written = (name: string) => text.slice(colon, colon + 1 + name.length);
  const group = `:${groupName}`;
  if (groupName && written(group).toLowerCase() === `:${group.toLowerCase()}`)
    return { kind: "group", text: written(group) };
  const handle = handles.find((handle) => written(handle).toLowerCase() === `:${handle}`);
  return handle === undefined ? undefined : { kind: "person", text: written(handle) };
}

function linkify(text: string, links: Links): Span[] {
  const spans: Span[] = [];
  let done = 0;
  for (const { at, written, url } of links.linksIn(text)) {
    spans.push({ kind: "plain", text: text.slice(done, at) }, { kind: "link", text: written, url });
    done = at + written.length;
  }
  spans.push({ kind: "plain", text: text.slice(done) });
  return spans.filter(({ text }) => text !== "");
}

/** A block ends at a line break if it can, else at a space, else after 2,000 characters. */
const block = /.{1,2000}$|.{1,2000}\n|.{1,2000} |.{1,2000}/gsu;

/**
 * Splits a very long text into blocks. Layout time grows with the square of a paragraph's changes of font or
 * direction, and some scripts have one at every space.
 */
export function inBlocks(spans: readonly Span[]): Span[][] {
  const whole = spans.map(({ text }) => text).join("");
  return [...whole.matchAll(block)].map(({ 0: { length }, index: from }) => {
    let end = 0;
    return spans.flatMap((span) => {
      const start = end;
      end += span.text.length;
      if (end <= from || start >= from + length) return [];
      // A mention stays whole, where it begins.
      if (span.kind === "person" || span.kind === "group") return start >= from ? span : [];
      return { ...span, text: span.text.slice(Math.max(0, from - start), from + length - start) };
    });
  });
}
