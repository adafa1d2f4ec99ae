import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { checkPhrase } from "./phrase-check.ts";

const mine = VelmuraIdentity.generate();
const other = VelmuraIdentity.generate();
const typed = `  ${mine.words.join(",\n").toUpperCase()}… `;
const linked = JSON.stringify({ identity_key: toBase64(mine.identityPub) });

test.each<[string, { words?: string; linked?: string }, string, boolean?]>([
  ["the words", { words: mine.phrase }, typed, true],
  ["the words", { words: mine.phrase, linked }, other.phrase, false],
  ["the keys of a linked device", { linked }, typed, true],
  ["the keys of a linked device", { linked }, other.phrase, false],
  ["the keys of a linked device", { linked }, "twelve words", false],
  ["what can't be read", { linked: "{" }, typed, false],
  ["nothing", {}, typed],
])("with %s at hand, a phrase is known for what it is", async (_, { words, linked }, phrase, known) => {
  const kept = { mnemonic: { read: async () => words }, linkedSecrets: { read: async () => linked } };
  expect(await checkPhrase(kept, phrase)).toBe(known);
});
