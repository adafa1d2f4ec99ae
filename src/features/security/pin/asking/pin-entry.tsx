import { useEffect, useRef, useState } from "react";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./pin-entry.module.css";

export interface PinEntryProps {
  /** What a screen reader calls the field, where it may miss the title above. */
  label?: Words | undefined;
  /** How many digits the PIN has. */
  length?: number;
  onComplete: (pin: string) => void;
  enabled?: boolean;
  /** What was wrong with the last one. */
  error?: Words | undefined;
  hint?: Words | undefined;
  /** A further key, left of the 0. */
  trailing?: { icon: IconName; label: string; onTap: () => void } | undefined;
}

const digits = ["1", "2", "3", "4", "5", "6", "7", "8", "9"] as const;

/** The pad on which every PIN is typed, with the pointer or the keyboard. A new `key` empties it. */
export function PinEntry({
  label = "PIN",
  length = 6,
  onComplete,
  enabled = true,
  error,
  hint,
  trailing,
}: PinEntryProps) {
  const lang = useLang();
  const field = useRef<HTMLInputElement>(null);
  const [entered, setEntered] = useState("");
  useEffect(() => {
    const take = () => field.current?.focus({ preventScroll: true });
    // The field is invisible, so a digit focuses it again after a click elsewhere. A covered pad is inert and takes
    // no focus.
    const catchDigit = ({ key }: KeyboardEvent) => /^(\p{Nd}|Backspace)$/u.test(key) && take();
    take();
    document.addEventListener("keydown", catchDigit);
    return () => document.removeEventListener("keydown", catchDigit);
  }, []);

  function change(text: string): void {
    const typed = digitsIn(text).slice(0, length);
    if (!enabled || typed === entered) return;
    setEntered(typed);
    if (typed.length === length) onComplete(typed);
  }

  function press(text: string): void {
    field.current?.focus({ preventScroll: true });
    change(text);
  }

  const key = (digit: string) => (
    <button key={digit} type="button" className={styles.key} onClick={() => press(entered + digit)}>
      <Text verbatim>{digit}</Text>
    </button>
  );
  const line = error ?? hint;
  return (
    <div className={styles.entry} data-failed={error !== undefined}>
      <div className={styles.dots}>
        {Array.from({ length }, (_, index) => (
          <span key={String(index)} className={styles.dot} data-filled={index < entered.length} />
        ))}
        <input
          ref={field}
          className={styles.field}
          type="password"
          inputMode="none"
          autoComplete="one-time-code"
          aria-label={lang.say(label)}
          data-testid="pin-field"
          value={entered}
          readOnly={!enabled}
          onChange={({ target }) => change(target.value)}
          // A digit that is held down would fill the PIN, and what is left of it the next try.
          onKeyDown={(press) => press.repeat && press.key.length === 1 && press.preventDefault()}
        />
      </div>
      <div className={styles.line} role={error === undefined ? undefined : "alert"}>
        {line !== undefined && <Text {...worded(line)} />}
      </div>
      <div className={styles.pad} inert={!enabled} data-pin-pad data-quick>
        {digits.map(key)}
        {trailing ? (
          <TipButton label={trailing.label} className={styles.key} onClick={trailing.onTap}>
            <Icon name={trailing.icon} size={26} />
          </TipButton>
        ) : (
          <span />
        )}
        {key("0")}
        <TipButton label="Backspace" className={styles.key} onClick={() => press(entered.slice(0, -1))}>
          <Icon name="backspace" size={24} />
        </TipButton>
      </div>
    </div>
  );
}

/** Many keyboards write the digits of their own script, such as "३" for 3. Each script has its ten in a row. */
function digitsIn(text: string): string {
  const digits = text.match(/\p{Nd}/gu) ?? [];
  return digits
    .map((digit) => {
      let value = -1;
      for (let at = digit.codePointAt(0) ?? 0; /\p{Nd}/u.test(String.fromCodePoint(at)); at--) value++;
      return value % 10;
    })
    .join("");
}
