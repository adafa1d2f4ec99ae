import type { KeyboardEvent, ReactNode } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Swipeable } from "#ui/gestures/swipeable.tsx";
import styles from "./removable.module.css";

interface RemovableProps {
  remove: () => void;
  /** It can be pulled to the right as well. */
  bothWays?: boolean;
  testId: string;
  children: ReactNode;
}

/** A row of a list that is taken out by a pull to the left, or by the Delete key. */
export function Removable({ remove, bothWays = false, testId, children }: RemovableProps) {
  const swipe = (way: "left" | "right") => ({
    hint: (
      <div className={styles.remove} data-way={way}>
        <Icon name="delete" />
      </div>
    ),
    onSwipe: remove,
  });
  // The cursor goes on to the next row, and a key that is held would take that out too.
  const press = ({ key, repeat, target }: KeyboardEvent) => {
    if (key === "Delete" && !repeat && !(target instanceof HTMLInputElement)) remove();
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the key works from each button of the row
    <div onKeyDown={press}>
      <Swipeable toLeft={swipe("left")} toRight={bothWays ? swipe("right") : undefined} testId={testId}>
        {children}
      </Swipeable>
    </div>
  );
}
