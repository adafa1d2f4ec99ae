import type { MmExpr, MmFaceMood } from "../packs/mm-expr.ts";
import type { MmTemplate } from "../packs/mm-pack.ts";

/** What can be drawn of a face. */
export interface MmFace {
  readonly image: ImageBitmap;
}

/** Somebody whose face is drawn into reactions. */
export interface MmIdentity {
  readonly faces: { readonly neutral: MmFace } & { readonly [mood in MmFaceMood]?: MmFace };
  readonly style: "photo" | "toon";
}

/** A character of a pack, who has one face. */
export function characterIdentity(image: ImageBitmap): MmIdentity {
  return { faces: { neutral: { image } }, style: "photo" };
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
