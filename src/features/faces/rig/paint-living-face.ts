import type { MmExpr } from "../packs/mm-expr.ts";
import type { FaceMesh, Tint } from "./face-mesh.ts";
import type { FaceRig } from "./face-rig.ts";
import { applyExpression, mouthOpening } from "./living-face.ts";

export type Pen = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

interface LivingFace {
  readonly image: ImageBitmap;
  readonly rig: FaceRig;
  readonly expr: MmExpr | undefined;
  /** By how much the points of the rig are enlarged. */
  readonly scale: number;
  /** What can be seen of it, around its middle. */
  readonly width: number;
  readonly height: number;
  readonly tint?: Tint | undefined;
}

/** Draws a face with its middle at the pen's origin. Where no card can stretch the photo, it doesn't move. */
export function paintLivingFace(pen: Pen, mesh: FaceMesh, face: LivingFace): void {
  const { expr, image, rig, scale, tint } = face;
  // A picture that was closed meanwhile has no width.
  if (image.width === 0) return;
  const { height: high, left, top, width: wide } = rig.ovalBounds;
  const middle = { x: left + wide / 2, y: top + high / 2 };
  const points = expr ? applyExpression(rig, expr) : rig.points;
  const width = Math.ceil(face.width);
  const height = Math.ceil(face.height);
  const to = points.map(({ x, y }) => ({
    x: (x - middle.x) * scale + width / 2,
    y: (y - middle.y) * scale + height / 2,
  }));
  const drawn = mesh.draw({ image, from: rig.points, edge: rig.edge, to, width, height, tint });
  if (!drawn) {
    const side = rig.edge * scale;
    pen.drawImage(image, -middle.x * scale, -middle.y * scale, side, side);
    return;
  }
  pen.drawImage(drawn, 0, 0, width, height, -width / 2, -height / 2, width, height);
  const dark = mouthOpening(expr);
  if (dark === 0) return;
  pen.beginPath();
  for (const { x, y } of to.slice(60, 68)) pen.lineTo(x - width / 2, y - height / 2);
  pen.fillStyle = `rgb(40 12 16 / ${dark})`;
  pen.fill();
}
