/*
 * Draws the content of a single Vazad, without bars, header or footer. One medium is shown at
 * most: a picture wins over a clip, and further pictures are left out. A picture is first fitted
 * whole and fills the page once its measured size proves close enough to a phone's screen.
 */
import { useState } from "react";
import { usePlace } from "#ui/over/place-scope.tsx";
import { Text } from "#ui/text/text.tsx";
import { EchoMediaCarousel } from "../../media/media-carousel.tsx";
import { postMediaOf } from "../../media/post-media-of.ts";
import { PublicPicture } from "../../media/public-picture.tsx";
import { openClipAt } from "../../viewer/open-viewer.ts";
import type { Flash } from "../flash-records.ts";
import styles from "./flash-viewer.module.css";

/** The shape of a phone's screen. What comes this close to it fills the page. */
const tall = { ratio: 9 / 16, within: 0.03 };

/** What a Vazad shows: its first picture or else its clip, and its words. */
export function FlashPage({ flash }: { flash: Flash }) {
  const here = usePlace();
  const { clip, images } = postMediaOf({ echo: flash.voice, post: flash });
  const [picture] = images;
  const words = flash.body.trim();
  // With no medium to lie on, the words are marked as alone for the style sheet.
  const isAlone = !picture && !clip;
  return (
    <>
      {picture ? (
        <FlashPicture address={picture} />
      ) : (
        clip && (
          <EchoMediaCarousel
            images={[]}
            clip={clip}
            height={Math.round(window.innerHeight * 0.7)}
            onOpen={() => {}}
            onPlay={() => void openClipAt(here, clip)}
          />
        )
      )}
      {words && (
        <div className={styles.words} data-alone={isAlone} data-scrolls>
          <Text verbatim as="p" dir="auto" style={{ margin: 0 }}>
            {words}
          </Text>
        </div>
      )}
    </>
  );
}

function FlashPicture({ address }: { address: string }) {
  // The address is kept with the ratio because the component may be given another picture while
  // this state lives on. A ratio measured for the former one is then ignored.
  const [seen, setSeen] = useState<{ address: string; ratio: number }>();
  // 9 / 16 is 0.5625, so ratios from about 0.5325 to 0.5925 count as tall. A picture of 1080 by
  // 1920 gives 0.5625 and covers the page; one of 3 by 4 gives 0.75 and is contained, since
  // covering would crop much of it.
  const isTall = seen?.address === address && Math.abs(seen.ratio - tall.ratio) <= tall.within;
  const fit = isTall ? "cover" : "contain";
  return (
    <div className={styles.picture} data-testid={`v4-flash-${fit}`}>
      <PublicPicture
        address={address}
        fit={fit}
        onSize={({ height, width }) => setSeen({ address, ratio: width / height })}
      />
    </div>
  );
}
