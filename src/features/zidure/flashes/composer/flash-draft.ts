import { ChangeNotifier } from "#core/change-notifier.ts";
import { isFullDisk } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { thinkTwice, thinkTwiceMedia } from "#ui/over/dialogs/think-twice.ts";
import type { Place } from "#ui/over/place.ts";
import { PostTries } from "../../composer/post-tries.ts";
import { homeOf } from "../../composer/publish.ts";
import { isUnfit } from "../../media/prepare-echo-image.ts";
import type { Uploaded } from "../../media/uploads.ts";
import type { FlashMedia } from "./flash-media.ts";
import { type Framing, isFramed, unframed } from "./framing.ts";
import type { Ground } from "./grounds.ts";

const frame = { width: 1080, height: 1920 };
const noPicture = "That file is not a picture we can use.";
const noClip = "Could not prepare that clip — try another.";
/** The name by which its words wait for the user. */
const name = "flash";

/** A Vazad that is being made, apart from how it is drawn. */
export class FlashDraft extends ChangeNotifier {
  words: string;
  framing: Framing = unframed;
  /** The chosen picture, or the first of a clip. Nothing until it is read, or when it can't be. */
  shown: Picture | undefined;
  /** From the press on the button until it is posted, or isn't. */
  busy = false;
  status = "";
  #bytes: Uint8Array | undefined;
  /** The copy of a clip. */
  #path: string | undefined;
  #reading: Promise<void> = Promise.resolve();
  #isOver = false;
  readonly #tries = new PostTries();

  constructor(
    private readonly here: Place,
    readonly media: FlashMedia | undefined,
  ) {
    super();
    this.words = here.app.zidure.front.unposted.of(name).words;
  }

  /** Whether the draft has something that would be lost with it. */
  get isKept(): boolean {
    return this.media !== undefined || this.words.trim() !== "";
  }

  get canPost(): boolean {
    return !this.busy && this.isKept;
  }

  /** The draft is on the screen: reads what it is made of. No other one begins with its words. */
  begin(): void {
    this.here.app.zidure.front.unposted.drop(name, this.words);
    this.#reading = this.#read();
    this.here.app.aside("flash_read_fail", this.#reading);
  }

  /**
   * It leaves the screen. Only the lock or an update can take it away from an upload, whose outcome nobody wants then: the plain copy
   * goes at once, and doesn't wait for an answer. Words that they have taken away wait for the user.
   */
  end(): void {
    const { appLock, program, zidure } = this.here.app;
    this.#isOver = true;
    const isTakenAway = appLock.locked || program.updates.attempt.isInstalling;
    if (isTakenAway && this.words.trim())
      zidure.front.unposted.refused(name, { words: this.words, asVoice: true, answers: undefined });
    this.#dispose();
  }

  write(words: string): void {
    this.words = words;
    this.changed();
  }

  place(framing: Framing): void {
    this.framing = framing;
    this.changed();
  }

  /** With the ground below the words or around the picture. True once it is posted; otherwise all stays as it was. */
  async post(ground: Ground | undefined): Promise<boolean> {
    if (!this.canPost) return false;
    const home = homeOf(this.here);
    const words = this.words.trim();
    if (!home) return false;
    this.busy = true;
    this.changed();
    try {
      if (words && !(await thinkTwice(this.here, words, "echo_post"))) return false;
      const posted = await this.#send(home, words, ground);
      if (posted) this.here.app.zidure.front.unposted.drop(name, this.words);
      return posted;
    } finally {
      this.busy = false;
      this.#say("");
    }
  }

  #send(home: string, words: string, ground: Ground | undefined): Promise<boolean> {
    this.#say("Preparing…");
    return this.#tries.post(
      this.here,
      [ground?.join(), this.framing],
      async () => {
        if (!this.media && !ground) return { media: [] };
        const uploaded = await this.#upload(home, ground);
        return "id" in uploaded ? { media: [uploaded.id] } : uploaded;
      },
      (sent) => {
        this.#say("Flashing…");
        return this.here.app.zidure.posting.postPublic(home, words, { ...sent, flash: true });
      },
    );
  }

  async #upload(home: string, ground: Ground | undefined): Promise<Uploaded | { err: undefined }> {
    const { uploads } = this.here.app.zidure;
    await this.#reading.catch(async (error) => {
      if (!isFullDisk(error)) return;
      // There may be room for its copy by now.
      this.#reading = this.#read();
      await this.#reading;
    });
    if (this.media?.video)
      return this.#path
        ? uploads.uploadPublicVideo(home, this.#path, (status) => this.#say(status))
        : { err: noClip };
    const picture = await this.#framed(ground ?? []);
    if (!picture) return { err: noPicture };
    if (await uploads.publicPhotoLooksExplicit(picture)) {
      if (this.here.gone || !(await thinkTwiceMedia(this.here))) return { err: undefined };
    }
    this.#say("Uploading…");
    return uploads.uploadPublicMedia(home, picture);
  }

  /** What lies in the frame, and nothing that the user has moved out of it. The words travel apart. */
  async #framed(ground: Ground): Promise<Uint8Array | undefined> {
    const { program, zidure } = this.here.app;
    const picture = this.shown && { bytes: this.shown, ...this.framing };
    if (this.media && !picture) return this.#whole();
    try {
      const painted = await program.platform.pictures.painted({ ...frame, ground, picture });
      return await zidure.uploads.prepareEchoImage(painted);
    } catch (error) {
      if (!isUnfit(error)) throw error;
      return this.#whole();
    }
  }

  async #whole(): Promise<Uint8Array | undefined> {
    if (!this.#bytes || isFramed(this.framing)) return undefined;
    return this.here.app.zidure.uploads.prepareEchoImage(this.#bytes);
  }

  async #read(): Promise<void> {
    const { files, videos } = this.here.app.program.platform;
    if (this.media?.video) {
      this.#path = await this.media.copy();
      if (this.#isOver) return this.#dispose();
      if (!this.#path) return;
      const address = await files.addressOf(this.#path, "video/mp4");
      this.shown = admitPicture(await videos.poster(address, this.here.app.ended), "chosen");
    } else if (this.media) {
      this.#bytes = await this.media.read();
      this.shown = admitPicture(this.#bytes, "chosen");
    }
    this.changed();
  }

  #dispose(): void {
    const { app } = this.here;
    if (this.#path) app.aside("flash_dispose_fail", app.storage.disposeTmp(this.#path));
    this.#path = undefined;
  }

  #say(status: string): void {
    this.status = status;
    this.changed();
  }
}
