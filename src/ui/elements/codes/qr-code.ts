import encodeQR from "qr";
import { type Colour, css } from "../../theme/colour.ts";
import type { Pen } from "../../theme/painting.tsx";

/**
 * Fills a square of this many pixels with the code of a text, and gives the number of cells along its side. Cameras
 * only find it with four cells of white around it.
 */
export function paintVelmuraQr(pen: Pen, width: number, text: string, colour: Colour): number {
  const cells = qrCells(text);
  const cell = width / cells.length;
  // On whole pixels and a little into the next cell, so that no seams show.
  const span = (index: number) => {
    const from = Math.round(index * cell);
    return [from, Math.round(index * cell + cell + 0.5) - from] as const;
  };
  pen.fillStyle = css(colour);
  for (const [row, line] of cells.entries()) {
    const [y, height] = span(row);
    for (const [column, dark] of line.entries()) {
      const [x, width] = span(column);
      if (dark) pen.fillRect(x, y, width, height);
    }
  }
  return cells.length;
}

function qrCells(text: string): boolean[][] {
  const framed = encodeQR(text, "raw", { ecc: "medium", encoding: "byte", border: 1 });
  return framed.slice(1, -1).map((line) => line.slice(1, -1));
}
