import { type ReactNode, useRef } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { BytesPicture, type Size } from "#ui/elements/bytes-picture.tsx";
import styles from "./public-picture.module.css";
import { useNearSight } from "./use-near-sight.ts";
import { usePublicRead } from "./use-public-read.ts";

interface PublicPictureProps {
  /** As `addresses` gives it. */
  address: string | undefined;
  /** "contain" shows all of it; by default it is cropped. */
  fit?: "cover" | "contain";
  /** Stands in its place while it is fetched. */
  waiting?: ReactNode;
  /** Stands in its place when there is none. */
  broken?: ReactNode;
  /** Told its size in pixels. */
  onSize?: (size: Size) => void;
  /** Frames the picture, but not what stands in its place. */
  around?: (picture: ReactNode) => ReactNode;
}

/** A picture of the public side. It fills what it lies in, and is fetched when that is about to be seen. */
export function PublicPicture({
  address,
  fit = "cover",
  waiting,
  broken,
  onSize,
  around,
}: PublicPictureProps) {
  const { zidure } = useAppState();
  const place = useRef<HTMLSpanElement>(null);
  const near = useNearSight(place);
  const answer = usePublicRead(address, near, () => zidure.pictures.picture(address));
  const bytes = answer?.found;
  const picture = bytes && <BytesPicture bytes={bytes} fit={fit} broken={broken} onSize={onSize} />;
  return (
    <span ref={place} className={styles.place}>
      {!answer && waiting}
      {answer && (picture ? (around?.(picture) ?? picture) : broken)}
    </span>
  );
}
