/*
 * Shows a sync under way or its result, drawn from the one state it is given. While the sync runs
 * there is a code to scan, if the state has one, or else a bar, and a button to cancel. Once it is
 * done or has failed, the code gives way to a full bar, and the button clears the result instead.
 */
import { useAppState } from "#ui/app-scope.tsx";
import { BrandProgressBar } from "#ui/brand/brand-progress-bar.tsx";
import { VelmuraButton } from "#ui/elements/buttons/buttons.tsx";
import { GlassCard } from "#ui/elements/cards.tsx";
import { VelmuraQr } from "#ui/elements/codes/velmura-qr.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import { useAction } from "#ui/use-action.ts";
import { CopyCode } from "../copy-code.tsx";
import type { DeviceSyncState } from "./device-sync.ts";
import styles from "./sync.module.css";
import { doneShare, syncLine } from "./sync-line.ts";

/** How a sync goes, or how it has ended. */
export function SyncProgress({ state }: { state: DeviceSyncState }) {
  const { linking } = useAppState();
  const { code, error, stage } = state;
  const stopped = error !== undefined;
  // An error ends the sync whatever its stage says: one that failed while "sending" counts as
  // finished too.
  const finished = stopped || stage === "done";
  // Run through useAction, which gives the button its busy state while the cancelling goes on.
  const cancel = useAction(() => linking.sync.cancelSync());
  // Has no case for an error, because the icon below tests stopped first.
  const mark = finished ? "checkCircle" : "sync";
  return (
    <GlassCard inset={18} radius={12} testId="sync-progress">
      <div className={styles.progress} data-stopped={stopped}>
        <div className={styles.line}>
          <Icon name={stopped ? "errorOutline" : mark} size={24} />
          <Text as="p" {...worded(syncLine(state))} role="status" data-testid="sync-line" />
        </div>
        {code && !finished ? (
          <div className={styles.code}>
            <VelmuraQr data={code} size={220} testId="sync-code" />
            <CopyCode code={code} />
            <Text as="p" className={styles.muted}>
              Both devices must be on the same Wi-Fi (or one on the other’s hotspot). The code works once, and
              only for a device of this identity.
            </Text>
          </div>
        ) : (
          <div className={styles.bar}>
            <BrandProgressBar height={8} label="Sync" value={finished ? 1 : doneShare(state)} />
          </div>
        )}
        {finished ? (
          <VelmuraButton label="Done" onPressed={() => linking.sync.clearSyncResult()} testId="sync-done" />
        ) : (
          <VelmuraButton
            kind="secondary"
            label="Cancel"
            busy={cancel.busy}
            onPressed={cancel.run}
            testId="sync-cancel"
          />
        )}
      </div>
    </GlassCard>
  );
}
