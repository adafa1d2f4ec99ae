import { type ReactNode, useEffect } from "react";
import { DropZoneArea } from "#features/media/composing/drop-zone-area.tsx";
import { filesOf } from "#features/media/composing/transferred.ts";
import { useApp } from "#ui/app-scope.tsx";
import { attempt } from "#ui/attempt.ts";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useInReach } from "#ui/reach.tsx";
import { Text } from "#ui/text/text.tsx";
import { followShareIn } from "./offer.ts";
import styles from "./share-in.module.css";
import { takeFiles, takeText } from "./take.ts";

/** These take drops and pastes themselves. */
const ownTakers = '[data-chat="true"], textarea, input:not([type="checkbox"], [type="radio"])';

function takesItself(target: EventTarget | null): boolean {
  return target instanceof Element && target.closest(ownTakers) !== null;
}

/** On Linux it pastes whatever was selected last, in any program, which nobody means outside a field. */
function keepMiddleClickFromPasting(event: MouseEvent): void {
  if (event.button === 1 && !takesItself(event.target)) event.preventDefault();
}

/** Around the home: what is dropped or pasted there is offered for sending. */
export function ShareInArea({ children }: { children: ReactNode }) {
  const here = usePlace();
  const inReach = useInReach();
  const isSealing = useApp(({ sharing }) => sharing.waiting.isSealing);
  useEffect(() => followShareIn(here), [here]);
  useEffect(() => {
    if (!inReach) return;
    function paste({ clipboardData, defaultPrevented, target }: ClipboardEvent): void {
      if (!clipboardData || defaultPrevented || takesItself(target)) return;
      // Programs put a picture of a copied text beside it, so the text goes first.
      const [text, files] = [clipboardData.getData("text/plain"), filesOf(clipboardData)];
      attempt(here, () => (text ? takeText(here, text) : takeFiles(here, files)));
    }
    window.addEventListener("paste", paste);
    window.addEventListener("mouseup", keepMiddleClickFromPasting);
    return () => {
      window.removeEventListener("paste", paste);
      window.removeEventListener("mouseup", keepMiddleClickFromPasting);
    };
  }, [here, inReach]);

  return (
    <DropZoneArea
      enabled
      except={ownTakers}
      label="Drop to choose where to send it"
      onDrop={(dropped) => attempt(here, () => takeFiles(here, dropped))}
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
