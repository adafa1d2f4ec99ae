import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import type { NetBanner, Trouble } from "../net-banner.ts";
import styles from "./pills.module.css";

const icons: Record<Trouble, IconName> = { poor: "networkCheck", reconnecting: "sync", offline: "wifiOff" };

/** Says how good the connection of a call is. The frame is always there, so that a screen reader says what comes into it. */
export function CallNetBanner({ banner }: { banner: NetBanner | undefined }) {
  const key = banner ? `call-net-${banner.net}-${banner.mine ? "me" : "peer"}` : "call-net-none";
  return (
    <div role="status" data-testid={key}>
      {banner && (
        <div key={key} className={styles.net} data-net={banner.net}>
          <Icon name={icons[banner.net]} size={16} />
          <Text {...worded(banner.text)} maxLines={2} />
        </div>
      )}
    </div>
  );
}
