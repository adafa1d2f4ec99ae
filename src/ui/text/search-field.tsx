import { type KeyboardEvent, type Ref, useEffect, useImperativeHandle, useRef } from "react";
import { Icon } from "../elements/icon.tsx";
import type { Words } from "../language/lang.ts";
import { useLang } from "../language/lang-scope.tsx";
import styles from "./search-field.module.css";

interface VelmuraSearchFieldProps {
  hint: Words;
  value: string;
  onChange: (text: string) => void;
  /** Told after `onChange` when the user empties the field at once. */
  onClear?: () => void;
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
  onClear,
  onSubmit,
  autofocus = false,
  testId,
  ref,
}: VelmuraSearchFieldProps) {
  const lang = useLang();
  const input = useRef<HTMLInputElement>(null);
  useImperativeHandle(ref, () => input.current as HTMLInputElement);
  useEffect(() => {
    if (autofocus) input.current?.focus();
  }, [autofocus]);

  function press(event: KeyboardEvent): void {
    if (event.nativeEvent.isComposing) return;
    if (event.key === "Enter") onSubmit?.(value);
    if (event.key !== "Escape" || value === "") return;
    // The first Escape only empties the field. The next one closes the page or the sheet.
    event.stopPropagation();
    event.preventDefault();
    clear();
  }

  function clear(): void {
    onChange("");
    onClear?.();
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
        value={value}
        onChange={(event) => onChange(event.target.value)}
        onKeyDown={press}
      />
      {value !== "" && (
        <button type="button" data-testid="search-clear" aria-label={lang.tx("Clear")} onClick={clear}>
          <Icon name="cancel" size={20} />
        </button>
      )}
    </div>
  );
}
