import type { CallFilm, CallTape, FilmShape } from "../../call-tape.ts";
import { type Files, PlatformError } from "../../platform.ts";
import type { RtcTrack } from "../../rtc.ts";
import { sourceOf } from "../rtc/page-track.ts";
import { PageFilm, sizeLike } from "./call-film.ts";
import { Mp4File, writeTrack } from "./mp4-file.ts";
import { type SoundMix, soundType } from "./voices.ts";

const bitRate = 48_000;
/** What the browser's recorder hands over at a time, in milliseconds. */
const piece = 1000;
const trackTypes = ["video/mp4;codecs=avc1", "video/mp4;codecs=vp9", "video/webm;codecs=vp8"];

export interface TapeParts {
  readonly files: Files;
  readonly path: string;
  readonly mix: SoundMix;
  /** Told when it can't go on. `stop` then says why. */
  readonly lost: () => void;
}

/**
 * The browser's recorder encodes the sound, also while the page is busy or hidden. But what it makes can't be sought in when
 * it is long, so its packets are put into a file of our own as they come.
 */
export class PageTape implements CallTape {
  readonly #recorder: MediaRecorder;
  readonly #written: Promise<number>;
  #startedAt = 0;

  private constructor(
    private readonly parts: TapeParts,
    file: Mp4File,
  ) {
    const { lost, mix } = parts;
    this.#recorder = new MediaRecorder(mix.stream, {
      mimeType: soundType() ?? "",
      audioBitsPerSecond: bitRate,
    });
    this.#written = writeTrack(piecesOf(this.#recorder), file);
    this.#written.catch(lost);
  }

  static async begin(parts: TapeParts): Promise<PageTape> {
    try {
      const file = new Mp4File(await parts.files.open(parts.path, "write"));
      const tape = new PageTape(parts, file);
      tape.#recorder.start(piece);
      tape.#startedAt = parts.mix.seconds;
      return tape;
    } catch (error) {
      parts.mix.close();
      throw error;
    }
  }

  /** In seconds. */
  get #position(): number {
    return this.parts.mix.seconds - this.#startedAt;
  }

  async film(path: string, shape: FilmShape): Promise<CallFilm> {
    const size = "like" in shape ? await sizeLike(shape.like) : shape;
    const file = new Mp4File(await this.parts.files.open(path, "write"));
    return PageFilm.begin(file, size, () => this.#position);
  }

  async filmTrack(path: string, track: RtcTrack): Promise<CallFilm> {
    const source = sourceOf(track);
    if (!source) throw new PlatformError("missing", "there is no such track");
    const file = new Mp4File(await this.parts.files.open(path, "write"));
    const type = trackTypes.find((one) => MediaRecorder.isTypeSupported(one)) ?? "video/mp4";
    const recorder = new MediaRecorder(new MediaStream([source]), { mimeType: type });
    const written = writeTrack(piecesOf(recorder), file, this.#position);
    // The writing is awaited when the film ends.
    written.catch(() => {});
    recorder.start(piece);
    return {
      addCall: async ({ local, remote }) => remote !== undefined || local !== undefined,
      addFrame: async () => {},
      async stop() {
        if (recorder.state !== "inactive") recorder.stop();
        await written;
      },
    };
  }

  async stop(): Promise<number> {
    this.parts.mix.cut();
    if (this.#recorder.state !== "inactive") this.#recorder.stop();
    try {
      return await this.#written;
    } finally {
      this.parts.mix.close();
    }
  }
}

function piecesOf(recorder: MediaRecorder): ReadableStream<Uint8Array> {
  return new ReadableStream({
    start(pieces) {
      // A piece takes a moment to be read, and they must stay in order.
      let before = Promise.resolve();
      const then = (next: () => void | Promise<void>) => {
        before = before.then(next).catch((error) => pieces.error(error));
      };
      recorder.ondataavailable = ({ data }) =>
        then(async () => {
          if (data.size > 0) pieces.enqueue(new Uint8Array(await data.arrayBuffer()));
        });
      recorder.onstop = () => then(() => pieces.close());
      recorder.onerror = (event) => then(() => pieces.error((event as ErrorEvent).error ?? event));
    },
  });
}
