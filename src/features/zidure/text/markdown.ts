import { Lexer, type Token, Tokenizer, type Tokens, type TokensList } from "marked";
import { EchoText } from "#records/zidure/post-text.ts";
import { textBlock, withoutPiles } from "#ui/text/heavy-text.ts";

export type Piece = string | Mark;

export type MarkKind =
  | (
      | "paragraph"
      | "h1"
      | "h2"
      | "h3"
      | "h4"
      | "quote"
      | "codeBlock"
      | "rule"
      | "bullets"
      | "numbers"
      | "item"
    )
  | ("table" | "row" | "headCell" | "cell")
  | ("strong" | "em" | "del" | "code" | "break" | "link" | "image");

/** A part of a text, as Markdown marks it. */
export interface Mark {
  readonly kind: MarkKind;
  readonly pieces: readonly Piece[];
  /** Where a link leads, or where a picture lies. */
  readonly address?: string;
  /** The number of the first item. */
  readonly start?: number;
  readonly align?: "left" | "center" | "right" | undefined;
}

/** In the units of JavaScript. Nobody can post more, and some patterns take the square of a text's length. */
const longestMarked = 20_000;
/** Where a hashtag or a mention leads. */
const wordAddress = /^velmura-(?:freq|voice):/;
const deepestBlocks = 8;
const deepestSpans = 12;
/** Each becomes an element of the page. */
const mostMarks = 4000;
/** Stars and underlines that mark nothing. For each the rest of the paragraph is searched. */
const mostStray = 200;

/**
 * What a post's Markdown says. Strangers write it: raw HTML is text like any other, and whatever is nested or repeated beyond
 * reason is shown as it was typed.
 */
export function readMarkdown(written: string, { linkify = false } = {}): readonly Piece[] {
  const text = withoutPiles(written);
  const marked = text.slice(0, longestMarked);
  const source = linkify ? EchoText.linkify(marked) : marked;
  const pieces = new Reader().all(new BoundedLexer().lex(source));
  const rest = text.slice(longestMarked).match(textBlock) ?? [];
  return [...pieces, ...rest.map((block) => paragraph([block]))];
}

class BoundedLexer extends Lexer {
  #blocks = 0;
  #spans = 0;

  constructor() {
    super({ gfm: true, breaks: true, tokenizer: new BoundedTokenizer() });
  }

  override blockTokens(source: string, tokens?: Token[], clipped?: boolean): Token[];
  override blockTokens(source: string, tokens?: TokensList, clipped?: boolean): TokensList;
  override blockTokens(source: string, tokens: Token[] = [], clipped?: boolean): Token[] {
    if (this.#blocks >= deepestBlocks) {
      tokens.push({ type: "paragraph", raw: source, text: source, tokens: [plain(source)] });
      return tokens;
    }
    this.#blocks++;
    try {
      return super.blockTokens(source, tokens, clipped);
    } finally {
      this.#blocks--;
    }
  }

  override inlineTokens(source: string, tokens: Token[] = []): Token[] {
    if (this.#spans >= deepestSpans) {
      tokens.push(plain(source));
      return tokens;
    }
    this.#spans++;
    try {
      return super.inlineTokens(source, tokens);
    } finally {
      this.#spans--;
    }
  }
}

class BoundedTokenizer extends Tokenizer {
  #stray = 0;

  override emStrong(source: string, masked: string, before?: string) {
    if (this.#stray > mostStray) return undefined;
    const found = super.emStrong(source, masked, before);
    if (!found && /^[*_]/.test(source)) this.#stray++;
    return found;
  }

  /** Whoever writes "[Update]: done" means these words, and Markdown would show nothing of them. */
  override def(source: string) {
    const found = super.def(source);
    return found && /^(?:https?:\/\/|www\.)/i.test(found.href) ? found : undefined;
  }

  /** An underline at the end belongs to the link: without it, that of @ana_ would lead to @ana. */
  override url(source: string) {
    const found = super.url(source);
    const end = found && /^_+/.exec(source.slice(found.raw.length))?.[0];
    if (!end || found.href.startsWith("mailto:")) return found;
    const raw = found.raw + end;
    return { ...found, raw, text: raw, href: found.href + end, tokens: [plain(raw)] };
  }
}

/** Turns tokens into pieces, up to a number of them. */
class Reader {
  #left = mostMarks;

  all(tokens: readonly Token[] = []): Piece[] {
    const pieces: Piece[] = [];
    for (const token of tokens) {
      const read = this.#left > 0 ? this.#read(token) : token.raw;
      const last = pieces.at(-1);
      if (typeof read === "string" && typeof last === "string") pieces[pieces.length - 1] = last + read;
      else if (read) pieces.push(read);
    }
    return pieces;
  }

  #read(token: Token): Piece | undefined {
    this.#left--;
    switch (token.type) {
      case "space":
      case "def":
        return undefined;
      case "heading":
        return this.#mark(`h${Math.min(token.depth, 4)}` as MarkKind, token);
      case "paragraph":
        return this.#mark("paragraph", token);
      case "blockquote":
        return this.#mark("quote", token);
      case "code":
        return { kind: "codeBlock", pieces: [asTyped(token.text)] };
      case "hr":
        return { kind: "rule", pieces: [] };
      case "list":
        return this.#list(token as Tokens.List);
      case "table":
        return this.#table(token as Tokens.Table);
      case "checkbox":
        return token.checked ? "☑ " : "☐ ";
      case "strong":
      case "em":
      case "del":
        return this.#mark(token.type, token);
      case "codespan":
        return { kind: "code", pieces: [asTyped(token.text)] };
      case "br":
        return { kind: "break", pieces: [] };
      case "link":
        // What Markdown makes of @_ana_ would read @ana, and that is somebody else.
        return wordAddress.test(token.href)
          ? { kind: "link", pieces: [token.text], address: token.href }
          : { ...this.#mark("link", token), address: token.href };
      case "image":
        return { kind: "image", pieces: [token.text || token.title || ""], address: token.href };
      case "escape":
        return token.text;
      case "text":
        // That of a list's item has its spans below it.
        return token.tokens ? this.#mark("paragraph", token) : withSigns(token.text);
      default:
        return "block" in token && token.block ? paragraph([token.raw.trimEnd()]) : token.raw;
    }
  }

  #mark(kind: MarkKind, token: Token): Mark {
    return { kind, pieces: this.all("tokens" in token ? token.tokens : []) };
  }

  #list({ items, ordered, start }: Tokens.List): Mark {
    const pieces = items.map((item) => this.#mark("item", item));
    return ordered ? { kind: "numbers", start: start || 1, pieces } : { kind: "bullets", pieces };
  }

  #table({ align, header, raw, rows }: Tokens.Table): Mark {
    this.#left -= rows.length * align.length;
    if (this.#left < 0) return paragraph([raw]);
    const row = (kind: MarkKind, cells: readonly Tokens.TableCell[]): Mark => ({
      kind: "row",
      pieces: cells.map((cell, at) => ({
        kind,
        align: align[at] ?? undefined,
        pieces: this.all(cell.tokens),
      })),
    });
    return { kind: "table", pieces: [row("headCell", header), ...rows.map((cells) => row("cell", cells))] };
  }
}

const signs: Readonly<Record<string, string>> = {
  "&amp;": "&",
  "&lt;": "<",
  "&gt;": ">",
  "&quot;": '"',
  "&#39;": "'",
};

function withSigns(text: string): string {
  return text.replace(/&(?:amp|lt|gt|quot|#39);/g, (sign) => signs[sign] ?? sign);
}

/** Only Markdown knows all that is code, so that hashtags and mentions may have become links there. */
function asTyped(code: string): string {
  return code.replace(/\[([#@][\p{L}\p{M}\p{N}_]+)\]\(velmura-(?:freq|voice):[\w%]*\)/gu, "$1");
}

function plain(text: string): Tokens.Text {
  return { type: "text", raw: text, text, escaped: false };
}

function paragraph(pieces: Piece[]): Mark {
  return { kind: "paragraph", pieces };
}
