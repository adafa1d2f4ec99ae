/*
 * Draws a person's face with the expressions of their last reaction, in place of their picture.
 * The mood gives a template and the path of a face file, the path is read into an identity, and
 * only then is the canvas there. An effect paints the first frame at once and, where motion is
 * wanted, joins the shared clock for the rest.
 */
import { useEffect, useRef } from "react";
import { useApp, useAppState } from "#ui/app-scope.tsx";
import { useOnScreen } from "#ui/reach.tsx";
import { useMedia } from "#ui/use-media.ts";
import { useRead } from "#ui/use-read.ts";
import { type MmIdentity, pickFace } from "../expressions/mm-identity.ts";
import { paintLivingFace } from "../rig/paint-living-face.ts";
import styles from "./mood-avatar.module.css";
import type { ShownMood } from "./moods.ts";

/** A little closer than the face as a whole. */
const closer = 1.12;

/** Somebody's own face, with what their last reaction made it do. Nothing until the face is there. */
export function MoodAvatar({ account, size }: { account: string; size: number }) {
  const shown = useApp(({ faces }) => faces.moods.mmMoodFor(account));
  const identity = useIdentity(shown?.face);
  // Face falls back on the neutral rig, so without one there would be nothing to draw.
  if (!shown || !identity?.faces.neutral.rig) return null;
  return <Face identity={identity} template={shown.template} size={size} />;
}

function useIdentity(path: string | undefined): MmIdentity | undefined {
  const { faces } = useAppState();
  const { busy, value } = useRead(
    async () => (path ? faces.identities.mmIdentityAt(path) : undefined),
    [faces, path],
  );
  // No value is given out while a read is under way, so a face can't appear under another path.
  return busy ? undefined : value;
}

interface FaceProps {
  identity: MmIdentity;
  template: ShownMood["template"];
  size: number;
}

function Face({ identity, template, size }: FaceProps) {
  const { faces } = useAppState();
  const canvas = useRef<HTMLCanvasElement>(null);
  const calm = useMedia("(prefers-reduced-motion: reduce)");
  const moves = useOnScreen(canvas) && !calm && template.n > 1 && template.fps > 0;
  const side = Math.ceil(size * devicePixelRatio);
  useEffect(() => {
    const pen = canvas.current?.getContext("2d");
    if (!pen) return;
    const draw = (frame: number) => {
      const { expr, face } = pickFace(identity, template, frame);
      // A mood's picture may come without a rig of its own and is then moved by the neutral one.
      const rig = face.rig ?? identity.faces.neutral.rig;
      if (!rig) return;
      const { height, width } = rig.ovalBounds;
      // The longer side of the oval reaches past the canvas: an oval of 200 by 250 on a side of
      // 100 gets 100 / 250 * 1.12 = 0.448 and is 112 pixels high.
      const scale = (side / Math.max(width, height)) * closer;
      // The translation below would add up from frame to frame, and the clearing would miss part
      // of the canvas.
      pen.setTransform(1, 0, 0, 1, 0, 0);
      pen.clearRect(0, 0, side, side);
      pen.translate(side / 2, side / 2);
      paintLivingFace(pen, faces.mesh, { image: face.image, rig, expr, scale, width: side, height: side });
    };
    draw(0);
    if (!moves) return;
    let begin = 0;
    let last = 0;
    // The function that leaves the clock is also the effect's cleanup.
    return faces.motion.join((now) => {
      begin ||= now;
      // At 10 frames a second and 25 expressions, 2600 ms give 26 % 25 = 1. The list isn't empty,
      // since mmMoodFor gives no template without expressions.
      const frame = Math.floor(((now - begin) * template.fps) / 1000) % template.expr.length;
      // The page has more frames than the template as a rule, so the same one isn't painted twice
      // in a row.
      if (frame !== last) draw(frame);
      last = frame;
    }, requestAnimationFrame);
  }, [faces, identity, template, moves, side]);
  return (
    // biome-ignore lint/a11y/noAriaHiddenOnFocusable: it takes no cursor, and whoever draws the avatar names it
    <canvas
      ref={canvas}
      className={styles.face}
      width={side}
      height={side}
      aria-hidden="true"
      data-testid="mood-avatar"
    />
  );
}
