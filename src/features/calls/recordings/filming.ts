import type { AppState } from "#core/hall.ts";
import type { CallFilm, CallTape } from "#platform/call-tape.ts";
import type { Timer } from "#platform/clock.ts";
import { errorText } from "#platform/log-text.ts";
import type { Say } from "./keeping.ts";

/** What a recording shows beside the sound. */
export interface Scene {
  /** There are pictures by now. A call by voice may turn to video later. */
  readonly isOn: boolean;
  open(tape: CallTape, path: string): Promise<CallFilm>;
  /** For when that fails. */
  openInstead?(tape: CallTape, path: string, over: AbortSignal): Promise<CallFilm>;
  /** Adds a picture of this moment. Gives whether anybody's camera is on. */
  shoot(film: CallFilm): Promise<boolean>;
}

const frameEvery = 200;

/** Films a call while it is recorded. Whatever fails here leaves the sound as it is. */
export class Filming {
  #path: string | undefined;
  #film: Promise<CallFilm | undefined> | undefined;
  #timer: Timer | undefined;
  #isShooting = false;
  #pausedUntil = 0;
  readonly #over = new AbortController();
  #cameraSeen = false;
  readonly #unfollow: () => void;

  constructor(
    private readonly app: AppState,
    private readonly tape: CallTape,
    private readonly scene: Scene,
    private readonly say: Say,
  ) {
    const look = () => {
      if (scene.isOn) this.#film ??= this.#begin();
    };
    this.#unfollow = app.listen(look);
    look();
  }

  /** Nothing that is shown from now on gets in. Gives the file, if there is anything to see in it. */
  async stop(): Promise<string | undefined> {
    this.#over.abort();
    this.#unfollow();
    this.#timer?.stop();
    const film = await this.#film;
    const failure = await film?.stop().then(
      () => undefined,
      (error) => errorText(error),
    );
    if (!film || !this.#path) return undefined;
    this.say("composite_done", { camera: this.#cameraSeen, why: failure });
    if (this.#cameraSeen && failure === undefined) return this.#path;
    if (!this.#cameraSeen) this.say("video_dropped", { why: "no_camera" });
    await this.app.storage.disposeTmp(this.#path);
    return undefined;
  }

  async #begin(): Promise<CallFilm | undefined> {
    const { clock, storage } = this.app;
    try {
      this.#path = await storage.newScratchFile("film.mp4");
      const film = await this.#open(this.#path);
      if (!this.#over.signal.aborted) this.#timer = clock.every(frameEvery, () => this.#shoot(film));
      this.say("video_on");
      return film;
    } catch (error) {
      this.say("video_fail", { why: errorText(error) });
      await storage.disposeTmp(this.#path);
      return undefined;
    }
  }

  async #open(path: string): Promise<CallFilm> {
    try {
      return await this.scene.open(this.tape, path);
    } catch (error) {
      if (!this.scene.openInstead) throw error;
      this.say("composite_fail", { why: errorText(error) });
      return this.scene.openInstead(this.tape, path, this.#over.signal);
    }
  }

  /** Takes a frame. On a slow computer there are fewer, so that drawing them leaves the page time for the call. */
  async #shoot(film: CallFilm): Promise<void> {
    const { clock } = this.app;
    const began = clock.steady();
    if (this.#isShooting || began < this.#pausedUntil) return;
    this.#isShooting = true;
    try {
      const shot = this.scene.shoot(film);
      const drawn = clock.steady();
      this.#pausedUntil = drawn + 3 * (drawn - began);
      if (await shot) this.#cameraSeen = true;
    } catch (error) {
      if (!this.#over.signal.aborted) this.say("frame_fail", { why: errorText(error) });
    } finally {
      this.#isShooting = false;
    }
  }
}
