/*
 * Turns a mark into what is drawn for it: markShape derives letters, shape number and colour from
 * the text alone, and glyphPath makes SVG path data of that number.
 */
import { toneHash } from "./marks.ts";

export interface MarkShape {
  readonly letters: string;
  /** Which of eight shapes is drawn. */
  readonly glyph: number;
  /** As CSS writes it. */
  readonly colour: string;
}

const brand = "var(--brand)";
/**
 * Indexed by the lowest three bits of the hash, so four of its eight values give the brand colour.
 */
const colours = [brand, brand, brand, brand, "#f0a73f", "#e94e9c", "#5d3cff", "#00bf78"];

/** How a tag of four letters and a digit is drawn. */
export function markShape(mark: string): MarkShape {
  if (mark.length < 5) return { letters: "????", glyph: 0, colour: brand };
  const letters = mark.slice(0, 4);
  const rest = mark.slice(4);
  // Anything but 1 to 15 digits with an optional sign counts as 0. The lowest three bits pick the
  // shape: "ABCD9" gives 9 & 7 = 1, the square.
  const number = /^[+-]?\d{1,15}$/.test(rest) ? Number(rest) : 0;
  return { letters, glyph: number & 7, colour: colours[toneHash(letters) & 7] ?? brand };
}

/** The outline of a shape in a square of side 1. */
export function glyphPath(glyph: number): string {
  const r = 0.42;
  // Maps offsets from the centre into the unit square: x = 0.7 becomes 0.5 + 0.7 * 0.42 = 0.794.
  const at = (x: number, y: number) => `${round(0.5 + x * r)} ${round(0.5 + y * r)}`;
  const circle = (radius: number) =>
    `M${at(-radius, 0)}a${radius * r} ${radius * r} 0 1 0 ${2 * radius * r} 0a${radius * r} ${radius * r} 0 1 0 ${-2 * radius * r} 0`;
  const closed = (...points: [number, number][]) => `M${points.map(([x, y]) => at(x, y)).join("L")}Z`;
  const sixth = (k: number): [number, number] => {
    const angle = ((k * 60 - 30) * Math.PI) / 180;
    return [0.7 * Math.cos(angle), 0.7 * Math.sin(angle)];
  };
  // The place in this list is the shape number, so another order would redraw existing marks.
  const shapes = [
    () => circle(0.62),
    () => closed([-0.6, -0.6], [0.6, -0.6], [0.6, 0.6], [-0.6, 0.6]),
    () => closed([0, -0.7], [0.7, 0.55], [-0.7, 0.55]),
    () => closed([0, -0.75], [0.75, 0], [0, 0.75], [-0.75, 0]),
    () => closed(...[0, 1, 2, 3, 4, 5].map(sixth)),
    () => circle(0.7) + circle(0.28),
    () => [-0.5, 0, 0.5].map((x) => `M${at(x, -0.6)}L${at(x, 0.6)}`).join(""),
    () => `M${at(-0.8, 0)}Q${at(-0.4, -0.7)} ${at(0, 0)}Q${at(0.4, 0.7)} ${at(0.8, 0)}`,
  ];
  return shapes[glyph & 7]?.() ?? "";
}

function round(value: number): number {
  return Math.round(value * 1e4) / 1e4;
}
