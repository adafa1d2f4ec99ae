import type { ReactNode } from "react";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./step.module.css";

interface V4StepProps {
  title: string;
  help: Words;
  children: ReactNode;
  /** The way on, which stays in sight. */
  end: ReactNode;
  testId?: string;
}

/** One thing that a newcomer to the public side decides. */
export function V4Step({ title, help, children, end, testId }: V4StepProps) {
  return (
    <div className={styles.step}>
      <div className={styles.content} data-scrolls>
        <Text as="h1">{title}</Text>
        <Text {...worded(help)} as="p" className={styles.help} data-testid={testId && `${testId}-help`} />
        {children}
      </div>
      <div className={styles.end}>{end}</div>
    </div>
  );
}
