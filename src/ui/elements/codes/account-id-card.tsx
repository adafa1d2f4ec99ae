import { attempt } from "../../attempt.ts";
import { showVelmuraSnack } from "../../over/notices/snacks.ts";
import { usePlace } from "../../over/place-scope.tsx";
import { Text } from "../../text/text.tsx";
import { Icon } from "../icons/icon.tsx";
import styles from "./account-id-card.module.css";

interface AccountIdCardProps {
  /** The relay gives it, so somebody who has just begun may have none yet. */
  value: string | undefined;
  caption: string;
  /** Said once the value is on the clipboard. */
  copiedText: string;
}

/** The id of an account, which a tap copies. */
export function AccountIdCard({ value, caption, copiedText }: AccountIdCardProps) {
  const here = usePlace();

  async function copy(): Promise<void> {
    if (value === undefined) return;
    await here.app.program.platform.desk.copy(value);
    showVelmuraSnack(here, copiedText, { kind: "success", duration: 1600 });
  }

  return (
    <button
      type="button"
      className={styles.card}
      disabled={value === undefined}
      data-testid="account-id-card"
      onClick={() => attempt(here, copy)}
    >
      <span className={styles.texts}>
        <Text className={styles.caption}>{caption}</Text>
        <Text verbatim maxLines={1}>
          {value ?? "velmura:—"}
        </Text>
      </span>
      <Icon name="contentCopy" size={16} />
    </button>
  );
}
