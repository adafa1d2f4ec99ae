/*
 * Renders the attachments of a community post: images together in one strip, then voice notes and
 * clips in their stored order. Bytes come from the communities' `reading.openFile`, but at
 * different moments. Images are asked for when the strip comes near the view and are kept in
 * component state until it is far again, while voice notes and clips hand a load function to the
 * player that will need it.
 */
import { type MouseEvent, useEffect, useEffectEvent, useMemo, useRef, useState } from "react";
import { SealedAudioRow } from "#features/media/audio-row/sealed-audio-row.tsx";
import { EchoClipScreen } from "#features/media/playing/echo-clip-screen.tsx";
import { memorySource } from "#features/media/playing/sources.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { CommunityPost, SealedFile } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { BytesPicture } from "#ui/elements/bytes-picture.tsx";
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { usePlace } from "#ui/over/place-scope.tsx";
import { useTheme } from "#ui/theme/themed.tsx";
import { echoesRoute } from "../../front/routes.tsx";
import { MediaStrip } from "../../media/media-strip.tsx";
import { useNearSight } from "../../media/use-near-sight.ts";
import { openPicturesAt } from "../../viewer/open-viewer.ts";
import { CommunityPostBubbles } from "../cards/community-post-bubbles.tsx";
import styles from "./sealed-media.module.css";

interface SealedMediaProps {
  membership: Membership;
  post: CommunityPost;
  onComment?: (() => void) | undefined;
}

/** What a post of a community carries beside its words. It is opened in memory, and no file is named after what members write. */
export function SealedMedia({ membership, post, onComment }: SealedMediaProps) {
  // The memo keeps the same array between renders while `post.media` is unchanged. The loading
  // effect below depends on this array, so a fresh one at each render would restart the loads.
  const pictures = useMemo(() => post.media.filter(({ kind }) => kind === "image"), [post.media]);
  // Where nothing may be saved, the browser doesn't offer it either.
  const keep = post.nsv ? (event: MouseEvent) => event.preventDefault() : undefined;
  // This return has to stay below `useMemo`, because React needs the same hooks to run at each
  // render.
  if (post.media.length === 0) return null;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only takes the browser's menu away
    <div className={styles.media} onContextMenu={keep}>
      {pictures.length > 0 && (
        <V4SealedImages membership={membership} post={post} onComment={onComment} pictures={pictures} />
      )}
      {post.media
        .filter(({ kind }) => kind !== "image")
        .map((file) =>
          file.kind === "voice" ? (
            <SealedVoice key={file.id} community={membership.id} file={file} />
          ) : (
            <SealedClip key={file.id} community={membership.id} file={file} />
          ),
        )}
    </div>
  );
}

/**
 * `opened` has three states per file: no entry while it loads, an entry of undefined when no
 * picture could be had, and an entry with the picture. Entries are keyed by the file object
 * itself, so an equal copy of a file would not find its picture.
 */
function V4SealedImages({
  membership,
  post,
  onComment,
  pictures,
}: SealedMediaProps & { pictures: readonly SealedFile[] }) {
  const here = usePlace();
  const lang = useLang();
  const place = useRef<HTMLDivElement>(null);
  const near = useNearSight(place);
  const { reading } = useAppState().zidure.communities;
  const tries = useApp(({ zidure }) => zidure.pictures.tries);
  /** Without a picture, it couldn't be had. */
  const [opened, setOpened] = useState<ReadonlyMap<SealedFile, Picture | undefined>>(new Map());
  // As an effect event this reads the latest `opened` without being a dependency. Otherwise each
  // picture that arrives would restart the loading effect. Failed files count as missing too, so
  // they are asked for again when `tries` changes.
  const missing = useEffectEvent(() => pictures.filter((file) => !opened.get(file)));

  // What was scrolled far away is let go, or a long page would keep all of its pictures.
  useEffect(() => {
    // Failures are forgotten along with pictures, so on return each file starts again with the
    // progress ring.
    if (!near) setOpened(new Map());
  }, [near]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each try asks for what is missing
  useEffect(() => {
    if (!near) return;
    let left = false;
    for (const file of missing())
      void reading.openFile(membership.id, file).then((bytes) => {
        const picture = admitPicture(bytes, "post");
        // Files finish in any order, so each one copies the newest map. Copying the `opened` of
        // this render would lose pictures that arrived in between.
        if (!left) setOpened((before) => new Map(before).set(file, picture));
      });
    return () => {
      // Results of an earlier run are dropped, so bytes that come late can't refill the map after
      // it was cleared.
      left = true;
    };
  }, [membership.id, near, pictures, reading, tries]);

  function open(file: SealedFile): void {
    const shown = pictures.filter((one) => opened.get(one));
    // Every file in `shown` has a picture, so both lists keep the same positions. If the second of
    // three pictures failed, tapping the third opens index 1 of two images.
    const images = shown.flatMap((one) => opened.get(one) ?? []);
    // For a reply, the viewer gets no comment action.
    const comment = post.parent ? undefined : onComment;
    void openPicturesAt(here, images, shown.indexOf(file), (close) => (
      <CommunityPostBubbles membership={membership} post={post} close={close} onComment={comment} />
    ));
  }

  const pages = pictures.map((file, at) => {
    const picture = opened.get(file);
    // The position in the key keeps pages distinct even if a post lists the same file id twice. It
    // counts from 0 there and in the test id, and from 1 in the label. Without a picture `onTap`
    // is undefined, so neither a loading page nor a failed one opens the viewer.
    return {
      key: `${at} ${file.id}`,
      label: lang.tx("Photo {0} of {1}", at + 1, pictures.length),
      testId: `v4-sealed-picture-${at}`,
      onTap: picture && (() => open(file)),
      content: picture ? (
        <BytesPicture bytes={picture} />
      ) : opened.has(file) ? (
        <Icon name="brokenImage" size={30} />
      ) : (
        <ProgressRing size={22} stroke={2} />
      ),
    };
  });
  return (
    <div ref={place}>
      <MediaStrip pages={pages} />
    </div>
  );
}

interface SealedFileProps {
  community: string;
  file: SealedFile;
}

/**
 * The length goes to the row in seconds, so 4500 ms becomes 4.5, while a missing or zero `ms` is
 * passed on as it is. `lengthKey` includes the community, which keeps equal file ids of two
 * communities apart.
 */
function SealedVoice({ community, file }: SealedFileProps) {
  const { reading } = useAppState().zidure.communities;
  const { green } = useTheme().tokens;
  // This function is new at each render, but the memoised source keeps the one from when its
  // dependencies last changed. That one still opens the right file, since it captures nothing
  // beyond those three values.
  const load = () => reading.openFile(community, file);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new source would stop the player
  const source = useMemo(() => memorySource(load, "audio/mp4"), [reading, community, file]);
  return (
    <SealedAudioRow
      title="Voice note"
      subtitle=""
      icon="graphicEq"
      accent={green}
      kind="voice"
      source={source}
      knownLength={file.ms && file.ms / 1000}
      lengthKey={`community:${community}/${file.id}`}
      loadBytes={load}
    />
  );
}

/**
 * The clip's `url` is only the file's id, not an address to fetch from. The screen gets its bytes
 * through `load`, which is passed along uncalled when the button is pressed.
 */
function SealedClip({ community, file }: SealedFileProps) {
  const here = usePlace();
  const lang = useLang();
  const { reading } = useAppState().zidure.communities;
  const load = () => reading.openFile(community, file);
  return (
    <button
      type="button"
      className={styles.clip}
      aria-label={lang.tx("Play video")}
      data-testid={`v4-sealed-clip-${file.id}`}
      onClick={() => void echoesRoute(here, EchoClipScreen, { clip: { url: file.id, poster: "" }, load })}
    >
      <Icon name="playArrow" size={54} />
    </button>
  );
}
