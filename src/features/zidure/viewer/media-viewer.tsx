/*
 * Shows a post's pictures in a pager, over which a downward fling closes the viewer. One component
 * holds the position and whether the picture is zoomed; `GalleryZoom` reports the zoom up through
 * `onZoom`, and both the pager and the fling heed it. Pictures come as addresses or as opened
 * bytes, and each kind is drawn by its own component.
 */
import { useState } from "react";
import type { PageProps } from "#core/pages.ts";
import { PagerStage } from "#features/media/pager/pager-stage.tsx";
import { GalleryZoom } from "#features/media/viewer/gallery-zoom.tsx";
import { MediaViewerHeader } from "#features/media/viewer/viewer-header.tsx";
import { Broken, ViewerPage } from "#features/media/viewer/viewer-page.tsx";
import { BytesPicture, type Size } from "#ui/elements/bytes-picture.tsx";
import { ProgressRing } from "#ui/elements/progress-ring.tsx";
import { PublicPicture } from "../media/public-picture.tsx";
import type { PostBar, ViewedPicture } from "./open-viewer.ts";
import { useFling } from "./use-fling.ts";

interface V4MediaViewerProps extends PageProps {
  images: readonly ViewedPicture[];
  initial: number;
  postBar?: PostBar | undefined;
}

/** The pictures of a post, one at a time, with what can be done with the post. A fling downwards closes it. */
export function V4MediaViewer({ images, initial, postBar, close }: V4MediaViewerProps) {
  // `initial` is read once and isn't clamped here. `turned` is false until the first call of `go`,
  // and changes in one update with the index.
  const [{ index, turned }, setPlace] = useState({ index: initial, turned: false });
  const [zoomed, setZoomed] = useState(false);
  // While a picture is zoomed a fling does nothing, so dragging it downwards doesn't close the
  // viewer.
  const fling = useFling(() => zoomed || close());
  // Steps stop at the ends: of three pictures, a step of 1 from index 2 gives min(3, 2) and stays
  // at 2. Counting from `last` lets two quick steps both take effect.
  const go = (step: number) =>
    setPlace((last) => ({
      index: Math.min(Math.max(last.index + step, 0), images.length - 1),
      turned: true,
    }));

  return (
    <ViewerPage
      label="Photos"
      header={<MediaViewerHeader counter={images.length > 1 ? `${index + 1}/${images.length}` : undefined} />}
      footer={postBar?.(close)}
    >
      <div style={{ height: "100%" }} data-testid="v4-media-viewer" {...fling}>
        <PagerStage count={images.length} index={index} turned={turned} go={go} zoomed={zoomed}>
          {(at, current) => ({
            key: String(at),
            label: "Photo",
            testId: `v4-picture-${at}`,
            content: <Shown picture={images[at]} active={current} onZoom={setZoomed} />,
          })}
        </PagerStage>
      </div>
    </ViewerPage>
  );
}

interface ShownProps {
  /**
   * A string is an address and an object holds the bytes. `undefined` stands for an index with no
   * picture, and goes the way of an address.
   */
  picture: ViewedPicture | undefined;
  active: boolean;
  onZoom: (zoomed: boolean) => void;
}

function Shown({ picture, active, onZoom }: ShownProps) {
  // Unknown until the drawn picture reports it through `onSize`; `GalleryZoom` gets `undefined`
  // until then.
  const [size, setSize] = useState<Size>();
  return (
    <GalleryZoom contentSize={size} active={active} paged onZoom={onZoom}>
      {typeof picture === "object" ? (
        <BytesPicture bytes={picture} fit="contain" onSize={setSize} broken={<Broken />} />
      ) : (
        <PublicPicture
          address={picture}
          fit="contain"
          onSize={setSize}
          waiting={<ProgressRing size={36} />}
          broken={<Broken />}
        />
      )}
    </GalleryZoom>
  );
}
