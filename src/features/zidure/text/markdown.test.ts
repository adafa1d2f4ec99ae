/*
 * Checks readMarkdown by writing its pieces out as one string, in which a mark opens with its kind
 * and address and closes with an empty tag. Exact cases cover what each syntax yields, with and
 * without linkify. The later tests feed in repeated or endless text and check only bounds and
 * completeness, since it is the size of the tree that matters there.
 */
import { expect, test } from "vitest";
import { type Piece, readMarkdown } from "./markdown.ts";

/** As HTML would have it, for the eye alone. */
function outlined(pieces: readonly Piece[]): string {
  return pieces
    .map((piece) => {
      // Text goes in unescaped, so a script tag in an expected value is plain text; real marks are
      // told apart by their nameless closing tag.
      if (typeof piece === "string") return piece;
      const { address, kind, pieces } = piece;
      return `<${kind}${address === undefined ? "" : ` ${address}`}>${outlined(pieces)}</>`;
    })
    .join("");
}

test("a post's Markdown is shown, and what a stranger could do harm with is text", () => {
  const cases: [text: string, shown: string][] = [
    ["one\ntwo", "<paragraph>one<break></>two</>"],
    ["# A\n##### B", "<h1>A</><h4>B</>"],
    ["**a *b* c** ~~d~~ `e`", "<paragraph><strong>a <em>b</> c</> <del>d</> <code>e</></>"],
    [
      "> a\n\n- b\n- c",
      "<quote><paragraph>a</></><bullets><item><paragraph>b</></><item><paragraph>c</></></>",
    ],
    ["|a|\n|-|\n|b|", "<table><row><headCell>a</></><row><cell>b</></></>"],
    ["<script>alert(1)</script>", "<paragraph><script>alert(1)</script></>"],
    ["a <img src=x onerror=alert(1)> b", "<paragraph>a <img src=x onerror=alert(1)> b</>"],
    ["[a](javascript:alert(1))", "<paragraph><link javascript:alert(1)>a</></>"],
    ["![a](https://b.example/c.png)", "<paragraph><image https://b.example/c.png>a</></>"],
    [
      "https://b.example/p?h=ana_, _https://b.example_",
      "<paragraph><link https://b.example/p?h=ana_>https://b.example/p?h=ana_</>, <em><link https://b.example>https://b.example</></></>",
    ],
    ["[Update]: done", "<paragraph>[Update]: done</>"],
    ["[a][1]\n\n[1]: https://b.example", "<paragraph><link https://b.example>a</></>"],
    ["&lt;b&gt; &amp;amp; \\*", "<paragraph><b> &amp; *</>"],
  ];
  for (const [text, shown] of cases) expect(outlined(readMarkdown(text)), text).toBe(shown);
  // The address holds the mention in lower case and the hashtag percent-encoded, while the text
  // stays as typed. In an indented code block the link is turned back into the typed word.
  const linkified: typeof cases = [
    [
      "Hi @Bea, #Café",
      "<paragraph>Hi <link velmura-voice:bea>@Bea</>, <link velmura-freq:caf%C3%A9>#Café</></>",
    ],
    [
      "Https://b.example/@ana www.b.example/#faq",
      "<paragraph><link Https://b.example/@ana>Https://b.example/@ana</> <link http://www.b.example/#faq>www.b.example/#faq</></>",
    ],
    ["    #include <a>", "<codeBlock>#include <a></>"],
    ["@_ana_", "<paragraph><link velmura-voice:_ana_>@_ana_</></>"],
  ];
  for (const [text, shown] of linkified)
    expect(outlined(readMarkdown(text, { linkify: true })), text).toBe(shown);
});

test("no text is nested or repeated so often that it stops the window", () => {
  // A fractional count is cut off: "1. " is repeated 6666 times, which gives 19,998 units. That
  // stays within the 20,000 that are read as Markdown, so the parser gets the whole load.
  const full = (part: string) => part.repeat(20_000 / part.length);
  const cases = [
    ">",
    "> ",
    "- ",
    "1. ",
    "*a ",
    "_a*",
    "[",
    "![",
    "<a ",
    "~~a ",
    "`a``",
    "#ab ",
    "a*b",
    "|a|\n|-|\n",
  ];
  // The last text has 200,000 units, so 180,000 of them skip the parser and are only split into
  // blocks.
  for (const text of [...cases.map(full), `${"> ".repeat(3000)}deep`, "long ".repeat(40_000)]) {
    const pieces = readMarkdown(text, { linkify: true });
    const [count, depth] = measured(pieces);
    expect(count, text.slice(0, 9)).toBeLessThan(10_000);
    expect(depth, text.slice(0, 9)).toBeLessThan(50);
  }
});

test("an endless text loses nothing, and none of its paragraphs is so long that it stops the window", () => {
  const text = "אa".repeat(100_000);
  const paragraphs = readMarkdown(text).map((piece) => outlined([piece]).slice("<paragraph>".length, -3));
  expect(paragraphs.join("") === text).toBe(true);
  // The first paragraph is left out because it holds the part read as Markdown, which may be
  // 20,000 units long.
  expect(Math.max(...paragraphs.slice(1).map(({ length }) => length))).toBeLessThan(2100);
  expect(outlined(readMarkdown(`a${"\u0301".repeat(9000)}`)).length).toBeLessThan(60);
});

/**
 * Strings count as pieces too: a paragraph holding one string measures 2 pieces and depth 2.
 */
function measured(pieces: readonly Piece[]): [count: number, depth: number] {
  let count = pieces.length;
  let deepest = 1;
  for (const piece of pieces) {
    if (typeof piece === "string") continue;
    const [inside, depth] = measured(piece.pieces);
    count += inside;
    deepest = Math.max(deepest, depth + 1);
  }
  return [count, deepest];
}
