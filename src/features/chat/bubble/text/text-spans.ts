import { communityLink } from "#features/zidure/communities/joining/community-link.ts";
import type { Links } from "#net/links/links.ts";
import { textBlock, withoutPiles } from "#ui/text/heavy-text.ts";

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

export function mayMention(text: string): boolean {
  return text.search(mentionStart) >= 0;
}

/** Cuts a text into its mentions, its links and what lies between them. */
export function textSpans(text: string, links: Links, mentionable: Mentionable): Span[] {
  const spans = allSpans(withoutPiles(text), links, mentionable);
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

/** A link, as it stands in a text. */
type Written = ReturnType<Links["linksIn"]>[number];

function linkify(text: string, links: Links): Span[] {
  const spans: Span[] = [];
  let done = 0;
  for (const { at, written, url } of [...links.linksIn(text), ...communitiesIn(text)].sort(byPlace)) {
    // The address of a page may have that of a community in it.
    if (at < done) continue;
    spans.push({ kind: "plain", text: text.slice(done, at) }, { kind: "link", text: written, url });
    done = at + written.length;
  }
  spans.push({ kind: "plain", text: text.slice(done) });
  return spans.filter(({ text }) => text !== "");
}

const byPlace = (one: Written, other: Written) => one.at - other.at;

function communitiesIn(text: string): Written[] {
  return Array.from(text.matchAll(communityLink.pattern), ({ 0: url, index: at }) => ({
    at,
    written: url,
    url,
  }));
}

/** Splits a very long text into blocks that are quick to draw. */
export function inBlocks(spans: readonly Span[]): Span[][] {
  const whole = spans.map(({ text }) => text).join("");
  return [...whole.matchAll(textBlock)].map(({ 0: { length }, index: from }) => {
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
