import { type Microphone, PlatformError, type Recording, type SoundFormat } from "../../platform.ts";
import { videoJob } from "./videos.ts";

export const pageMicrophone: Microphone = {
  async record(format, onLost) {
    const stream = await openMicrophone(format);
    // Not when it is closed here.
    stream?.getTracks()[0]?.addEventListener("ended", onLost);
    try {
      return stream && recordingOf(stream, format);
    } catch (error) {
      for (const track of stream?.getTracks() ?? []) track.stop();
      throw error;
    }
  },
};

async function openMicrophone({ channels }: SoundFormat): Promise<MediaStream | undefined> {
  const asItIs = { autoGainControl: false, echoCancellation: false, noiseSuppression: false };
  try {
    return await navigator.mediaDevices.getUserMedia({ audio: { ...asItIs, channelCount: channels } });
  } catch (error) {
    if ((error as Error).name === "NotAllowedError") return undefined;
    throw new PlatformError("not-available", String(error));
  }
}

/** Not every browser records AAC, so it records in its own format, which is converted at the end. */
function recordingOf(stream: MediaStream, format: SoundFormat): Recording {
  const recorder = new MediaRecorder(stream);
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  // The recorder also stops by itself when the microphone is unplugged. What it has recorded until then is kept.
  const stopped = new Promise((resolve) => recorder.addEventListener("stop", resolve));
  recorder.start();

  const context = new AudioContext();
  const meter = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(meter);
  const samples = new Float32Array(meter.fftSize);

  function release(): void {
    recorder.stop();
    for (const track of stream.getTracks()) track.stop();
    context.close().catch(() => {});
  }

  return {
    get level() {
      meter.getFloatTimeDomainData(samples);
      return 20 * Math.log10(samples.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0));
    },
    pause: release,
    async stop() {
      release();
      await stopped;
      return videoJob("toAac", [new Blob(pieces), format]);
    },
    cancel: release,
  };
}
