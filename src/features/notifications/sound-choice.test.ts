import { expect, test } from "vitest";
import { SoundChoice } from "./sound-choice.ts";

test.each([
  ["phone", true, "This device’s default", "x", ""],
  ["velmura", true, "Velmu Tune", "x_buzz", "audio/ringtone.wav"],
  ["chime", true, "Chime", "x", "audio/ring_chime.wav"],
  ["bell", false, "Velmu Tune", "x", "audio/ringtone.wav"],
  ["sys:|Bell", false, "Bell", "x", ""],
  ["sys:abc|A|B", true, "A|B", "x_s17862", "abc"],
  // Its hash has the top bit set.
  ["sys:polygenelubricants", true, "polygenelubricants", "x_s80000000", "polygenelubricants"],
  ["file:a/b|", true, "b", "x_s17234", "a/b"],
])("the stored sound %s is read as it was meant", (choice, ...meant) => {
  const { channel, isValid, label, source } = SoundChoice;
  expect([isValid(choice), label(choice), channel("x", choice), ...Object.values(source(choice))]).toEqual(
    meant,
  );
});
