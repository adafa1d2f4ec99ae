import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import type { Rectangle } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import type { FaceCard } from "../rig/face-card.ts";
import { FaceRig } from "../rig/face-rig.ts";

const edge = 320;
const jpeg = { type: "image/jpeg" } as const;

/** The points of the face on a square photo. Nothing where none is found, or no detector can run. */
async function detectFace(
  { log, program }: AppState,
  photo: Picture,
  side: number,
): Promise<FaceRig | undefined> {
  try {
    const found = await program.platform.facePhotos.landmarks(photo);
    if (found?.engine === "mlkit") return FaceRig.fromMlKit(found, side);
    return found?.engine === "vision" ? FaceRig.fromVision(found, side) : undefined;
  } catch (error) {
    logError(log, "face_landmarks", error);
    return undefined;
  }
}

/** The part of a photo around its face, a little above the middle of that, to be framed by the user. */
export async function cropToFace(app: AppState, taken: Uint8Array): Promise<Uint8Array | undefined> {
  const { pictures } = app.program.platform;
  const chosen = admitPicture(taken, "chosen");
  if (!chosen) return undefined;
  const whole = await pictures.scaled(chosen, { ...jpeg, quality: 95, longest: 4096 });
  const photo = whole.bytes as Picture;
  const side = Math.min(whole.width, whole.height);
  const corner = { x: (whole.width - side) >> 1, y: (whole.height - side) >> 1 };
  const small = { ...jpeg, quality: 90, size: { width: 480, height: 480 } };
  const square = await pictures.cropped(photo, { ...corner, width: side, height: side }, small);
  const rig = (await detectFace(app, square as Picture, 480))?.scaled(side / 480);
  if (!rig) return undefined;
  const face = squareAround(rig, side);
  const part = { ...face, x: face.x + corner.x, y: face.y + corner.y };
  return pictures.cropped(photo, part, { ...jpeg, quality: 95, size: { width: 720, height: 720 } });
}

/** In a square photo of this side. */
export function squareAround(rig: FaceRig, photoSide: number): Rectangle {
  const { height, left, top, width } = rig.ovalBounds;
  const wanted = Math.round(1.9 * Math.max(width, height));
  const side = Math.min(wanted, photoSide);
  const within = (at: number) => Math.min(photoSide - side, Math.max(0, Math.round(at)));
  const x = within(left + width / 2 - wanted / 2);
  const y = within(top + height / 2 - wanted / 2 - 0.06 * height);
  return { x, y, width: side, height: side };
}

/** Makes a face card of the square that the user has framed. Nothing when there is no face in it. */
export async function buildFaceCard(app: AppState, framed: Uint8Array): Promise<FaceCard | undefined> {
  const { facePhotos, pictures } = app.program.platform;
  const chosen = admitPicture(framed, "chosen");
  if (!chosen) return undefined;
  const { bytes } = await pictures.scaled(chosen, { ...jpeg, quality: 92, longest: edge });
  const rig = await detectFace(app, bytes as Picture, edge);
  if (!rig) return undefined;
  const { bytes: photo } = await pictures.scaled(bytes as Picture, { ...jpeg, quality: 84, longest: edge });
  return { edge, jpeg: photo, mask: await facePhotos.mask(rig.oval, edge), rig };
}
