import { type KeyboardEvent, type Ref, useEffect, useImperativeHandle, useRef, useState } from "react";
import { Icon } from "../elements/icons/icon.tsx";
import type { Words } from "../language/lang.ts";
import { useLang } from "../language/lang-scope.tsx";
import { isComposing } from "./composing.ts";
import styles from "./search-field.module.css";

/** More than anybody looks for. A whole book from the clipboard would be compared with each name, and stop the window for minutes. */
const longest = 1000;

interface VelmuraSearchFieldProps {
  hint: Words;
  value: string;
  onChange: (text: string) => void;
  onSubmit?: (text: string) => void;
  /** Takes the cursor as soon as it is there. */
  autofocus?: boolean;
  testId?: string;
  ref?: Ref<HTMLInputElement>;
}

/** The one search input of the application. */
export function VelmuraSearchField({
  hint,
  value,
  onChange,
  onSubmit,
  autofocus = false,
  testId,
  ref,
}: VelmuraSearchFieldProps) {
  const lang = useLang();
  const input = useRef<HTMLInputElement>(null);
  // Whoever keeps the text in the application gives it back with the next frame. Until then, letters would be lost.
  const [typed, setTyped] = useState(value);
  const [given, setGiven] = useState(value);
  if (value !== given) {
    setGiven(value);
    setTyped(value);
  }
  useImperativeHandle(ref, () => input.current as HTMLInputElement);
  useEffect(() => {
    if (autofocus) input.current?.focus();
  }, [autofocus]);

  function write(text: string): void {
    setTyped(text);
    onChange(text);
  }

  function press(event: KeyboardEvent): void {
    if (isComposing(event)) return;
    if (event.key === "Enter") onSubmit?.(typed);
    if (event.key !== "Escape" || typed === "") return;
    // The first Escape only empties the field. The next one closes the page or the sheet.
    event.stopPropagation();
    event.preventDefault();
    clear();
  }

  function clear(): void {
    write("");
    input.current?.focus();
  }

  return (
    <div className={styles.box} data-testid="search-box">
      <Icon name="search" size={20} />
      <input
        ref={input}
        type="search"
        enterKeyHint="search"
        autoCorrect="off"
        autoComplete="off"
        placeholder={lang.say(hint)}
        aria-label={lang.say(hint)}
        data-testid={testId}
        maxLength={longest}
        value={typed}
        onChange={(event) => write(event.target.value)}
        onKeyDown={press}
      />
      {typed !== "" && (
        <button type="button" data-testid="search-clear" aria-label={lang.tx("Clear")} onClick={clear}>
          <Icon name="cancel" size={20} />
        </button>
      )}
    </div>
  );
}
