/** Between the tiles, in pixels. */
export const tileGap = 10;

/** How many columns of square tiles fill a box best, and their side. Of almost equal layouts, the one with more columns. */
export function fitCallTiles(
  count: number,
  width: number,
  height: number,
  maxSide = Number.POSITIVE_INFINITY,
): { columns: number; side: number } {
  if (count <= 0 || width <= 0 || height <= 0) return { columns: 1, side: 0 };
  const sides = Array.from({ length: count }, (_, index) => {
    const columns = index + 1;
    const rows = Math.ceil(count / columns);
    const across = (width - (columns - 1) * tileGap) / columns;
    const down = (height - (rows - 1) * tileGap) / rows;
    return Math.min(maxSide, Math.max(0, Math.min(across, down)));
  });
  const best = Math.max(...sides);
  const columns = sides.findLastIndex((side) => side >= 0.92 * best) + 1;
  return { columns, side: sides[columns - 1] ?? 0 };
}
