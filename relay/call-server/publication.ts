import { type TrackInfo, TrackType, VideoQuality } from "@livekit/protocol";
import {
  type MediaStreamTrack,
  type RTCRtpReceiver,
  type RTCRtpTransceiver,
  RTP_EXTENSION_URI,
  type RtpPacket,
} from "werift";
import type { SenderLine } from "./sender-line.ts";

/** Viewers who join together would otherwise each ask for a key frame, which is large. */
const keyFrameEvery = 500;
/** What isn't sent in several sizes has one layer without a name. */
const only = "";
/** A quarter, half and all of the size. */
const layers = ["q", "h", "f"] as const;
const layerGoneAfter = 1000;

/** One track that a guest sends, and who is told of its packets. */
export class Publication {
  readonly #layers = new Map<string, MediaStreamTrack>();
  readonly #takers = new Set<(packet: RtpPacket, layer: string) => void>();
  readonly #attached = new Set<MediaStreamTrack>();
  readonly #asked = new Map<string, number>();
  readonly #heard = new Map<string, number>();
  #receiver: RTCRtpReceiver | undefined;
  /** The loudest of late, from 0 to 1. Browsers write it beside the sound, which nobody here could hear. */
  #level = 0;
  /** Packets have come, so it can be offered to the others. */
  isLive = false;

  constructor(
    readonly info: TrackInfo,
    /** The client's own name for it, by which its description refers to it. */
    readonly cid: string,
    private readonly onLive: () => void,
    private readonly now: () => number,
    private readonly line: SenderLine,
  ) {}

  get kind(): "audio" | "video" {
    return this.info.type === TrackType.AUDIO ? "audio" : "video";
  }

  /** When something of it came last. */
  get heardAt(): number {
    return Math.max(0, ...this.#heard.values());
  }

  receive(transceiver: RTCRtpTransceiver): void {
    this.#receiver = transceiver.receiver;
    for (const track of transceiver.receiver.tracks) this.#attach(track);
    transceiver.onTrack.subscribe((track) => this.#attach(track));
  }

  /** Returns a function that ends it. */
  follow(take: (packet: RtpPacket, layer: string) => void): () => void {
    this.#takers.add(take);
    return () => this.#takers.delete(take);
  }

  /** The best layer that has come lately, up to a quality. A browser with little bandwidth stops sending the large ones. */
  layerFor(quality: VideoQuality): string {
    if (this.#layers.has(only)) return only;
    const now = this.now();
    const live = layers.filter((name) => now - (this.#heard.get(name) ?? 0) < layerGoneAfter);
    const wished = quality === VideoQuality.LOW ? 0 : quality === VideoQuality.MEDIUM ? 1 : 2;
    return live.findLast((name) => layers.indexOf(name) <= wished) ?? live[0] ?? layers[0];
  }

  /** The loudest moment since this was last asked. */
  takeLevel(): number {
    const level = this.#level;
    this.#level = 0;
    return level;
  }

  askForKeyFrame(layer: string): void {
    const ssrc = this.#layers.get(layer)?.ssrc;
    const now = this.now();
    if (ssrc === undefined || now - (this.#asked.get(layer) ?? 0) < keyFrameEvery) return;
    this.#asked.set(layer, now);
    this.#receiver?.sendRtcpPLI(ssrc);
  }

  #attach(track: MediaStreamTrack): void {
    if (this.#attached.has(track)) return;
    this.#attached.add(track);
    const layer = track.rid ?? only;
    this.#layers.set(layer, track);
    const count = this.line.follow(this.kind);
    track.onReceiveRtp.subscribe((packet, extensions) => {
      this.#level = Math.max(this.#level, loudnessOf(extensions));
      track.ssrc ??= packet.header.ssrc;
      this.#heard.set(layer, this.now());
      count(packet);
      if (!this.isLive) {
        this.isLive = true;
        this.onLive();
      }
      for (const take of this.#takers) take(packet, layer);
    });
  }
}

function loudnessOf(extensions: Record<string, unknown> | undefined): number {
  const found = extensions?.[RTP_EXTENSION_URI.audioLevelIndication] as { level?: number } | undefined;
  // In decibels below the loudest there is.
  return found?.level === undefined ? 0 : 10 ** (-found.level / 20);
}
