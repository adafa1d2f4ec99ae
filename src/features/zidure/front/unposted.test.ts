/*
 * Checks how unposted words move between the field and the queue behind it, with a plain Map as
 * the store. The order of `opened`, `refused`, `posted` and `left` is what matters in both tests.
 */
import { expect, test } from "vitest";
import { UnpostedWords } from "./unposted.ts";

test("refused words never come into a field that is on the screen, where the next Enter would send them", () => {
  const unposted = new UnpostedWords(new Map());
  const refused = { words: "Refused", asVoice: true, answers: undefined };
  // Puts an empty entry in front, behind which the refused words then wait.
  unposted.opened("thread");
  unposted.refused("thread", refused);
  expect(unposted.of("thread").words).toBe("");
  unposted.write("thread", { words: "Another" });
  unposted.posted("thread", unposted.of("thread"));
  expect(unposted.of("thread").words).toBe("");
  // Drops the blank front entry, so the refused one moves up.
  unposted.left("thread");
  unposted.opened("thread");
  expect(unposted.of("thread")).toEqual(refused);
});

test("words that come back find their name and whom they answer, and take nobody's place", () => {
  const unposted = new UnpostedWords(new Map());
  const answers = { id: "hello", tag: "abcd1", voice: undefined };
  unposted.write("thread", { words: "As @ana", asVoice: true, answers });
  const sent = unposted.of("thread");
  // The page was left before the answer came.
  unposted.left("thread");
  // Changes nothing, since the same words are still kept.
  unposted.refused("thread", sent);
  expect(unposted.of("thread")).toEqual({ words: "As @ana", asVoice: true, answers });

  unposted.write("thread", { words: "Another", asVoice: false, answers: undefined });
  // The field now holds other words, so these queue second.
  unposted.refused("thread", sent);
  expect(unposted.of("thread")).toEqual({ words: "Another", asVoice: false, answers: undefined });
  unposted.posted("thread", unposted.of("thread"));
  unposted.left("thread");
  expect(unposted.of("thread"), "there is room for it").toEqual(sent);

  unposted.write("thread", { words: "As @ana, and more" });
  // Only the sent beginning is cut off; what was typed after it stays.
  unposted.posted("thread", sent);
  expect(unposted.of("thread")).toEqual({ words: ", and more", asVoice: true, answers: undefined });
});
