import type { ReactNode } from "react";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./labelled.module.css";

/** A field with its name above it. Screen readers have that from the field itself. */
export function Labelled({ label, children }: { label: Words; children: ReactNode }) {
  return (
    <div className={styles.labelled}>
      <Text {...worded(label)} className={styles.label} aria-hidden="true" />
      {children}
    </div>
  );
}
