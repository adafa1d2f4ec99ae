import { type DragEvent, type ReactNode, useEffect, useEffectEvent, useRef, useState } from "react";
import { Icon } from "#ui/elements/icons/icon.tsx";
import type { Words } from "#ui/language/lang.ts";
import { useInReach } from "#ui/reach.tsx";
import { Text, worded } from "#ui/text/text.tsx";
import styles from "./drop-zone-area.module.css";
import { filesOf, type Transferred } from "./transferred.ts";

interface DropZoneAreaProps {
  enabled: boolean;
  /** Shown while files hover. */
  label: Words;
  onDrop: (dropped: Transferred) => void;
  /** With it, what is pasted is taken as well, also into a field. */
  onPaste?: (pasted: Transferred, into: { readonly field: boolean }) => void;
  /** With it, a text is taken too that comes without files, and that no field takes. */
  onText?: (text: string) => void;
  children: ReactNode;
}

/** Marks what is dragged out of this window. The browser offers a picture of a message as a file too. */
const ownDrag = "application/x-velmura-drag";

function isInField(target: EventTarget | null): boolean {
  return target instanceof Element && target.matches(":read-write");
}

/** Stops a middle click outside fields: on Linux it pastes whatever was selected last, in any program. */
function keepMiddleClickFromPasting(event: MouseEvent): void {
  if (event.button === 1 && !isInField(event.target)) event.preventDefault();
}

/**
 * Takes what is dropped on it, or pasted. Where such areas lie in each other, the innermost has it, also if that takes nothing: what
 * somebody drops on a chat is for this chat or for nobody. A page that is covered is inert, and so takes none.
 */
export function DropZoneArea({ enabled, label, onDrop, onPaste, onText, children }: DropZoneAreaProps) {
  const area = useRef<HTMLDivElement>(null);
  const [hovering, setHovering] = useState(false);
  const pastes = useInReach() && onPaste !== undefined;

  function take(drag: DragEvent): boolean {
    const { types } = drag.dataTransfer;
    const target = drag.target as Element;
    const hasText = types.includes("text/plain") && !isInField(target);
    const isWanted = types.includes("Files") || (onText !== undefined && hasText);
    const isHere = target.closest("[data-drop-area]") === drag.currentTarget;
    if (!enabled || !isHere || !isWanted || types.includes(ownDrag)) return false;
    drag.preventDefault();
    drag.dataTransfer.dropEffect = "copy";
    return true;
  }

  const paste = useEffectEvent((event: ClipboardEvent) => {
    const { clipboardData, target } = event;
    const field = isInField(target);
    // Outside a field, the cursor may be in no area at all, so what counts is which of them the user has before them.
    const around = field
      ? (target as Element).closest("[data-pastes=true]")
      : [...document.querySelectorAll("[data-pastes=true]")].at(-1);
    if (!clipboardData || around !== area.current) return;
    // Programs put a picture of a copied text beside it, so the text goes first.
    const text = clipboardData.getData("text/plain");
    if (text && field) return;
    event.preventDefault();
    if (!enabled) return;
    if (text) onText?.(text);
    else onPaste?.(filesOf(clipboardData), { field });
  });
  useEffect(() => {
    if (!pastes) return;
    const over = new AbortController();
    window.addEventListener("paste", (event) => paste(event), over);
    window.addEventListener("mouseup", keepMiddleClickFromPasting, over);
    return () => over.abort();
  }, [pastes]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: without a pointer, files come by a button or by pasting
    <div
      ref={area}
      className={styles.area}
      data-drop-area
      data-pastes={pastes}
      onDragStart={({ dataTransfer }) => dataTransfer.setData(ownDrag, "")}
      // The end of a drag isn't always announced. But the pointer's moves are, once it is over.
      onPointerMove={() => setHovering(false)}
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
