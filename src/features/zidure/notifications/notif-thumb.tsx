/*
 * Shows the small picture beside a notification. A sealed one is opened through the community once
 * its row comes near, and a public one is left to its own component by address. A clip without
 * either shows just the play sign.
 */
import { useRef } from "react";
import { admitPicture } from "#records/media/picture.ts";
import type { SealedFile } from "#records/zidure/communities/community-post.ts";
import { useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { PublicPicture } from "../media/public-picture.tsx";
import { useNearSight } from "../media/use-near-sight.ts";
import { usePublicRead } from "../media/use-public-read.ts";
import type { NotifPicture } from "./notif-entry.ts";
import styles from "./notif-row.module.css";

/** What the post looks like that a notification is about. */
export function NotifThumb({ picture }: { picture: NotifPicture }) {
  // If both were given, the sealed picture would win over the address.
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
  // Starts as false, so nothing is fetched at the first drawing.
  const near = useNearSight(place);
  const picture = usePublicRead(file.id, near, async () =>
    admitPicture(await reading.openFile(community, file), "post"),
  )?.found;
  // The span is there even without a picture, because it is what the observer watches. If it came
  // only with the picture, the row would never count as near and nothing would be fetched.
  return <span ref={place}>{picture && <BytesPicture bytes={picture} />}</span>;
}
