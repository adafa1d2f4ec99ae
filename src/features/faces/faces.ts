import { Door } from "#core/family.ts";
import { Expressions } from "./expressions/expressions.ts";
import { MmAssets } from "./expressions/mm-assets.ts";
import { Motion } from "./expressions/motion.ts";
import { Packs } from "./packs/packs.ts";

/** Stickers, reactions, and the faces that are drawn into them. */
export class Faces extends Door {
  readonly expressions = new Expressions(this.app);
  readonly assets = new MmAssets(this.app);
  readonly motion = new Motion();
  readonly packs = new Packs(this.app);
}
