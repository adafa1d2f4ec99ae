/*
 * Sends a key through `shareText` and `tryParse`, then tries links with unusable parts.
 */
import { expect, test } from "vitest";
import { EchoKey } from "./echo-key.ts";

/**
 * "&" and "=" would split the link's query if `toUri` didn't encode them.
 */
const key: EchoKey = { g: "g&1", c: "acc", k: "k=2", hd: "sea_club", n: "Sea & sun" };

test("a key is found in what people write around it, and whatever could ask for nothing is none", () => {
  expect(EchoKey.tryParse(`<${EchoKey.shareText(key)}> see you`)).toEqual(key);
  expect(EchoKey.tryParse("velmura://echo?g=a&c=b&k=c&h=::Sea_Club")).toEqual({
    g: "a",
    c: "b",
    k: "c",
    hd: "sea_club",
    n: "",
  });
  // "%20" is empty once trimmed, and 65 letters are one too many.
  for (const bad of ["g=a&c=b&k=c&h=sea!", "g=a&c=b&k=%20&h=sea", `g=a&c=b&k=${"k".repeat(65)}&h=sea`, "%"])
    expect(EchoKey.tryParse(`velmura://echo?${bad}`)).toBeUndefined();
});
