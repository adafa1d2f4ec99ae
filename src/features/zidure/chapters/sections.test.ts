/*
 * Checks how headings are found, how a card's beginning is cut, and how a new section is inserted.
 * Several inputs are extreme on purpose, because the text comes from strangers and must not hold
 * up the window.
 */
import { expect, test } from "vitest";
import { EchoSection, insertSection } from "./sections.ts";

// Four spaces of indent are one too many, "#untitled" lacks the blank after its sign, and "# ***"
// has no title left once the marks are removed.
test("headings are found as writers mean them, and none in code", () => {
  const text = [
    "# One **bold** word #",
    "   ## Two\t##  ",
    "#### too deep",
    "#untitled",
    "    # code",
    "# ***",
    "```",
    "# code",
    "~~~",
    "### C#",
    "# from Windows\r",
  ].join("\n");
  const sections = EchoSection.of(text);
  expect(sections.map(({ level, title }) => [level, title])).toEqual([
    [1, "One bold word"],
    [2, "Two"],
    [3, "C"],
  ]);
  // An offset points to the start of the line, before its indent, hence the trimming.
  expect(sections.map(({ offset }) => text.slice(offset).trimStart()[0])).toEqual(["#", "#", "#"]);
});

test("nobody can freeze the readers with a line of spaces, or with thousands of headings", () => {
  // A pattern takes hours for the first, so the run would never end.
  const lengths = [`# a${" ".repeat(100_000)}b`, "# a\n".repeat(5000)].map(
    (text) => EchoSection.of(text).length,
  );
  // The spaces inside the first title don't split it, so it counts as one heading. The 5000 are
  // cut off at 200.
  expect(lengths).toEqual([1, 200]);
});

test("the card of a long post is there at once, whatever marks a stranger has put on its letters", () => {
  const begin = performance.now();
  for (const text of [`a${"\u0301".repeat(9)}`.repeat(20_000), `a${"\u0301".repeat(199_999)}`])
    expect(EchoSection.preview(text).shown.length).toBeLessThan(7000);
  // The first one took seconds, and to draw the second one minutes.
  expect(performance.now() - begin).toBeLessThan(1000);
});

/**
 * One character to a reader, but eight units in JavaScript. Six hundred of them are 4,800 units,
 * so it is the count of characters that decides here.
 */
const family = "👨‍👩‍👧";
// With the cut at 600, a paragraph break is used if it lies past 300, and otherwise a space past
// 360. The breaks at 400 and 500 both qualify.
test.each([
  ["all of it, where it fits", family.repeat(600), false, family.repeat(600)],
  ["whole characters", family.repeat(601), true, `${family.repeat(600)}…`],
  ["up to a paragraph", `${"a".repeat(400)}\n\n${"b ".repeat(200)}`, true, `${"a".repeat(400)}…`],
  ["up to a word", `${"a".repeat(500)} ${"b".repeat(200)}`, true, `${"a".repeat(500)}…`],
  [
    "a block of code that it closes",
    `\`\`\`\n${"a".repeat(700)}`,
    true,
    `\`\`\`\n${"a".repeat(596)}\n\`\`\``,
  ],
])("a card shows %s", (_, text, cut, shown) => {
  expect(EchoSection.preview(`${text}\n `)).toEqual({ cut, shown });
});

test.each([
  ["", 0, "## |"],
  ["abc", 2, "ab\n\n## |\nc"],
  ["a\n\nb", 3, "a\n\n## |\nb"],
  ["a\n", -1, "a\n\n## |"],
])("in %j at %i, a new section stands on a line of its own", (text, at, wanted) => {
  // A cursor of -1 is out of range, so the section goes to the end of the text.
  const made = insertSection(text, { start: at, end: at });
  expect(`${made.text.slice(0, made.cursor)}|${made.text.slice(made.cursor)}`).toBe(wanted);
});
