import { Family } from "#core/family.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { posterPathFor } from "#storage/velmura-storage.ts";
import { scallopPath } from "./scallop.ts";

/** Milliseconds before each try: the key of a picture may come a little later than the picture. */
const pauses = [0, 400, 1200, 3000, 8000];
const mostKept = 96;
/** The width of a picture in a notice. */
const noticeSize = 256;
/** The width of a picture in a notice where no window is there. */
const hostNoticeSize = 96;
/** The browser keeps each picture decoded at its own size, a megabyte for a row of a list. So small views get a small copy. */
const smallSize = 128;

/** The pictures of people and groups. They lie sealed on disk, and each is opened once for all views that show it. */
export class AvatarPhotos extends Family {
  /** The addresses of opened photos by their paths and sizes, the oldest first. */
  readonly #opened = this.untilLock(new Map<string, string>());
  #opening = new Map<string, Promise<string | undefined>>();

  /** The address of a picture that was opened already. */
  known(path: string, small = false): string | undefined {
    return this.#opened.get(keyOf(path, small));
  }

  /** The address under which a view can show the picture; nothing when it doesn't open in the next seconds either. */
  async addressOf(path: string, left: AbortSignal, small = false): Promise<string | undefined> {
    const { clock } = this.app;
    if (!isSealed(path)) return addressFor(await this.#read(path));
    for (const pause of pauses) {
      if (pause > 0) await clock.sleep(pause, left).catch(() => {});
      if (left.aborted) return undefined;
      const address = this.known(path, small) ?? (await this.#open(path, small));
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

  /**
   * Lays a small copy beside somebody's picture, which is sealed with the same key and goes with it. The host, which can't draw, shows
   * it while no window is there. Gives whether there is one.
   */
  async keepNoticeCopy(account: string): Promise<boolean> {
    const { program, rows, storage } = this.app;
    const { path, key } = rows.peerAvatars.get(account) ?? {};
    if (!path || !key) return false;
    const copy = posterPathFor(path);
    if (await storage.hasSealed(copy)) return true;
    const picture = await this.#read(path);
    if (!picture) return false;
    const { pictures, seals } = program.platform;
    const png = await pictures.thumbnail(
      picture,
      hostNoticeSize,
      scallopPath(hostNoticeSize, hostNoticeSize),
    );
    await storage.writeSealed(copy, (await seals.seal(png, key)).blob);
    // The picture may have been replaced meanwhile, and then its copy goes too.
    if (await storage.hasSealed(path)) return true;
    await storage.deleteSealed(path);
    return false;
  }

  #open(path: string, small: boolean): Promise<string | undefined> {
    const key = keyOf(path, small);
    const underWay = this.#opening.get(key);
    if (underWay) return underWay;
    const opening = this.#openAlone(path, small).finally(() => this.#opening.delete(key));
    this.#opening.set(key, opening);
    return opening;
  }

  async #openAlone(path: string, small: boolean): Promise<string | undefined> {
    const { pictures } = this.app.program.platform;
    const picture = await this.#read(path);
    const copy =
      picture && small ? await pictures.thumbnail(picture, smallSize).catch(() => undefined) : undefined;
    const address = addressFor(admitPicture(copy, "avatar") ?? picture);
    if (!address) return undefined;
    const [oldest = ""] = this.#opened.keys();
    if (this.#opened.size >= mostKept) this.#opened.delete(oldest);
    this.#opened.set(keyOf(path, small), address);
    return address;
  }

  async #read(path: string): Promise<Picture | undefined> {
    return admitPicture(await this.app.avatars.files.read(path), "avatar");
  }
}

function keyOf(path: string, small: boolean): string {
  return `${small}|${path}`;
}

/** Pictures that earlier versions stored aren't encrypted. */
function isSealed(path: string): boolean {
  return path.endsWith(".enc");
}

/** A data URL, which unlike a blob URL needn't be revoked. Browsers detect the real type of the picture themselves. */
function addressFor(picture: Picture | undefined): string | undefined {
  return picture && `data:image/jpeg;base64,${toBase64(picture)}`;
}
