import {
  type ComponentProps,
  type CSSProperties,
  type KeyboardEvent,
  type ReactNode,
  type SyntheticEvent,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import type { Words } from "../language/lang.ts";
import { useLang } from "../language/lang-scope.tsx";
import { unitsFor, withRoom } from "./character-count.ts";
import { isComposing } from "./composing.ts";
import { showCut } from "./show-cut.ts";
import { Text, worded } from "./text.tsx";
import styles from "./text-field.module.css";
import { useCutNotice } from "./use-cut-notice.ts";
import { useOwnHeight } from "./use-own-height.tsx";
import { writeText } from "./write-text.tsx";

interface TextFieldProps {
  /** The field's name for screen readers. */
  name: Words;
  value: string;
  onChange: (text: string) => void;
  /** What the Enter key does here, in place of a new line or the way to the next field. */
  onEnter?: (() => void) | undefined;
  /** Stands there while it is empty. */
  hint?: string | undefined;
  /** An icon before the text. */
  leading?: ReactNode;
  /** Takes the cursor as soon as it is there. */
  autofocus?: boolean;
  minLines?: number;
  /** How far it grows with its text. */
  maxLines?: number;
  /** What doesn't fit is left out, and the user told. */
  maxLength?: number | undefined;
  /** How long a text is, for a field that doesn't count as the disk does: `charactersIn`. */
  lengthOf?: ((text: string) => number) | undefined;
  /** What the field makes of a change, where it doesn't take every sign. The cursor stays where the user writes. */
  limit?: ((old: string, typed: string) => string) | undefined;
  /** While its form is checked, say. It keeps the cursor, which a disabled field would lose. */
  readOnly?: boolean;
  /** Hides what is written. */
  obscure?: boolean;
  /** For codes and the like, which no dictionary knows. */
  plain?: boolean;
  keyboardType?: ComponentProps<"input">["inputMode"];
  capitalization?: "none" | "sentences" | "words" | "characters";
  /** Has no edge, where it stands alone. */
  bare?: boolean;
  /** What is wrong with it. */
  problem?: Words | undefined;
  problemTestId?: string;
  className?: string | undefined;
  testId?: string | undefined;
}

/** A field of a form. */
export function TextField({
  name,
  value,
  onChange,
  onEnter,
  hint,
  leading,
  autofocus = false,
  minLines = 1,
  maxLines = minLines,
  maxLength,
  lengthOf = (text) => text.length,
  limit,
  readOnly = false,
  obscure = false,
  plain = obscure,
  keyboardType = "text",
  capitalization = "none",
  bare = false,
  problem,
  problemTestId,
  className = "",
  testId,
}: TextFieldProps) {
  const lang = useLang();
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);
  const problemId = useId();
  /** The text before the one that is being composed. */
  const before = useRef<string>(undefined);
  const isLimited = limit !== undefined || maxLength !== undefined;
  const tellCut = useCutNotice(onChange);
  const [begun] = useState(value);
  useLayoutEffect(() => {
    if (field.current) writeText(field.current, value);
  });
  useOwnHeight(field, value);
  useEffect(() => {
    if (!autofocus) return;
    field.current?.focus();
    field.current?.setSelectionRange(-1, -1);
  }, [autofocus]);

  function press(event: KeyboardEvent): void {
    if (!onEnter || event.key !== "Enter" || isComposing(event)) return;
    if (event.shiftKey && maxLines > 1) return;
    event.preventDefault();
    onEnter();
  }

  function follow({
    currentTarget,
    nativeEvent,
  }: SyntheticEvent<HTMLInputElement | HTMLTextAreaElement>): void {
    // To cut what is still being composed would break the user's keyboard.
    if (isLimited && !(nativeEvent as InputEvent).isComposing) {
      const old = before.current ?? value;
      const typed = limit?.(old, currentTarget.value) ?? currentTarget.value;
      // A text that is too long already can be shortened step by step.
      const most = maxLength && Math.max(maxLength, lengthOf(old));
      const kept = most === undefined ? typed : withRoom(old, typed, most, lengthOf);
      showCut(currentTarget, kept);
      tellCut({ field: currentTarget, old, typed, kept });
      before.current = undefined;
    }
    onChange(currentTarget.value);
  }

  const common = {
    ref: field,
    className: `${styles.field} ${className}`,
    "aria-label": lang.say(name),
    "aria-invalid": problem !== undefined,
    "aria-describedby": problem === undefined ? undefined : problemId,
    "data-testid": testId,
    "data-bare": bare,
    placeholder: hint && lang.tx(hint),
    // With React's `value`, Ctrl+Z would take back single letters.
    defaultValue: begun,
    // An empty field, and one with an icon in it, go the way of the page.
    dir: value && !leading ? ("auto" as const) : undefined,
    maxLength: maxLength && unitsFor(maxLength),
    readOnly,
    inputMode: keyboardType,
    autoCapitalize: capitalization,
    autoCorrect: plain ? "off" : "on",
    spellCheck: plain ? false : undefined,
    onChange: follow,
    onCompositionStart: () => {
      before.current = value;
    },
    onCompositionEnd: isLimited ? follow : undefined,
    onKeyDown: press,
  };
  const lines = { "--min-lines": minLines, "--max-lines": maxLines } as CSSProperties;
  return (
    <div className={styles.place}>
      {leading && <span className={styles.leading}>{leading}</span>}
      {maxLines > 1 && !obscure ? (
        <textarea {...common} rows={minLines} style={lines} autoComplete="off" />
      ) : (
        // "one-time-code" keeps the browser from offering to save a hidden text as a password.
        <input
          {...common}
          type={obscure ? "password" : "text"}
          autoComplete={obscure ? "one-time-code" : "off"}
        />
      )}
      {problem !== undefined && (
        <Text
          {...worded(problem)}
          as="p"
          id={problemId}
          role="alert"
          className={styles.problem}
          data-testid={problemTestId}
        />
      )}
    </div>
  );
}
