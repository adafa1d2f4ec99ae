import { EncodedAudioPacketSource, EncodedPacketSink, Input, MP4, ReadableStreamSource } from "mediabunny";
import type { CallFilm, CallTape, FilmShape } from "../../call-tape.ts";
import type { Files } from "../../platform.ts";
import { PageFilm, sizeLike } from "./call-film.ts";
import { Mp4File } from "./mp4-file.ts";
import { type SoundMix, soundType } from "./voices.ts";

const bitRate = 48_000;
/** What the browser's recorder hands over at a time, in milliseconds. */
const piece = 1000;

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
    this.#recorder = new MediaRecorder(mix.stream, { mimeType: soundType, audioBitsPerSecond: bitRate });
    this.#written = writeSound(piecesOf(this.#recorder), file);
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

/** Gives its length in milliseconds. */
async function writeSound(pieces: ReadableStream<Uint8Array>, file: Mp4File): Promise<number> {
  try {
    const track = await new Input({
      source: new ReadableStreamSource(pieces),
      formats: [MP4],
    }).getPrimaryAudioTrack();
    const decoderConfig = await track?.getDecoderConfig();
    if (!track || !decoderConfig) throw new Error("the browser has recorded no sound");
    const sound = new EncodedAudioPacketSource("opus");
    file.output.addAudioTrack(sound);
    await file.output.start();
    let end = 0;
    for await (const packet of new EncodedPacketSink(track).packets()) {
      await sound.add(packet, { decoderConfig });
      end = packet.timestamp + packet.duration;
    }
    await file.finish();
    return Math.round(end * 1000);
  } catch (error) {
    await file.giveUp();
    throw error;
  }
}
