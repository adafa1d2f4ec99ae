/** What a web page says about itself; empty texts where it says nothing. */
export interface PageHead {
  title: string;
  description: string;
  picture: string;
}

/**
 * One `meta`, `link` or `title` tag. Names of tags and attributes are in lower case, values as the
 * page wrote them; `text` is filled for a title only.
 */
interface Tag {
  name: string;
  attributes: Map<string, string>;
  /** What stands between it and its closing tag. */
  text: string;
}

export function readHead(page: string): PageHead {
  const tags = [...tagsOf(page)];
  // Takes the first tag with that key, even if it has no content; then the result is undefined and
  // `firstText` goes on to the next source.
  const meta = (key: string, by = "property") =>
    tags
      .find(({ name, attributes }) => name === "meta" && attributes.get(by)?.toLowerCase() === key)
      ?.attributes.get("content");
  const icon = tags.find(
    ({ name, attributes }) => name === "link" && attributes.get("rel")?.toLowerCase() === "apple-touch-icon",
  );
  // Tags meant for previews come before the plain title and description. The first title with text
  // counts, so an empty one inside an SVG is passed over.
  return {
    title: firstText(meta("og:title"), meta("twitter:title"), tags.find(({ text }) => text)?.text),
    description: firstText(meta("og:description"), meta("twitter:description"), meta("description", "name")),
    picture: firstText(
      meta("og:image:secure_url"),
      meta("og:image"),
      meta("og:image:url"),
      meta("twitter:image"),
      meta("twitter:image:src"),
      meta("twitter:image", "name"),
      icon?.attributes.get("href"),
    ),
  };
}

/**
 * Texts of mere white space count as missing. Entities are decoded after the choice, in the chosen
 * text alone.
 */
function firstText(...texts: (string | undefined)[]): string {
  return unescapeHtml(texts.map((text) => text?.trim()).find((text) => text) ?? "");
}

/** Reads on from where the last tag ended, so that a page of broken tags takes no longer than a sound one. */
function* tagsOf(page: string): Generator<Tag> {
  // The three patterns hand on their place in the page through `lastIndex`. The two sticky ones
  // match exactly there or fail, and don't search ahead.
  const start = /<(meta|link|title)(?=[\s/>])/gi;
  // The value lands in one of three groups: in double quotes, in single quotes, or bare. Within
  // quotes a ">" doesn't end the tag, so "It's 5 > 4" stays whole.
  const attribute = /[\s/=]*([^\s/=>]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]*)))?/y;
  const content = /[\s/=]*>([^<]*)<\/title/iy;
  for (let tag = start.exec(page); tag; tag = start.exec(page)) {
    const name = (tag[1] as string).toLowerCase();
    const attributes = new Map<string, string>();
    attribute.lastIndex = start.lastIndex;
    for (let found = attribute.exec(page); found; found = attribute.exec(page)) {
      const [, key = "", quoted, single, bare = ""] = found;
      attributes.set(key.toLowerCase(), quoted ?? single ?? bare);
      // Moved only after a match, because a failed `exec` sets the `lastIndex` of `attribute` back
      // to 0.
      start.lastIndex = attribute.lastIndex;
    }
    content.lastIndex = start.lastIndex;
    // The title's text ends at the next "<", so a row of unclosed titles isn't read to the end of
    // the page for each of them.
    yield { name, attributes, text: (name === "title" && content.exec(page)?.[1]) || "" };
  }
}

const named: Record<string, string> = {
  "&quot;": '"',
  "&#39;": "'",
  "&#x27;": "'",
  "&lt;": "<",
  "&gt;": ">",
  "&nbsp;": " ",
};

function unescapeHtml(text: string): string {
  // `String.fromCodePoint` throws above 0x10ffff, so such a reference stays as written, and so
  // does "&#0;".
  const character = (reference: string, code: number) =>
    code >= 1 && code <= 0x10ffff ? String.fromCodePoint(code) : reference;
  return (
    text
      .replace(/&(?:quot|#39|#x27|lt|gt|nbsp);/g, (reference) => named[reference] ?? reference)
      .replace(/&#(\d+);/g, (reference, digits) => character(reference, Number(digits)))
      .replace(/&#x([\da-f]+);/gi, (reference, digits) => character(reference, Number.parseInt(digits, 16)))
      // Last, so that "&amp;lt;" isn't decoded twice.
      .replace(/&amp;/g, "&")
  );
}
