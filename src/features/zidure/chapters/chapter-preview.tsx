/*
 * Shows the shortened beginning of a long post, with a row below it for what the card leaves out.
 * The row has a button when the text was cut, and a count when there are at least two sections;
 * with neither, it is absent. A tap on the text and the button both call the same handler.
 */
import { useMemo } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoMarkdown } from "../text/echo-markdown.tsx";
import styles from "./chapters.module.css";
import { EchoSection } from "./sections.ts";

interface EchoChapterPreviewProps {
  text: string;
  postedAt: number;
  /** Leads to the whole text. */
  onOpen?: (() => void) | undefined;
}

/** A long post in a feed: its beginning, and how much there is of it. */
export function EchoChapterPreview({ text, postedAt, onOpen }: EchoChapterPreviewProps) {
  // Sections are counted in the whole text, not in the part shown, so the number can exceed the
  // headings on the card. It stops at 200, where the parser does.
  const { cut, sections, shown } = useMemo(
    () => ({ ...EchoSection.preview(text), sections: EchoSection.of(text).length }),
    [text],
  );
  return (
    <div>
      <EchoMarkdown text={shown} size={15.5} onTap={onOpen} linkify postedAt={postedAt} />
      {(cut || sections > 1) && (
        <div className={styles.more}>
          {cut && (
            <button type="button" className={styles.read} data-testid="chapter-read" onClick={onOpen}>
              <Text>Read the Chapter</Text>
            </button>
          )}
          {sections > 1 && (
            <span className={styles.sections} data-testid="chapter-count">
              <Icon name="toc" size={16} />
              <Text>Sections</Text>
              <Text verbatim>{`· ${sections}`}</Text>
            </span>
          )}
        </div>
      )}
    </div>
  );
}
