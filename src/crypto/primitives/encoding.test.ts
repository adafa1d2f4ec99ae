/*
 * Holds canonical JSON, URL-safe base64 and the 64-bit hashes to fixed results, so that a change
 * in their output shows up here.
 */
import { expect, test } from "vitest";
import { canonicalJson } from "./canonical-json.ts";
import { b64u, unb64u } from "./encoding.ts";
import { U64 } from "./u64.ts";

test("a value has one text to be signed over", () => {
  expect(canonicalJson({ b: [2, { d: true, c: null }], a: "x", B: 'é\n"\u0001\u007f' })).toBe(
    '{"B":"é\\n\\"\\u0001\u007f","a":"x","b":[2,{"c":null,"d":true}]}',
  );
  // JSON.parse makes __proto__ an own key, where a literal would set the prototype. Keys sort as
  // strings, so 10 comes before 9.
  expect(canonicalJson(JSON.parse('{"10":1,"9":2,"__proto__":{"b":1,"a":[]}}'))).toBe(
    '{"10":1,"9":2,"__proto__":{"a":[],"b":1}}',
  );
});

test("URL-safe base64 is read with and without its end", () => {
  // The bits 111110, 111111 and 1111, the last padded to 111100, are 62, 63 and 60 in the
  // alphabet.
  expect(b64u(Uint8Array.of(0xfb, 0xff))).toBe("-_8");
  for (const text of [" -_8 ", "-_8="]) expect(unb64u(text)).toEqual(Uint8Array.of(0xfb, 0xff));
  expect(() => unb64u("+/8")).toThrow();
  // With a pattern, this took minutes, and every stranger may send it to a relay.
  expect(() => unb64u(`${"=".repeat(900_000)}x`)).toThrow();
});

test.each([
  ["fnv1a64", "", "cbf29ce484222325"],
  ["fnv1a64", "a", "af63dc4c8601ec8c"],
  ["fnv1a64", "abc", "e71fa2190541574b"],
  ["fnv32Wide", "abc", "5f171ed71a47e90b"],
] as const)("%s of %o is %s", (hash, text, expected) => {
  expect(U64.hex(U64[hash](text))).toBe(expected);
});
