/*
 * Records a call or ready frames as the video track of an MP4 file. Both kinds are painted on one
 * canvas, which `#add` hands to the encoder with a time taken from the tape's position. The
 * cameras' last pictures are kept between frames, so that a stalled camera doesn't leave a gap.
 * `begin` must come first, and after `stop` no frame is added.
 */
import { CanvasSource, getFirstEncodableVideoCodec } from "mediabunny";
import type { CallFilm, CallPicture, FilmFrame, FilmSize } from "../../call-tape.ts";
import { PlatformError } from "../../platform.ts";
import type { RtcTrack } from "../../rtc.ts";
import { sourceOf } from "../rtc/page-track.ts";
import { drawCall } from "./call-picture.ts";
import { frameStep, nextFrameTime } from "./frame-times.ts";
import type { Mp4File } from "./mp4-file.ts";

const quality = { bitrate: 1_200_000, keyFrameInterval: 2 };
/** A camera that gives no new picture for so long is shown as it was. */
const grabPatience = 900;

/** Not yet in TypeScript's own list. */
declare class ImageCapture {
  constructor(track: MediaStreamTrack);
  grabFrame(): Promise<ImageBitmap>;
}

export class PageFilm implements CallFilm {
  readonly #paint: OffscreenCanvasRenderingContext2D;
  readonly #remote = new LastPicture();
  readonly #local = new LastPicture();
  /**
   * In milliseconds. It stays below 0 until the first frame, which is how `stop` knows an empty
   * film.
   */
  #last = -1;
  #count = 0;
  #isOver = false;
  #adding: Promise<void> = Promise.resolve();

  private constructor(
    private readonly file: Mp4File,
    private readonly size: FilmSize,
    private readonly source: CanvasSource,
    canvas: OffscreenCanvas,
    private readonly position: () => number,
  ) {
    const paint = canvas.getContext("2d", { willReadFrequently: true });
    if (!paint) throw new PlatformError("not-available", "there is nothing to draw on");
    this.#paint = paint;
  }

  /** `position` tells the time on the tape, in seconds. */
  static async begin(file: Mp4File, wanted: FilmSize, position: () => number): Promise<PageFilm> {
    try {
      // H.264 has no odd sides.
      const [width, height] = [wanted.width, wanted.height].map(
        (side) => 2 * Math.max(1, Math.round(side / 2)),
      ) as [number, number];
      // The first codec in this order that can encode this size is taken. The sides are even by
      // now: 721 has become 722, and 0 has become 2.
      const codec = await getFirstEncodableVideoCodec(["avc", "vp9", "vp8"], { width, height });
      if (!codec) throw new PlatformError("not-available", "this browser encodes no video");
      const canvas = new OffscreenCanvas(width, height);
      const source = new CanvasSource(canvas, { codec, ...quality });
      // The output takes new tracks only before it is started.
      file.output.addVideoTrack(source, { frameRate: 1000 / frameStep });
      await file.output.start();
      return new PageFilm(file, { width, height }, source, canvas, position);
    } catch (error) {
      await file.giveUp();
      throw error;
    }
  }

  /**
   * Tells whether there was a camera picture to show. A frame is added even without one.
   */
  async addCall({ local, mirrorLocal, remote }: CallPicture): Promise<boolean> {
    // The corner is so small that every second picture does.
    const isLocalDue = this.#count++ % 2 === 0 || !local;
    await Promise.all([this.#remote.take(remote), isLocalDue && this.#local.take(local)]);
    const shown = { remote: this.#remote.picture, local: this.#local.picture, mirrorLocal };
    await this.#add(() => drawCall(this.#paint, this.size, shown));
    return shown.remote !== undefined || shown.local !== undefined;
  }

  addFrame({ height, rgba, width }: FilmFrame): Promise<void> {
    return this.#add(() => {
      const picture = new ImageData(rgba as Uint8ClampedArray<ArrayBuffer>, width, height);
      const { width: wide, height: high } = this.size;
      // Sides that are rounded to even ones lose or gain a line.
      if (Math.abs(wide - width) <= 1 && Math.abs(high - height) <= 1) {
        this.#paint.putImageData(picture, 0, 0);
        return;
      }
      // `putImageData` can't scale, so the pixels go through a canvas of their own that
      // `drawImage` can.
      const frame = new OffscreenCanvas(width, height);
      frame.getContext("2d")?.putImageData(picture, 0, 0);
      // The whole frame fits inside, with black beside it: 1280 by 720 on a film of 720 by 1280 is
      // scaled by 0.5625 to 720 by 405, starting 437.5 from the top.
      const scale = Math.min(wide / width, high / height);
      const across = width * scale;
      const down = height * scale;
      this.#paint.fillStyle = "black";
      this.#paint.fillRect(0, 0, wide, high);
      this.#paint.drawImage(frame, (wide - across) / 2, (high - down) / 2, across, down);
    });
  }

  async stop(): Promise<void> {
    // Set before the waiting, so that a call still grabbing pictures adds nothing to a file that
    // is being finished.
    this.#isOver = true;
    // A failure here has already reached whoever added that frame.
    await this.#adding.catch(() => {});
    for (const pictures of [this.#remote, this.#local]) pictures.forget();
    if (this.#last < 0) {
      await this.file.giveUp();
      throw new PlatformError("failed", "no frame was recorded");
    }
    this.source.close();
    await this.file.finish();
  }

  /** A frame that was waited for until the end isn't in it any more. */
  async #add(draw: () => void): Promise<void> {
    if (this.#isOver) return;
    // Nothing is awaited between drawing and adding, so no other call can paint over this frame
    // before the encoder takes it.
    draw();
    this.#last = nextFrameTime(this.position() * 1000, this.#last);
    this.#adding = this.source.add(this.#last / 1000, frameStep / 1000);
    await this.#adding;
  }
}

/** What a camera showed last. It stays while the camera stalls, and goes when that is turned off. */
class LastPicture {
  picture: ImageBitmap | undefined;

  async take(track: RtcTrack | undefined): Promise<void> {
    const source = sourceOf(track);
    const next = source ? await grab(source) : undefined;
    // A track without a new picture keeps the old one. Without a track, `next` is undefined too,
    // but the old picture goes.
    if (source && !next) return;
    this.forget();
    this.picture = next;
  }

  forget(): void {
    this.picture?.close();
    this.picture = undefined;
  }
}

/**
 * Only a picture wider than it is high gives a lying film. A square one, or none at all, gives an
 * upright one.
 */
export async function sizeLike(track: RtcTrack | undefined): Promise<FilmSize> {
  const source = sourceOf(track);
  const picture = source ? await grab(source) : undefined;
  const isWide = picture !== undefined && picture.width > picture.height;
  picture?.close();
  return isWide ? { width: 1280, height: 720 } : { width: 720, height: 1280 };
}

async function grab(track: MediaStreamTrack): Promise<ImageBitmap | undefined> {
  // Such a track has nothing new to show, and waiting for it would hold up each frame for the
  // whole patience.
  if (track.readyState === "ended" || track.muted) return undefined;
  // A failed grab counts as no picture, so one broken camera doesn't end the film.
  const grabbed = frameOf(track).catch(() => undefined);
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, grabPatience));
  const first = await Promise.race([grabbed, late]);
  // A picture that comes later would keep its memory.
  if (!first) void grabbed.then((picture) => picture?.close());
  return first;
}

/**
 * One player for each track, so that later frames don't have to start it again. The weak keys let
 * a track go once nothing else uses it.
 */
const players = new WeakMap<MediaStreamTrack, HTMLVideoElement>();

/** Where the browser can't be asked for a frame, the track is played unseen. */
async function frameOf(track: MediaStreamTrack): Promise<ImageBitmap> {
  if ("ImageCapture" in window) return new ImageCapture(track).grabFrame();
  let player = players.get(track);
  if (!player) {
    player = document.createElement("video");
    players.set(track, player);
    Object.assign(player, { muted: true, srcObject: new MediaStream([track]) });
    await player.play();
  }
  return createImageBitmap(player);
}
