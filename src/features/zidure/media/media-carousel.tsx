import { type CSSProperties, useRef, useState } from "react";
import { Icon } from "#ui/elements/icon.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { useLang } from "#ui/language/lang-scope.tsx";
import { TipButton } from "#ui/over/tip-button.tsx";
import { Text } from "#ui/text/text.tsx";
import styles from "./media-carousel.module.css";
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

/** The pictures of a post beside each other, and its clip before them. Its height is the same before they are there. */
export function EchoMediaCarousel({ images, clip, height, onOpen, onPlay }: EchoMediaCarouselProps) {
  const lang = useLang();
  const strip = useRef<HTMLDivElement>(null);
  const [page, setPage] = useState(0);
  const count = images.length + (clip ? 1 : 0);
  if (count === 0) return null;

  /** In languages from right to left the place of a scroller is negative. */
  function settle(): void {
    const { clientWidth = 0, scrollLeft = 0 } = strip.current ?? {};
    if (clientWidth > 0) setPage(Math.min(count - 1, Math.round(Math.abs(scrollLeft) / clientWidth)));
  }

  function turn(step: number): void {
    strip.current?.children[page + step]?.scrollIntoView({ block: "nearest", inline: "start" });
  }

  return (
    <div className={styles.carousel}>
      <div className={styles.frame} style={{ height } as CSSProperties}>
        <div ref={strip} className={styles.strip} onScroll={settle} data-testid="media-strip">
          {clip && (
            <button
              type="button"
              className={styles.page}
              aria-label={lang.tx("Play video")}
              data-testid="media-clip"
              onClick={() => onPlay(clip)}
            >
              <Shown address={clip.poster} />
              <span className={styles.play}>
                <Icon name="playArrow" size={40} />
              </span>
            </button>
          )}
          {images.map((image, at) => (
            <button
              key={image}
              type="button"
              className={styles.page}
              aria-label={lang.tx("Photo {0} of {1}", at + 1, images.length)}
              data-testid={`media-picture-${at}`}
              onClick={() => onOpen(at)}
            >
              <Shown address={image} />
            </button>
          ))}
        </div>
        {count > 1 && (
          <Text verbatim className={styles.counter} data-testid="media-count">
            {`${page + 1}/${count}`}
          </Text>
        )}
        {page > 0 && (
          <TipButton label="Previous" className={styles.arrow} data-step={-1} onClick={() => turn(-1)}>
            <Icon name="chevronLeft" />
          </TipButton>
        )}
        {page < count - 1 && (
          <TipButton label="Next" className={styles.arrow} data-step={1} onClick={() => turn(1)}>
            <Icon name="chevronRight" />
          </TipButton>
        )}
      </div>
      {count > 1 && (
        <div className={styles.dots} aria-hidden="true">
          {Array.from({ length: count }, (_, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a dot is only a place
            <span key={at} data-shown={at === page} />
          ))}
        </div>
      )}
    </div>
  );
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
