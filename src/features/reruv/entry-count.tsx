/*
 * Draws a count as a bare number, with the full wording as its label; an undefined count draws
 * nothing, whereas zero is still shown.
 */
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./reruv.module.css";

export function EntryCount({ count, testId }: { count: number | undefined; testId?: string }) {
  const lang = useLang();
  if (count === undefined) return null;
  const label = lang.tx(count === 1 ? "{0} message" : "{0} messages", count);
  return (
    <Text verbatim className={styles.count} label={label} data-testid={testId}>
      {String(count)}
    </Text>
  );
}
