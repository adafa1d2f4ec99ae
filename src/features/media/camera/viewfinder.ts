import { hour, minute } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import type { Timer } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import type { CameraFacts, CameraPreset, Filming, OpenCamera } from "#platform/platform.ts";
import type { Size } from "#ui/elements/bytes-picture.tsx";
import { type CameraFlashChoice, flashChoices } from "./camera-choices.ts";
import {
  audioBitRate,
  flipTargetIndex,
  nextZoomStep,
  primaryCameraIndex,
  sizeCapDuration,
  videoBitrate,
  zoomSteps,
} from "./capture-policy.ts";
import { type Captured, photoFile, Review, videoFile } from "./review.ts";

const longestVideo = hour;
const longestPublic = minute;
/** A shorter one was a slip of the finger. */
const shortestVideo = 400;
const usualMostBytes = 49_934_464;
const cannotStart = "Could not start the camera";

export interface ViewfinderState {
  readonly cameras: readonly CameraFacts[];
  readonly camera?: OpenCamera | undefined;
  /** Shown in place of the preview. */
  readonly error?: string | undefined;
  /** It is there because the user doesn't allow the camera. */
  readonly refused?: boolean;
  /** The camera is being opened, or a capture made. The controls do nothing meanwhile. */
  readonly busy: boolean;
  readonly flash: CameraFlashChoice;
  readonly zoom: number;
  readonly recording?: Recording | undefined;
  /** What was recorded is being made ready for its review. */
  readonly isEnding: boolean;
  readonly review?: Review | undefined;
}

export interface ViewfinderOptions {
  /** Begins with the front camera, and takes smaller photos. */
  readonly faceCard?: boolean;
  /** Films a minute at most, as all may see. */
  readonly isPublic?: boolean;
  /** For a preview alone, which needs no more. */
  readonly preset?: CameraPreset | undefined;
}

interface Recording {
  readonly filming: Filming;
  /** By the steady clock. */
  readonly startedAt: number;
  readonly longest: number;
  readonly autoStop: Timer;
}

/** Runs the camera of one camera screen. It is open only while that is shown. */
export class Viewfinder {
  state: ViewfinderState = { cameras: [], busy: false, isEnding: false, flash: "auto", zoom: 1 };
  #current: CameraFacts | undefined;
  #isShown = false;
  /** Counts the closings, so that a camera which opens late is known to be unwanted. */
  #closings = 0;
  /** Where the pinch has got to, which may be too small a step for the camera yet. */
  #pinchZoom = 1;
  readonly #over = new AbortController();
  readonly #views = new Set<() => void>();

  constructor(
    private readonly app: AppState,
    private readonly options: ViewfinderOptions,
  ) {}

  readonly listen = (draw: () => void): (() => void) => {
    this.#views.add(draw);
    return () => this.#views.delete(draw);
  };

  /** Hiding it closes the camera, and ends a recording in its review. */
  async setShown(isShown: boolean): Promise<void> {
    if (isShown === this.#isShown) return;
    this.#isShown = isShown;
    if (isShown) await this.#work();
    else if (this.state.recording) await this.stopVideo();
    else this.#close();
  }

  /** For good: a recording is dropped. */
  dispose(): void {
    this.#over.abort();
    this.#isShown = false;
    this.state.recording?.autoStop.stop();
    this.#close();
    this.#set({ recording: undefined, review: undefined });
  }

  /** Without the review, or what went wrong. */
  beginAnew(): Promise<void> {
    this.#set({ review: undefined, error: undefined });
    return this.#work();
  }

  flip(): Promise<void> {
    return this.#capture(async () => {
      const { cameras } = this.state;
      const at = cameras.findIndex(({ id }) => id === this.#current?.id);
      this.#current = cameras[flipTargetIndex(cameras, Math.max(at, 0))];
      this.#pinchZoom = 1;
      this.#set({ zoom: 1 });
      this.#close();
    });
  }

  cycleFlash(): void {
    if (this.state.busy) return;
    this.#set({ flash: flashChoices[this.state.flash].next });
    if (this.state.recording) this.#applyTorch();
  }

  stepZoom(): void {
    const { busy, camera, zoom } = this.state;
    if (camera && !busy) this.#zoomTo(camera, nextZoomStep(zoomSteps(camera.zoomRange), zoom));
  }

  pinch(factor: number): void {
    const { busy, camera } = this.state;
    if (camera && !busy) this.#zoomTo(camera, this.#pinchZoom * factor);
  }

  /** Leads to the review of what a view of this size showed. */
  takePhoto(view: Size): Promise<void> {
    return this.#capture(async (camera) => {
      const taken = await this.#shoot(camera);
      this.#set({ review: Review.ofPhoto(this.app.program.platform, taken, view) });
    });
  }

  /** For a face card: all of the picture, without a review. */
  takeWholePhoto(take: (captured: Captured) => void): Promise<void> {
    return this.#capture(async (camera) =>
      take({ file: photoFile((await this.#shoot(camera)).bytes), isVideo: false, viewOnce: false }),
    );
  }

  startVideo(): Promise<void> {
    return this.#capture(async () => {
      const { clock, log, media } = this.app;
      const mostBytes = media.limits.mediaMaxBytes || usualMostBytes;
      const wanted = this.options.isPublic ? longestPublic : longestVideo;
      const videoBitRate = videoBitrate(wanted / 1000, mostBytes);
      const longest = Math.min(wanted, sizeCapDuration(mostBytes, videoBitRate));
      const stop = () => this.app.aside("cam_video_fail", this.stopVideo());
      let before = 0;
      // A recorder takes a bitrate as a wish. One more piece comes after the stop, and it must fit too.
      const onGrown = (bytes: number) => {
        if (bytes + (bytes - before) >= 0.95 * mostBytes) stop();
        before = bytes;
      };
      const camera = await this.#open("veryHigh").catch((error) => this.#videoFailed("config", error));
      const filming = await camera
        ?.record({ videoBitRate, audioBitRate, onGrown })
        .catch((error) => (camera === this.state.camera ? this.#videoFailed("start", error) : undefined));
      if (!filming || camera !== this.state.camera) return;
      log("media", "cam_video_start");
      this.#set({
        recording: { filming, longest, startedAt: clock.steady(), autoStop: clock.after(longest, stop) },
      });
      this.#applyTorch();
    });
  }

  stopVideo(): Promise<void> {
    const { recording } = this.state;
    if (!recording) return Promise.resolve();
    this.#set({ isEnding: true });
    return this.#work(() => this.#toReview(recording)).finally(() => this.#set({ isEnding: false }));
  }

  async #toReview(recording: Recording): Promise<void> {
    const { clock, log, program } = this.app;
    const { signal } = this.#over;
    const ms = clock.steady() - recording.startedAt;
    recording.autoStop.stop();
    this.#set({ recording: undefined });
    const stopping = recording.filming.stop();
    this.#close();
    const recorded = await stopping.catch((error) =>
      ms < shortestVideo ? undefined : this.#videoFailed("stop", error),
    );
    log("media", "cam_video_stop", { ms });
    if (!recorded || ms < shortestVideo) return;
    // Where it can't be converted, the browser's own format is better than a lost recording.
    const file = await program.platform.videos
      .portable(recorded, audioBitRate, signal)
      .then(videoFile, (error) => {
        if (!signal.aborted) logError(log, "cam_convert_fail", error);
        return videoFile(recorded, recorded.type);
      });
    if (!signal.aborted) this.#set({ review: Review.ofVideo(program.platform, file) });
  }

  /** What only an open camera that isn't recording can do. */
  async #capture(work: (camera: OpenCamera) => Promise<void>): Promise<void> {
    const { camera, recording, review } = this.state;
    if (camera && !recording && !review) await this.#work(() => work(camera));
  }

  /** One thing at a time. Afterwards the preview is there again, if it is wanted. */
  async #work(work?: () => Promise<void>): Promise<void> {
    if (this.state.busy) return;
    this.#set({ busy: true });
    try {
      await work?.();
    } finally {
      // The screen may be hidden and shown again while a camera opens, which is then dropped.
      while (this.#isShown && !this.state.camera && !this.state.review && !this.state.error)
        await this.#preview();
      this.#set({ busy: false });
    }
  }

  async #preview(): Promise<void> {
    const { cameras } = this.app.program.platform;
    const { faceCard, preset = faceCard ? "high" : "maximum" } = this.options;
    let failure = "Could not open the camera";
    try {
      if (!this.#current) {
        const all = await cameras.list();
        const direction = faceCard ? "front" : "back";
        const first = all[primaryCameraIndex(all, direction)] ?? all[0];
        if (!first) return this.#set({ error: "No camera available" });
        this.#current = { id: first.id, direction };
      }
      failure = cannotStart;
      // Only now that the user has allowed it does a browser name them all.
      if (await this.#open(preset)) this.#set({ cameras: await cameras.list() });
    } catch (error) {
      logError(this.app.log, "cam_open_fail", error);
      this.#close();
      this.#set({ error: failure, refused: (error as Error).name === "NotAllowedError" });
    }
  }

  /** Nothing when it wasn't wanted any more by the time it opened. */
  async #open(preset: CameraPreset): Promise<OpenCamera | undefined> {
    this.#close();
    const closings = this.#closings;
    const wanted = this.#current;
    if (!wanted || !this.#isShown) return undefined;
    const camera = await this.app.program.platform.cameras.open(wanted, preset, () => this.#lost());
    if (closings !== this.#closings) return void camera.close();
    this.#current = { ...wanted, id: camera.id };
    this.#set({ camera });
    if (this.state.zoom !== 1) this.#applyZoom(camera);
    return camera;
  }

  #close(): void {
    this.#closings++;
    this.state.camera?.close();
    this.#set({ camera: undefined });
  }

  /** The camera was unplugged, or the user has withdrawn the permission. What was recorded until then is kept. */
  #lost(): void {
    this.app.aside("cam_video_fail", this.stopVideo());
    this.#close();
    this.#set({ error: cannotStart });
  }

  async #shoot(camera: OpenCamera) {
    const taken = await camera.takePhoto(this.state.flash);
    this.app.log("media", "cam_photo");
    return taken;
  }

  #videoFailed(at: "config" | "start" | "stop", error: unknown): never {
    this.app.log("media", "cam_video_fail", { at });
    this.#close();
    throw error;
  }

  #zoomTo(camera: OpenCamera, wanted: number): void {
    const { min, max } = camera.zoomRange;
    this.#pinchZoom = Math.min(Math.max(wanted, min), max);
    if (Math.abs(this.#pinchZoom - this.state.zoom) < 0.01) return;
    this.#set({ zoom: this.#pinchZoom });
    this.#applyZoom(camera);
  }

  #applyZoom(camera: OpenCamera): void {
    this.app.aside("cam_zoom_fail", camera.setZoom(this.state.zoom));
  }

  #applyTorch(): void {
    const { camera, flash } = this.state;
    if (camera?.hasTorch) this.app.aside("cam_torch_fail", camera.setTorch(flash === "on"));
  }

  #set(change: Partial<ViewfinderState>): void {
    this.state = { ...this.state, ...change };
    for (const draw of this.#views) draw();
  }
}
