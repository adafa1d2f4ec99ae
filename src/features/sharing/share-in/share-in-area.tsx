import { type ReactNode, useEffect } from "react";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import type { Transferred } from "#features/media/composing/transferred.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { followShareIn } from "./offer.ts";
import styles from "./share-in.module.css";
import { takeFiles, takeText } from "./take.ts";

/** Around the home: what is dropped or pasted there, beside any chat and any post, is offered for sending. */
export function ShareInArea({ children }: { children: ReactNode }) {
  const here = usePlace();
  const isSealing = useApp(({ sharing }) => sharing.waiting.isSealing);
  useEffect(() => followShareIn(here), [here]);
  const take = (brought: Transferred) => attempt(here, () => takeFiles(here, brought));

  return (
    <DropZoneArea
      enabled
      label="Drop to choose where to send it"
      onDrop={take}
      // No field of the home's own takes files, and what is meant for a reply isn't for friends.
      onPaste={(pasted, { field }) =>
        field ? showVelmuraSnack(here, "Only text can be pasted here") : take(pasted)
      }
      onText={(text) => attempt(here, () => takeText(here, text))}
    >
      {children}
      {isSealing && (
        <div role="status" className={styles.sealing}>
          <ProgressRing size={18} />
          <Text>Getting it ready…</Text>
        </div>
      )}
    </DropZoneArea>
  );
}
