/*
 * Copies the packets of a video track and an audio track into one new MP4, merged by time. Both
 * sources are read piece by piece through `inputOf`, and the output goes to the target file
 * through a stream. Packets are drawn from two generators, one ahead on each side, and whichever
 * is earlier is added next. The output must be started after both tracks are added and before the
 * first packet, and finalized after the last.
 */
import {
  CustomSource,
  EncodedAudioPacketSource,
  EncodedPacketSink,
  EncodedVideoPacketSource,
  Input,
  type InputTrack,
  MP4,
  Mp4OutputFormat,
  Output,
  StreamTarget,
  type StreamTargetChunk,
} from "mediabunny";
import { PlatformError } from "../../platform.ts";
import type { ThreadFile } from "./thread-file.ts";

interface Tracks {
  readonly pictures: ThreadFile;
  readonly sound: ThreadFile;
  readonly joined: ThreadFile;
  readonly signal?: AbortSignal | undefined;
}

/**
 * Puts the pictures of one MP4 and the sound of another side by side, each at its own times. Nothing is encoded again, and
 * no more than a few packets are in memory.
 */
export async function joinTracks({ joined, pictures, signal, sound }: Tracks): Promise<void> {
  const film = await inputOf(pictures).getPrimaryVideoTrack();
  const tape = await inputOf(sound).getPrimaryAudioTrack();
  const filmCodec = await film?.getCodec();
  const tapeCodec = await tape?.getCodec();
  const filmConfig = await film?.getDecoderConfig();
  const tapeConfig = await tape?.getDecoderConfig();
  // Also covers a codec or configuration that can't be determined, without which the packets
  // couldn't be described in the new file.
  if (!film || !tape || !filmCodec || !tapeCodec || !filmConfig || !tapeConfig)
    throw new PlatformError("damaged", "there are no two tracks to join");

  // The position counts, as the writer may return to an earlier place to fill in a size.
  const write = ({ data, position }: StreamTargetChunk) => joined.write(position, data);
  // The index goes to the end of the file, so the packets needn't be held back until it is known.
  // Writes are gathered into chunks of 1 MiB.
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: false }),
    target: new StreamTarget(new WritableStream({ write }), { chunked: true, chunkSize: 1 << 20 }),
  });
  const shown = new EncodedVideoPacketSource(filmCodec);
  const heard = new EncodedAudioPacketSource(tapeCodec);
  output.addVideoTrack(shown);
  output.addAudioTrack(heard);
  await output.start();

  // By their times, since players read both tracks from the same place in the file.
  const frames = packetsOf(film);
  const sounds = packetsOf(tape);
  let frame = await frames.next();
  let piece = await sounds.next();
  while (!frame.done || !piece.done) {
    signal?.throwIfAborted();
    // At equal times the picture goes first. Pictures at 0 and 0.04 with sound at 0, 0.02 and 0.04
    // are written as picture 0, sound 0, sound 0.02, picture 0.04, sound 0.04. When one side has
    // run out, the other is simply drained.
    if (!frame.done && (piece.done || frame.value.timestamp <= piece.value.timestamp)) {
      await shown.add(frame.value, { decoderConfig: filmConfig });
      frame = await frames.next();
      // Tells the output that this track is complete, so that it doesn't hold back the other one
      // to wait for more.
      if (frame.done) shown.close();
    } else if (!piece.done) {
      await heard.add(piece.value, { decoderConfig: tapeConfig });
      piece = await sounds.next();
      if (piece.done) heard.close();
    }
  }
  await output.finalize();
}

function inputOf(file: ThreadFile): Input {
  // Copied, because `ThreadFile` uses the same buffer for its next read, while the library may
  // still hold this one.
  const read = async (from: number, to: number) => (await file.read(from, to - from)).slice();
  return new Input({ formats: [MP4], source: new CustomSource({ getSize: () => file.size, read }) });
}

function packetsOf(track: InputTrack) {
  return new EncodedPacketSink(track).packets();
}
