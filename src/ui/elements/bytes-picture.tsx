import { type ReactNode, useEffect, useState } from "react";
import type { Picture } from "#records/picture.ts";
import styles from "./bytes-picture.module.css";

interface BytesPictureProps {
  bytes: Picture;
  /** Stands in its place when the picture is damaged. */
  broken?: ReactNode;
  testId?: string;
}

/** A picture that is in memory. It fills what it lies in. */
export function BytesPicture({ bytes, broken, testId }: BytesPictureProps) {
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
      src={address}
      alt=""
      draggable={false}
      data-testid={testId}
      onError={() => setFailed(address)}
    />
  );
}
