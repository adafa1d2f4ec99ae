import { Door } from "#core/family.ts";
import { Packs } from "./packs/packs.ts";

/** Stickers, reactions, and the faces that are drawn into them. */
export class Faces extends Door {
  readonly packs = new Packs(this.app);
}
