/*
 * Checks how textSpans cuts a text into mentions, links and plain pieces, and how inBlocks
 * regroups those pieces for very long texts. The tables write each expected span as kind(text), so
 * a row shows what was recognised and what stayed plain. The later tests guard time, the number of
 * spans and the completeness of the text.
 */
import { expect, test } from "vitest";
import { build } from "#build";
import { Links } from "#net/links/links.ts";
import { inBlocks, textSpans } from "./text-spans.ts";

const links = new Links({ hosts: { ...build.hosts, web: "velmura.example" } });
/**
 * The group's name holds ":ann" itself, so its mention must swallow that handle. The empty handle
 * must be ignored, or a lone colon would count as a mention.
 */
const spansOf = (text: string, groupName = "Team :ann") =>
  textSpans(text, links, { handles: ["", "ann", "anna"], groupName });

// Longer handles are tried first: ":annabel" gives ":anna" and leaves "bel", not ":ann" and
// "abel". "İ" becomes two code units in lower case, so positions taken from a lowered text would
// be off by two at ":ann" in "İİ :ann".
test.each([
  [":anna", "person(:anna)"],
  ["x:ann\t:ann", "x:ann\t:ann"],
  [":annabel", "person(:anna)bel"],
  ["Hi :ANN,\n:anna :bob :", "Hi person(:ANN),\nperson(:anna) :bob :"],
  ["İİ :ann", "İİ person(:ann)"],
  ["::team :ANN rocks", "group(::team :ANN) rocks"],
  [`z${"\u0301".repeat(40)}!`, `z${"\u0301".repeat(30)}!`],
  ["::tea ::ann", "::tea ::ann"],
  ["(see https://a.example/x).", "(see link(https://a.example/x → https://a.example/x))."],
  ["http://host/ javascript:alert(1)", "http://host/ javascript:alert(1)"],
  [
    "www.a.org, :ann velmura.example!",
    "link(www.a.org → https://www.a.org), person(:ann) link(velmura.example → https://velmura.example)!",
  ],
  [
    "Find it\nvelmura-community:aB-3_x. https://a.org/velmura-community:b",
    "Find it\nlink(velmura-community:aB-3_x → velmura-community:aB-3_x). link(https://a.org/velmura-community:b → https://a.org/velmura-community:b)",
  ],
  ["https://a.org/:ann", "link(https://a.org/:ann → https://a.org/:ann)"],
])("%j is shown as %j", (text, shown) => {
  const told = spansOf(text).map((span) => {
    if (span.kind === "link") return `link(${span.text} → ${span.url})`;
    return span.kind === "plain" ? span.text : `${span.kind}(${span.text})`;
  });
  expect(told.join("")).toBe(shown);
});

test("a chat of two has no group to mention", () => {
  expect(spansOf(":: hi", "")).toEqual([{ kind: "plain", text: ":: hi" }]);
});

// Each part is repeated to about 300,000 characters. The count stays below 1000 because textSpans
// joins everything after its first 600 spans into one plain piece.
test("no text takes long, and none loses a letter", () => {
  const begin = performance.now();
  for (const part of [" :", " :ann", " ::team", "a.", "www.a.b ", "http://a.b/.", ".", "\u202e:İ "]) {
    const text = `http://a.org/${part.repeat(300_000 / part.length)}x`;
    const pieces = spansOf(text).map(({ text }) => text);
    expect(pieces.join("") === text, part).toBe(true);
    expect(pieces.length, part).toBeLessThan(1000);
  }
  // Minutes, if the time grew with the square of the length.
  expect(performance.now() - begin).toBeLessThan(15_000);
});

// The patterns say where a block may end: after a line break if there are any, else after a space,
// else between whole characters, never inside the two halves of an emoji.
test.each([
  ["lines", "one two\nthree ".repeat(900), /\n$/],
  ["words", "שלום עולם ".repeat(1200), / $/],
  ["no gap at all", "a😀".repeat(4000), /(a|😀)$/u],
  ["one long link", `https://a.org/${"aא".repeat(6000)}`, /.$/],
  ["mentions", "::team :ann ".repeat(1000), /.$/],
])("an endless text with %s is set in short blocks that lose nothing", (_, text, ending) => {
  const spans = spansOf(text);
  const blocks = inBlocks(spans);
  const texts = blocks.map((block) => block.map(({ text }) => text).join(""));
  expect(texts.join("")).toBe(text);
  expect(Math.max(...texts.map((block) => [...block].length))).toBeLessThan(2100);
  for (const block of texts.slice(0, -1)) expect(block).toMatch(ending);
  // A link cut across blocks must keep its full address in each part, so addresses are compared as
  // a set, and mentions by their text.
  const meanings = (all: typeof spans) =>
    new Set(
      all.flatMap((span) => (span.kind === "plain" ? [] : span.kind === "link" ? span.url : span.text)),
    );
  expect(meanings(blocks.flat())).toEqual(meanings(spans));
});
