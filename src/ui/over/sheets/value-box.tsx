import { useLayoutEffect, useRef } from "react";
import type { PageProps } from "#core/pages.ts";
import { Icon } from "../../elements/icons/icon.tsx";
import { useLang } from "../../language/lang-scope.tsx";
import { Text } from "../../text/text.tsx";
import type { Place } from "../place.ts";
import { lastWasKey } from "../popups/last-press.tsx";
import { showVelmuraSheet } from "./sheets.tsx";
import styles from "./value-box.module.css";

interface ValueBoxProps {
  /** Where the list opens. In a sheet, pass the place of what opened that: from its own, the list would be half empty. */
  here: Place;
  title: string;
  value: number;
  /** In rising order. */
  options: readonly number[];
  labelOf: (option: number) => string;
  onPicked: (option: number) => void;
  testId?: string;
}

/** Shows one part of a date or a time, and opens a list of what else it may be. */
export function ValueBox({ here, labelOf, onPicked, options, testId, title, value }: ValueBoxProps) {
  const lang = useLang();
  async function pick(): Promise<void> {
    const current = options.findLast((option) => option <= value) ?? options[0] ?? value;
    const picked = await showVelmuraSheet<PickerProps, number>(
      here,
      Picker,
      { options, labelOf, current },
      { title },
    );
    if (picked !== undefined) onPicked(picked);
  }
  return (
    <button
      type="button"
      className={styles.box}
      aria-haspopup="dialog"
      aria-label={[lang.tx(title), lang.tx(labelOf(value))].join(": ")}
      data-testid={testId}
      onClick={pick}
    >
      <Text maxLines={1}>{labelOf(value)}</Text>
    </button>
  );
}

interface PickerProps {
  options: readonly number[];
  labelOf: (option: number) => string;
  current: number;
}

function Picker({ options, labelOf, current, close }: PickerProps & PageProps<number>) {
  const chosen = useRef<HTMLButtonElement>(null);
  useLayoutEffect(() => {
    const row = chosen.current;
    // Scrolls the chosen option to third from the top.
    row?.parentElement?.scrollTo({ top: row.offsetTop - 2 * row.offsetHeight });
    row?.focus({ focusVisible: lastWasKey(), preventScroll: true });
  }, []);
  return (
    <div className={styles.options}>
      {options.map((option) => (
        <button
          key={option}
          ref={option === current ? chosen : undefined}
          type="button"
          className={styles.option}
          aria-current={option === current}
          onClick={() => close(option)}
        >
          <Text>{labelOf(option)}</Text>
          {option === current && <Icon name="check" size={20} />}
        </button>
      ))}
    </div>
  );
}
