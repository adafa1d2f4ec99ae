/** As the browser's recorder encodes it. Each browser wraps it in one of these. */
const soundTypes = ["audio/mp4;codecs=opus", "audio/webm;codecs=opus"];

/** Nothing where the browser records no calls. */
export function soundType(): string | undefined {
  return soundTypes.find((type) => "MediaRecorder" in window && MediaRecorder.isTypeSupported(type));
}

/** Who can be heard in calls: the own microphone, and whatever is played of the others. Recordings follow it. */
export class Voices {
  readonly #tracks = new Set<MediaStreamTrack>();
  readonly #mixes = new Set<SoundMix>();

  /** Returns a function that takes it out again. A track that was stopped is silent, and goes by itself. */
  add(track: MediaStreamTrack): () => void {
    for (const old of this.#tracks) if (old.readyState === "ended") this.#tracks.delete(old);
    this.#tracks.add(track);
    for (const mix of this.#mixes) mix.add(track);
    return () => {
      this.#tracks.delete(track);
      for (const mix of this.#mixes) mix.remove(track);
    };
  }

  /** All of them in one stream, until it is cut. */
  mix(): SoundMix {
    const mix: SoundMix = new SoundMix(() => this.#mixes.delete(mix));
    for (const track of this.#tracks) mix.add(track);
    this.#mixes.add(mix);
    return mix;
  }
}

export class SoundMix {
  readonly #context = new AudioContext({ sampleRate: 48_000 });
  readonly #out = new MediaStreamAudioDestinationNode(this.#context, { channelCount: 1 });
  /** Several who speak at once would be too loud for the file, and distorted. */
  readonly #limiter = new DynamicsCompressorNode(this.#context, { threshold: -9, knee: 0, ratio: 20 });
  readonly #sources = new Map<MediaStreamTrack, AudioNode>();

  constructor(private readonly left: () => void) {
    this.#limiter.connect(this.#out);
    void this.#context.resume();
  }

  get stream(): MediaStream {
    return this.#out.stream;
  }

  /** By the clock of the sound itself, which isn't quite that of the computer. */
  get seconds(): number {
    return this.#context.currentTime;
  }

  /** While a track is disabled, as a muted microphone is, it adds silence. */
  add(track: MediaStreamTrack): void {
    if (track.readyState === "ended" || this.#sources.has(track)) return;
    const source = this.#context.createMediaStreamSource(new MediaStream([track]));
    source.connect(this.#limiter);
    this.#sources.set(track, source);
  }

  remove(track: MediaStreamTrack): void {
    this.#sources.get(track)?.disconnect();
    this.#sources.delete(track);
  }

  /** Silences it at once. */
  cut(): void {
    this.left();
    for (const track of this.#sources.keys()) this.remove(track);
  }

  close(): void {
    this.cut();
    void this.#context.close();
  }
}
