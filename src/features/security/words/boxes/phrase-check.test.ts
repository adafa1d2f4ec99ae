/*
 * Checks whether typed words are known as those of an account, for each kind of key material it
 * may keep. Every row fills some of the three stores that checkPhrase reads, and a fixed time
 * decides whether a move to other words counts yet.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { checkPhrase } from "./phrase-check.ts";

const mine = VelmuraIdentity.generate();
const other = VelmuraIdentity.generate();
/**
 * Capitals, commas, line breaks and an ellipsis must not matter: this has to match the plain
 * phrase.
 */
const typed = `  ${mine.words.join(",\n").toUpperCase()}… `;
/**
 * Holds no words, so a match has to come from the key derived from what was typed.
 */
const linked = JSON.stringify({ identity_key: toBase64(mine.identityPub) });

/** A move to other words. Those that were asked for on this device can be stopped until the time is up. */
const move = (fields: object) => JSON.stringify({ mnemonic: other.phrase, at: 1000, ...fields });
const asked = { verifier: "v", lane: "fast" };
/**
 * Lies a minute after one commit_at below and a minute before the other, so the same move counts
 * in one row and not in the next.
 */
const now = Date.parse("2026-03-02T12:00:00Z");

// A row without its last value expects undefined: with no keys there is no answer, which differs
// from false.
test.each<[string, { words?: string; linked?: string; moving?: string }, string, boolean?]>([
  ["the words", { words: mine.phrase }, typed, true],
  ["the words", { words: mine.phrase, linked }, other.phrase, false],
  ["the keys of a linked device", { linked }, typed, true],
  ["the keys of a linked device", { linked }, other.phrase, false],
  ["the keys of a linked device", { linked }, "twelve words", false],
  ["what can't be read", { linked: "{" }, typed, false],
  ["nothing", {}, typed],
  [
    "a move that may be complete",
    { words: mine.phrase, moving: move({ ...asked, commit_at: "2026-03-02T11:59:00Z" }) },
    other.phrase,
    true,
  ],
  [
    "a move that still waits",
    { words: mine.phrase, moving: move({ ...asked, commit_at: "2026-03-02T12:01:00Z" }) },
    other.phrase,
    false,
  ],
  [
    "a move whose request was never answered",
    { words: mine.phrase, moving: move({ ...asked, at: now - 1000 }) },
    other.phrase,
    false,
  ],
  [
    "words that were typed after a move",
    { linked, moving: move({ lane: "slow", at: now }) },
    other.phrase,
    true,
  ],
])("with %s at hand, a phrase is known for what it is", async (_, stored, phrase, known) => {
  const reader = (text: string | undefined) => ({ read: async () => text });
  const kept = {
    mnemonic: reader(stored.words),
    linkedSecrets: reader(stored.linked),
    rotationPending: reader(stored.moving),
  };
  expect(await checkPhrase(kept, phrase, now)).toBe(known);
});
