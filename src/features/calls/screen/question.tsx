/*
 * Frames a question with an icon and a heading, and leaves the answers to `children`.
 */
import { type ReactNode, useId } from "react";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { noClickYet } from "#ui/gestures/no-click-yet.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./call-parts.module.css";

interface QuestionProps {
  look: "brand" | "danger";
  icon: IconName;
  title: Words;
  children: ReactNode;
}

/** Something that somebody on a call waits for an answer to. */
export function Question({ look, icon, title, children }: QuestionProps) {
  // Ties the section to its own heading, so its accessible name is the title. A fixed id would
  // clash as soon as two questions were open together.
  const id = useId();
  return (
    <section ref={noClickYet} className={styles.question} data-look={look} aria-labelledby={id}>
      <div className={styles.title}>
        <Icon name={icon} size={20} />
        <Text as="h2" id={id} maxLines={2} {...worded(title)} />
      </div>
      {children}
    </section>
  );
}
