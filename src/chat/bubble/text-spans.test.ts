/*
 * Checks how a message is cut into plain text, links and mentions of people or of the group, and
 * that very long input stays quick and complete.
 */
import { expect, test } from "vitest";
import { build } from "../../build.ts";
import { Links } from "../../net/links.ts";
import { textSpans } from "./text-spans.ts";

const links = new Links({ hosts: { ...build.hosts, web: "velmura.example" } });
/**
 * The empty handle must match nobody, so a lone ":" stays plain. "anna" begins with "ann", so
 * ":annabel" shows that the longer handle wins. The group's name holds a handle itself, yet is
 * found as one mention.
 */
const spansOf = (text: string, groupName = "Team :ann") =>
  textSpans(text, links, { handles: ["", "ann", "anna"], groupName });

// İ becomes two code units in lower case, so a position found in lowered text would be off by two
// after "İİ".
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

test("no text takes long, and none loses a letter", () => {
  const begin = performance.now();
  for (const part of [" :", " :ann", " ::team", "a.", "www.a.b ", "http://a.b/.", ".", "\u202e:İ "]) {
    const text = `http://a.org/${part.repeat(300_000 / part.length)}x`;
    const pieces = spansOf(text).map(({ text }) => text);
    // Comparing first keeps a failure from printing 300,000 letters.
    expect(pieces.join("") === text, part).toBe(true);
    // " :ann" comes 60,000 times here, so not every one may become a span of its own.
    expect(pieces.length, part).toBeLessThan(1000);
  }
  // Minutes, if the time grew with the square of the length.
  expect(performance.now() - begin).toBeLessThan(15_000);
});
