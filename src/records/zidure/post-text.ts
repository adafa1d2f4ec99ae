const mention = /(?<![\p{L}\p{N}_@:.])@(?:::)?([A-Za-z0-9_]{3,24})(?![A-Za-z0-9_@])/gu;
const hashtag = /(?<![\p{L}\p{M}\p{N}_~#&])[~#]([\p{L}\p{M}\p{N}_]{2,32})(?![\p{L}\p{M}\p{N}_~#])/gu;
const tagWord = /^[\p{L}\p{M}\p{N}_]{2,32}$/u;
/** The service counts hashtags and mentions itself, and refuses a post with others: this one stays as it is. */
const countedAddress = /https?:\/\/\S+/y;
/** Markdown makes a link of these too, and what is linked inside one would break it. */
const shownAddress = /(?:(?:https?|ftp):\/\/|www\.)\S+/iy;
const mostOfEach = 5;

/** What the words of a public post mean: which of them name somebody, and which are hashtags. */
export const EchoText = { mentionsOf, tagsOf, normTag, linkify };

/** The handles that a text names, in lower case; at most five. */
function mentionsOf(text: string): string[] {
  return firstOf(text, mention);
}

/** The hashtags of a text, in lower case and without their sign; at most five. */
function tagsOf(text: string): string[] {
  return firstOf(text, hashtag);
}

/** A hashtag as somebody typed it, in the one form that is searched for, however its accents are written. */
function normTag(text: string): string | undefined {
  const tag = text
    .trim()
    .replace(/^[~#]+/, "")
    .toLowerCase()
    .normalize("NFC");
  return tagWord.test(tag) ? tag : undefined;
}

/** The Markdown that is shown for a post: each hashtag and mention is a link. */
function linkify(text: string): string {
  let shown = "";
  let at = 0;
  for (const [from, to] of notProse(text, shownAddress)) {
    shown += linked(text.slice(at, from)) + text.slice(from, to);
    at = to;
  }
  return shown + linked(text.slice(at));
}

function linked(prose: string): string {
  return prose
    .replace(hashtag, (_, tag: string) => `[#${tag}](velmura-freq:${encodeURIComponent(tag.toLowerCase())})`)
    .replace(mention, (_, handle: string) => `[@${handle}](velmura-voice:${handle.toLowerCase()})`);
}

function firstOf(text: string, pattern: RegExp): string[] {
  const found = new Set<string>();
  for (const [, word = ""] of blanked(text).matchAll(pattern)) {
    found.add(word.toLowerCase());
    if (found.size === mostOfEach) break;
  }
  return [...found];
}

/** The text with spaces in place of whatever isn't prose. */
function blanked(text: string): string {
  let prose = "";
  let at = 0;
  for (const [from, to] of notProse(text, countedAddress)) {
    prose += text.slice(at, from) + " ".repeat(to - from);
    at = to;
  }
  return prose + text.slice(at);
}

/**
 * Where code, Markdown links and bare addresses stand. Strangers write these texts, so what closes a span is looked
 * up once and remembered: one pattern for all would take the square of a text that opens thousands and closes none.
 */
function* notProse(text: string, address: RegExp): Generator<[from: number, to: number]> {
  const fence = finder(text, /```/g);
  const codeEnd = finder(text, /[`\n]/g);
  const labelEnd = finder(text, /[\]\n]/g);
  const targetEnd = finder(text, /[)\n]/g);

  function endOf(start: number): number | undefined {
    if (text[start] === "`") {
      const closed = text.startsWith("```", start) ? fence(start + 3) : undefined;
      if (closed !== undefined) return closed + 3;
      const end = codeEnd(start + 1);
      return end !== undefined && end > start + 1 && text[end] === "`" ? end + 1 : undefined;
    }
    if (text[start] === "[") {
      const label = labelEnd(start + 1);
      if (label === undefined || !text.startsWith("](", label)) return undefined;
      const target = targetEnd(label + 2);
      return target !== undefined && text[target] === ")" ? target + 1 : undefined;
    }
    address.lastIndex = start;
    return address.test(text) ? address.lastIndex : undefined;
  }

  const begins = /[`[]|http|ftp|www/gi;
  for (let begin = begins.exec(text); begin; begin = begins.exec(text)) {
    const end = endOf(begin.index);
    if (end !== undefined) yield [begin.index, end];
    begins.lastIndex = end ?? begin.index + 1;
  }
}

/** Finds the next match from a place on. Places may only grow, so that the text is searched once in all. */
function finder(text: string, pattern: RegExp): (from: number) => number | undefined {
  let found = -1;
  return (from) => {
    if (found < from) {
      pattern.lastIndex = from;
      found = pattern.exec(text)?.index ?? Number.POSITIVE_INFINITY;
    }
    return found === Number.POSITIVE_INFINITY ? undefined : found;
  };
}
