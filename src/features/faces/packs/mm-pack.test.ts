/*
 * Feeds small JSON manifests to parseMmPack and checks what it derives and what it refuses. A
 * valid manifest with one sticker is the base, and each case overlays a few fields on it. Faults
 * are matched by a part of their message, so the wording counts.
 */
import { expect, test } from "vitest";
import { parseMmPack } from "./mm-pack.ts";

const rest = Array(11).fill(0);
/**
 * The track point lies right on the frame's edge: x 64 equals w and y is 0, and both bounds are
 * allowed, while 65 is refused below.
 */
const sticker = {
  id: "slow_clap",
  kind: "sticker",
  character: "ann",
  file: "clap.webp",
  n: 1,
  fps: 0,
  w: 64,
  h: 64,
  track: [[64, 0, 1, 1, 0]],
};
const manifest = {
  v: 2,
  kind: "doridezede",
  id: "faces",
  name: "Faces",
  characters: [{ id: "ann", name: "Ann", face: "ann.webp" }],
  templates: [sticker],
};
/**
 * JSON.stringify leaves out a field set to undefined, so that is how a case takes one away.
 */
const parse = (change: object) =>
  parseMmPack(JSON.stringify({ ...manifest, ...change }), async () => new Uint8Array());
const parseTemplate = (change: object) => parse({ templates: [{ ...sticker, ...change }] }).templates[0];

test("a template is named, found and felt by what the pack says of it", () => {
  expect(parse({})).toMatchObject({ version: 1 });
  expect(parseTemplate({})).toMatchObject({ name: "slow clap", tags: ["slow clap"], mood: "attitude" });
  expect(parseTemplate({ tags: [" Party ", "party", ""] })).toMatchObject({ name: "party", tags: ["party"] });
  // The id "x" holds no mood word, so the tags decide.
  expect(parseTemplate({ id: "x", tags: ["heartbroken"] })).toMatchObject({ mood: "sad" });
  expect(parseTemplate({ mood: "bored" })?.mood).toBeUndefined();
  const loop = { kind: "loop", n: 2, fps: 9, track: [...sticker.track, ...sticker.track] };
  // Channel 4 has the mean (1.5 - 0.5) / 2 = 0.5, just enough for "angry", and the frames lie 1
  // above and 1 below it.
  const felt = parseTemplate({ ...loop, expr: [rest.with(4, 1.5), rest.with(4, -0.5)] });
  expect([felt?.mood, felt?.exprDelta?.map((frame) => frame[4])]).toEqual(["angry", [1, -1]]);
});

test.each([
  [{ v: "2" }, "manifest v2 (need 2)"],
  [{ v: undefined }, "manifest vnull (need 2)"],
  [{ name: "x".repeat(41) }, "bad pack name"],
  [{ characters: [] }, "no characters"],
  [{ characters: [...manifest.characters, ...manifest.characters] }, "duplicate character ann"],
  [{ templates: [{ ...sticker, character: "bob" }] }, "slow_clap: unknown character bob"],
  [{ templates: [{ ...sticker, kind: "loop", n: 2 }] }, "slow_clap: a loop animates"],
  [{ templates: [{ ...sticker, n: 2 }] }, "slow_clap: a sticker is one frame"],
  [{ templates: [{ ...sticker, track: [] }] }, "slow_clap: track must have 1 entries"],
  [{ templates: [{ ...sticker, track: [[65, 0, 1, 1, 0]] }] }, "slow_clap: track off frame"],
  [{ templates: [{ ...sticker, track: [[0, 0, 0, 1, 0]] }] }, "track radii must be > 0"],
  [{ templates: [{ ...sticker, expr: [rest.with(0, 1.6)] }] }, "slow_clap: bad expr frame"],
  [{ templates: [{ ...sticker, expr: [rest], mood: "bored" }] }, 'slow_clap: unknown mood "bored"'],
])("%j is refused", (change, fault) => {
  expect(() => parse(change)).toThrow(fault);
});
