import type { ReactNode } from "react";
import type { Words } from "#ui/language/lang.ts";
import { RowsInSight } from "#ui/lists/rows-in-sight.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./author-list.module.css";

/** Everybody whose Flashes can be watched, in an `AuthorSection` for each kind of news. */
export function AuthorList({ children, testId }: { children: ReactNode; testId: string }) {
  return (
    <div className={styles.list} data-testid={testId}>
      {children}
    </div>
  );
}

interface AuthorSectionProps<Author> {
  label: string;
  authors: readonly Author[];
  keyOf: (author: Author) => string;
  /** An `AuthorLine` of its own for each. */
  children: (author: Author, tabIndex: number) => ReactNode;
}

export function AuthorSection<Author>({ label, authors, keyOf, children }: AuthorSectionProps<Author>) {
  if (authors.length === 0) return null;
  return (
    <section>
      <Text as="h2">{label}</Text>
      <RowsInSight name={label} items={authors} keyOf={keyOf}>
        {children}
      </RowsInSight>
    </section>
  );
}

interface AuthorLineProps {
  /** The author's picture in its ring. */
  ring: ReactNode;
  name: Words;
  note: Words;
  onTap: () => void;
  tabIndex?: number;
  testId: string;
  /** A button of its own, at the end. */
  trailing?: ReactNode;
}

export function AuthorLine({ ring, name, note, onTap, tabIndex, testId, trailing }: AuthorLineProps) {
  return (
    <div className={styles.line}>
      <button type="button" className={styles.row} tabIndex={tabIndex} data-testid={testId} onClick={onTap}>
        {ring}
        <span className={styles.texts}>
          <Text {...worded(name)} as="strong" maxLines={1} />
          <Text {...worded(note)} className={styles.note} />
        </span>
      </button>
      {trailing}
    </div>
  );
}
