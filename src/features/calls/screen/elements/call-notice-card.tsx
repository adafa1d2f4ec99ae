import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./pills.module.css";

/** Tells during a call of something that has arrived in its chat. */
export function CallNoticeCard({ notice }: { notice: string | undefined }) {
  return (
    <div role="status" data-testid={`call-notice-${notice ?? "none"}`}>
      {notice && (
        <div key={notice} className={styles.notice}>
          <Icon name="attachFile" size={18} />
          <Text maxLines={2}>{notice}</Text>
        </div>
      )}
    </div>
  );
}
