import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { isInCall, pauseForCalls } from "#features/calls/live/pause-for-calls.ts";
import { voiceNoteConfig } from "#features/media/composing/voice-note-config.ts";
import { logError } from "#platform/log-error.ts";
import type { ChosenFile, Recording } from "#platform/platform.ts";
import { admitPicture, type Picture } from "#records/media/picture.ts";
import { whyFailed } from "#ui/attempt.ts";
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import { isGifBytes } from "../media/gifs.ts";
import type { PostDraft } from "./post-draft.ts";

/** Pictures, clips and voice notes together: the service takes no more in one post. */
const mostMedia = 10;
const noRoom = "A post holds 10 pictures, clips and voice notes. Remove one first.";

interface Named {
  /** It stays the same while it waits among the drafts. */
  readonly id: string;
}

export interface AttachedPicture extends Named {
  readonly kind: "image";
  /** As it will go public: a JPEG, or a GIF. */
  readonly bytes: Picture;
}

export interface AttachedClip extends Named {
  readonly kind: "video";
  /** A copy of its own, which goes with the draft. */
  readonly path: string;
  readonly poster: Picture | undefined;
  readonly ms: number;
  readonly seconds: number;
}

export interface AttachedNote extends Named {
  readonly kind: "voice";
  readonly bytes: Uint8Array;
  readonly seconds: number;
}

export type Attached = AttachedPicture | AttachedClip | AttachedNote;

/** Reads a picture when its turn comes, so that a large choice is never in memory at once. */
export type ReadPicture = () => Promise<Uint8Array | undefined>;

/** What becomes of pictures and clips when they are attached, and what the user reads of it. */
export interface MediaRules {
  /** GIFs keep moving. */
  readonly gifs: boolean;
  readonly clip: {
    /** It is made smaller at once. */
    readonly smaller: boolean;
    readonly status: string;
    /** So much longer than allowed it may be. */
    readonly slackMs: number;
    readonly tooLong: string;
    readonly unfit: string;
  };
}

const { newId } = EchoPublicCrypto;

/** What goes with the words of a post. */
export class Attachments {
  pictures: readonly AttachedPicture[] = [];
  clip: AttachedClip | undefined;
  note: AttachedNote | undefined;
  /** The seconds so far of what is being recorded. */
  recorded: number | undefined;
  #running: { recording: Recording; begun: number; letGo: () => void } | undefined;
  #starting = false;
  /** What was recorded is being read, and has its room already. */
  #ending = false;
  /** Ends the work on a clip that nobody waits for any more. */
  #preparing: AbortController | undefined;

  constructor(
    private readonly here: Place,
    private readonly draft: PostDraft,
    private readonly rules: MediaRules,
  ) {}

  get recording(): boolean {
    return this.recorded !== undefined;
  }

  get isEmpty(): boolean {
    return this.#count === 0;
  }

  /** Clips and notes come last, as they are shown. */
  get all(): readonly Attached[] {
    return [...this.pictures, ...(this.clip ? [this.clip] : []), ...(this.note ? [this.note] : [])];
  }

  /** Whether there is room for one more. Otherwise the user is told. */
  admits(): boolean {
    if (this.#count < mostMedia) return true;
    this.#tell(noRoom);
    return false;
  }

  async addPictures(chosen: readonly ReadPicture[]): Promise<void> {
    let unused = 0;
    await this.draft.during("Preparing pictures…", async () => {
      for (const read of chosen) {
        const picture = this.#count < mostMedia ? await this.#prepared(read) : undefined;
        if (this.here.gone) return;
        if (picture) await this.#attach({ kind: "image", id: newId(), bytes: picture });
        else unused++;
      }
    });
    if (unused === 1) this.#tell("1 picture could not be used.");
    if (unused > 1) this.#tell(["{0} pictures could not be used.", unused]);
  }

  /** Takes a video of the user's own. */
  async addClip(file: ChosenFile): Promise<void> {
    const { program, storage } = this.here.app;
    if (!this.#admitsClip()) return;
    await this.#checkClip(async () => {
      const path = await storage.newScratchFile(file.name);
      try {
        await program.platform.files.copyIn(path, file);
        return path;
      } catch (error) {
        await storage.disposeTmp(path);
        throw error;
      }
    });
  }

  /** Takes a plain copy, which is this draft's from now on. */
  async addClipCopy(copy: () => Promise<string | undefined>): Promise<void> {
    if (!this.#admitsClip()) return;
    await this.#checkClip(copy);
  }

  /** Begins a voice note, or ends it. */
  async toggleVoice(): Promise<void> {
    if (this.recording) return this.#endVoice();
    if (this.note || this.#starting || !this.admits()) return;
    const { app } = this.here;
    const { log, program } = app;
    const wasInCall = isInCall(app);
    this.#starting = true;
    try {
      const recording = await program.platform.microphone.record(voiceNoteConfig, () => this.#endVoice());
      if (!recording) this.#tell("Microphone permission is needed for voice notes");
      // The browser's question may have stood for any time, and the user may have turned to a call.
      else if (this.here.gone || (isInCall(app) && !wasInCall)) recording.cancel();
      else this.#follow(recording);
    } catch (error) {
      logError(log, "public_voice_start", error);
      this.#tell("Could not start recording");
    } finally {
      this.#starting = false;
    }
  }

  /** Makes an attached clip from a plain copy, which is this draft's from now on. */
  async clipOf(path: string, durationMs: number, id = newId()): Promise<AttachedClip> {
    const { files, videos } = this.here.app.program.platform;
    const drawn = videos.poster(await files.addressOf(path, "video/mp4")).catch(() => undefined);
    const ms = Math.round(durationMs);
    const seconds = Math.ceil(durationMs / 1000);
    return { kind: "video", id, path, poster: admitPicture(await drawn, "chosen"), ms, seconds };
  }

  put(one: Attached): void {
    if (one.kind === "image") this.pictures = [...this.pictures, one];
    if (one.kind === "video") this.clip = one;
    if (one.kind === "voice") this.note = one;
    this.draft.changed();
  }

  removePicture(id: string): void {
    this.pictures = this.pictures.filter((one) => one.id !== id);
    this.draft.changed();
  }

  removeClip(): void {
    this.#disposeClip();
    this.clip = undefined;
    this.draft.changed();
  }

  removeNote(): void {
    this.note = undefined;
    this.draft.changed();
  }

  /** Closes the microphone, and leaves no copy behind. The draft still names what was attached. */
  end(): void {
    this.#letGo()?.cancel();
    this.#preparing?.abort();
    this.#disposeClip();
  }

  /** Of the recording, by the clock: ticks come a little late, and the service measures what was recorded. */
  get #seconds(): number {
    const { clock } = this.here.app;
    return Math.round((clock.steady() - (this.#running?.begun ?? clock.steady())) / 1000);
  }

  get #count(): number {
    return this.pictures.length + (this.clip ? 1 : 0) + (this.note || this.recording || this.#ending ? 1 : 0);
  }

  /** Attaches a file. It is kept first, since neither the lock nor a crash waits. */
  async #attach(one: Attached): Promise<void> {
    await this.draft.keep(one);
    if (!this.here.gone) this.put(one);
  }

  #admitsClip(): boolean {
    if (!this.clip) return this.admits();
    this.#tell("A post holds one clip. Remove it first.");
    return false;
  }

  async #prepared(read: ReadPicture): Promise<Picture | undefined> {
    const { uploads } = this.here.app.zidure;
    // A file may have changed since it was chosen. The others are there still.
    const bytes = await read().catch(
      (error) => void logError(this.here.app.log, "public_picture_read", error),
    );
    if (!bytes) return undefined;
    const prepared =
      this.rules.gifs && isGifBytes(bytes) ? uploads.echoGifClean(bytes) : uploads.prepareEchoImage(bytes);
    return admitPicture(await prepared, "chosen");
  }

  async #checkClip(copy: () => Promise<string | undefined>): Promise<void> {
    const { log, program, storage } = this.here.app;
    const { files, videos } = program.platform;
    const { slackMs, smaller, status, tooLong, unfit } = this.rules.clip;
    let path: string | undefined;
    await this.draft.during(status, async () => {
      try {
        path = await copy();
        if (!path) throw new Error("the video can't be had");
        const address = await files.addressOf(path, "video/mp4");
        const { durationMs } = await videos.measure(address);
        if (durationMs > this.draft.limits.videoSeconds * 1000 + slackMs) {
          this.#tell(tooLong);
          return;
        }
        if (smaller) await files.write(path, await this.#smaller(address));
        await this.#attach(await this.clipOf(path, durationMs));
      } catch (error) {
        if (this.here.gone) return;
        logError(log, "public_clip_check", error);
        this.#tell(whyFailed(error, unfit));
      }
    });
    if (path && this.clip?.path !== path) await storage.disposeTmp(path);
  }

  async #smaller(address: string): Promise<Uint8Array> {
    const { ended, program } = this.here.app;
    this.#preparing = new AbortController();
    const tell = (done: number) =>
      this.draft.say(`${this.rules.clip.status} ${Math.round(Math.min(1, Math.max(0, done)) * 100)}%`);
    const signal = AbortSignal.any([ended, this.#preparing.signal]);
    return program.platform.videos.smaller(address, tell, signal);
  }

  #follow(recording: Recording): void {
    const { app } = this.here;
    // A hidden window doesn't draw, so the page wouldn't tell of the lock.
    const look = () => app.storeBoot.isOpen || this.end();
    const timer = app.clock.every(1000, () => this.#tick());
    const unlisten = app.listen(look);
    const unfollow = pauseForCalls(app, () => this.#endVoice());
    const letGo = () => {
      timer.stop();
      unlisten();
      unfollow();
    };
    this.#running = { recording, begun: app.clock.steady(), letGo };
    this.recorded = 0;
    this.draft.changed();
  }

  async #tick(): Promise<void> {
    if (this.recorded === undefined) return;
    this.recorded = this.#seconds;
    this.draft.changed();
    if (this.recorded >= this.draft.limits.voiceSeconds) await this.#endVoice();
  }

  async #endVoice(): Promise<void> {
    const seconds = this.#seconds;
    const recording = this.#letGo();
    if (!recording) return;
    // Nothing more is heard, also while something else is still being attached.
    recording.pause();
    this.#ending = true;
    await this.draft.during("Preparing the voice note…", async () => {
      try {
        const bytes = await recording.stop();
        await this.#attach({ kind: "voice", id: newId(), bytes, seconds });
      } catch (error) {
        logError(this.here.app.log, "public_voice_end", error);
        this.#tell("That recording could not be used — record it again.");
      } finally {
        this.#ending = false;
      }
    });
  }

  #disposeClip(): void {
    const { app } = this.here;
    if (this.clip) app.aside("public_clip_dispose", app.storage.disposeTmp(this.clip.path));
  }

  #letGo(): Recording | undefined {
    const running = this.#running;
    this.#running = undefined;
    this.recorded = undefined;
    running?.letGo();
    this.draft.changed();
    return running?.recording;
  }

  #tell(words: Words): void {
    if (!this.here.gone) showVelmuraSnack(this.here, words, { kind: "error" });
  }
}
