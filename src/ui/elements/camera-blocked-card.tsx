import { Icon } from "#ui/elements/icons/icon.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./camera-blocked-card.module.css";

interface CameraBlockedCardProps {
  /** Without one, the user has refused the camera. */
  title?: string;
  body: string;
  fallbackLabel: string;
  onFallback: () => void;
  /** Shows the user where to allow the camera. */
  onSettings?: () => void;
}

/** Says why there is no camera, and offers the way on without it. */
export function CameraBlockedCard({
  title = "Camera access is off for Velmura",
  body,
  fallbackLabel,
  onFallback,
  onSettings,
}: CameraBlockedCardProps) {
  return (
    <div className={styles.card} role="status" data-testid="camera-blocked-card">
      <span className={styles.title}>
        <Icon name="noPhotography" size={20} />
        <Text>{title}</Text>
      </span>
      <Text as="p">{body}</Text>
      <div className={styles.ways}>
        {onSettings && (
          <button
            type="button"
            className={styles.settings}
            data-testid="camera-blocked-settings"
            onClick={onSettings}
          >
            <Text>Open Settings</Text>
          </button>
        )}
        <button
          type="button"
          className={styles.fallback}
          data-testid="camera-blocked-fallback"
          onClick={onFallback}
        >
          <Text>{fallbackLabel}</Text>
        </button>
      </div>
    </div>
  );
}
