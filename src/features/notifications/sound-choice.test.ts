/*
 * Checks how stored sound choices are read, also an unknown id and a label with a bar in it.
 */
import { expect, test } from "vitest";
import { SoundChoice } from "./sound-choice.ts";

test.each([
  ["phone", true, "This device’s default", ""],
  ["velmura", true, "Velmu Tune", "audio/ringtone.wav"],
  ["chime", true, "Chime", "audio/ring_chime.wav"],
  ["bell", false, "Velmu Tune", "audio/ringtone.wav"],
  ["sys:|Bell", false, "Bell", ""],
  ["sys:abc|A|B", true, "A|B", "abc"],
  ["file:a/b|", true, "b", "a/b"],
])("the stored sound %s is read as it was meant", (choice, ...meant) => {
  const { isValid, label, source } = SoundChoice;
  // A source has one key, so its value ends the row; which key it was isn't compared.
  expect([isValid(choice), label(choice), ...Object.values(source(choice))]).toEqual(meant);
});
