import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { logError } from "#platform/log-error.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { MmFace, MmIdentity } from "../expressions/mm-identity.ts";
import { decodeFaceSet, type FaceCard } from "../rig/face-card.ts";

/** Faces are drawn into a part of a frame, and need no more than they are made with. */
const longest = 320;

/** Each has up to five faces, which take 2 MB. */
const mostKept = 24;

/**
 * The decoded faces of people. A file is decoded once for all who draw it, and one that can't be isn't tried again. Views may
 * still draw a face that was dropped, so those are left to the garbage collector.
 */
export class MmIdentities extends Family {
  readonly #decoded = this.untilLock(new RecentMap<Promise<MmIdentity | undefined>>(mostKept));

  override storeClosed(): void {
    this.app.faces.mesh.forget();
  }

  /** Nothing when there is no face set in this file. */
  mmIdentityAt(path: string): Promise<MmIdentity | undefined> {
    const decoded = this.#decoded.get(path) ?? this.#decode(path);
    this.#decoded.set(path, decoded);
    return decoded;
  }

  drop(path: string): void {
    this.#decoded.delete(path);
  }

  async #decode(path: string): Promise<MmIdentity | undefined> {
    const { log, rows, storage } = this.app;
    try {
      const kept = [...rows.peerFaceCards.all.values()].find((one) => one.path === path);
      const bytes = await storage.readSealed(path, kept?.key ?? storage.avatarKeyFor(path));
      const set = bytes && decodeFaceSet(bytes);
      if (!set) throw new Error("not a face card");
      const faces: Partial<Record<string, MmFace>> = {};
      for (const [mood, card] of set.moods) faces[mood] = await this.#faceOf(card, set.style === "toon");
      return { faces: faces as MmIdentity["faces"], style: set.style };
    } catch (error) {
      logError(log, "mm_face_decode_fail", error);
      return undefined;
    }
  }

  async #faceOf({ jpeg, mask: png, rig }: FaceCard, toon: boolean): Promise<MmFace> {
    const photo = admitPicture(jpeg, "face");
    const mask = admitPicture(png, "face");
    if (!photo || (png && !mask)) throw new Error("its photo is too large, or none");
    return { image: await this.app.program.platform.facePhotos.cut(photo, { mask, toon, longest }), rig };
  }
}
