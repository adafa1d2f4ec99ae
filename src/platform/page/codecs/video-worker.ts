import {
  BlobSource,
  BufferTarget,
  CanvasSink,
  Conversion,
  type ConversionAudioOptions,
  type ConversionOptions,
  Input,
  type InputTrack,
  type InputVideoTrack,
  MATROSKA,
  MP4,
  Mp4OutputFormat,
  OGG,
  Output,
  QTFF,
  UrlSource,
  WEBM,
} from "mediabunny";
import { PlatformError, type SoundFormat, type VideoMeasures, type VideoRange } from "../../platform.ts";
import { serveJobs, tellProgress } from "./worker-job.ts";

/** No playlists: they would name further addresses to fetch. */
const formats = [MP4, QTFF, WEBM, MATROSKA];
/** Of a frame in 8K. A file of a few kilobytes can name a size that would fill the memory. */
const mostPixels = 8192 * 4352;
/** The least and the most bits per second in which a video looks and sounds as it did. */
const rates = { video: [100_000, 16_000_000], audio: [32_000, 128_000] } as const;

const jobs = {
  async measure(address: string): Promise<VideoMeasures> {
    const input = await inputAt(address);
    const track = await videoTrackOf(input);
    const seconds = (await input.getDurationFromMetadata()) ?? (await input.computeDuration());
    const width = await track.getDisplayWidth();
    const height = await track.getDisplayHeight();
    return { durationMs: Math.round(seconds * 1000), width, height };
  },

  async frames(address: string, count: number, longest: number): Promise<Uint8Array[]> {
    const track = await decodable(await videoTrackOf(await inputAt(address)));
    const wide = await track.getDisplayWidth();
    const high = await track.getDisplayHeight();
    const scale = Math.min(1, longest / Math.max(wide, high));
    const width = Math.ceil(wide * scale);
    const height = Math.ceil(high * scale);
    const first = Math.max(0, await track.getFirstTimestamp());
    // Finding the end may take reading the whole file, which a poster shouldn't wait for.
    const step = count > 1 ? ((await track.computeDuration()) - first) / count : 0;
    const times = Array.from({ length: count }, (_, at) => first + at * step);
    const sink = new CanvasSink(track, { width, height, fit: "fill" });
    const frames: Uint8Array[] = [];
    for await (const frame of sink.canvasesAtTimestamps(times)) {
      if (!frame) continue;
      const jpeg = await (frame.canvas as OffscreenCanvas).convertToBlob({
        type: "image/jpeg",
        quality: 0.6,
      });
      frames.push(new Uint8Array(await jpeg.arrayBuffer()));
    }
    return frames;
  },

  async trim(address: string, { startMs, endMs }: VideoRange): Promise<Uint8Array> {
    const input = await inputAt(address);
    const track = await decodable(await videoTrackOf(input));
    return convert(input, {
      trim: { start: startMs / 1000, end: endMs / 1000 },
      video: { codec: "avc", bitrate: await rateOf(track, "video") },
      audio: { codec: "aac", bitrate: await rateOf(await input.getPrimaryAudioTrack(), "audio") },
    });
  },

  async smaller(address: string): Promise<Uint8Array> {
    const input = await inputAt(address);
    const track = await decodable(await videoTrackOf(input));
    const wide = await track.getDisplayWidth();
    const high = await track.getDisplayHeight();
    const scale = Math.min(1, 1280 / Math.max(wide, high), 720 / Math.min(wide, high));
    // The codec wants even sides.
    const [width, height] = [wide, high].map((side) => Math.max(2, 2 * Math.round((side * scale) / 2))) as [
      number,
      number,
    ];
    return convert(
      input,
      {
        video: { codec: "avc", width, height, fit: "fill", bitrate: 2_500_000 },
        audio: { codec: "aac", bitrate: 128_000 },
      },
      tellProgress,
    );
  },

  async portable(recorded: Blob, audioBitRate: number): Promise<Uint8Array> {
    const input = new Input({ formats, source: new BlobSource(recorded) });
    const track = await input.getPrimaryVideoTrack();
    const isH264 = (await track?.getCodec()) === "avc";
    return convert(input, {
      // Nothing is cut, so pictures that are H.264 already are taken over as they are.
      copy: {},
      video: isH264 ? { codec: "avc" } : { codec: "avc", bitrate: await rateOf(track, "video") },
      audio: asAac({ bitrate: audioBitRate }),
    });
  },

  toAac(recorded: Blob, { bitRate, channels, sampleRate }: SoundFormat): Promise<Uint8Array> {
    // Some browsers record sound into Ogg.
    return convert(new Input({ formats: [...formats, OGG], source: new BlobSource(recorded) }), {
      copy: {},
      audio: asAac({ bitrate: bitRate, numberOfChannels: channels, sampleRate }),
    });
  },
};

/** Safari can't decode sound before its version 26, but records AAC, which then stays as it is. */
function asAac(format: ConversionAudioOptions): ConversionAudioOptions {
  return { codec: "aac", ...("AudioDecoder" in self && format) };
}

/** Only the parts that are needed are read, so a large video needn't be downloaded or opened as a whole. */
async function inputAt(address: string): Promise<Input> {
  const source = address.startsWith("blob:")
    ? new BlobSource(await (await fetch(address)).blob())
    : new UrlSource(address, { getRetryDelay: () => null });
  return new Input({ formats, source });
}

async function videoTrackOf(input: Input): Promise<InputVideoTrack> {
  const track = await input.getPrimaryVideoTrack();
  if (!track) throw new PlatformError("damaged", "the file has no video in it");
  return track;
}

async function decodable(track: InputVideoTrack): Promise<InputVideoTrack> {
  const pixels = (await track.getCodedWidth()) * (await track.getCodedHeight());
  if (pixels <= mostPixels && (await track.canDecode())) return track;
  throw new PlatformError("not-available", "this browser can't decode the video");
}

/** As it was recorded. Encoded any better, a video that just fits a message wouldn't fit any more. */
async function rateOf(track: InputTrack | null, kind: keyof typeof rates): Promise<number> {
  const [least, most] = rates[kind];
  const { averageBitrate = 0 } = (await track?.computePacketStats()) ?? {};
  return Math.round(Math.min(Math.max(averageBitrate, least), most));
}

async function convert(
  input: Input,
  how: Pick<ConversionOptions, "audio" | "copy" | "trim" | "video">,
  onProgress?: (done: number) => void,
): Promise<Uint8Array> {
  // A browser's own encoder, where there is one, may refuse the low rates of a voice note.
  (await import("@mediabunny/aac-encoder")).registerAacEncoder();
  const target = new BufferTarget();
  const output = new Output({ format: new Mp4OutputFormat({ fastStart: "in-memory" }), target });
  // Copied packets would bring along what lies before a cut, and copied tags the place where it was filmed.
  const fresh = { copy: false, tags: {}, tracks: "primary", showWarnings: false } as const;
  const conversion = await Conversion.init({ input, output, ...fresh, ...how });
  // The library would leave such a track out, and succeed.
  const [lost] = conversion.discardedTracks;
  if (lost) throw new PlatformError("not-available", `the ${lost.track.type} track: ${lost.reason}`);
  if (onProgress) conversion.onProgress = onProgress;
  await conversion.execute();
  return new Uint8Array(target.buffer as ArrayBuffer);
}

export type VideoJobs = typeof jobs;
serveJobs(jobs);
