/*
 * Draws a button for each entry of `of`, waits for what its function gives, and lists the answers
 * below in the order they arrive.
 */
import { useState } from "react";
import { Text } from "../text/text.tsx";
import styles from "./kit.module.css";

/** Buttons that open something, and what came of it. */
export function Openers({ of }: { of: Record<string, () => unknown> }) {
  const [answers, setAnswers] = useState<unknown[]>([]);
  async function open(one: () => unknown): Promise<void> {
    const answer = await one();
    // Several may be open at once, so this adds to the latest list, not to the one from the click.
    if (answer !== undefined) setAnswers((before) => [...before, answer]);
  }
  return (
    <div className={styles.row}>
      {Object.entries(of).map(([label, one]) => (
        <button key={label} type="button" className={styles.opener} onClick={() => open(one)}>
          <Text>{label}</Text>
        </button>
      ))}
      {answers.length > 0 && <output>{answers.join(", ")}</output>}
    </div>
  );
}
