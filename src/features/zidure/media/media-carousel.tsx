/*
 * Turns the picture addresses and the optional clip of a public post into pages for `MediaStrip`,
 * which does the scrolling and counting. The clip's page comes first and shows its poster under a
 * play icon. Nothing opens or plays here: taps go out through `onOpen` and `onPlay`, and the
 * caller decides.
 */
import { Icon } from "#ui/elements/icons/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import styles from "./media-strip.module.css";
import { MediaStrip } from "./media-strip.tsx";
import { PublicPicture } from "./public-picture.tsx";

/** Where a clip and its still picture lie. */
export interface PublicClip {
  readonly url: string;
  readonly poster: string;
}

interface EchoMediaCarouselProps {
  /** Where the pictures lie. */
  images: readonly string[];
  /** Comes first. */
  clip?: PublicClip | undefined;
  height: number;
  /** A picture was tapped. */
  onOpen: (image: number) => void;
  onPlay: (clip: PublicClip) => void;
}

/** The pictures of a public post beside each other, and its clip before them. */
export function EchoMediaCarousel({ images, clip, height, onOpen, onPlay }: EchoMediaCarouselProps) {
  const lang = useLang();
  const first = clip && {
    key: clip.url,
    label: lang.tx("Play video"),
    testId: "media-clip",
    onTap: () => onPlay(clip),
    content: (
      <>
        <Shown address={clip.poster} />
        <span className={styles.play}>
          <Icon name="playArrow" size={40} />
        </span>
      </>
    ),
  };
  // `at` counts the pictures alone. With a clip and two pictures, the strip's second page is
  // "Photo 1 of 2", and a tap on it calls `onOpen(0)`. Addresses serve as React keys, so `images`
  // must not hold one twice.
  const pictures = images.map((image, at) => ({
    key: image,
    label: lang.tx("Photo {0} of {1}", at + 1, images.length),
    testId: `media-picture-${at}`,
    onTap: () => onOpen(at),
    content: <Shown address={image} />,
  }));
  return <MediaStrip pages={first ? [first, ...pictures] : pictures} height={height} />;
}

function Shown({ address }: { address: string }) {
  return (
    <PublicPicture
      address={address}
      waiting={<ProgressRing size={22} />}
      broken={<Icon name="brokenImage" size={30} />}
    />
  );
}
