import { type ReactNode, useEffect, useRef, useState } from "react";
import type { Picture } from "#records/media/picture.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BytesPicture, type Size } from "#ui/elements/bytes-picture.tsx";
import { useInSight } from "#ui/reach.tsx";
import styles from "./public-picture.module.css";
import { useNearSight } from "./use-near-sight.ts";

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
  const tries = useApp(() => zidure.pictures.tries);
  const [found, setFound] = useState<{
    address: string | undefined;
    tries: number;
    picture: Picture | undefined;
  }>();

  const isFound = found?.address === address && (found?.picture !== undefined || found?.tries === tries);
  const wanted = useInSight() && near && !isFound;

  // What was scrolled far away is let go, or a long feed would keep all of its pictures.
  useEffect(() => {
    if (!near) setFound(undefined);
  }, [near]);

  useEffect(() => {
    if (!wanted) return;
    let left = false;
    void zidure.pictures.picture(address).then((picture) => left || setFound({ address, tries, picture }));
    return () => {
      left = true;
    };
  }, [zidure, address, tries, wanted]);

  // The picture before stays until the next one is there.
  const bytes = found?.picture;
  const picture = bytes && <BytesPicture bytes={bytes} fit={fit} broken={broken} onSize={onSize} />;
  return (
    <span ref={place} className={styles.place}>
      {!found && waiting}
      {found && (picture ? (around?.(picture) ?? picture) : broken)}
    </span>
  );
}
