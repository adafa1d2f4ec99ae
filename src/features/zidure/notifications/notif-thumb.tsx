import { useEffect, useRef, useState } from "react";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { SealedFile } from "#records/zidure/communities/community-post.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { PublicPicture } from "../media/public-picture.tsx";
import { useNearSight } from "../media/use-near-sight.ts";
import type { NotifPicture } from "./notif-entry.ts";
import styles from "./notif-row.module.css";

/** What the post looks like that a notification is about. */
export function NotifThumb({ picture }: { picture: NotifPicture }) {
  const { address, isClip, sealed, testId } = picture;
  return (
    <span className={styles.thumb} data-testid={testId}>
      {sealed ? (
        <SealedPicture key={sealed.file.id} community={sealed.community} file={sealed.file} />
      ) : (
        address && <PublicPicture address={address} />
      )}
      {isClip && (
        <span className={styles.play}>
          <Icon name="playArrow" size={18} />
        </span>
      )}
    </span>
  );
}

/** A picture that is fetched: it waits until the row is about to be seen, and goes with the row. */
function SealedPicture({ community, file }: { community: string; file: SealedFile }) {
  const { reading } = useAppState().zidure.communities;
  const place = useRef<HTMLSpanElement>(null);
  const near = useNearSight(place);
  const tries = useApp(({ zidure }) => zidure.pictures.tries);
  const [picture, setPicture] = useState<Picture>();
  const wanted = near && !picture;
  useEffect(() => {
    if (!near) setPicture(undefined);
  }, [near]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks again, and the file is the same for as long as its id is
  useEffect(() => {
    if (!wanted) return;
    let left = false;
    void reading.openFile(community, file).then((bytes) => left || setPicture(admitPicture(bytes, "post")));
    return () => {
      left = true;
    };
  }, [community, file.id, file.k, reading, tries, wanted]);
  return <span ref={place}>{picture && <BytesPicture bytes={picture} />}</span>;
}
