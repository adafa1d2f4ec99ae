import { type ReactNode, useEffect, useState } from "react";
import type { Picture } from "#records/media/picture.ts";
import styles from "./bytes-picture.module.css";

export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface BytesPictureProps {
  bytes: Picture;
  /** "contain" shows all of it; by default it is cropped. */
  fit?: "cover" | "contain";
  /** Stands in its place when the picture is damaged. */
  broken?: ReactNode;
  /** Told its size in pixels, as it is shown upright. */
  onSize?: ((size: Size) => void) | undefined;
  onBroken?: () => void;
  testId?: string;
}

/** A picture that is in memory. It fills what it lies in. */
export function BytesPicture({ bytes, fit, broken, onSize, onBroken, testId }: BytesPictureProps) {
  const [address, setAddress] = useState<string>();
  const [failed, setFailed] = useState<string>();
  useEffect(() => {
    const made = URL.createObjectURL(new Blob([bytes as BlobPart]));
    setAddress(made);
    return () => URL.revokeObjectURL(made);
  }, [bytes]);
  if (!address) return null;
  if (address === failed) return broken;
  return (
    <img
      className={styles.picture}
      style={fit && { objectFit: fit }}
      src={address}
      alt=""
      draggable={false}
      data-testid={testId}
      onLoad={({ currentTarget: { naturalWidth: width, naturalHeight: height } }) =>
        onSize?.({ width, height })
      }
      onError={() => {
        setFailed(address);
        onBroken?.();
      }}
    />
  );
}
