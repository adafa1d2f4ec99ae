import { Family } from "#core/family.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { admitPicture, type Picture } from "#records/picture.ts";
import { scallopPath } from "./scallop.ts";

/** Milliseconds before each try: the key of a picture may come a little later than the picture. */
const pauses = [0, 400, 1200, 3000, 8000];
const mostKept = 96;
/** The width of a picture in a notice. */
const noticeSize = 256;

/** The pictures of people and groups. They lie sealed on disk, and each is opened once for all views that show it. */
export class AvatarPhotos extends Family {
  /** Their addresses by their paths, the oldest first. */
  readonly #opened = new Map<string, string>();
  #opening = new Map<string, Promise<string | undefined>>();

  override storeClosed(): void {
    this.#opened.clear();
  }

  /** The address of a picture that was opened already. */
  known(path: string): string | undefined {
    return this.#opened.get(path);
  }

  /** Under which a view can show the picture; nothing when it doesn't open in the next seconds either. */
  async addressOf(path: string, left: AbortSignal): Promise<string | undefined> {
    const { clock } = this.app;
    if (!isSealed(path)) return addressFor(await this.#read(path));
    for (const pause of pauses) {
      if (pause > 0) await clock.sleep(pause, left).catch(() => {});
      if (left.aborted) return undefined;
      const address = this.known(path) ?? (await this.#open(path));
      if (address) return address;
    }
    return undefined;
  }

  /** Somebody's picture, as a notice shows it. */
  async notifAvatarBytes(account: string | undefined): Promise<Uint8Array | undefined> {
    const { avatars, program } = this.app;
    const path = avatars.peerAvatarPathFor(account);
    const picture = path && (await this.#read(path));
    if (!picture) return undefined;
    const edge = scallopPath(noticeSize, noticeSize);
    // When it can't be scaled and cut, the notification gets the original.
    return program.platform.pictures.thumbnail(picture, noticeSize, edge).catch(() => picture);
  }

  #open(path: string): Promise<string | undefined> {
    const underWay = this.#opening.get(path);
    if (underWay) return underWay;
    const opening = this.#openAlone(path).finally(() => this.#opening.delete(path));
    this.#opening.set(path, opening);
    return opening;
  }

  async #openAlone(path: string): Promise<string | undefined> {
    const address = addressFor(await this.#read(path));
    if (!address) return undefined;
    const [oldest = ""] = this.#opened.keys();
    if (this.#opened.size >= mostKept) this.#opened.delete(oldest);
    this.#opened.set(path, address);
    return address;
  }

  async #read(path: string): Promise<Picture | undefined> {
    return admitPicture(await this.app.avatars.files.read(path), "avatar");
  }
}

/** Pictures that earlier versions stored aren't encrypted. */
function isSealed(path: string): boolean {
  return path.endsWith(".enc");
}

/** A data URL, which unlike a blob URL needn't be revoked. Browsers detect the real type of the picture themselves. */
function addressFor(picture: Picture | undefined): string | undefined {
  return picture && `data:image/jpeg;base64,${toBase64(picture)}`;
}
