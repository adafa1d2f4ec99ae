import type { AppState } from "#core/hall.ts";
import { logError } from "#platform/log-error.ts";
import { isFullDisk } from "#platform/platform.ts";
import { diskIsFull } from "#ui/attempt.ts";
import type { PlayerKind } from "./playback.ts";
import type { Source } from "./sources.ts";

export interface PlayerOptions {
  readonly kind: PlayerKind;
  readonly source: Source;
  /** Starts again at its end. */
  readonly loop?: boolean;
  /** Called once in the player's life, when it first reaches its end. */
  readonly onEnded?: (() => void) | undefined;
}

/** All times are in seconds. */
export interface PlayerState {
  /** "missing": the source gave nothing. "refused": the browser can't play what it gave. */
  readonly phase: "idle" | "loading" | "ready" | "missing" | "refused";
  readonly playing: boolean;
  /** It plays as soon as it is loaded. */
  readonly starting: boolean;
  readonly ended: boolean;
  readonly position: number;
  /** 0 while it isn't known. */
  readonly duration: number;
  /** Up to where it can play without waiting. */
  readonly buffered: number;
}

const idle: PlayerState = {
  phase: "idle",
  playing: false,
  starting: false,
  ended: false,
  position: 0,
  duration: 0,
  buffered: 0,
};
const changes = ["durationchange", "timeupdate", "progress", "seeking", "pause"] as const;
/** A video that loops never says that it has ended. It counts as over this near to its end. */
const nearEnd = 0.35;

/** Drives one `<audio>` or `<video>`: loads its source, takes turns with all other players, and gives everything back. */
export class Player {
  state = idle;
  #element: HTMLMediaElement | undefined;
  /** `over` ends it, also while it is still loading. */
  #load: { done: Promise<boolean>; over: AbortController } | undefined;
  #hasEnded = false;
  /** The disk is too full to open it, so nothing is wrong with the media itself. */
  lacksRoom = false;
  readonly #views = new Set<() => void>();

  constructor(
    private readonly app: AppState,
    public options: PlayerOptions,
  ) {}

  readonly listen = (draw: () => void): (() => void) => {
    this.#views.add(draw);
    return () => this.#views.delete(draw);
  };

  /** The `ref` of its element. When that goes, the player unloads. */
  readonly attach = (element: HTMLMediaElement | null): (() => void) => {
    this.#element = element ?? undefined;
    return () => {
      this.unload();
      this.#element = undefined;
    };
  };

  /** Whether it is ready to play. Callers share one load; after a failure the next call tries again. */
  load(): Promise<boolean> {
    if (!this.#element) return Promise.resolve(false);
    if (!this.#load) {
      const over = new AbortController();
      this.#load = { over, done: this.#open(this.#element, over.signal) };
    }
    return this.#load.done;
  }

  /** With `keepsPlace`, the next load goes on from where it was. */
  unload({ keepsPlace = false } = {}): void {
    this.#letGo(keepsPlace ? { ...idle, position: this.state.position } : idle);
  }

  /** From where it was paused, or after its end from the start. False when it couldn't be loaded. */
  play(): Promise<boolean> {
    return this.#start(() => this.load());
  }

  /** Takes its turn at once: what the user asked for last sounds, however long another takes to load. */
  async #start(prepare: () => Promise<boolean>): Promise<boolean> {
    const { playback } = this.app.media;
    this.#claim();
    this.#set({ starting: true });
    const isReady = await prepare();
    this.#set({ starting: false });
    if (this.lacksRoom) this.app.snacks.showVelmuraSnack(diskIsFull, { kind: "error" });
    // Media without a known length can't be sought in, and play on.
    if (!isReady && this.#element?.paused !== false) playback.release(this);
    if (!isReady || playback.owner !== this) return isReady;
    // Playing is refused when somebody pauses before it has begun, and a fault of the media comes as an event.
    this.#element?.play().catch(() => this.#read());
    this.#read();
    return true;
  }

  pause(): void {
    this.#element?.pause();
    this.app.media.playback.release(this);
    this.#set({ starting: false });
    this.#read();
  }

  async toggle(): Promise<boolean> {
    if (!this.state.playing) return this.play();
    this.pause();
    return true;
  }

  /** To a point from 0 to 1. `length` serves for media that don't tell theirs. False when that can't be done. */
  async seekTo(fraction: number, length = 0): Promise<boolean> {
    const total = (await this.load()) && (this.state.duration || length);
    if (!total || !this.#element) return false;
    // Stays just short of the end, from where playing would start over.
    this.#element.currentTime = total * Math.min(Math.max(fraction, 0), 0.999);
    // Who goes back hasn't reached the end.
    this.#set({ position: this.#element.currentTime });
    this.#read();
    return true;
  }

  async playFrom(fraction: number, length?: number): Promise<void> {
    await this.#start(() => this.seekTo(fraction, length));
  }

  async #open(element: HTMLMediaElement, signal: AbortSignal): Promise<boolean> {
    const { loop = false, source } = this.options;
    const { position } = this.state;
    this.lacksRoom = false;
    this.#set({ phase: "loading" });
    const address = await source.open(signal).catch((error) => {
      logError(this.app.log, "player_source_fail", error);
      this.lacksRoom = isFullDisk(error);
    });
    if (signal.aborted) {
      if (address) source.release?.(address);
      return false;
    }
    if (!address) return this.#fail("missing");
    signal.addEventListener("abort", () => {
      element.removeAttribute("src");
      element.load();
      source.release?.(address);
    });
    const plays = await new Promise<boolean>((resolve) => {
      element.addEventListener("loadedmetadata", () => resolve(true), { signal });
      element.addEventListener("error", () => resolve(false), { signal });
      signal.addEventListener("abort", () => resolve(false));
      Object.assign(element, { loop, src: address });
    });
    if (signal.aborted) return false;
    // Of a video that it can't decode, the browser would play the sound alone.
    if (!plays || ("videoWidth" in element && element.videoWidth === 0)) return this.#fail("refused");
    if (position > 0) element.currentTime = position;
    this.#follow(element, signal);
    return true;
  }

  #follow(element: HTMLMediaElement, signal: AbortSignal): void {
    const on = (event: string, run: () => void) => element.addEventListener(event, run, { signal });
    for (const event of changes) on(event, () => this.#read());
    // The keyboard's media keys start the element without asking us.
    on("play", () => {
      if (!element.paused) this.#claim();
      this.#read();
    });
    on("ended", () => {
      this.pause();
      this.#sayEnded();
    });
    on("error", () => {
      // When a stream breaks off part-way, the place is kept, and the next tap loads it again.
      if (this.state.position > 0) this.#letGo({ ...this.state, playing: false });
      else this.#fail("refused");
    });
    this.#set({ phase: "ready" });
    this.#read();
  }

  #claim(): void {
    this.app.media.playback.claim(this.options.kind, this, () => this.pause());
  }

  #read(): void {
    if (!this.#element || !this.#load || this.state.phase !== "ready") return;
    const { buffered: ranges, currentTime: position, duration: length, ended, loop, paused } = this.#element;
    const duration = Number.isFinite(length) ? length : 0;
    const buffered = ranges.length > 0 ? ranges.end(ranges.length - 1) : 0;
    const before = this.state.position;
    this.#set({ playing: !paused, ended, position, duration, buffered });
    const wrapped = position < before && before > duration / 2;
    if (loop && duration > 0 && (wrapped || position >= duration - nearEnd)) this.#sayEnded();
  }

  #sayEnded(): void {
    if (this.#hasEnded) return;
    this.#hasEnded = true;
    this.options.onEnded?.();
  }

  #fail(phase: "missing" | "refused"): false {
    this.#letGo({ ...idle, phase });
    return false;
  }

  #letGo(state: PlayerState): void {
    this.#load?.over.abort();
    this.#load = undefined;
    this.app.media.playback.release(this);
    this.#set(state);
  }

  #set(change: Partial<PlayerState>): void {
    this.state = { ...this.state, ...change };
    for (const draw of this.#views) draw();
  }
}
