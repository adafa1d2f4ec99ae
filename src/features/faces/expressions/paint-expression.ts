import type { MmTemplate } from "../packs/mm-pack.ts";
import type { FaceMesh, Tint } from "../rig/face-mesh.ts";
import { type Pen, paintLivingFace } from "../rig/paint-living-face.ts";
import { type MmIdentity, pickFace } from "./mm-identity.ts";

/** The face is drawn a little larger than its place, so that no edge shows. */
const overlap = 1.02;

/** By the side of the frame. A pack may ask for any size, and what lies further from the middle of the face is never in sight. */
const widestFace = 3;

/** Draws one frame of a reaction, with this face in its place, into a square at the pen's origin. */
export function paintDorideZede(
  pen: Pen,
  side: number,
  frame: ImageBitmap,
  template: MmTemplate,
  index: number,
  identity: MmIdentity | undefined,
  mesh: FaceMesh,
): void {
  // A frame that was closed meanwhile has no width.
  if (frame.width === 0) return;
  pen.imageSmoothingQuality = "medium";
  pen.drawImage(frame, 0, 0, side, side);
  const track = template.track[index % template.track.length];
  if (!identity || !track) return;
  const scaleX = side / template.w;
  const scaleY = side / template.h;
  const width = track.radiusX * scaleX * overlap * 2;
  const height = track.radiusY * scaleY * overlap * 2;
  const { expr, face } = pickFace(identity, template, index);
  pen.save();
  pen.translate(track.x * scaleX, track.y * scaleY);
  pen.rotate((track.angle * Math.PI) / 180);
  pen.beginPath();
  pen.ellipse(0, 0, width / 2, height / 2, 0, 0, 2 * Math.PI);
  pen.clip();
  const { image, rig } = face;
  if (rig) {
    const bounds = rig.ovalBounds;
    const scale = Math.max(width / bounds.width, height / bounds.height);
    const inSight = {
      width: Math.min(width, widestFace * side),
      height: Math.min(height, widestFace * side),
    };
    paintLivingFace(pen, mesh, { image, rig, expr, scale, ...inSight, tint: tintFor(identity, template) });
  } else if (image.width > 0) {
    const scale = Math.max(width / image.width, height / image.height);
    const w = image.width * scale;
    const h = image.height * scale;
    pen.drawImage(image, -w / 2, -h / 2, w, h);
  }
  pen.restore();
}

/** The first frame as a picture of so many pixels a side. */
export async function expressionPng(
  side: number,
  frame: ImageBitmap,
  template: MmTemplate,
  identity: MmIdentity | undefined,
  mesh: FaceMesh,
): Promise<Uint8Array> {
  const canvas = new OffscreenCanvas(side, side);
  paintDorideZede(canvas.getContext("2d") as Pen, side, frame, template, 0, identity, mesh);
  return new Uint8Array(await (await canvas.convertToBlob({ type: "image/png" })).arrayBuffer());
}

/** A drawn face takes on some of the colour around it. */
function tintFor({ style }: MmIdentity, { bg, rim }: MmTemplate): Tint | undefined {
  const colour = style === "toon" ? (rim ?? bg) : undefined;
  if (!colour) return undefined;
  const number = Number.parseInt(colour.slice(1), 16);
  return [(number >> 16) / 255, ((number >> 8) & 255) / 255, (number & 255) / 255, 0.5];
}
