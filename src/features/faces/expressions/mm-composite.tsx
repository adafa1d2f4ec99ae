import { useEffect, useRef, useState } from "react";
import { useAppState } from "#ui/app-scope.tsx";
import { useOnScreen } from "#ui/reach.tsx";
import { useMedia } from "#ui/use-media.ts";
import type { MmPack, MmTemplate } from "../packs/mm-pack.ts";
import styles from "./expressions.module.css";
import type { MmIdentity } from "./mm-identity.ts";
import { paintDorideZede } from "./paint-expression.ts";

interface MmCompositeProps {
  pack: MmPack;
  template: MmTemplate;
  /** Whose face is drawn into it. Without one, the frames are bare. */
  identity: MmIdentity | undefined;
  /** It still stands still where it has one frame, is out of sight, or the user has asked for less motion. */
  animate: boolean;
  /** Of its sides, in pixels of the page. */
  size: number;
  radius?: number | undefined;
  /** Is as wide as what it stands in; `size` is then only how sharp it is. */
  fill?: boolean;
}

/** Rows that only pass while the user scrolls aren't decoded. */
const lookLasts = 120;

/** A reaction with a face in it. It has its size before its frames come. */
export function MmComposite({
  pack,
  template,
  identity,
  animate,
  size,
  radius = 0,
  fill = false,
}: MmCompositeProps) {
  const { clock, faces } = useAppState();
  const canvas = useRef<HTMLCanvasElement>(null);
  const [still, setStill] = useState<ImageBitmap>();
  const [frames, setFrames] = useState<readonly ImageBitmap[]>();
  const calm = useMedia("(prefers-reduced-motion: reduce)");
  const moves = useOnScreen(canvas) && animate && !calm && template.n > 1 && template.fps > 0;
  const side = Math.ceil(size * devicePixelRatio);

  useEffect(() => {
    const held = faces.assets.firstFrame(pack, template, side);
    let gone = false;
    held.frames.then(
      ([first]) => gone || setStill(first),
      () => {},
    );
    return () => {
      gone = true;
      setStill(undefined);
      held.release();
    };
  }, [faces, pack, template, side]);

  useEffect(() => {
    if (!moves) return;
    let release = () => {};
    const look = clock.after(lookLasts, () => {
      const held = faces.assets.frames(pack, template, side);
      let gone = false;
      held.frames.then(
        (all) => gone || setFrames(all),
        () => {},
      );
      release = () => {
        gone = true;
        held.release();
      };
    });
    return () => {
      look.stop();
      setFrames(undefined);
      release();
    };
  }, [clock, faces, pack, template, side, moves]);

  useEffect(() => {
    const pen = canvas.current?.getContext("2d");
    if (!pen || !still) return;
    const draw = (frame: ImageBitmap, index: number) => {
      pen.clearRect(0, 0, side, side);
      paintDorideZede(pen, side, frame, template, index, identity, faces.mesh);
    };
    draw(frames?.[0] ?? still, 0);
    if (!frames || frames.length < 2) return;
    let begin = 0;
    let shown = 0;
    return faces.motion.join((now) => {
      begin ||= now;
      const index = Math.floor(((now - begin) * template.fps) / 1000) % frames.length;
      const frame = frames[index];
      if (index === shown || !frame) return;
      shown = index;
      draw(frame, index);
    }, requestAnimationFrame);
  }, [faces, still, frames, identity, side, template]);

  return (
    // biome-ignore lint/a11y/noAriaHiddenOnFocusable: whoever draws it says what it is, and it takes no cursor
    <canvas
      ref={canvas}
      className={styles.composite}
      width={side}
      height={side}
      style={{ width: fill ? "100%" : size, borderRadius: radius }}
      aria-hidden="true"
      data-moves={frames !== undefined}
    />
  );
}
