/*
 * Puts the parts of the feature on one object, through which they reach each other: Moods looks up
 * packs and cards here, and the components that draw take the assets, the motion and the mesh from
 * it.
 */
import { Door } from "#core/family.ts";
import { FaceCards } from "./cards/face-cards.ts";
import { MmIdentities } from "./cards/mm-identities.ts";
import { Expressions } from "./expressions/expressions.ts";
import { MmAssets } from "./expressions/mm-assets.ts";
import { Motion } from "./expressions/motion.ts";
import { Moods } from "./mood/moods.ts";
import { Packs } from "./packs/packs.ts";
import { FaceMesh } from "./rig/face-mesh.ts";

/** Stickers, reactions, and the faces that are drawn into them. */
export class Faces extends Door {
  readonly expressions = new Expressions(this.app);
  readonly assets = new MmAssets(this.app);
  /**
   * Reactions and mood avatars join this same one, so a single chain of frame requests moves them
   * all.
   */
  readonly motion = new Motion();
  readonly packs = new Packs(this.app);
  readonly cards = new FaceCards(this.app);
  readonly identities = new MmIdentities(this.app);
  readonly moods = new Moods(this.app);
  readonly mesh = new FaceMesh();
}
