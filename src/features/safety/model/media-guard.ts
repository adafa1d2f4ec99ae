import { day, minute } from "#core/durations.ts";
import type { Program } from "#core/hall.ts";
import { Serial } from "#core/serial.ts";
import { toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { errorText } from "#platform/log-text.ts";
import { type SafetyRunner, type Scoring, safetyInputLength } from "#platform/platform.ts";
import { admitPicture } from "#records/media/picture.ts";
import type { Bars, SafetyPack, SafetySelfTest } from "./safety-pack.ts";
import { SafetyStore } from "./safety-store.ts";

export type GuardState = "off" | "loading" | "ready" | "unavailable";

/** The model in use. */
interface Model extends Bars, Pick<SafetyPack, "sha256" | "version"> {
  readonly path: string;
  readonly backend: string;
}
const mostScores = 2000;
const mostFrames = 24;
/** A model that never loads, or a decoder that hangs on a hostile file, must not hold up every later score and every send. */
const patience = 2 * minute;

/**
 * The one owner of the model that judges pictures on this device. It keeps the model current, proves that it computes here
 * what its publisher expects, and scores one item at a time. Nothing here fails: what goes wrong ends in a state, in no
 * score, and in the log.
 */
export class MediaGuard {
  readonly #store: SafetyStore;
  /** Loading is a turn like a score, so that a model which hasn't passed its tests never judges a picture. */
  readonly #turns = new Serial();
  /** By a digest of the picture, since each account counts its own ids. */
  readonly #scores = new Map<string, number>();
  #model: Model | undefined;
  #state: GuardState = "off";
  #detail = "";
  #lastIndexCheck = Number.NEGATIVE_INFINITY;
  /** The digest of a published pack that was fetched and can't be used here. It isn't fetched at every unlocking. */
  #refused = "";
  #installedTried: Promise<void> | undefined;
  #refreshing: Promise<void> | undefined;

  constructor(
    private readonly program: Pick<Program, "build" | "http" | "platform">,
    private readonly changed: () => void,
  ) {
    this.#store = new SafetyStore(program);
  }

  get state(): GuardState {
    return this.#state;
  }

  /** Why it is unavailable. */
  get detail(): string {
    return this.#detail;
  }

  /** There while the guard is ready. */
  get pack(): Model | undefined {
    return this.#model;
  }

  /** Starts the installed model, and with `network` looks for a newer one once a day. Without, it never waits for one. */
  async ensure({ network = true } = {}): Promise<void> {
    const runner = this.program.platform.safetyRunner;
    if (!runner) return this.#set("unavailable", "This build has no safety runner");
    this.#installedTried ??= this.#startInstalled(runner);
    await this.#installedTried;
    const isFresh = this.#model && this.program.platform.clock.now() - this.#lastIndexCheck <= day;
    if (!network || isFresh) return;
    this.#refreshing ??= this.#refresh(runner).finally(() => {
      this.#refreshing = undefined;
    });
    await this.#refreshing;
  }

  /** For a video, at an address that this window's players can read. */
  score(address: string): Promise<number | undefined> {
    return this.#enqueue(true, (runner, how) => runner.scoreVideo(address, how));
  }

  async scoreBytes(bytes: Uint8Array | undefined): Promise<number | undefined> {
    const picture = this.#model && admitPicture(bytes, "message");
    if (!picture) return undefined;
    const key = toHex(sha256(picture));
    return (
      this.#scores.get(key) ??
      this.#enqueue(false, async (runner, how) => {
        // The picture may have been judged while this waited, as when the user taps Send at once.
        const score = this.#scores.get(key) ?? checked(await runner.scoreImageBytes(picture, how));
        if (this.#scores.size > mostScores) this.#scores.clear();
        this.#scores.set(key, score);
        return score;
      })
    );
  }

  #enqueue(
    video: boolean,
    job: (runner: SafetyRunner, how: Scoring) => Promise<number>,
  ): Promise<number | undefined> {
    const { clock, log, safetyRunner: runner } = this.program.platform;
    return this.#turns.run(async () => {
      const model = this.#model;
      if (!runner || !model) return undefined;
      const how = { maxFrames: mostFrames, stopAt: Math.max(model.blur, model.nudge, model.block) };
      try {
        return checked(await clock.within(patience, (signal) => job(runner, { ...how, signal })));
      } catch (error) {
        log("safety", "score_failed", { err: errorText(error), video });
        return undefined;
      }
    });
  }

  async #startInstalled(runner: SafetyRunner): Promise<void> {
    this.#set("loading");
    const installed = await this.#store.installed();
    if (installed) await this.#tryUse(runner, installed);
    else this.#set("unavailable", notDownloaded);
  }

  async #refresh(runner: SafetyRunner): Promise<void> {
    const { build, platform } = this.program;
    const before =
      this.#detail === notDownloaded ? "The safety model could not be downloaded yet" : this.#detail;
    if (!this.#model) this.#set("loading");
    try {
      const index = await this.#store.fetchIndex();
      this.#lastIndexCheck = platform.clock.now();
      const entry = index.find((one) => one.platform === build.platform);
      if (entry && ![this.#model?.sha256, this.#refused].includes(entry.sha256)) {
        const pack = await this.#store.download(entry);
        if (await this.#tryUse(runner, pack)) await this.#store.install(pack);
        else this.#refused = entry.sha256;
      }
    } catch (error) {
      platform.log("safety", "refresh_failed", { err: errorText(error) });
    }
    if (this.#state === "loading") this.#set("unavailable", before);
  }

  /** Whether it has become the model in use. If not, the one before goes on. */
  async #tryUse(runner: SafetyRunner, file: string): Promise<boolean> {
    const { build, platform } = this.program;
    try {
      const pack = await this.#store.open(file);
      if (pack.platform !== build.platform)
        return this.#refuse(`The model is for ${pack.platform}, not ${build.platform}`);
      const path = await this.#store.unpack(pack);
      const passed = await this.#turns.run(() => this.#switchTo(runner, pack, path));
      if (!passed)
        return this.#refuse("The safety model failed its self-test on this device, so it is not used");
      return true;
    } catch (error) {
      platform.log("safety", "load_failed", { err: errorText(error) });
      return this.#refuse("The safety model could not be loaded");
    } finally {
      // All but the model in use goes, so that one that doesn't work, as with files that were damaged here, is unpacked anew.
      await this.#store.prune(this.#model?.path).catch(() => {});
    }
  }

  async #switchTo(runner: SafetyRunner, pack: SafetyPack, path: string): Promise<boolean> {
    const { clock, log } = this.program.platform;
    const { block, blur, nudge, selfTests, sha256, version } = pack;
    const previous = this.#model;
    try {
      const backend = await this.#load(runner, path);
      for (const test of selfTests) {
        const got = checked(await clock.within(patience, (late) => runner.scoreTensor(waveOf(test), late)));
        if (Math.abs(got - test.expect) <= test.tol) continue;
        log("safety", "selftest_failed", { want: test.expect, got: Number(got.toFixed(4)), backend });
        return false;
      }
      this.#model = { backend, block, blur, nudge, path, sha256, version };
      this.#scores.clear();
      log("safety", "ready", { v: version, backend });
      this.#set("ready");
      return true;
    } finally {
      if (previous && this.#model === previous) await this.#restorePrevious(runner, previous);
    }
  }

  async #restorePrevious(runner: SafetyRunner, { path, version }: Model): Promise<void> {
    try {
      await this.#load(runner, path);
      this.program.platform.log("safety", "kept_previous", { v: version });
    } catch {
      this.#model = undefined;
    }
  }

  #load(runner: SafetyRunner, path: string): Promise<string> {
    return this.program.platform.clock.within(patience, (late) => runner.load(path, late));
  }

  #refuse(why: string): false {
    if (!this.#model) this.#set("unavailable", why);
    return false;
  }

  #set(state: GuardState, detail = ""): void {
    // A new model is news also when the state stays.
    if (state !== "ready" && state === this.#state && detail === this.#detail) return;
    this.#state = state;
    this.#detail = detail;
    this.changed();
  }
}

const notDownloaded = "Not downloaded yet";

function waveOf({ amp, freq }: SafetySelfTest): Float32Array {
  const wave = new Float32Array(safetyInputLength);
  for (let i = 0; i < wave.length; i++) wave[i] = amp * Math.sin(freq * i);
  return wave;
}

function checked(score: number): number {
  if (score >= 0 && score <= 1) return score;
  throw new RangeError("The safety runner gave no score");
}
