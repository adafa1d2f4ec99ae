/*
 * Gives `readHead` small pieces of HTML and compares all it returns, then feeds it long rows of
 * broken tags to see that its time stays in bounds.
 */
import { expect, test } from "vitest";
import { readHead } from "./page-head.ts";

test("a page is described by its own tags", () => {
  // A description or picture left out of a case is expected to be empty. The cases cover quoting,
  // entities, tags without content and the order in which sources are preferred.
  const cases: [page: string, title: string, description?: string, picture?: string][] = [
    ["<html><TITLE class=x> Cats &amp;amp; dogs </TITLE>", "Cats &amp; dogs"],
    [`<meta content="It's 5 > 4" property='og:title'/><title>No</title>`, "It's 5 > 4"],
    [`<meta property="og:title"><meta property=twitter:title content=Two>`, "Two"],
    [
      `<meta name="description" content="&#72;&#x69;&#0;&nbsp;&lt;b&gt;"><link rel="apple-touch-icon" href="/i.png?a=1&amp;b">`,
      "",
      "Hi&#0; <b>",
      "/i.png?a=1&b",
    ],
    [
      `<meta property="og:image" content="b"><meta property="og:image:secure_url" content="a"><svg><title></title><title>T</title>`,
      "T",
      "",
      "a",
    ],
    ["<title>never closed", ""],
  ];
  for (const [page, title, description = "", picture = ""] of cases)
    expect(readHead(page), page).toEqual({ title, description, picture });
});

test("a page of broken tags takes no longer than another", () => {
  const begin = performance.now();
  // Each part leaves something open, such as a quote, a tag or an entity. Repeated, it tempts a
  // pattern to search to the end of the page from every start.
  for (const part of [
    '<meta content="" ',
    "<title =",
    "<title>",
    '<meta a="',
    "<meta a='\"",
    "<link a   ",
    "&#1",
  ])
    readHead(part.repeat(524_288 / part.length));
  // Minutes, if the time grew with the square of the length.
  expect(performance.now() - begin).toBeLessThan(10_000);
});
