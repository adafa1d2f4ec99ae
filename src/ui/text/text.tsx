import type { CSSProperties, HTMLAttributes, ReactElement } from "react";
import { partsOf, type Slot, type Words } from "../language/lang.ts";
import { useLang } from "../language/lang-scope.tsx";
import { textBlock, withoutPiles } from "./heavy-text.ts";
import styles from "./text.module.css";

export interface TextProps extends Omit<HTMLAttributes<HTMLElement>, "children"> {
  /**
   * One whole string, since no pack knows the halves of a sentence. Elements are kept as they are, each `Text`
   * among them with its own look-up.
   */
  children: string | ReactElement | ReactElement[];
  /** For what people wrote and named: it is shown as it is. */
  verbatim?: boolean;
  /** What people wrote, for the slots of the text: `<Text slots={[name]}>{"Call {0}?"}</Text>`. */
  slots?: readonly Slot[];
  as?: "span" | "p" | "div" | "h1" | "h2" | "h3" | "strong" | "em" | "label" | "li" | "dt" | "dd" | "time";
  /** Cuts what is longer with an ellipsis. */
  maxLines?: number;
  /** What a screen reader says in place of the text. */
  label?: string;
  /** Lets the user select and copy it. By default no text can be selected. */
  selectable?: boolean;
}

/** More characters than a line can hold in any window. */
const longestLine = 2000;
/** In characters. What is longer is set in blocks. */
const longestWhole = 10_000;

/** Every text of the application, in the language in use. */
export function Text({
  children,
  verbatim,
  slots = [],
  as: Tag = "span",
  maxLines,
  label,
  selectable,
  ...rest
}: TextProps) {
  const lang = useLang();
  const look = (text: string) =>
    withoutPiles(verbatim ? text : lang.tx(text, ...slots)).slice(0, maxLines && maxLines * longestLine);
  const text = typeof children === "string" ? look(children) : children;
  // An ellipsis needs the lines of one block.
  const shown = typeof text === "string" && maxLines === undefined ? inBlocks(text) : text;
  return (
    <Tag data-selectable={selectable} {...rest} {...clamped(maxLines, rest)}>
      {label === undefined ? (
        shown
      ) : (
        <span className={styles.labelled}>
          <span aria-hidden="true">{shown}</span>
          <span className={styles.spoken}>{look(label)}</span>
        </span>
      )}
    </Tag>
  );
}

function inBlocks(text: string): string | ReactElement[] {
  if (text.length <= longestWhole) return text;
  return Array.from(text.matchAll(textBlock), ({ 0: block, index }) => (
    <span key={index} className={styles.block}>
      {block}
    </span>
  ));
}

/** For a text that was handed on: `<Text {...worded(title)} as="h2" />`. */
export function worded(words: Words): Pick<TextProps, "slots"> & { children: string } {
  const [children, ...slots] = partsOf(words);
  return { children, slots };
}

function clamped(maxLines: number | undefined, { className = "", style }: Partial<TextProps>) {
  if (maxLines === undefined) return {};
  if (maxLines === 1) return { className: `${styles.line} ${className}` };
  return {
    className: `${styles.lines} ${className}`,
    style: { ...style, "--lines": maxLines } as CSSProperties,
  };
}
