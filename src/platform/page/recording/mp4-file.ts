import {
  EncodedAudioPacketSource,
  type EncodedPacket,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  InputAudioTrack,
  type InputTrack,
  MP4,
  Mp4OutputFormat,
  Output,
  ReadableStreamSource,
  StreamTarget,
  type StreamTargetChunk,
  WEBM,
} from "mediabunny";
import type { OpenFile } from "../../platform.ts";

/**
 * An MP4 that grows on the disk while it is being recorded. Its index comes last, so it needs no further pass, and only
 * that is kept in memory.
 */
export class Mp4File {
  readonly output: Output;
  #failure: unknown;

  constructor(private readonly file: OpenFile) {
    const write = async ({ data, position }: StreamTargetChunk) => {
      try {
        await file.write(position, data);
      } catch (error) {
        // The library would only say that its stream has failed.
        this.#failure ??= error;
        throw error;
      }
    };
    this.output = new Output({
      format: new Mp4OutputFormat({ fastStart: false }),
      target: new StreamTarget(new WritableStream({ write }), { chunked: true, chunkSize: 1 << 16 }),
    });
  }

  async finish(): Promise<void> {
    try {
      await this.output.finalize();
      await this.file.flush();
    } catch (error) {
      throw this.#failure ?? error;
    } finally {
      await this.file.close();
    }
  }

  /** What is on the disk by then can't be played. */
  async giveUp(): Promise<void> {
    await this.output.cancel().catch(() => {});
    await this.file.close().catch(() => {});
  }
}

/** Moves what the browser's recorder makes into a file, from this second on. Gives where it ends, in milliseconds. */
export async function writeTrack(
  pieces: ReadableStream<Uint8Array>,
  file: Mp4File,
  start = 0,
): Promise<number> {
  try {
    const input = new Input({ source: new ReadableStreamSource(pieces), formats: [MP4, WEBM] });
    const [track] = await input.getTracks();
    if (!track) throw new Error("the browser has recorded nothing");
    const add = await addTrack(file.output, track);
    await file.output.start();
    let end = 0;
    for await (const packet of new EncodedPacketSink(track).packets()) {
      await add(start ? packet.clone({ timestamp: start + packet.timestamp }) : packet);
      end = start + packet.timestamp + packet.duration;
    }
    await file.finish();
    return Math.round(end * 1000);
  } catch (error) {
    await file.giveUp();
    throw error;
  }
}

async function addTrack(
  output: Output,
  track: InputTrack,
): Promise<(packet: EncodedPacket) => Promise<void>> {
  if (track instanceof InputAudioTrack) {
    const codec = await track.getCodec();
    const config = await track.getDecoderConfig();
    if (!codec || !config) throw new Error("the browser has recorded no sound");
    const source = new EncodedAudioPacketSource(codec);
    output.addAudioTrack(source);
    return (packet) => source.add(packet, { decoderConfig: config });
  }
  const film = await track.input.getPrimaryVideoTrack();
  const codec = await film?.getCodec();
  const config = await film?.getDecoderConfig();
  if (!codec || !config) throw new Error("the browser has recorded no pictures");
  const source = new EncodedVideoPacketSource(codec);
  output.addVideoTrack(source);
  return (packet) => source.add(packet, { decoderConfig: config });
}
