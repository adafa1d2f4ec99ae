import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import styles from "./card.module.css";

interface CardButtonProps {
  label: string;
  icon?: IconName;
  kind?: "primary" | "outlined" | "plain";
  /** Further taps wait until this is done, and a failure is told. */
  onTap: () => unknown;
}

/** A button in the colours of its card, which the user may have chosen. */
export function CardButton({ label, icon, kind = "outlined", onTap }: CardButtonProps) {
  const { busy, run } = useAction(onTap);
  return (
    <button type="button" className={styles.button} data-kind={kind} aria-busy={busy} onClick={() => run()}>
      {icon && <Icon name={icon} size={16} />}
      <Text>{label}</Text>
    </button>
  );
}
