/*
 * Checks that syncLine leaves a device's own name untranslated, while the placeholder for a device
 * without one does get translated.
 */
import { expect, test } from "vitest";
import { Lang } from "#ui/language/lang.ts";
import { LangPack } from "#ui/language/lang-pack.ts";
import { otherDevice } from "./device-label.ts";
import type { DeviceSyncState } from "./device-sync.ts";
import { syncLine } from "./sync-line.ts";

test("a device keeps the name that its user gave it, also where that is a word of ours", () => {
  const lang = new Lang();
  // Monday is in the pack, so a name treated as an ordinary word would come out as Montag and
  // fail.
  const german = { Monday: "Montag", [otherDevice]: "dein anderes Gerät" };
  lang.use(new LangPack("de", "Deutsch", "German", "1", Object.entries(german)));
  const counts = { sent: 0, sendTotal: 0, received: 0, receiveTotal: 0, newHere: 1, newThere: 2 };
  const linesOf = (label: string) =>
    (["waiting", "done"] as const).map((stage) => {
      const state: DeviceSyncState = { ...counts, mode: "linked", label, stage };
      return lang.say(syncLine(state));
    });
  // The sentences have no entry in the pack and stay English.
  expect(linesOf("Monday")).toEqual([
    "Waiting for Monday to accept…",
    "Done — 1 new messages here, 2 on Monday.",
  ]);
  expect(linesOf(otherDevice)[0]).toBe("Waiting for dein anderes Gerät to accept…");
});
