/*
 * Checks which names pass for the reserved word once lookalikes, spacing and direction are folded
 * away, and what a prompt then says.
 */
import { expect, test } from "vitest";
import { isReservedName, reservedNameCheck } from "./reserved-names.ts";

test.each([
  "Velmura",
  "the VELMURA team",
  "v-e_l m.u r a",
  "Ｖｅｌｍｕｒａ",
  "VеIмurа",
  "V3lmur4",
  "Velrnura_Beta",
  "Vélmüra",
  "VELΜURA",
  "ᴠᴇʟᴍᴜʀᴀ",
  "𝗩𝗲𝗹𝗺𝘂𝗿𝗮 Support",
  "Ⓥⓔⓛⓜⓤⓡⓐ",
  "\u202earumlev",
])("%j passes for the official account", (name) => {
  expect(isReservedName(name)).toBe(true);
});

// "arumlev" counts only after a direction override, and U+200F isn't one. "Marvel Umar" folds to
// "marvelumar", which lacks the word.
test.each(["", "Velma", "Velour", "Marvel Umar", "Вера", "微信群", "arumlev", "\u200fVera"])(
  "%j is free to take",
  (name) => {
    expect(isReservedName(name)).toBe(false);
  },
);

test("a prompt is told why a name isn't taken", async () => {
  const check = reservedNameCheck("group name");
  expect(await check("")).toBeUndefined();
  expect(await check(" Velmura fans ")).toBe(
    '"Velmura" is reserved for the official account, so it cannot be part of a group name. Please choose another name.',
  );
});
