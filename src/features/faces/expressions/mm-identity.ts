import type { MmExpr, MmFaceMood } from "../packs/mm-expr.ts";
import type { MmTemplate } from "../packs/mm-pack.ts";
import type { FaceStyle } from "../rig/face-card.ts";
import type { FaceRig } from "../rig/face-rig.ts";

/** What can be drawn of a face. */
export interface MmFace {
  readonly image: ImageBitmap;
  /** Without one, it is a picture that can't move. */
  readonly rig: FaceRig | undefined;
}

/** Somebody whose face is drawn into reactions. */
export interface MmIdentity {
  readonly faces: { readonly neutral: MmFace } & { readonly [mood in MmFaceMood]?: MmFace };
  readonly style: FaceStyle;
}

/** A character of a pack, who has one face. */
export function characterIdentity(image: ImageBitmap): MmIdentity {
  return { faces: { neutral: { image, rig: undefined } }, style: "photo" };
}

/**
 * The face for a frame, and what it does there. One that shows the mood of the template by itself gets only the motion around it.
 */
export function pickFace(
  { faces }: MmIdentity,
  { expr, exprDelta, mood }: MmTemplate,
  frame: number,
): { face: MmFace; expr: MmExpr | undefined } {
  const moodFace = mood && mood !== "neutral" ? faces[mood] : undefined;
  const motion = moodFace ? exprDelta : expr;
  return { face: moodFace ?? faces.neutral, expr: motion?.[frame % motion.length] };
}
