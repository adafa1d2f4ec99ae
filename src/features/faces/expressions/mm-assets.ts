import { Family } from "#core/family.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { MmCharacter, MmPack, MmTemplate } from "../packs/mm-pack.ts";
import { type HeldFrames, SharedFrames } from "./shared-frames.ts";

/** A long animation is drawn a little smaller rather than take more than this. */
const mostBytesOfOne = 24 << 20;

/** The longest side of a character's face, which is drawn into a part of a frame. */
const faceSide = 320;

/** The decoded pictures of the installed reactions. */
export class MmAssets extends Family {
  readonly #animations = new SharedFrames({ count: 8, bytes: 64 << 20 });
  readonly #firstFrames = new SharedFrames({ count: 200, bytes: 32 << 20 });
  readonly #faces = this.untilLock(new Map<string, Promise<ImageBitmap>>());
  /** An update brings another pack under the same id, so each has a number of its own. */
  readonly #numbers = new WeakMap<MmPack, number>();
  #lastNumber = 0;

  /** All frames, for a view that is so many pixels wide. */
  frames(pack: MmPack, template: MmTemplate, side: number): HeldFrames {
    const longest = Math.min(side, Math.floor(Math.sqrt(mostBytesOfOne / (4 * template.n))));
    return this.#animations.hold(`${this.#numberOf(pack)}/${template.id}/${longest}`, () =>
      this.#decode(pack, template.file, longest, template.n),
    );
  }

  /** The first frame alone, for a view that is so many pixels wide. */
  firstFrame(pack: MmPack, template: MmTemplate, side: number): HeldFrames {
    return this.#firstFrames.hold(`${this.#numberOf(pack)}/${template.id}/${side}`, () =>
      this.#decode(pack, template.file, side, 1),
    );
  }

  /** The face of a character, which stays until its pack goes or the lock comes. A failure isn't kept. */
  characterFace(pack: MmPack, { face }: MmCharacter): Promise<ImageBitmap> {
    const key = `${this.#numberOf(pack)}/${face}`;
    const known = this.#faces.get(key);
    if (known) return known;
    const decoded = this.#decode(pack, face, faceSide, 1).then(([first]) => first as ImageBitmap);
    this.#faces.set(key, decoded);
    decoded.catch(() => this.#faces.delete(key));
    return decoded;
  }

  /** Lets go of what was decoded of a pack that was removed or replaced. */
  drop(pack: MmPack): void {
    const beginning = `${this.#numberOf(pack)}/`;
    this.#animations.drop(beginning);
    this.#firstFrames.drop(beginning);
    // Views may still draw a face, so these are left to the garbage collector. They are few and small.
    for (const key of this.#faces.keys()) if (key.startsWith(beginning)) this.#faces.delete(key);
  }

  override storeClosed(): void {
    this.#animations.drop();
    this.#firstFrames.drop();
  }

  async #decode(pack: MmPack, file: string, longest: number, most: number): Promise<ImageBitmap[]> {
    const picture = admitPicture(await pack.readFile(file), "reaction");
    if (!picture) throw new Error(`${file} is no picture for a reaction`);
    return this.app.program.platform.pictures.frames(picture, { longest, most });
  }

  #numberOf(pack: MmPack): number {
    const number = this.#numbers.get(pack) ?? ++this.#lastNumber;
    this.#numbers.set(pack, number);
    return number;
  }
}
