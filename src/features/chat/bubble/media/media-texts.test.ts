/*
 * Checks the line under a file's name against a table of sizes, states and progress values, with
 * `mine` false, so a running transfer reads as a download.
 */
import { expect, test } from "vitest";
import type { MediaState } from "#features/media/receiving/downloads.ts";
import { fileLine } from "./media-texts.ts";

// Progress wins over the state: "gone" at 0.999 reads 99%, and 1.2 is cut to 100%. Zero is
// progress as well, unlike undefined.
test.each<[size: number | undefined, state: MediaState, progress: number | undefined, line: string]>([
  [1023, "local", undefined, "1023 B"],
  [1536, "local", undefined, "2 KB"],
  [1_048_575, "local", undefined, "1024 KB"],
  [1_048_576, "coming", undefined, "Downloading… 1.0 MB"],
  [1024, "gone", 0.999, "Downloading… 99% · 1 KB"],
  [1024, "local", 1.2, "Downloading… 100% · 1 KB"],
  [1024, "held", 0, "Downloading… 0% · 1 KB"],
  [1024, "held", undefined, "1 KB · on mobile data — tap to download"],
  [undefined, "held", undefined, "On mobile data — tap to download"],
  [1024, "gone", undefined, "Unavailable · tap to retry"],
  [1024, "noRoom", undefined, "No room · tap to make room"],
])("a file of %s bytes that is %s, at %s, says %j", (mediaSize, state, progress, line) => {
  expect(fileLine({ mine: false, mediaSize }, state, progress)).toBe(line);
});
