import { asObject } from "#core/json.ts";

export interface Point {
  readonly x: number;
  readonly y: number;
}

export interface Bounds {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** What a rig is stored as has only the points of the face. Those of the frame follow from the edge. */
const facePoints = 87;

/**
 * The points of a face in the pixels of a square picture, which the photo is stretched between. "Left" is the picture's.
 *
 * | points | of |
 * |---|---|
 * | 0–16 | the jaw; 8 is the chin |
 * | 17–21, 22–26 | the brows |
 * | 27–30, 31–35 | the bridge of the nose, and below it |
 * | 36–41, 42–47 | the eyes: a corner, the upper lid, the other corner, the lower lid |
 * | 48–59, 60–67 | the lips, outside and inside: from the left corner over the top |
 * | 68–86 | the forehead |
 * | 87–94 | the frame of the picture |
 */
export class FaceRig {
  private constructor(
    readonly points: readonly Point[],
    /** The side of the picture. */
    readonly edge: number,
  ) {}

  /** From what a detector with face contours has found. */
  static fromMlKit(map: unknown, edge: number): FaceRig | undefined {
    const contour = contoursIn(map);
    const face = contour("face");
    const upperLip = contour("upperLipTop");
    const lowerLip = contour("lowerLipBottom");
    const eyes = [contour("leftEye"), contour("rightEye")];
    const brows = [contour("leftEyebrowTop"), contour("rightEyebrowTop")];
    const bridge = contour("noseBridge");
    const bottom = contour("noseBottom");
    const lengths = [
      [12, face],
      [4, ...eyes, upperLip, lowerLip],
      [3, ...brows],
      [2, bridge, bottom],
    ] as const;
    if (!areLongEnough(lengths)) return undefined;
    const halves = splitOval(face);
    if (!halves) return undefined;
    return assemble(edge, {
      jaw: resampleOpen(halves.jaw, 17),
      forehead: resampleOpen(halves.upper, 21).slice(1, -1),
      outerLips: [...upperLip, ...lowerLip.toReversed()],
      innerLips: [...contour("upperLipBottom"), ...contour("lowerLipTop").toReversed()],
      eyes,
      brows,
      bridge,
      bottom,
    });
  }

  /** Makes a rig from what a detector with face regions has found, which has no forehead. */
  static fromVision(map: unknown, edge: number): FaceRig | undefined {
    const region = contoursIn(map);
    const face = region("faceContour");
    const eyes = [region("leftEye"), region("rightEye")];
    const brows = [region("leftEyebrow"), region("rightEyebrow")];
    const bridge = region("noseCrest");
    const nose = region("nose");
    const outerLips = region("outerLips");
    const innerLips = region("innerLips");
    const lengths = [
      [7, face],
      [6, outerLips],
      [4, ...eyes, innerLips],
      [3, ...brows, nose],
      [2, bridge],
    ] as const;
    if (!areLongEnough(lengths)) return undefined;
    const jaw = resampleOpen(leftToRight(face), 17);
    const sorted = nose.toSorted((a, b) => a.x - b.x);
    const low = sorted.filter(({ y }) => y >= at(bridge, -1).y - 0.02 * edge);
    return assemble(edge, {
      jaw,
      outerLips,
      innerLips,
      eyes,
      brows,
      bridge,
      bottom: low.length < 2 ? sorted : low,
      forehead: foreheadAbove(jaw, meanOf(brows.flat()).y),
    });
  }

  /** From its stored form. A rig that no detector would give could draw anything, so it is none. */
  static fromList(list: unknown, edge: number): FaceRig | undefined {
    if (!Array.isArray(list) || list.length !== 2 * facePoints) return undefined;
    if (!list.every((one) => typeof one === "number")) return undefined;
    return FaceRig.of(pairsOf(list), edge);
  }

  /** Nothing when these points of a face can't be one. */
  static of(face: readonly Point[], edge: number): FaceRig | undefined {
    const rig = new FaceRig([...face, ...frameOf(edge)], edge);
    const { eyeDistance, eyeL, eyeR, points } = rig;
    const mouth = at(points, 48).y;
    const isNear = (one: number) => one >= -0.5 * edge && one <= 1.5 * edge;
    const isFace = eyeDistance >= 0.08 * edge && eyeR.y <= mouth && eyeL.y <= mouth;
    return isFace && points.every(({ x, y }) => isNear(x) && isNear(y)) ? rig : undefined;
  }

  toList(): number[] {
    return this.points.slice(0, facePoints).flatMap(({ x, y }) => [x, y]);
  }

  /** The points of this face in a picture that is so many times as large. */
  scaled(by: number): FaceRig {
    return new FaceRig(
      this.points.map(({ x, y }) => ({ x: x * by, y: y * by })),
      this.edge * by,
    );
  }

  /** The face's own right eye, which is on the left of the picture. */
  get eyeR(): Point {
    return meanOf(this.points.slice(36, 42));
  }

  get eyeL(): Point {
    return meanOf(this.points.slice(42, 48));
  }

  get eyeDistance(): number {
    return Math.max(1, distance(this.eyeL, this.eyeR));
  }

  /** The outline of the face: the jaw, and back over the forehead. */
  get oval(): Point[] {
    return [...this.points.slice(0, 17), ...this.points.slice(68, facePoints).toReversed()];
  }

  get ovalBounds(): Bounds {
    const xs = this.oval.map(({ x }) => x);
    const ys = this.oval.map(({ y }) => y);
    const left = Math.min(...xs);
    const top = Math.min(...ys);
    return { left, top, width: Math.max(...xs) - left, height: Math.max(...ys) - top };
  }
}

interface Parts {
  jaw: Point[];
  forehead: Point[];
  bridge: Point[];
  bottom: Point[];
  outerLips: Point[];
  innerLips: Point[];
  /** In any order: detectors disagree on which is the left one. */
  eyes: Point[][];
  brows: Point[][];
}

function assemble(edge: number, parts: Parts): FaceRig | undefined {
  const fromLeft = (pair: Point[][]) => pair.toSorted((a, b) => meanOf(a).x - meanOf(b).x);
  const face = [
    ...parts.jaw,
    ...fromLeft(parts.brows).flatMap((brow) => resampleOpen(leftToRight(brow), 5)),
    ...resampleOpen(parts.bridge, 4),
    ...resampleOpen(parts.bottom, 5),
    ...fromLeft(parts.eyes).flatMap((eye) => resampleClosed(eye, 6)),
    ...resampleClosed(parts.outerLips, 12),
    ...resampleClosed(parts.innerLips, 8),
    ...parts.forehead,
  ];
  return FaceRig.of(face, edge);
}

/** The jaw and the rest of an outline, both from left to right. */
function splitOval(face: readonly Point[]): { jaw: Point[]; upper: Point[] } | undefined {
  const indexOf = (fits: (one: number, best: number) => boolean) =>
    face.reduce((best, { x }, index) => (fits(x, at(face, best).x) ? index : best), 0);
  const left = indexOf((one, best) => one < best);
  const right = indexOf((one, best) => one > best);
  if (left === right) return undefined;
  const walk = (from: number, to: number) => {
    const length = ((to - from + face.length) % face.length) + 1;
    return Array.from({ length }, (_, step) => at(face, (from + step) % face.length));
  };
  const a = walk(left, right);
  const b = walk(right, left).reverse();
  return meanOf(a).y >= meanOf(b).y ? { jaw: a, upper: b } : { jaw: b, upper: a };
}

/** Half an ellipse over the ends of the jaw, as high above the brows as half the way from them to the chin. */
function foreheadAbove(jaw: readonly Point[], brows: number): Point[] {
  const start = at(jaw, 0);
  const end = at(jaw, 16);
  const top = brows - 0.5 * (at(jaw, 8).y - brows);
  const centre = middle(start, end);
  const wide = (end.x - start.x) / 2;
  const high = Math.max(1, centre.y - top);
  return Array.from({ length: 19 }, (_, index) => {
    const turn = Math.PI + (Math.PI * (index + 1)) / 20;
    return { x: centre.x + wide * Math.cos(turn), y: centre.y + high * Math.sin(turn) };
  });
}

/** So many points at equal distances along a line. */
function resampleOpen(line: readonly Point[], count: number): Point[] {
  if (line.length < 2) return Array.from({ length: count }, () => line[0] ?? origin);
  const lengths = [0];
  for (const [index, point] of line.slice(1).entries())
    lengths.push((lengths[index] ?? 0) + distance(at(line, index), point));
  const whole = lengths.at(-1) ?? 0;
  return Array.from({ length: count }, (_, sample) => {
    const along = (whole * sample) / (count - 1);
    const found = lengths.findIndex((length, index) => index > 0 && along <= length);
    const to = found < 0 ? line.length - 1 : found;
    const before = lengths[to - 1] ?? 0;
    const after = lengths[to] ?? 0;
    const share = after > before ? Math.min(1, Math.max(0, (along - before) / (after - before))) : 0;
    return between(at(line, to - 1), at(line, to), share);
  });
}

/** So many points of an outline at equal angles around its middle, from the left over the top. */
function resampleClosed(outline: readonly Point[], count: number): Point[] {
  if (outline.length < 3) return Array.from({ length: count }, () => outline[0] ?? origin);
  const centre = meanOf(outline);
  const around = outline
    .map(({ x, y }) => ({
      angle: Math.atan2(y - centre.y, x - centre.x),
      radius: Math.hypot(x - centre.x, y - centre.y),
    }))
    .sort((a, b) => a.angle - b.angle);
  const radiusAt = (angle: number) => {
    for (const [index, a] of around.entries()) {
      const b = around[(index + 1) % around.length] ?? a;
      const to = a.angle > b.angle ? b.angle + 2 * Math.PI : b.angle;
      const here = angle < a.angle ? angle + 2 * Math.PI : angle;
      if (here > to) continue;
      const share = to > a.angle ? (here - a.angle) / (to - a.angle) : 0;
      return a.radius + (b.radius - a.radius) * share;
    }
    return around[0]?.radius ?? 0;
  };
  return Array.from({ length: count }, (_, sample) => {
    const turn = (2 * Math.PI * sample) / count + Math.PI;
    const angle = turn > Math.PI ? turn - 2 * Math.PI : turn;
    const radius = radiusAt(angle);
    return { x: centre.x + radius * Math.cos(angle), y: centre.y + radius * Math.sin(angle) };
  });
}

/** Reads what a detector has found under a name, which is nothing when any of it isn't a number. */
function contoursIn(map: unknown): (name: string) => Point[] {
  const found = asObject(map) ?? {};
  return (name) => {
    const list = found[name];
    return Array.isArray(list) && list.every((one) => typeof one === "number") ? pairsOf(list) : [];
  };
}

function pairsOf(list: readonly number[]): Point[] {
  return Array.from({ length: list.length >> 1 }, (_, index) => ({
    x: list[2 * index] ?? 0,
    y: list[2 * index + 1] ?? 0,
  }));
}

function areLongEnough(lengths: readonly (readonly [least: number, ...of: Point[][]])[]): boolean {
  return lengths.every(([least, ...contours]) => contours.every(({ length }) => length >= least));
}

function frameOf(edge: number): Point[] {
  const half = edge / 2;
  const sides = [
    [0, 0],
    [half, 0],
    [edge, 0],
    [edge, half],
    [edge, edge],
    [half, edge],
    [0, edge],
    [0, half],
  ] as const;
  return sides.map(([x, y]) => ({ x, y }));
}

const origin: Point = { x: 0, y: 0 };

const leftToRight = (line: readonly Point[]) =>
  at(line, 0).x > at(line, -1).x ? line.toReversed() : [...line];

const distance = (a: Point, b: Point) => Math.hypot(a.x - b.x, a.y - b.y);

const between = (a: Point, b: Point, share: number): Point => ({
  x: a.x + (b.x - a.x) * share,
  y: a.y + (b.y - a.y) * share,
});

const middle = (a: Point, b: Point) => between(a, b, 0.5);

export function meanOf(points: readonly Point[]): Point {
  const sum = (of: (point: Point) => number) => points.reduce((all, point) => all + of(point), 0);
  return { x: sum(({ x }) => x) / points.length, y: sum(({ y }) => y) / points.length };
}

function at(points: readonly Point[], index: number): Point {
  return points.at(index) ?? origin;
}
