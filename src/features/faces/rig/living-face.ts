/*
 * Bends the 95 points of a face into an expression, and lists the triangles between them that a
 * photo can be stretched over. `applyExpression` works on a copy of the rig's points and adds one
 * shift after another, each scaled by the distance between the eyes, so a small and a large face
 * move alike. The order counts where a step reads points that earlier ones have moved, as the
 * pucker does. `mouthOpening` reads the same expression separately, for the darkness to paint
 * between the lips.
 */
import type { MmExpr } from "../packs/mm-expr.ts";
import { type FaceRig, meanOf, type Point } from "./face-rig.ts";

/** Where the points of a face lie while it makes such a face. Distances are in those between its eyes. */
export function applyExpression(rig: FaceRig, expr: MmExpr): Point[] {
  // Each point is copied, since the steps below change points in place and the rig has to keep its
  // face at rest.
  const points = rig.points.map(({ x, y }) => ({ x, y }));
  // A list of another length, or one that is all but zero, gives the face at rest.
  if (expr.length !== 11 || expr.every((one) => Math.abs(one) < 1e-6)) return points;
  const unit = rig.eyeDistance;
  const [smile, frown, open, browsUp, browsDown, innerUp, shutR, shutL, halfShut, pucker, wide] =
    expr as readonly number[] as Eleven;
  const at = (index: number) => points[index] as { x: number; y: number };
  function move(index: number, x: number, y: number): void {
    at(index).x += x * unit;
    at(index).y += y * unit;
  }

  // The corners of the mouth, and the lips between them
  const down = -0.16 * smile + 0.13 * frown;
  // Smiling and widening push the corners apart, frowning and puckering pull them together: a
  // smile of 1 alone gives 0.14 eye distances on either side.
  const out = 0.14 * smile - 0.07 * frown + 0.14 * wide - 0.14 * pucker;
  move(48, -out, down);
  move(54, out, down);
  for (const [middle, apart] of [
    [51, -0.02],
    [57, 0.02],
  ] as const)
    for (let step = -2; step <= 2; step++) {
      // It is 1 in the middle of a lip, 2/3 beside it and 1/3 next to the corner, so the corners'
      // pull, weighted by `1 - near`, fades towards the middle.
      const near = 1 - Math.abs(step) / 3;
      // The lower lip runs from right to left.
      const side = middle === 51 ? Math.sign(step) : -Math.sign(step);
      move(middle + step, side * 0.4 * out * (1 - near), 0.35 * down * (1 - near) + apart * smile * near);
    }
  move(60, -0.8 * out, 0.8 * down);
  move(64, 0.8 * out, 0.8 * down);
  // A negative pucker only widens the mouth, through `out`. The slices hold the same point
  // objects, so changing them changes `points`, and the centre is taken before any of them moves.
  if (pucker > 0) {
    const centre = meanOf(points.slice(48, 60));
    for (const point of points.slice(48, 68)) {
      point.x += (centre.x - point.x) * 0.35 * pucker;
      point.y += (centre.y - point.y) * 0.35 * pucker;
    }
  }
  // Opening comes after the pucker, which would otherwise shrink the gap again.
  if (open > 0) {
    for (let index = 55; index <= 59; index++) move(index, 0, 0.26 * open);
    for (let index = 65; index <= 67; index++) move(index, 0, 0.3 * open);
    // The chin, point 8, drops the furthest, and the jaw less to either side: fully open, 8 sinks
    // by 0.28, 6 by 0.14 and 5 by 0.07.
    for (let index = 5; index <= 11; index++) move(index, 0, 0.28 * open * (1 - Math.abs(index - 8) / 4));
    for (let index = 61; index <= 63; index++) move(index, 0, -0.02 * open);
  }
  for (const cheek of [3, 4, 12, 13]) move(cheek, 0, -0.06 * smile);

  // Brows, the top of the nose, and the forehead
  const lower = -0.14 * browsUp + 0.12 * browsDown;
  for (let index = 17; index <= 26; index++) {
    // 0 for the inner ends, 21 and 22, up to 4 for the outer ends, 17 and 26.
    const fromMiddle = index < 22 ? 21 - index : index - 22;
    const inner = [1, 0.6][fromMiddle] ?? 0.2;
    const side = index < 22 ? 1 : -1;
    move(index, 0.07 * browsDown * side, lower + 0.08 * browsDown * inner - 0.16 * innerUp * inner);
  }
  move(27, 0, 0.5 * lower);
  for (const [eye, lid] of [
    [36, shutR],
    [42, shutL],
  ] as const) {
    // Measured before its lids move, and divided by `unit` because `move` multiplies by it again.
    const height = Math.abs(at(eye + 4).y - at(eye + 2).y) / unit;
    // Clamped, so that a lid shut by 0.8 and a full `halfShut` make 1 and not 1.3. At 1 the upper
    // lid covers 0.55 of the height and the lower 0.45, so they meet.
    const shut = Math.min(1, Math.max(0, lid + 0.5 * halfShut));
    for (const upper of [eye + 1, eye + 2]) move(upper, 0, 0.55 * shut * height);
    for (const under of [eye + 4, eye + 5]) move(under, 0, -0.45 * shut * height - 0.025 * smile);
  }
  // The forehead follows the brows by at most 0.3, at its middle point 77, and not at all at its
  // ends, 68 and 86.
  for (let step = 0; step <= 18; step++) move(68 + step, 0, 0.3 * lower * (1 - Math.abs(step - 9) / 9));
  return points;
}

type Eleven = [
  ...[number, number, number, number, number, number],
  ...[number, number, number, number, number],
];

/** How strongly the dark of an open mouth shows, from 0 to 1. */
export function mouthOpening(expr: MmExpr | undefined): number {
  const open = expr?.length === 11 ? (expr[2] ?? 0) : 0;
  // Rounded to steps of 1/255 and never above 200/255: an opening of 0.5 gives 100/255.
  return open > 0.08 ? Math.round(200 * Math.min(1, open)) / 255 : 0;
}

/** The points between which the photo is stretched, three for each triangle. */
export const triangles = new Uint16Array(
  `
  0 1 94  1 2 94  1 36 41  2 1 41  2 3 93  2 49 3  3 4 93  4 5 93  4 48 5  5 6 93  5 48 59  6 5 59
  6 7 92  6 58 7  6 92 93  7 8 92  8 9 92  8 57 9  9 10 92  10 11 91  10 55 11  11 12 91  12 13 91
  12 54 13  13 14 91  14 15 90  14 46 15  14 90 91  15 16 90  16 45 86  16 86 90  18 19 37  18 37 17
  18 70 71  19 18 71  19 38 37  19 73 74  20 19 74  20 75 76  21 20 76  21 22 27  21 38 20  21 77 22
  22 42 27  22 43 42  22 78 23  24 25 44  24 43 23  24 80 81  24 82 83  24 83 25  25 26 44  26 45 44
  26 84 85  27 42 28  29 34 30  29 39 28  31 2 41  31 32 50  31 49 2  32 29 30  32 33 51  32 40 29
  32 51 50  33 32 30  34 33 30  35 14 53  35 34 47  35 52 34  36 1 0  36 37 41  36 68 17  37 36 17
  37 40 41  38 19 20  38 21 39  38 40 37  39 21 27  39 27 28  40 31 41  40 32 31  40 38 39  40 39 29
  42 29 28  42 47 29  43 22 23  43 24 44  43 46 47  43 47 42  45 16 15  45 26 86  45 46 44  46 14 35
  46 35 47  46 43 44  46 45 15  47 34 29  48 4 3  48 60 59  49 31 50  49 48 3  51 33 34  51 62 50
  52 35 53  52 51 34  52 62 51  53 14 13  54 12 11  54 53 13  54 64 53  55 54 11  55 64 54  56 10 9
  56 55 10  56 65 55  57 8 7  57 56 9  58 6 59  58 57 7  58 66 57  60 48 49  60 61 67  60 67 59
  61 49 50  61 60 49  61 62 67  62 61 50  62 63 66  62 66 67  63 52 53  63 62 52  63 64 65  63 65 66
  64 63 53  65 56 66  65 64 55  66 56 57  66 58 67  67 58 59  68 0 94  68 36 0  68 69 17  69 68 94
  69 70 17  69 94 87  70 18 17  70 69 87  71 70 87  72 19 71  72 71 87  73 19 72  73 72 87  74 73 87
  75 20 74  75 74 87  76 75 88  77 21 76  77 76 88  77 78 22  78 77 88  78 79 23  79 78 88  79 80 23
  79 88 89  80 24 23  80 79 89  81 80 89  82 24 81  82 81 89  83 82 89  83 84 25  84 26 25  84 83 89
  85 84 89  86 26 85  86 85 90  88 75 87  90 85 89  92 10 91  94 2 93
`
    .trim()
    .split(/\s+/)
    .map(Number),
);
