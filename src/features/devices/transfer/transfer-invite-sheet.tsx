/*
 * Puts one transfer invite to the user and hands the answer back through `close`: true for Accept,
 * false for Reject. While open, it also compares the app's current invite with the one it was
 * given, and goes away by itself once the two no longer ask the same.
 */
import { useEffect } from "react";
import type { PageProps } from "#core/pages.ts";
import { bytesLabel } from "#features/backup/screens/labels.ts";
import { useApp } from "#ui/app-scope.tsx";
import { VelmuraButton, VelmuraButtonBar } from "#ui/elements/buttons/buttons.tsx";
import { Text } from "#ui/text/text.tsx";
import { asksTheSame } from "../signals/asks-the-same.ts";
import { afterYour } from "../sync/device-label.ts";
import styles from "./transfer.module.css";
import type { TransferInvite } from "./transfer.ts";

/** Asks whether another device of the user may send everything here, or get everything. True when it may. */
export function TransferInviteSheet({ close, invite }: PageProps<boolean> & { invite: TransferInvite }) {
  const isOver = useApp(({ linking }) => !asksTheSame(linking.transfer.invite, invite));
  // Closing waits for an effect because it changes state outside this component, which mustn't
  // happen during a render. No value is passed, so a lapsed invite gives neither true nor false.
  useEffect(() => {
    if (isOver) close();
  }, [close, isOver]);
  const { bytes, kind, label } = invite;
  const size = bytesLabel(bytes);
  // `size` fills {1}, so without a size label the sentence has to do without the brackets. A
  // "pull" invite uses neither wording and shows no size.
  const offer = size
    ? "Your {0} wants to send its chats and media ({1}) to this device. They travel device to device, sealed with your recovery phrase."
    : "Your {0} wants to send its chats and media to this device. They travel device to device, sealed with your recovery phrase.";
  return (
    <div className={styles.invite}>
      <Text as="p" slots={[afterYour(label), size]}>
        {kind === "pull"
          ? "Your {0} asks this device to send it all your chats and media. They travel device to device, sealed with your recovery phrase."
          : offer}
      </Text>
      <Text as="p">Keep Velmura open on both devices until it finishes.</Text>
      <VelmuraButtonBar fullWidth>
        <VelmuraButton label="Accept" onPressed={() => close(true)} />
        <VelmuraButton label="Reject" kind="secondary" onPressed={() => close(false)} />
      </VelmuraButtonBar>
    </div>
  );
}
