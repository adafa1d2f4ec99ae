import type { Build } from "#build";

/** Finds the links that people write, also those to Velmura's own pages without any "https://". */
export class Links {
  /** Global, for `matchAll`. */
  readonly linkPattern: RegExp;

  constructor({ hosts }: Pick<Build, "hosts">) {
    const address = String.raw`(?:https?://|www\.)[^\s<>"]+`;
    const domain = hosts.web.replaceAll(".", String.raw`\.`);
    const ownPage = String.raw`(?<![\w@./-])(?:[a-z\d-]+\.)*${domain}(?![\w-])(?:/[^\s<>"]*)?`;
    this.linkPattern = new RegExp(`${address}|${ownPage}`, "gi");
  }

  /** Nothing when the first link of the text leads nowhere; later ones don't count. */
  firstUrl(text: string): string | undefined {
    const [first] = text.match(this.linkPattern) ?? [];
    return first && urlOf(first);
  }

  allUrls(text: string): string[] {
    return [...new Set(this.linksIn(text).map(({ url }) => url))];
  }

  /** The links in a text that lead somewhere: where each begins, and how it was written. */
  linksIn(text: string): { at: number; written: string; url: string }[] {
    return [...text.matchAll(this.linkPattern)].flatMap(({ 0: found, index: at }) => {
      const url = urlOf(found);
      return url === undefined ? [] : [{ at, written: withoutEnd(found), url }];
    });
  }
}

export function withScheme(text: string): string {
  return /^https?:\/\//i.test(text) ? text : `https://${text}`;
}

function urlOf(found: string): string | undefined {
  const text = withScheme(withoutEnd(found));
  if (!URL.canParse(text)) return undefined;
  const { href, origin, hostname } = new URL(text);
  if (!hostname.includes(".")) return undefined;
  // Links are compared as texts, and other devices add no "/" where nobody wrote one.
  const hasPath = /^\w+:\/\/[^/?#]*\//.test(text);
  return hasPath ? href : href.replace(`${origin}/`, origin);
}

/**
 * Strips the punctuation that follows a link. A regular expression would take quadratic time over a long row of dots.
 */
function withoutEnd(text: string): string {
  let end = text.length;
  while (end > 0 && `.,;:!?)]}>'"`.includes(text[end - 1] as string)) end--;
  return text.slice(0, end);
}
