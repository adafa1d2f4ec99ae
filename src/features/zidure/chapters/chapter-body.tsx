/*
 * Draws a long post with a list of its sections above it. The headings found in the text carry
 * offsets, and these cut the same text into an intro and one block for each heading, which are
 * rendered apart. A click on an entry scrolls to the block with the same index, so the list and
 * the blocks must come from one array in one order. A text with fewer than two headings is drawn
 * whole, without a list.
 */
import { type CSSProperties, useMemo, useRef } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import styles from "./chapters.module.css";
import { EchoSection } from "./sections.ts";

interface EchoChapterBodyProps {
  text: string;
  size?: number;
  /** Has its hashtags and mentions lead to their pages. */
  linkify?: boolean;
  postedAt: number;
  testId?: string;
}

/** A long post as a whole, below the list of its sections. */
export function EchoChapterBody({
  text,
  size = 15,
  linkify = false,
  postedAt,
  testId,
}: EchoChapterBodyProps) {
  const parts = useRef<HTMLDivElement>(null);
  const sections = useMemo(() => EchoSection.of(text), [text]);
  const how = { size, linkify, postedAt };
  const lang = useLang();
  // Stays below the hooks, since React needs them called in the same order whether there is a list
  // or not.
  if (sections.length < 2)
    return (
      <div data-testid={testId}>
        <EchoMarkdown text={text} {...how} />
      </div>
    );

  function go(index: number): void {
    const calm = matchMedia("(prefers-reduced-motion: reduce)").matches;
    // The box holds nothing but the sections, so child 0 belongs to heading 0. With the intro
    // inside it, each click would land one block too early.
    parts.current?.children[index]?.scrollIntoView({ behavior: calm ? "auto" : "smooth", block: "start" });
  }

  // Empty when the first heading opens the text, and then nothing is drawn for it. In "Hi\n# A\n#
  // B" the first offset is 3, which leaves "Hi".
  const intro = text.slice(0, sections[0]?.offset).trim();
  return (
    <div className={styles.chapter} data-testid={testId}>
      <nav className={styles.contents} aria-label={lang.tx("Sections")} data-testid="chapter-sections">
        <span className={styles.sections}>
          <Icon name="toc" size={16} />
          <Text as="strong">Sections</Text>
        </span>
        {sections.map(({ level, offset, title }, index) => (
          <button
            key={offset}
            type="button"
            className={styles.entry}
            style={{ "--level": level } as CSSProperties}
            data-level={level}
            data-testid={`chapter-section-${index}`}
            onClick={() => go(index)}
          >
            <Text verbatim maxLines={2}>
              {title}
            </Text>
            <Icon name="chevronRight" size={18} />
          </button>
        ))}
      </nav>
      {intro && <EchoMarkdown text={intro} {...how} />}
      <div ref={parts}>
        {sections.map(({ offset }, index) => (
          <section key={offset} className={styles.section}>
            <EchoMarkdown text={text.slice(offset, sections[index + 1]?.offset).trimEnd()} {...how} />
          </section>
        ))}
      </div>
    </div>
  );
}
