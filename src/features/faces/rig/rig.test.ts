/*
 * Tests the rig of a face, the way it moves, and the form in which face cards and sets are stored.
 * They share one rig, made from a drawn face on a photo with an edge of 320, and one card built
 * around it. Faulty input is mostly made by changing a single thing in these good ones, so a
 * refusal can be put down to that change. What is refused comes back as undefined, not as an
 * error.
 */
import { expect, test } from "vitest";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { concatBytes } from "#crypto/primitives/primitives.ts";
import { drawnFace } from "#test/drawn-face.ts";
import { jpegHeader, png } from "#test/pictures.ts";
import type { MmFaceMood } from "../packs/mm-expr.ts";
import { decodeFaceCard, decodeFaceSet, encodeFaceCard, encodeFaceSet, type FaceCard } from "./face-card.ts";
import { FaceRig } from "./face-rig.ts";
import { applyExpression, mouthOpening, triangles } from "./living-face.ts";

const found = drawnFace();
/**
 * The changes replace whole features of the drawn face. The result is undefined where they leave
 * no face.
 */
const rigOf = (changes: object = {}) => FaceRig.fromMlKit({ ...found, ...changes }, 320);
const rig = rigOf() as FaceRig;
/**
 * With no decimals, `closeTo` accepts less than half a pixel of difference.
 */
const near = (x: number, y: number) => ({ x: expect.closeTo(x, 0), y: expect.closeTo(y, 0) });

test("puts the points of a face in their places, whatever the detector calls them", () => {
  // Left and right change names while the coordinates stay, so sides have to be told by where the
  // points lie.
  const swapped = rigOf({
    leftEye: found.rightEye,
    rightEye: found.leftEye,
    leftEyebrowTop: found.rightEyebrowTop,
    rightEyebrowTop: found.leftEyebrowTop,
  });
  expect(swapped?.toList()).toEqual(rig.toList());
  const places = { 0: [70, 160], 8: [160, 280], 36: [102, 140], 45: [218, 140], 57: [160, 236] };
  for (const [index, [x = 0, y = 0]] of Object.entries(places))
    expect(rig.points[Number(index)]).toEqual(near(x, y));
  expect([rig.eyeR, rig.eyeL]).toEqual([near(120, 140), near(200, 140)]);
  expect(rig.points.slice(68, 87).every(({ y }) => y < 160)).toBe(true);
  // The last eight points go round the border of the photo, clockwise from its top left corner.
  expect(rig.points.slice(87).map(({ x, y }) => `${x},${y}`)).toEqual(
    "0,0 160,0 320,0 320,160 320,320 160,320 0,320 0,160".split(" "),
  );
});

test("a detector that knows no forehead gets one drawn", () => {
  const points = (from: number, to: number) => rig.points.slice(from, to).flatMap(({ x, y }) => [x, y]);
  // The contour runs the other way here, and point 0 must still end up at 70,160. `slice` copies,
  // so `reverse` leaves the shared rig alone.
  const backwards = rig.points
    .slice(0, 17)
    .reverse()
    .flatMap(({ x, y }) => [x, y]);
  const regions = {
    faceContour: backwards,
    leftEye: points(36, 42),
    rightEye: points(42, 48),
    leftEyebrow: points(17, 22),
    rightEyebrow: points(22, 27),
    noseCrest: points(27, 31),
    nose: points(31, 36),
    outerLips: points(48, 60),
    innerLips: points(60, 68),
  };
  const other = FaceRig.fromVision(regions, 320);
  expect(other?.points[0]).toEqual(near(70, 160));
  // The brows are at 113.6 and the chin at 280, so the top is expected near 113.6 - 83.2 = 30.4.
  // The precision of -1 allows less than 5 pixels either way.
  const top = Math.min(...(other?.points.slice(68, 87) ?? []).map(({ y }) => y));
  // Half as far above the brows as the chin lies below them
  expect(top).toBeCloseTo(113.6 - 0.5 * (280 - 113.6), -1);
});

test("what can be no face gives no rig", () => {
  const list = rig.toList();
  expect(FaceRig.fromList(list, 320)?.points).toEqual(rig.points);
  const changed = (index: number, to: unknown) => list.map((one, at) => (at === index ? to : one));
  // A number short, a number too many, an empty place, a number as text, and one that is finite
  // but far outside the photo.
  const wrong = [list.slice(1), [...list, 0], changed(5, null), changed(5, "5"), changed(5, 1e308)];
  for (const one of [...wrong, changed(0, Number.NaN), undefined, {}, new Array(174).fill(160)])
    expect(FaceRig.fromList(one, 320)).toBe(undefined);
  // Coordinates alternate, x at even places and y at odd ones. Here each x is 160, which leaves
  // the contour no width.
  const flat = { face: found.face.map((one, index) => (index % 2 ? one : 160)) };
  const upsideDown = { upperLipTop: found.upperLipTop.map((one, at) => (at % 2 ? 30 : one)) };
  // The right eye becomes the left one moved 24 pixels sideways, where the drawn eyes are 80
  // apart.
  const close = { rightEye: found.leftEye.map((one, at) => (at % 2 ? one : one + 24)) };
  for (const fault of [flat, close, { face: [1, 2] }, { leftEye: [...found.leftEye.slice(1), "x"] }])
    expect(rigOf(fault)).toBe(undefined);
  // Both outer edges of the lips lie at a height of 30, far above the eyes at 140.
  expect(rigOf({ ...upsideDown, lowerLipBottom: upsideDown.upperLipTop })).toBe(undefined);
});

/** An expression in which only these channels move. */
const face = (channels: Record<number, number>) => Array.from({ length: 11 }, (_, at) => channels[at] ?? 0);
/** How far each point has moved, in distances between the eyes. */
function moves(channels: Record<number, number>, ...of: number[]) {
  // Dividing by the distance between the eyes below lets the tests name the very factors in
  // `applyExpression`.
  const moved = applyExpression(rig, face(channels));
  return of.map((index) => {
    const from = rig.points[index];
    const to = moved[index];
    const by = (axis: "x" | "y") => ((to?.[axis] ?? 0) - (from?.[axis] ?? 0)) / rig.eyeDistance;
    return [expect.closeTo(by("x"), 6), expect.closeTo(by("y"), 6)];
  });
}

test("a face moves as its expression says", () => {
  expect(moves({ 0: 1 }, 48, 54, 51, 3)).toEqual([
    [-0.14, -0.16],
    [0.14, -0.16],
    [0, -0.02],
    [0, -0.06],
  ]);
  expect(moves({ 2: 1 }, 8, 6, 57, 62)).toEqual([
    [0, 0.28],
    [0, 0.14],
    [0, 0.26],
    [0, -0.02],
  ]);
  // The inner ends sink by 0.12 + 0.08 = 0.2 and draw together. The outer end gets a fifth of the
  // extra: 0.12 + 0.08 * 0.2 = 0.136.
  expect(moves({ 4: 1 }, 21, 22, 17)).toEqual([
    [0.07, 0.2],
    [-0.07, 0.2],
    [0.07, 0.136],
  ]);
  // Minus a half gives 0.14 * 0.5 = 0.07 outwards, without the pull to the centre that a positive
  // pucker adds.
  expect(moves({ 9: -0.5 }, 48, 54)).toEqual([
    [-0.07, 0],
    [0.07, 0],
  ]);
  // The gap between the lids of each eye, in whole pixels.
  const lids = (channels: Record<number, number>) => {
    const moved = applyExpression(rig, face(channels));
    return [36, 42].map((eye) => Math.round((moved[eye + 4]?.y ?? 0) - (moved[eye + 2]?.y ?? 0)));
  };
  // Raised brows leave the lids alone, so this is the height of an open eye.
  const [open] = lids({ 3: 0.5 });
  // One eye shuts without the other. 0.8 + 0.5 is capped at 1, while the other eye gets just the
  // half, and a negative value opens no eye further.
  expect([lids({ 6: 1 }), lids({ 6: 0.8, 8: 1 }), lids({ 6: -1 })]).toEqual([
    [0, open],
    [0, Math.round((open ?? 0) / 2)],
    [open, open],
  ]);
  // A list of another length is no expression.
  expect(applyExpression(rig, new Array(12).fill(1))).toEqual(rig.points);
  // 0.08 itself still counts as closed, and 1.5 shows no darker than 1 would.
  expect([0.08, 0.5, 1.5].map((by) => 255 * mouthOpening(face({ 2: by })))).toEqual([0, 100, 200]);
  // 180 triangles of three, and no index beyond the last of the 95 points.
  expect([triangles.length, Math.max(...triangles)]).toEqual([540, 94]);
});

const jpeg = jpegHeader(320, 320);
const mask = png(320, 320);
const card: FaceCard = { edge: 320, jpeg, mask, rig };
const setOf = (...moods: [MmFaceMood, FaceCard][]) => encodeFaceSet({ style: "toon", moods: new Map(moods) });

test("a face set is read back as it was written", () => {
  // Written with the happy face first, yet read back with the neutral one first: the order of the
  // map isn't kept.
  const set = decodeFaceSet(setOf(["happy", card], ["neutral", card]));
  expect([...(set?.moods.keys() ?? [])]).toEqual(["neutral", "happy"]);
  expect([set?.style, set?.moods.get("happy")]).toEqual(["toon", card]);
  // A single card, and a plain photo, are sets of one face.
  const plain = { edge: 256, jpeg, mask: undefined, rig: undefined };
  expect(decodeFaceSet(jpeg)).toEqual({ style: "photo", moods: new Map([["neutral", plain]]) });
  expect(decodeFaceSet(encodeFaceCard(card))?.moods.get("neutral")).toEqual(card);
  // The smallest and the largest edge that are accepted. The next test has 63 and 1025 refused.
  const [small, large] = [64, 1024].map((edge) => encodeFaceCard({ ...plain, edge }));
  expect([small, large].map((one) => one && decodeFaceCard(one)?.edge)).toEqual([64, 1024]);
});

test("what is cut, longer, or contradicts itself is no face set", () => {
  const whole = setOf(["neutral", card], ["sad", card]);
  const cuts = [8, 14, 60, 2000, whole.length - 1].map((length) => whole.subarray(0, length));
  // Builds a file by hand: the magic, the header's length in four bytes with the highest first,
  // the header and the rest. The two upper bytes stay 0, so a header must be shorter than 65536
  // bytes.
  const withHeader = (magic: string, header: object | string, rest: Uint8Array) => {
    const text = utf8(typeof header === "string" ? header : JSON.stringify(header));
    return concatBytes(utf8(magic), new Uint8Array([0, 0, text.length >> 8, text.length]), text, rest);
  };
  // What follows the header of a good card: 7 bytes of magic and 4 of length come before it. The
  // object has to give the same JSON as the encoder, or the cut would fall in the wrong place.
  const body = encodeFaceCard(card).subarray(
    11 + JSON.stringify({ v: 2, edge: 320, rig: rig.toList() }).length,
  );
  const cards = [
    { v: 3, edge: 320 },
    { v: 2, edge: 63 },
    { v: 2, edge: 1025 },
    { v: 2, edge: 320, rig: [1] },
    { v: 2, edge: 320, rig: rig.toList().fill(1e308, 0, 1) },
    "[]",
    "{",
  ].map((header) => withHeader("VLMFC2\n", header, body));
  // The last card of the set with the four bytes in front of it, two times over.
  const twice = concatBytes(...[1, 2].map(() => whole.subarray(-encodeFaceCard(card).length - 4)));
  // Two cards follow, so the pairs have the right count and fail by their names: one repeated, one
  // with a capital, and one pair without a neutral face. The empty list has cards that it doesn't
  // name.
  const sets = [["neutral", "neutral"], ["Neutral", "sad"], ["happy", "sad"], []].map((moods) =>
    withHeader("VLMFS1\n", { v: 1, style: "photo", moods }, twice),
  );
  const uneven = setOf(["neutral", card], ["sad", { ...card, mask: undefined }]);
  // The same body under a good header is read, so the cards above fail by their headers alone.
  expect(decodeFaceCard(withHeader("VLMFC2\n", { v: 2, edge: 320 }, body))?.edge).toBe(320);
  for (const wrong of [...cuts, ...cards, ...sets, uneven, concatBytes(whole, utf8("x")), utf8("GIF89a")])
    expect(decodeFaceSet(wrong)).toBe(undefined);
});
