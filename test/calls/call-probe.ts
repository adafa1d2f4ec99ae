import type { Page } from "playwright-core";

/** What a test can find out about the calls of a window. */
interface CallProbe {
  readonly connections: WeakRef<RTCPeerConnection>[];
  /** All that were captured. */
  readonly tracks: MediaStreamTrack[];
  /** Those in which sound or pictures come from others. The browser keeps in step what comes in one. */
  readonly streams: Set<MediaStream>;
  /** The loudest pitch in what the other side of the latest connection sends, in hertz; 0 for silence. */
  pitch(): number;
  /** The loudest pitch in what comes over every connection that stands, in hertz. */
  pitches(): number[];
  /** The sum of a figure over all that was received. */
  received(kind: "audio" | "video", figure: string): Promise<number>;
}

declare global {
  interface Window {
    probe: CallProbe;
  }
}

/** From now on the window's microphone hums at this pitch, and `window.probe` follows its calls. */
export async function probeCalls(page: Page, hertz: number): Promise<void> {
  // Without the grant, the browser names its paths in a way that needs a network to look up.
  await page.context().grantPermissions(["camera", "microphone"]);
  await page.evaluate(install, hertz);
}

/** Whether the window hears a hum of about this pitch. Loudness alone could be noise. */
export async function hears(page: Page, hertz: number): Promise<boolean> {
  return Math.abs((await page.evaluate(() => window.probe.pitch())) - hertz) < 30;
}

/** Whether the window hears hums of all these pitches. */
export async function hearsAll(page: Page, ...pitches: number[]): Promise<boolean> {
  const heard = await page.evaluate(() => window.probe.pitches());
  return pitches.every((hertz) => heard.some((one) => Math.abs(one - hertz) < 30));
}

/** Which of these hums the window hears now, and no others. */
export async function heard(page: Page, hums: readonly number[]): Promise<number[]> {
  const pitches = await page.evaluate(() => window.probe.pitches());
  return hums.filter((hertz) => pitches.some((pitch) => Math.abs(pitch - hertz) < 30));
}

export function framesDecoded(page: Page): Promise<number> {
  return page.evaluate(() => window.probe.received("video", "framesDecoded"));
}

export function liveTracks(page: Page): Promise<number> {
  return page.evaluate(() => window.probe.tracks.filter(({ readyState }) => readyState === "live").length);
}

/** Runs in the page. */
function install(hertz: number): void {
  const sound = new AudioContext();
  const hum = new OscillatorNode(sound, { frequency: hertz });
  hum.start();
  const connections: CallProbe["connections"] = [];
  const tracks: MediaStreamTrack[] = [];
  const streams: CallProbe["streams"] = new Set();
  let ears: { track: MediaStreamTrack; source: AudioNode; analyser: AnalyserNode }[] = [];
  let latest: AnalyserNode | undefined;

  const devices = navigator.mediaDevices;
  for (const name of ["getUserMedia", "getDisplayMedia"] as const) {
    const open = devices[name].bind(devices);
    devices[name] = async (wanted) => {
      const stream = await open(wanted);
      for (const microphone of stream.getAudioTracks()) {
        microphone.stop();
        stream.removeTrack(microphone);
        const line = sound.createMediaStreamDestination();
        hum.connect(line);
        for (const track of line.stream.getTracks()) stream.addTrack(track);
      }
      tracks.push(...stream.getTracks());
      return stream;
    };
  }

  window.RTCPeerConnection = class extends RTCPeerConnection {
    constructor(configuration?: RTCConfiguration) {
      super(configuration);
      connections.push(new WeakRef(this));
      latest = undefined;
      for (const { source, track } of ears) if (track.readyState === "ended") source.disconnect();
      ears = ears.filter(({ track }) => track.readyState === "live");
      this.addEventListener("track", ({ streams: [stream], track }) => {
        if (stream) streams.add(stream);
        if (track.kind !== "audio") return;
        const source = sound.createMediaStreamSource(new MediaStream([track]));
        latest = new AnalyserNode(sound, { smoothingTimeConstant: 0 });
        ears.push({ track, source, analyser: latest });
        source.connect(latest);
        void sound.resume();
      });
    }
  };

  function pitchAt(ear: AnalyserNode): number {
    const levels = new Float32Array(ear.frequencyBinCount);
    ear.getFloatFrequencyData(levels);
    const loudest = Math.max(...levels);
    return loudest < -60 ? 0 : (levels.indexOf(loudest) * sound.sampleRate) / ear.fftSize;
  }

  window.probe = {
    connections,
    tracks,
    streams,
    pitch: () => (latest ? pitchAt(latest) : 0),
    pitches: () =>
      ears
        .filter(({ track }) => track.readyState === "live" && !track.muted)
        .map(({ analyser }) => pitchAt(analyser)),
    async received(kind, figure) {
      let sum = 0;
      for (const connection of connections)
        (await connection.deref()?.getStats())?.forEach((report) => {
          if (report.type === "inbound-rtp" && report.kind === kind) sum += report[figure] ?? 0;
        });
      return sum;
    },
  };
}
