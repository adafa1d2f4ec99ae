import { expect, test } from "vitest";
import { utf8 } from "./encoding.ts";
import { vlmTotp } from "./totp.ts";

/** From RFC 6238, where the codes have two more digits in front. */
test.each([
  [59, "287082"],
  [1_111_111_109, "081804"],
  [1_234_567_890, "005924"],
  [20_000_000_000, "353130"],
])("at %i s the code is the one that everybody computes", (time, code) => {
  expect(vlmTotp.now(utf8("12345678901234567890"), time * 1000 + 999)).toBe(code);
});
