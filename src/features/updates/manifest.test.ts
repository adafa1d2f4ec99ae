/*
 * Pins down which manifests, package addresses and release notes are accepted, with fresh key
 * pairs and literal input, so no server or disk is needed.
 */
import { expect, test } from "vitest";
import { ed25519Pair, ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { notesFor, ownRailUrl } from "./manifest.ts";
import { sha256Hex, verify } from "./manifest-signature.ts";

test("a manifest counts only byte for byte as the built-in key signed it", () => {
  const publisher = ed25519Pair();
  const stranger = ed25519Pair();
  const key = toBase64(publisher.pub);
  const manifest = utf8('{"android":{}}');
  const signature = ed25519Sign(manifest, publisher.secret);
  const good = { v: 1, alg: "ed25519", key, sha256: sha256Hex(manifest), sig: toBase64(signature) };
  const forged = toBase64(ed25519Sign(manifest, stranger.secret));
  // Each row overrides fields of the good file and names the first check to fail. The stranger's
  // row is signed correctly with its own key, yet stops at "key".
  for (const [change, fault] of [
    [{ sha256: good.sha256.toUpperCase() }, undefined],
    [{ v: 2 }, "version"],
    [{ alg: "Ed25519" }, "alg"],
    [{ key: toBase64(stranger.pub), sig: forged }, "key"],
    [{ sha256: sha256Hex(utf8('{ "android": {} }')) }, "sha256"],
    [{ sig: forged }, "sig"],
    [{ sig: toBase64(signature.subarray(1)) }, "sig"],
    [{ sig: "?" }, "sig"],
  ] as const)
    expect(verify(manifest, JSON.stringify({ ...good, ...change }), key), JSON.stringify(change)).toBe(fault);
  expect(verify(manifest, "[]", key)).toBe("shape");
});

// The prefix is compared as text, so even the default port 443 is refused. The ".." row passes
// that, but its parsed path is /api/a.apk.
test.each([
  ["https://example.org/downloads/a.apk", true],
  ["http://example.org/downloads/a.apk", false],
  ["https://example.org:443/downloads/a.apk", false],
  ["https://example.org.evil.example/downloads/a.apk", false],
  ["https://example.org@evil.example/downloads/a.apk", false],
  ["https://example.org/downloads/../api/a.apk", false],
  ["", false],
])("a package at '%s' is on the own rail: %s", (url, expected) => {
  expect(ownRailUrl(url, "https://example.org")).toBe(expected);
});

test("notes are those of the offered build, cleaned and cut to what a card can show", () => {
  const notesOf = (...notes: unknown[]) => notesFor({ notes }, 439);
  // Exactly at the limit, so it stays whole. With "y" it has 401 characters and becomes 399 plus
  // the ellipsis.
  const long = "x".repeat(400);
  const lines = [" a\u0007b ", "\n", 7, "Ask :Velmura", long, `${long}y`];
  expect(
    notesOf(7, { build: 440, notes: ["no"] }, { build: 439, title: "Build 439 · Calm", notes: lines }),
  ).toEqual({
    build: 439,
    title: "Calm",
    lines: ["a b", "Ask :Velmura_Beta", long, `${long.slice(1)}…`],
  });
  // A title that is too long is dropped whole, not cut, and 30 lines end at 24.
  const many = notesOf({ build: 439, title: `${long}y`, notes: Array(30).fill("a") });
  expect([many?.title, many?.lines.length]).toEqual(["", 24]);
  // The first entry for the build decides, even when it is empty.
  expect(notesOf({ build: 439, notes: [] }, { build: 439, notes: ["later"] })).toBeUndefined();
});
