/*
 * Checks what is left of texts, fields and errors once they are fit for a log. Fields and error
 * messages pass through `scrub`, so its patterns, cut and speed are tested first; places and short
 * ids have rules of their own.
 */
import { expect, test } from "vitest";
import { errorPlaces, errorText, scrub, scrubFields, shortId } from "./log-text.ts";
import { type Json, PlatformError } from "./platform.ts";

// A number needs ten digits, so seven stay. The last text has 500 characters: 400 are kept, which
// is 100 repeats, and the full length follows.
test.each([
  ["GET https://velmura.invalid/a?token=1#x failed", "GET https://velmura.invalid/a?… failed"],
  ["C:\\Users\\Ann Lee\\a.txt", "C:\\Users\\<user>\\a.txt"],
  ["no such file: C:/Users/Ann Lee/a.txt", "no such file: C:/Users/<user>/a.txt"],
  ["/home/ann/a.txt and /users/ann/b.txt", "/home/<user>/a.txt and /users/<user>/b.txt"],
  ["ask ann.lee+x@mail.example.org now", "ask <email> now"],
  [`key ${"a+/=".repeat(11)}.`, "key <44ch>."],
  ["8b1f6f8e-53a2-4c1b-9d0e-0123456789ab", "<36ch>"],
  ["call +49 170 12 34 56 78", "call <number>"],
  ["1234567", "1234567"],
  ["a b ".repeat(125), `${"a b ".repeat(100)}…(500)`],
])("%s is logged as %s", (text, logged) => {
  expect(scrub(text)).toBe(logged);
});

// `scrub` cuts the million characters to 4000 before matching, which bounds patterns that try
// again from many starts.
test("no text takes long", () => {
  for (const text of ["a", "1 ", "http://", "a@a."]) {
    const begin = performance.now();
    scrub(text.repeat(1_000_000 / text.length));
    expect(performance.now() - begin).toBeLessThan(1000);
  }
});

test("fields stay small, however much is in them", () => {
  // The outer object has depth 0, so the one at depth 4 is past the limit of 3 and becomes "…".
  let deep: Json = { end: 1 };
  for (let level = 0; level < 5; level++) deep = { deep, text: "ann@mail.example.org" };
  const text = "<email>";
  expect(scrubFields({ id: 5n as unknown as Json })).toEqual({ id: "5" });
  expect(scrubFields({ deep, list: Array.from({ length: 100 }, (_, index) => index) })).toEqual({
    deep: { deep: { deep: { deep: "…", text }, text }, text },
    list: Array.from({ length: 40 }, (_, index) => index),
  });
});

test("errors say what went wrong, and where in this program", () => {
  const error = new PlatformError("failed", `no\nway to ann@mail.example.org ${"far ".repeat(50)}`);
  expect(errorText(error)).toMatch(/^PlatformError: no way to <email> far .{100,}…$/);
  expect(errorText("text")).toBe("string: text");
  expect(errorPlaces(error)[0]).toMatch(/^platform\/log-text\.test\.ts:\d+$/);
  // Places in assets keep their column, others lose it. The query goes, and lines from Node itself
  // or node_modules drop out.
  error.stack = [
    "    at send (http://localhost:8472/src/app/a.tsx?t=17:3:5)",
    "load@http://localhost:8472/assets/index-B1c2.js:40:7",
    "    at file:///home/ann/velmura/dist/node/host.js:9:1",
    "    at node:internal/timers:1:2",
    "    at x (/home/ann/velmura/node_modules/x/src/x.js:1:2)",
  ].join("\n");
  expect(errorPlaces(error)).toEqual(["app/a.tsx:3", "assets/index-B1c2.js:40:7", "node/host.js:9"]);
  expect([undefined, "", "123456", "1234567"].map(shortId)).toEqual(["—", "—", "123456", "123456"]);
});
