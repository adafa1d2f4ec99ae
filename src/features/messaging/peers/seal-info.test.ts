/*
 * Checks which announced keys and caps are taken, and that a key of the wrong size or a missing
 * one voids the whole announcement.
 */
import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { announcedSealInfo } from "./seal-info.ts";

const bytes = (length: number) => toBase64(new Uint8Array(length));

test("an announcement counts only with keys that can be used, and replaces no key of another identity", () => {
  const good = { ik: bytes(32), ek: bytes(1568) };
  const known = toBase64(new Uint8Array(32).fill(1));
  expect(announcedSealInfo(good, undefined)).toEqual({ ...good, caps: ["sealed"] });
  // The known key wins over the announced one, whose `ek` is then dropped, while the caps still
  // count, as text.
  expect(announcedSealInfo({ ...good, caps: [7] }, known)).toEqual({ ik: known, ek: undefined, caps: ["7"] });
  const broken = [
    { ...good, ek: bytes(1184) },
    { ...good, ik: bytes(31) },
    { ...good, ek: "?" },
    { ek: good.ek },
    {},
  ];
  for (const control of broken) expect(announcedSealInfo(control, undefined)).toBeUndefined();
});
