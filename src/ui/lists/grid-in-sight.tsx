import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { useLang } from "../language/lang-scope.tsx";
import styles from "./lists.module.css";
import { type ItemsProps, useCursor } from "./use-cursor.tsx";
import { useLines } from "./use-lines.ts";

interface GridInSightProps<Item> extends ItemsProps<Item> {
  /** There are as many columns as have room for a tile of this width. */
  leastWidth: number;
  /** The height of a tile that is so wide. Without it, tiles are square. */
  heightOf?: (width: number) => number;
  gap?: number;
}

/** Like `RowsInSight`, for tiles: all four arrows lead from one to the next. */
export function GridInSight<Item>({
  name,
  items,
  keyOf,
  leastWidth,
  heightOf = (width) => width,
  gap = 2,
  children,
}: GridInSightProps<Item>) {
  const lang = useLang();
  const grid = useRef<HTMLUListElement>(null);
  const { room, forward } = useRoom(grid);
  const columns = Math.max(1, Math.floor((room + gap) / (leastWidth + gap)));
  const width = room > 0 ? (room + gap) / columns - gap : leastWidth;
  const height = heightOf(width);
  const lineOf = (index: number) => Math.floor(index / columns);

  const { stop, listProps, itemProps } = useCursor(grid, { items, keyOf });
  const count = Math.ceil(items.length / columns);
  const { drawn, totalHeight, page, reveal } = useLines(grid, {
    count,
    height,
    gap,
    spare: 2,
    kept: lineOf(stop),
  });
  const steps = {
    ArrowRight: forward,
    ArrowLeft: -forward,
    ArrowDown: columns,
    ArrowUp: -columns,
    PageDown: page * columns,
    PageUp: -page * columns,
  };

  return (
    <ul
      ref={grid}
      className={styles.grid}
      style={{ height: totalHeight }}
      aria-label={lang.say(name)}
      {...listProps(steps, (index) => reveal(lineOf(index)))}
    >
      {drawn.flatMap(({ line, top }) =>
        items.slice(line * columns, (line + 1) * columns).map((item, column) => {
          const index = line * columns + column;
          const place = { top, insetInlineStart: column * (width + gap), width, height };
          return (
            <li key={keyOf(item)} style={place} {...itemProps(index)}>
              {children(item, index === stop ? 0 : -1)}
            </li>
          );
        }),
      )}
    </ul>
  );
}

/** How wide the grid is, and whether the next tile lies to the right (1) or to the left (-1). */
function useRoom(grid: RefObject<HTMLElement | null>) {
  const [found, setFound] = useState({ room: 0, forward: 1 });
  useLayoutEffect(() => {
    const element = grid.current;
    if (!element) return;
    const look = () => {
      const forward = getComputedStyle(element).direction === "rtl" ? -1 : 1;
      // A hidden grid has no width, and keeps its columns for when it is shown again.
      if (element.clientWidth > 0) setFound({ room: element.clientWidth, forward });
    };
    const sizes = new ResizeObserver(look);
    sizes.observe(element);
    look();
    return () => sizes.disconnect();
  }, [grid]);
  return found;
}
