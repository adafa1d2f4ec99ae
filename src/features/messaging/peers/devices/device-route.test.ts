/*
 * Runs each row of one table through the three functions of the device route: the row's two
 * booleans are for `lacksKeys` and `reachesEach`, its text for `whySingle`.
 */
import { expect, test } from "vitest";
import { type KnownDevices, lacksKeys, reachesEach, whySingle } from "./device-route.ts";

const two = new Map([
  ["a", "spk"],
  ["b", "spk"],
]);
const full: KnownDevices = { theirs: ["a", "b"], prekeys: two, ik: "AQ==", mine: 1, myId: "me" };
/**
 * The prekey of "b" stays in the map, which does no harm: only devices in `theirs` are looked up.
 */
const alone = { ...full, theirs: ["a"] };

test.each<[string, KnownDevices, boolean, boolean, string]>([
  ["two devices with all keys", full, false, true, "spk_missing:0/2"],
  ["one device on both sides", alone, false, false, "single_or_unknown"],
  [
    "the same, with own keys",
    { ...alone, theirs: ["keyed"], prekeys: new Map([["keyed", "spk"]]) },
    false,
    true,
    "single_or_unknown",
  ],
  ["one device that writes to a user of two", { ...alone, mine: 2 }, false, true, "spk_missing:0/1"],
  ["nothing known", { ...full, theirs: [], prekeys: undefined }, true, false, "single_or_unknown"],
  ["no prekeys", { ...full, prekeys: undefined }, true, false, "no_spks"],
  ["a prekey is missing", { ...full, theirs: ["a", "b", "c"] }, true, false, "spk_missing:1/3"],
  ["no identity key", { ...full, ik: undefined }, true, false, "no_idkey"],
  ["a broken identity key", { ...full, ik: "?" }, false, false, "spk_missing:0/2"],
  ["no name of its own yet", { ...full, myId: undefined }, false, false, "no_mydevid"],
])("%s", (_, known, lacking, each, why) => {
  expect(lacksKeys(known)).toBe(lacking);
  expect(reachesEach(known, (device) => device === "keyed")).toBe(each);
  // The reason is computed even where each device is reached, and then falls through to the last
  // case: with two devices and no gap it reads 0/2, with "c" lacking a prekey 1/3.
  expect(whySingle(known).why).toBe(why);
});
