import { Family } from "#core/family.ts";
import { SoundChoice } from "#features/notifications/sound-choice.ts";
import { logError } from "#platform/log-error.ts";
import { type ChosenFile, PlatformError, type SoundUse } from "#platform/platform.ts";
import { extOf } from "../composing/file-types.ts";

export type SoundKind = "ringtone" | "notification" | "callerTune";

/** Goes on until it is stopped, or the account ends. */
export interface Ringing {
  stop(): void;
}

/** Long enough to know a tune by. */
const previewLength = 6000;

/** Players tell the format by the content. */
const trackType = "audio/mpeg";

/** Plays the user's choices of sounds, and keeps the tracks that they name. */
export class Sounds extends Family {
  #notifySound = "velmura";
  #preview: { readonly choice: string; readonly over: AbortController } | undefined;

  override async load(): Promise<void> {
    const stored = await this.app.secureStore.notifySound.read();
    this.#adoptNotifySound(stored && suitsNotices(stored) ? stored : "velmura");
  }

  get notifySound(): string {
    return this.#notifySound;
  }

  /** The choice that is being previewed. */
  get playingId(): string | undefined {
    return this.#preview?.choice;
  }

  async setNotifySound(choice: string): Promise<void> {
    if (!suitsNotices(choice)) return;
    this.#adoptNotifySound(choice);
    await this.app.secureStore.notifySound.keep(choice);
  }

  /**
   * For a call that comes in. What is gone or doesn't play gives way to Velmura's own tune. Nothing is heard while the user doesn't want
   * to be disturbed.
   */
  ring(choice = "velmura"): Ringing {
    return this.#loop(async (how) => {
      if (!(await this.app.notices.health.mayRing()) || how.signal.aborted) return;
      await this.#play(choice, "ringtone", how).catch((error) => {
        if (!SoundChoice.isFile(choice) && !SoundChoice.isOwn(choice)) throw error;
        logError(this.app.log, "ring_track_fail", error);
        return this.#play("velmura", "ringtone", how);
      });
    });
  }

  /** What a caller hears: the other side's caller tune, or the ringing tone. */
  ringback(tune?: string): Ringing {
    const asset = tune && SoundChoice.isPack(tune) ? SoundChoice.packAsset(tune) : "audio/ringback.wav";
    return this.#loop((how) => this.app.program.platform.speaker.play({ asset }, how));
  }

  /** Plays the first seconds of a choice, or stops it when it is playing. Settles when it is over. */
  async togglePreview(choice: string, kind: SoundKind): Promise<void> {
    const { clock, media, program } = this.app;
    const wasPlaying = this.playingId === choice;
    this.stopPreview();
    if (wasPlaying) return;
    const preview = { choice, over: new AbortController() };
    const { signal } = preview.over;
    const stop = () => this.#preview === preview && this.stopPreview();
    media.playback.claim("voice", preview, stop);
    this.#preview = preview;
    this.app.changed();
    const timer = clock.after(previewLength, stop);
    try {
      if (kind === "notification" && !SoundChoice.isOwn(choice))
        await program.platform.speaker.play({ asset: SoundChoice.buzz }, { signal });
      else await this.#play(choice, kind === "notification" ? kind : "ringtone", { signal });
    } finally {
      timer.stop();
      stop();
    }
  }

  stopPreview(): void {
    if (!this.#preview) return;
    this.#preview.over.abort();
    this.app.media.playback.release(this.#preview);
    this.#preview = undefined;
    this.app.changed();
  }

  /**
   * Copies a file of the user's, so that they may move or delete theirs, and gives the choice that names the copy. Fails when it
   * can't be played: calls would ring with another tune, and nobody would know why.
   */
  async keepRingTrack(file: ChosenFile): Promise<string> {
    const { files, speaker } = this.app.program.platform;
    const extension = extOf(file.name)?.toLowerCase() ?? "";
    await files.makeFolder(this.#folder);
    const path = await this.#newTrack(/^[a-z0-9]{1,16}$/.test(extension) ? `.${extension}` : "");
    try {
      await files.copyIn(path, file, { signal: this.app.ended });
      await speaker.check({ address: await files.addressOf(path, trackType) });
    } catch (error) {
      await files.remove(path);
      throw error;
    }
    return SoundChoice.file(path, file.name);
  }

  /** Deletes the tracks that neither the general ringtone nor a contact's names. */
  async dropUnusedTracks(): Promise<void> {
    const { contacts, program, quiet, secureStore } = this.app;
    const { files } = program.platform;
    // The quiet session doesn't know all choices.
    if (quiet.decoyActive || !(await files.stat(this.#folder))) return;
    const tracks = await files.list(this.#folder);
    const choices = [(await secureStore.ringtone.read()) ?? "", ...contacts.contactRingtones.values()];
    const named = new Set(choices.map(trackNameOf));
    for (const { name } of tracks) if (!named.has(name)) await files.remove(`${this.#folder}/${name}`);
  }

  get #folder(): string {
    return `${this.app.storage.root}/sounds`;
  }

  async #newTrack(extension: string): Promise<string> {
    const { clock, files } = this.app.program.platform;
    for (let at = clock.now(); ; at++) {
      const path = `${this.#folder}/ring-${at}${extension}`;
      try {
        await (await files.open(path, "create")).close();
        return path;
      } catch (error) {
        if (!(error instanceof PlatformError && error.code === "exists")) throw error;
      }
    }
  }

  async #play(choice: string, use: SoundUse, how: { loop?: boolean; signal: AbortSignal }): Promise<void> {
    const { files, speaker } = this.app.program.platform;
    if (SoundChoice.isOwn(choice)) return speaker.play({ own: SoundChoice.target(choice), use }, how);
    if (!SoundChoice.isFile(choice)) return speaker.play({ asset: SoundChoice.packAsset(choice) }, how);
    // Found by its name alone, since the data folder may have moved.
    const address = await files.addressOf(`${this.#folder}/${trackNameOf(choice)}`, trackType);
    return speaker.play({ address }, how);
  }

  #loop(play: (how: { loop: true; signal: AbortSignal }) => Promise<void>): Ringing {
    const over = new AbortController();
    this.stopPreview();
    this.app.aside(
      "ring_sound_fail",
      play({ loop: true, signal: AbortSignal.any([over.signal, this.app.ended]) }),
    );
    return { stop: () => over.abort() };
  }

  #adoptNotifySound(choice: string): void {
    this.#notifySound = choice;
    this.app.program.push.soundLike(choice);
    this.app.changed();
  }
}

function suitsNotices(choice: string): boolean {
  return SoundChoice.isValid(choice) && !SoundChoice.isFile(choice);
}

function trackNameOf(choice: string): string {
  return SoundChoice.target(choice).replace(/^.*[/\\]/s, "");
}
