/*
 * Asks the user to accept or reject a sync that another device proposed, and hands the answer to
 * close: true or false, from the two buttons. The sheet also watches the invite held in the app
 * state, and closes by itself when that is no longer the one it was opened for.
 */
import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import { asksTheSame } from "../signals/asks-the-same.ts";
import { afterYour } from "./device-label.ts";
import type { SyncInvite } from "./device-sync.ts";
import styles from "./sync.module.css";

/** Asks whether another device of the user may compare its history with this one. */
export function SyncInviteSheet({ close, invite }: PageProps<boolean> & { invite: SyncInvite }) {
  const isOver = useApp(({ linking }) => !asksTheSame(linking.sync.syncInvite, invite));
  // Closes without a value: an invite that went away or was replaced has been neither accepted nor
  // rejected.
  useEffect(() => {
    if (isOver) close();
  }, [close, isOver]);
  return (
    <div className={styles.invite}>
      <Text as="p" slots={[afterYour(invite.label)]}>
        {
          "Your {0} asks to sync. Each device sends the other only what it is missing, device to device, sealed with your recovery phrase."
        }
      </Text>
      <Text as="p" className={styles.muted}>
        Keep Velmura open on both devices until it finishes.
      </Text>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Accept" onPressed={() => close(true)} testId="sync-accept" />
        <VelmuraButton label="Reject" kind="secondary" onPressed={() => close(false)} testId="sync-reject" />
      </VelmuraButtonBar>
    </div>
  );
}
