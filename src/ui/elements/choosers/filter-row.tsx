/*
 * Draws a row of filter buttons, and a title that names the filter in use. The row keeps no
 * selection itself: it reports the index of a tapped button through `onSelect`, and marks
 * whichever index the caller passes back as `selected`. The title is separate, so the caller has
 * to give it the matching label.
 */
import type { ReactElement } from "react";
import { useLang } from "../../language/lang-scope.tsx";
import { Fitted } from "../../text/fitted.tsx";
import { Text } from "../../text/text.tsx";
import { GradientText } from "../buttons/gradient.tsx";
import { Icon, type IconName } from "../icons/icon.tsx";
import styles from "./filter-row.module.css";

interface StackedFilterRowProps {
  /**
   * The label is also the React key, so it must be unique within the row.
   */
  items: readonly { label: string; icon: IconName | ReactElement; count: number }[];
  /**
   * Counts from 0. An index outside the list leaves every filter unmarked.
   */
  selected: number;
  /**
   * Also called for the filter that is already selected.
   */
  onSelect: (index: number) => void;
  /**
   * Without labels the name moves into the tip, and screen readers get it with the count, such as
   * "Incoming, 64" when the language leaves the word as it is.
   */
  showLabels?: boolean;
  /** Marks the selected one with a ring in place of a filled circle. */
  ring?: boolean;
  /**
   * With "calls", the second filter gets the test id "calls-1", and its circle "calls-1-ring"
   * while it is selected and `ring` is set.
   */
  keyPrefix?: string;
}

/** Filters beside each other, each with the number of things that it would leave. */
export function StackedFilterRow({
  items,
  selected,
  onSelect,
  showLabels = false,
  ring = false,
  keyPrefix,
}: StackedFilterRowProps) {
  const lang = useLang();
  return (
    <div className={styles.row}>
      {items.map(({ label, icon, count }, index) => {
        const chosen = index === selected;
        const testId = keyPrefix && `${keyPrefix}-${index}`;
        // Held in a capitalised variable because JSX would take a lowercase name for an HTML tag.
        const Label = chosen ? GradientText : Text;
        return (
          <button
            key={label}
            type="button"
            className={styles.filter}
            aria-pressed={chosen}
            aria-label={showLabels ? undefined : [lang.tx(label), count].join(", ")}
            data-tip={showLabels ? undefined : lang.tx(label)}
            data-testid={testId}
            onClick={() => onSelect(index)}
          >
            <span
              className={styles.circle}
              data-ring={ring}
              data-testid={testId && chosen && ring ? `${testId}-ring` : undefined}
            >
              {typeof icon === "string" ? (
                <Icon name={icon} size={22} />
              ) : (
                <span className={styles.view}>{icon}</span>
              )}
            </span>
            {showLabels && (
              <Label className={styles.label} maxLines={1}>
                {label}
              </Label>
            )}
            <span className={styles.count}>{count}</span>
          </button>
        );
      })}
    </div>
  );
}

/** The title of a page that shows only some of what it has, and says which. */
export function FilterTitle({ title, filter }: { title: string; filter: string }) {
  return (
    <Fitted from="start">
      <span className={styles.title}>
        <Text>{title}</Text>: <GradientText>{filter}</GradientText>
      </span>
    </Fitted>
  );
}
