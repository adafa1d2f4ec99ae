/*
 * Draws one person on the call as a shared screen, a camera picture or an avatar, with a strip for
 * name and marks and a corner for buttons. It holds no state: the parent decides what is on, and
 * each optional callback that is given brings its own button. A shared screen takes the place of
 * the avatar and camera, while a camera picture is added beside the avatar.
 */
import type { ReactNode } from "react";
import type { RtcTrack } from "#platform/rtc.ts";
import { IconButton } from "#ui/elements/buttons/icon-button.tsx";
import { Icon, type IconName } from "#ui/elements/icons/icon.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { LiveVideo, ScreenShareView } from "../../screen/elements/live-video.tsx";
import styles from "./participant-tile.module.css";

interface ParticipantTileProps {
  label: string;
  avatar: ReactNode;
  /**
   * Without a track the avatar is shown alone, even if sharing or videoOn is set.
   */
  track: RtcTrack | undefined;
  connected: boolean;
  /**
   * Counts only while the member isn't sharing, as the one track is then shown as a screen.
   */
  videoOn: boolean;
  sharing: boolean;
  muted: boolean;
  cameraOff: boolean;
  /** It has the whole window to itself. */
  fullStage?: boolean;
  /** The name and the marks are shown. */
  overlay?: boolean;
  /**
   * Takes away the pin button only. A double click on the tile still pins, and the other buttons
   * stay.
   */
  compact?: boolean;
  /**
   * Reaches the camera picture alone; a shared screen is never mirrored, so its text stays
   * readable.
   */
  mirrored?: boolean;
  /** Pins the member, or lets them go again. */
  pin?: { isOn: boolean; toggle: () => void } | undefined;
  /**
   * Like the flip and pin buttons, this one needs the overlay and is left out on a full stage.
   */
  onEnlarge?: (() => void) | undefined;
  onFlip?: (() => void) | undefined;
  /**
   * Also the stem for the ids of the parts: "x" gives "x-video", "x-pin" and "x-full".
   */
  testId: string;
}

/** One of those on a group call: their screen, their camera, or their picture. */
export function ParticipantTile({
  label,
  avatar,
  track,
  connected,
  videoOn,
  sharing,
  muted,
  cameraOff,
  fullStage = false,
  overlay = true,
  compact = false,
  mirrored = false,
  pin,
  onEnlarge,
  onFlip,
  testId,
}: ParticipantTileProps) {
  const lang = useLang();
  // The icon serves as the key in the list below, so no two marks may share one.
  const marks: [boolean, IconName, string][] = [
    [muted, "micOff", "Muted"],
    [cameraOff, "videocamOff", "Camera off"],
  ];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the pin has a button of its own
    <div
      className={styles.tile}
      data-full={fullStage}
      data-compact={compact}
      data-tile={label}
      data-testid={testId}
      onDoubleClick={pin?.toggle}
    >
      {track && sharing ? (
        <ScreenShareView track={track} immersive={fullStage} />
      ) : (
        <>
          <span className={styles.avatar}>{avatar}</span>
          {track && videoOn && <LiveVideo track={track} mirrored={mirrored} testId={`${testId}-video`} />}
        </>
      )}
      {overlay && (
        <div className={styles.strip}>
          <span
            className={styles.dot}
            data-up={connected}
            role="img"
            aria-label={lang.tx(connected ? "Connected" : "Connecting…")}
          />
          <Text verbatim maxLines={1} className={styles.name}>
            {label}
          </Text>
          {marks.map(
            ([isOn, icon, words]) => isOn && <Icon key={icon} name={icon} size={14} label={lang.tx(words)} />,
          )}
        </div>
      )}
      {overlay && !fullStage && (
        <div className={styles.corner}>
          {onFlip && (
            <IconButton
              icon="cameraswitch"
              size={18}
              label="Flip"
              className={styles.button}
              onClick={onFlip}
            />
          )}
          {pin && !compact && (
            <IconButton
              icon="pushPin"
              size={18}
              label={pin.isOn ? "Unpin" : "Pin"}
              className={styles.button}
              aria-pressed={pin.isOn}
              data-testid={`${testId}-pin`}
              onClick={pin.toggle}
            />
          )}
          {onEnlarge && (
            <IconButton
              icon="openInFull"
              size={18}
              label="Full screen"
              className={styles.button}
              data-testid={`${testId}-full`}
              onClick={onEnlarge}
            />
          )}
        </div>
      )}
    </div>
  );
}
