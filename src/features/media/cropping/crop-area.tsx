import { type ReactNode, type RefObject, useEffect, useRef, useState } from "react";
import type { Rectangle } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { BytesPicture, type Size } from "#ui/elements/bytes-picture.tsx";
import { type Pinch, PinchArea } from "#ui/gestures/pinch-area.tsx";
import { centred, type Placement, pinched, rectOf, resized, scaleOf } from "./crop-geometry.ts";
import styles from "./croppers.module.css";

interface Crop {
  /** Nothing for what can't be decoded. */
  readonly picture: Picture | undefined;
  /** What lies inside the frame. Nothing until the picture is decoded and laid out. */
  readonly rect: Rectangle | undefined;
  readonly placement: Placement | undefined;
  readonly frame: RefObject<HTMLDivElement | null>;
  decoded(image: Size): void;
  failed(): void;
  pinch(step: Pinch): void;
}

/** The state of a `CropArea`. What the user has moved into the frame stays there when the window changes its size. */
export function useCrop(bytes: Uint8Array): Crop {
  const [picture, setPicture] = useState(() => admitPicture(bytes, "chosen"));
  const [image, decoded] = useState<Size>();
  const [placement, place] = useState<Placement>();
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!image || !frame.current) return;
    const observer = new ResizeObserver(([entry]) => {
      const { width = 0, height = 0 } = entry?.contentRect ?? {};
      const size = { width, height };
      // A page that is covered has no size, and comes back as it was.
      if (width > 0 && height > 0) place((last) => (last ? resized(last, size) : centred(image, size)));
    });
    observer.observe(frame.current);
    return () => observer.disconnect();
  }, [image]);
  return {
    picture,
    placement,
    frame,
    decoded,
    rect: placement && rectOf(placement),
    failed: () => setPicture(undefined),
    pinch: (step) => place((last) => last && pinched(last, step)),
  };
}

interface CropAreaProps {
  crop: Crop;
  /** Its style gives the frame a size. */
  className: string | undefined;
  testId: string;
  /** Drawn over the picture, inside the frame. */
  children: ReactNode;
}

/** A picture that the user moves and scales behind a frame in the middle of the area. */
export function CropArea({ crop, className, testId, children }: CropAreaProps) {
  const { picture, placement } = crop;
  const place = placement && {
    left: placement.offset.x,
    top: placement.offset.y,
    width: placement.image.width * scaleOf(placement),
    height: placement.image.height * scaleOf(placement),
  };
  return (
    <PinchArea
      label="The picture. Move it with the arrow keys, zoom with plus and minus."
      className={`${styles.area} ${className}`}
      testId={testId}
      onPinch={crop.pinch}
    >
      <div ref={crop.frame} className={styles.frame}>
        <div className={styles.picture} style={place ?? { visibility: "hidden" }}>
          {picture && <BytesPicture bytes={picture} onSize={crop.decoded} onBroken={crop.failed} />}
        </div>
        {children}
      </div>
    </PinchArea>
  );
}
