import type { ReactNode } from "react";
import { ScallopFrame } from "#ui/avatars/scallop.tsx";
import { PublicPicture } from "../media/public-picture.tsx";
import styles from "./faces.module.css";

interface EchoAvatarPhotoProps {
  /** As `addresses` gives it; it changes with the picture. */
  address: string | undefined;
  size: number;
  /** Is shown until the picture is there, and when there is none. */
  fallback: ReactNode;
}

/** The photo of a profile, or of somebody inside one echo. */
export function EchoAvatarPhoto({ address, size, fallback }: EchoAvatarPhotoProps) {
  // The fallback has a frame of its own: two lines would lie on each other.
  return (
    <span className={styles.framed} style={{ width: size, height: size }}>
      <PublicPicture
        address={address}
        waiting={fallback}
        broken={fallback}
        around={(picture) => <ScallopFrame size={size}>{picture}</ScallopFrame>}
      />
    </span>
  );
}
