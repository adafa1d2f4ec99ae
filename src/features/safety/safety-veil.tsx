import { type ReactNode, type SyntheticEvent, useEffect } from "react";
import type { Message } from "#records/message.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import type { MediaVeil } from "./media-verdicts.ts";
import styles from "./safety-veil.module.css";

/** How a photo or video is to be shown, and what lifts its veil. It starts the check where one is due. */
export function useVeil(message: Message, accountId?: string): Pick<SafetyVeilProps, "veil" | "onShow"> {
  const { verdicts } = useAppState().safety;
  const veil = useApp(() => verdicts.mediaVeil(accountId, message));
  useEffect(() => {
    if (veil === "pending") void verdicts.ensureMediaVerdict(message);
  }, [verdicts, message, veil]);
  return { veil, onShow: () => verdicts.revealMedia(message.id) };
}

interface SafetyVeilProps {
  veil: MediaVeil;
  onShow: () => void;
  /** For tiles: without the words. */
  compact?: boolean;
  /** For what is too small for any overlay. */
  bare?: boolean;
  testId?: string;
  children: ReactNode;
}

/** Fills its positioned parent, and lays out its children as that would. Neither taps nor keys reach under a veil. */
export function SafetyVeil({
  veil,
  onShow,
  compact = false,
  bare = false,
  testId,
  children,
}: SafetyVeilProps) {
  return (
    <span className={styles.veil} data-veil={veil} data-testid={veil === "none" ? undefined : testId}>
      <span className={styles.under} inert={veil !== "none"}>
        {children}
      </span>
      {veil === "sensitive" && !bare && (
        // biome-ignore lint/a11y: it only keeps taps from what lies around it
        <span className={styles.scrim} data-compact={compact} onClick={swallow} onDoubleClick={swallow}>
          <Icon name="visibilityOff" size={compact ? 22 : 28} />
          {!compact && <Text className={styles.title}>May be sensitive</Text>}
          {!compact && <Text className={styles.note}>Checked on this device only</Text>}
          <button type="button" className={styles.show} onClick={onShow}>
            <Text>Show</Text>
          </button>
        </span>
      )}
    </span>
  );
}

function swallow(tap: SyntheticEvent): void {
  tap.stopPropagation();
}
