import { type CSSProperties, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { useLang } from "../language/lang-scope.tsx";
import { RowScope, useHeldRow } from "./held-row.tsx";
import styles from "./lists.module.css";
import { type ItemsProps, useCursor } from "./use-cursor.tsx";
import { useLines } from "./use-lines.ts";

interface RowsInSightProps<Item> extends ItemsProps<Item> {
  /** Draws lines between the rows, which begin so far from the edge. */
  dividerIndent?: number;
  /** Each new object scrolls its item into sight. */
  scrollTo?: { readonly item: Item } | undefined;
  /** For a list that grows while somebody reads it: what comes further up doesn't move what they have before them. */
  steady?: boolean;
}

/**
 * A list of any length, with rows of any height, of which only those in sight are drawn. It stands in a `PageScaffold`
 * or in another element that scrolls and has `data-scrolls`, beside whatever else is in there. Tab stops at one row and
 * the arrows lead to the others; that row stays drawn wherever it is, so the cursor is never lost.
 */
export function RowsInSight<Item>({
  name,
  items,
  keyOf,
  dividerIndent,
  scrollTo,
  steady = false,
  children,
}: RowsInSightProps<Item>) {
  const lang = useLang();
  const list = useRef<HTMLUListElement>(null);
  const { stop, listProps, itemProps } = useCursor(list, { items, keyOf });
  const [held, hold] = useHeldRow();
  // Rows that were never drawn are taken to be as high as the first that was. In most lists that is exact.
  const [usualHeight, setUsualHeight] = useState(0);
  const { drawn, totalHeight, page, measure, reveal } = useLines(list, {
    count: items.length,
    height: usualHeight || 64,
    keyAt: useCallback((row: number) => keyOf(items[row] as Item), [items, keyOf]),
    spare: 6,
    kept: stop,
    steady,
    held: held === undefined ? -1 : items.findIndex((item) => keyOf(item) === held),
  });
  useLayoutEffect(() => {
    if (!usualHeight) setUsualHeight(list.current?.querySelector("li")?.offsetHeight ?? 0);
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each request, wherever the item moves later
  useEffect(() => {
    const index = scrollTo ? items.indexOf(scrollTo.item) : -1;
    if (index >= 0) reveal(index);
  }, [scrollTo]);

  return (
    <ul
      ref={list}
      className={styles.rows}
      style={{ height: totalHeight, "--divider-indent": `${dividerIndent ?? 0}px` } as CSSProperties}
      aria-label={lang.say(name)}
      data-divided={dividerIndent !== undefined}
      {...listProps({ ArrowDown: 1, ArrowUp: -1, PageDown: page, PageUp: -page }, reveal)}
    >
      {drawn.map(({ line, top }) => {
        const item = items[line] as Item;
        return (
          <li key={keyOf(item)} ref={measure} data-index={line} style={{ top }} {...itemProps(line)}>
            <RowScope row={keyOf(item)} hold={hold}>
              {children(item, line === stop ? 0 : -1)}
            </RowScope>
          </li>
        );
      })}
    </ul>
  );
}
