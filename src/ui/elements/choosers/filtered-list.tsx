import type { ComponentProps, ReactNode } from "react";
import { VelmuraSearchField } from "../../text/search-field.tsx";
import { Text } from "../../text/text.tsx";
import { StackedFilterRow } from "./filter-row.tsx";
import styles from "./filtered-list.module.css";

interface FilteredListProps {
  search: ComponentProps<typeof VelmuraSearchField>;
  filters: ComponentProps<typeof StackedFilterRow>;
  /** Says that nothing is left to show, and why. */
  none: string | undefined;
  /** Stands above the list, and scrolls with it. */
  note: string;
  children: ReactNode;
}

/** A long list below a search and a row of filters, which stay where they are. */
export function FilteredList({ search, filters, none, note, children }: FilteredListProps) {
  return (
    <div className={styles.view}>
      <div className={styles.search}>
        <VelmuraSearchField {...search} />
      </div>
      <StackedFilterRow {...filters} />
      {none === undefined ? (
        <div className={styles.scroller} data-scrolls>
          <Text as="p" className={styles.note}>
            {note}
          </Text>
          {children}
        </div>
      ) : (
        <Text className={styles.none}>{none}</Text>
      )}
    </div>
  );
}
