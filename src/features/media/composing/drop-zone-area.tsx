import { type DragEvent, type ReactNode, useRef, useState } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./drop-zone-area.module.css";
import { filesOf, type Transferred } from "./transferred.ts";

interface DropZoneAreaProps {
  enabled: boolean;
  /** Shown while files hover. */
  label: Words;
  onDrop: (dropped: Transferred) => void;
  /** With it, a text that comes without files is taken too. */
  onText?: (text: string) => void;
  /** A selector for what is inside it, and isn't part of it. */
  except?: string;
  children: ReactNode;
}

/** Takes files that are dragged in from other programs. A page that is covered is inert, and so takes none. */
export function DropZoneArea({ enabled, label, onDrop, onText, except, children }: DropZoneAreaProps) {
  const [hovering, setHovering] = useState(false);
  /** The browser offers a picture that is dragged out of a message as a file too. */
  const beganHere = useRef(false);

  function take(drag: DragEvent): boolean {
    const { types } = drag.dataTransfer;
    const isWanted = types.includes("Files") || (onText !== undefined && types.includes("text/plain"));
    const isBeside = except !== undefined && (drag.target as Element).closest(except) !== null;
    if (!enabled || beganHere.current || !isWanted || isBeside) return false;
    drag.preventDefault();
    drag.dataTransfer.dropEffect = "copy";
    return true;
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: without a pointer, files come by a button or by pasting
    <div
      className={styles.area}
      onDragStart={(drag) => {
        beganHere.current = !drag.defaultPrevented;
      }}
      onDragEnd={() => {
        beganHere.current = false;
      }}
      // The end of a drag isn't always announced. But the pointer's moves are, once it is over.
      onPointerMove={() => {
        beganHere.current = false;
        setHovering(false);
      }}
      onDragEnter={(drag) => setHovering(take(drag))}
      onDragOver={(drag) => setHovering(take(drag))}
      onDragLeave={({ currentTarget, relatedTarget }) =>
        currentTarget.contains(relatedTarget as Node | null) || setHovering(false)
      }
      onDrop={(drag) => {
        setHovering(false);
        if (!take(drag)) return;
        if (drag.dataTransfer.types.includes("Files")) onDrop(filesOf(drag.dataTransfer));
        else onText?.(drag.dataTransfer.getData("text/plain"));
      }}
    >
      {children}
      {enabled && hovering && (
        <div className={styles.veil} data-testid="drop-veil">
          <Icon name="download" size={48} />
          <Text as="p" {...worded(label)} />
        </div>
      )}
    </div>
  );
}
