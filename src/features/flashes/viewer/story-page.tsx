/*
 * Chooses by `item.kind` how a Flash is drawn: as a picture that can be zoomed, a video, a sound,
 * or else as its text. Video and audio share one way to their bytes, the memory source, and are
 * given `onTick` and `onDone` to report their position and end. Pictures and text report neither,
 * so whoever shows the page has to time them.
 */
import { useMemo, useState } from "react";
import { AudioStory } from "#features/media/playing/audio-story.tsx";
import { memorySource } from "#features/media/playing/sources.ts";
import { GalleryZoom } from "#features/media/viewer/gallery-zoom.tsx";
import { useAppState } from "#ui/app-scope.tsx";
import { BytesPicture, type Size } from "#ui/elements/bytes-picture.tsx";
import { Text } from "#ui/text/text.tsx";
import { useRead } from "#ui/use-read.ts";
import type { StoryItem } from "../story-item.ts";
import { CannotLoad, Loading } from "./page-notes.tsx";
import styles from "./story-page.module.css";
import { VideoStory } from "./video-story.tsx";

interface StoryPageProps {
  item: StoryItem;
  onZoom: (zoomed: boolean) => void;
  /** In seconds, for what has a length of its own. */
  onTick: (position: number, total: number) => void;
  onDone: () => void;
}

/** What a Vazad shows. It fills what it lies in. */
export function StoryPage({ item, onDone, onTick, onZoom }: StoryPageProps) {
  const { media } = useAppState().flashes;
  // Without a type, the browser goes by the bytes.
  const source = useMemo(() => memorySource(() => media.fetchStoryMedia(item), ""), [media, item]);
  // The hook above runs for each kind, because a hook may not follow a conditional return. A
  // picture or a text leaves `source` unused.
  if (item.kind === "image") return <ImageStory item={item} onZoom={onZoom} />;
  if (item.kind === "video") return <VideoStory source={source} onDone={onDone} onTick={onTick} />;
  if (item.kind === "audio") return <AudioStory source={source} onDone={onDone} onTick={onTick} />;
  return (
    <div className={styles.words} data-scrolls>
      <Text verbatim as="p">
        {item.body ?? ""}
      </Text>
    </div>
  );
}

function ImageStory({ item, onZoom }: Pick<StoryPageProps, "item" | "onZoom">) {
  const { media } = useAppState().flashes;
  // Undefined until `BytesPicture` reports it through `onSize`; the render that follows hands it
  // to `GalleryZoom`.
  const [size, setSize] = useState<Size>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is fetched once, also when somebody reacts meanwhile
  const { busy, value: picture } = useRead(() => media.fetchStoryImage(item), [media, item.id]);
  // Without a picture, `busy` tells whether it is still being fetched or couldn't be had. Bytes
  // that came but can't be drawn are a third case, covered by `broken` below.
  if (!picture) return busy ? <Loading /> : <CannotLoad />;
  return (
    <GalleryZoom contentSize={size} onZoom={onZoom} paged>
      <BytesPicture
        bytes={picture}
        fit="contain"
        broken={<CannotLoad />}
        onSize={setSize}
        testId="story-photo"
      />
    </GalleryZoom>
  );
}
