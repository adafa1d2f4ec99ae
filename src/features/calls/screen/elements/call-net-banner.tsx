import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import type { CallNet } from "../../engine/call-session.ts";
import styles from "./pills.module.css";

type Trouble = Exclude<CallNet, "good">;

export interface NetBanner {
  /** The trouble is on this side. */
  readonly mine: boolean;
  readonly net: Trouble;
  readonly text: Words;
}

const troubles: Record<Trouble, { icon: IconName; mine: string; theirs: string }> = {
  poor: { icon: "networkCheck", mine: "Poor connection", theirs: "{0} has a poor connection" },
  reconnecting: { icon: "sync", mine: "Reconnecting…", theirs: "{0} is reconnecting…" },
  offline: { icon: "wifiOff", mine: "Network unavailable", theirs: "{0}’s network is unavailable" },
};

/** This side's trouble comes before the peer's. */
export function callNetBanner(own: CallNet, peer: CallNet, peerName: string): NetBanner | undefined {
  if (own !== "good") return { mine: true, net: own, text: troubles[own].mine };
  if (peer !== "good") return { mine: false, net: peer, text: [troubles[peer].theirs, peerName] };
  return undefined;
}

/** Its frame is always there, so that a screen reader says what comes into it. */
export function CallNetBanner({ banner }: { banner: NetBanner | undefined }) {
  const key = banner ? `call-net-${banner.net}-${banner.mine ? "me" : "peer"}` : "call-net-none";
  return (
    <div role="status" data-testid={key}>
      {banner && (
        <div key={key} className={styles.net} data-net={banner.net}>
          <Icon name={troubles[banner.net].icon} size={16} />
          <Text {...worded(banner.text)} maxLines={2} />
        </div>
      )}
    </div>
  );
}
