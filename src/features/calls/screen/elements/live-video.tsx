import { useEffect, useRef, useState } from "react";
import { GalleryZoom } from "#features/media/viewer/gallery-zoom.tsx";
import type { RtcTrack } from "#platform/rtc.ts";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import { useMedia } from "#ui/use-media.ts";
import styles from "./live-video.module.css";

interface LiveVideoProps {
  track: RtcTrack;
  /** Whether it is cut to fill its place, or shown whole. */
  fit?: "cover" | "contain";
  mirrored?: boolean;
  /** The size of its pictures, upright, whenever that changes. */
  onSize?: (size: Size | undefined) => void;
  testId: string;
}

/** The pictures of a track. Its sound is the connection's business. */
export function LiveVideo({ track, fit = "cover", mirrored = false, onSize, testId }: LiveVideoProps) {
  const player = useRef<HTMLVideoElement>(null);
  useEffect(() => (player.current ? track.showIn(player.current) : undefined), [track]);
  return (
    <video
      ref={player}
      className={styles.video}
      style={{ objectFit: fit }}
      data-mirrored={mirrored}
      data-testid={testId}
      autoPlay
      muted
      playsInline
      disablePictureInPicture
      onResize={({ currentTarget: { videoWidth: width, videoHeight: height } }) =>
        onSize?.(width > 0 && height > 0 ? { width, height } : undefined)
      }
    />
  );
}

/** Somebody's screen, whole and on black. With the window to itself it can be zoomed. */
export function ScreenShareView({ track, immersive }: { track: RtcTrack; immersive: boolean }) {
  const [size, setSize] = useState<Size>();
  // A wide screen is turned only on what its user can turn too, such as a tablet.
  const isHeldUpright = useMedia("(orientation: portrait) and (pointer: coarse)");
  const turned = immersive && isHeldUpright && size !== undefined && size.width > size.height;
  const video = <LiveVideo track={track} fit="contain" onSize={setSize} testId="call-shared-screen" />;
  return (
    <div className={styles.screen} data-turned={turned}>
      {immersive ? (
        <GalleryZoom contentSize={turned ? { width: size.height, height: size.width } : size}>
          {video}
        </GalleryZoom>
      ) : (
        video
      )}
    </div>
  );
}
