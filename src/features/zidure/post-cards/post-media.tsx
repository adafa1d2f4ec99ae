/*
 * Shows the media of a post below its text: pictures and a clip in one carousel, a voice note in
 * its own player. The media come from the carried post, while the viewers opened by a tap are
 * handed the listed card.
 */
import { useMemo } from "react";
import type { WaveCard } from "#records/zidure/public-post.ts";
import { usePlace } from "#ui/over/place-scope.tsx";
import { EchoMediaCarousel } from "../media/media-carousel.tsx";
import { postMediaOf } from "../media/post-media-of.ts";
import { PublicVoiceNote } from "../media/public-voice-note.tsx";
import { openV4PublicClip, openV4PublicMedia } from "./open-media.tsx";

interface PostMediaProps {
  card: WaveCard;
  carried: WaveCard;
}

/** What a post carries beside its words. */
export function PostMedia({ card, carried }: PostMediaProps) {
  const here = usePlace();
  // Sorted anew only when the carried post is another object, not on each render.
  const { audio, clip, images } = useMemo(() => postMediaOf(carried), [carried]);
  return (
    <>
      <EchoMediaCarousel
        images={images}
        clip={clip}
        height={260}
        onOpen={(image) => openV4PublicMedia(here, card, image)}
        onPlay={(chosen) => openV4PublicClip(here, card, chosen)}
      />
      {audio && !carried.post.removed && <PublicVoiceNote echo={carried.echo.id} media={audio} />}
    </>
  );
}
