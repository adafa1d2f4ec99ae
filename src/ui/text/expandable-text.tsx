import { useId, useLayoutEffect, useRef, useState } from "react";
import { Icon } from "../elements/icons/icon.tsx";
import type { Words } from "../language/lang.ts";
import { useLang } from "../language/lang-scope.tsx";
import styles from "./expandable-text.module.css";
import { Text } from "./text.tsx";

interface ExpandableTextProps {
  text: Words;
  className?: string | undefined;
}

/** An explanation that shows its first lines, and the rest when somebody wants to know. */
export function ExpandableText({ text, className = "" }: ExpandableTextProps) {
  const said = useLang().say(text);
  const row = useRef<HTMLDivElement>(null);
  const id = useId();
  const [long, setLong] = useState(false);
  const [open, setOpen] = useState(false);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text is longer or shorter
  useLayoutEffect(() => {
    if (!row.current) return;
    const box = row.current;
    const observer = new ResizeObserver(() => setLong(isLonger(box)));
    observer.observe(box);
    return () => observer.disconnect();
  }, [said]);

  return (
    <div ref={row} className={`${styles.row} ${className}`} data-long={long} data-open={open}>
      <Text
        verbatim
        id={id}
        // The button carries the same text, so screen readers would read it twice.
        aria-hidden={long}
        className={styles.text}
        data-testid="expandable-text"
      >
        {said}
      </Text>
      {long && (
        <button type="button" aria-labelledby={id} aria-expanded={open} onClick={() => setOpen(!open)}>
          <span className={styles.chevron} data-testid="expandable-chevron">
            <Icon name="expandMore" size={22} />
          </span>
        </button>
      )}
    </div>
  );
}

/**
 * Whether the text overflows. Always measured collapsed and with its chevron, so that the result doesn't depend on
 * itself.
 */
function isLonger(row: HTMLElement): boolean {
  const { long, open } = row.dataset;
  Object.assign(row.dataset, { long: "true", open: "false" });
  const text = row.firstElementChild;
  const longer = text !== null && text.scrollHeight > text.clientHeight + 1;
  Object.assign(row.dataset, { long, open });
  return longer;
}
