import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/notices/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./action-buttons.module.css";

interface V4ActionProps {
  icon: IconName;
  /** What it does. */
  tip: string;
  count?: string | undefined;
  /** As CSS writes it. */
  colour?: string | undefined;
  /** Without it the action is there, but can't be used. */
  onTap?: (() => void) | undefined;
  /** For what can be taken back: whether it is done. */
  pressed?: boolean;
  testId?: string;
}

/** What can be done with a post, below it. */
export function V4Action({ icon, tip, count, colour, onTap, pressed, testId }: V4ActionProps) {
  const said = useLang().tx(tip);
  return (
    <TipButton
      className={styles.action}
      label={tip}
      aria-label={count ? `${said} ${count}` : said}
      disabled={!onTap}
      aria-pressed={pressed}
      data-testid={testId}
      onClick={onTap}
    >
      <span className={styles.icon} style={{ color: onTap && colour }}>
        <Icon name={icon} size={21} />
      </span>
      {count && (
        <Text verbatim className={styles.number}>
          {count}
        </Text>
      )}
    </TipButton>
  );
}

interface V4BubbleProps {
  icon: IconName;
  label: string;
  count?: number | undefined;
  /** As CSS writes it. */
  colour?: string | undefined;
  /** Without it there is only something to read. */
  onTap?: (() => void) | undefined;
  pressed?: boolean;
  testId?: string;
}

/** An action of a post over a picture that fills the window. */
export function V4Bubble({ icon, label, count, colour, onTap, pressed, testId }: V4BubbleProps) {
  const said = useLang().tx(label);
  return (
    <span className={styles.over}>
      <button
        type="button"
        className={styles.bubble}
        style={{ color: colour }}
        aria-label={said}
        data-tip={said}
        aria-pressed={pressed}
        data-testid={testId}
        disabled={!onTap}
        onClick={onTap}
      >
        <Icon name={icon} size={24} />
      </button>
      <Text verbatim className={styles.below}>
        {count ? String(count) : ""}
      </Text>
    </span>
  );
}
