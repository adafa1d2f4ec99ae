/*
 * Shows one list and one grid over the same ten thousand numbers, each in a scroller of its own
 * marked `data-scrolls`, by which `RowsInSight` finds what it scrolls in. Rows take one, two or
 * three lines of text in turn, so their heights can't be told beforehand.
 */
import kit from "../kit/kit.module.css";
import { Text } from "../text/text.tsx";
import { GridInSight } from "./grid-in-sight.tsx";
import styles from "./lists.kit.module.css";
import { RowsInSight } from "./rows-in-sight.tsx";

/**
 * Made once, outside the component, because `RowsInSight` lays out all its lines anew whenever
 * `items` or `keyOf` is another object.
 */
const numbers = Array.from({ length: 10_000 }, (_, index) => index + 1);

export function LongLists() {
  return (
    <div className={kit.columns}>
      <div className={styles.scroller} data-scrolls>
        <RowsInSight name="Rows" items={numbers} keyOf={String} dividerIndent={12}>
          {(number, tabIndex) => (
            <button type="button" className={styles.row} tabIndex={tabIndex}>
              <Text verbatim>{`Row ${number}${"\nand a line more".repeat((number - 1) % 3)}`}</Text>
            </button>
          )}
        </RowsInSight>
      </div>
      <div className={styles.scroller} data-scrolls>
        <GridInSight name="Tiles" items={numbers} keyOf={String} leastWidth={96}>
          {(number, tabIndex) => (
            <button type="button" className={styles.tile} tabIndex={tabIndex}>
              {number}
            </button>
          )}
        </GridInSight>
      </div>
    </div>
  );
}
