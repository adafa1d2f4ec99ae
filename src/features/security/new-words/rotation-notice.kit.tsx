/*
 * Shows the notice once for each kind of message that rotationMessage can give, with invented news
 * and times counted from the app's clock.
 */
import { useAppState } from "#ui/app-scope.tsx";
import styles from "#ui/kit/kit.module.css";
import type { RotationNews } from "./rotation-news.ts";
import { RotationNotice } from "./rotation-notice.tsx";

const day = 86_400_000;

export function RotationNotices() {
  const now = useAppState().clock.now();
  const tomorrow = now + 5.2 * 3_600_000;
  const thisWeek = now + 2.5 * day;
  // The arrived and done entries have all their flags set, so their longest texts and the full row
  // of buttons can be seen.
  const news: RotationNews[] = [
    { pending: { mine: true, acked: false, commitAt: tomorrow } },
    { pending: { mine: false, acked: false, commitAt: thisWeek } },
    { lockedUntil: now + 7 * day },
    { stopped: "Your move to new recovery words was stopped from another of your devices." },
    { arrived: true, backupsEnded: true, passkeyStale: true, trustedTaken: true },
    { outdated: true },
    { done: { passkeyStale: true, trustedTaken: true, webSignInOff: true } },
  ];
  return (
    <div className={styles.columns}>
      {news.map((one) => (
        <RotationNotice key={JSON.stringify(one)} news={one} take={async () => undefined} />
      ))}
    </div>
  );
}
