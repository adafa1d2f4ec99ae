import { VideoQuality } from "@livekit/protocol";
import { MediaStream, type RTCPeerConnection, type RTCRtpSender, RtpHeader, RtpPacket } from "werift";
import type { Publication } from "./publication.ts";
import { VideoLane } from "./video-lane.ts";

/** How often a viewer whose picture hasn't begun asks for a key frame. */
const askEvery = 30;

/** Brings one guest what another publishes. */
export class Forwarding {
  readonly #sender: RTCRtpSender;
  readonly #lane = new VideoLane();
  readonly #end: () => void;
  #quality: VideoQuality = VideoQuality.HIGH;
  #isOff = false;
  #missed = 0;

  constructor(
    to: RTCPeerConnection,
    from: string,
    private readonly publication: Publication,
  ) {
    const { info, kind } = publication;
    const streams = [new MediaStream({ id: `${from}|${info.sid}` })];
    this.#sender = to.addTransceiver(kind, { direction: "sendonly", streams }).sender;
    this.#end = publication.follow((packet, layer) => this.#pass(packet, layer));
    this.#sender.onPictureLossIndication.subscribe(() => this.#askForKeyFrame());
  }

  set({ isOff, quality }: { isOff: boolean; quality: VideoQuality }): void {
    if (isOff || this.#isOff) this.#lane.pause();
    this.#isOff = isOff;
    this.#quality = quality;
    if (!isOff) this.#askForKeyFrame();
  }

  /** The section of the description stays: the engine can't take one back. */
  stop(): void {
    this.#end();
  }

  #pass(packet: RtpPacket, layer: string): void {
    if (this.#isOff) return;
    const passed = this.publication.kind === "audio" ? copyOf(packet) : this.#picture(packet, layer);
    if (passed) this.#sender.sendRtp(passed).catch(() => {});
  }

  #picture(packet: RtpPacket, layer: string): RtpPacket | undefined {
    const wanted = this.publication.layerFor(this.#quality);
    const passed = this.#lane.take(packet, layer, wanted);
    if (layer === wanted && !passed && this.#missed++ % askEvery === 0) this.#askForKeyFrame();
    return passed;
  }

  #askForKeyFrame(): void {
    this.publication.askForKeyFrame(this.publication.layerFor(this.#quality));
  }
}

/** Without its extensions, whose numbers mean something else on the other connection. */
function copyOf({ header, payload }: RtpPacket): RtpPacket {
  const { sequenceNumber, timestamp, marker } = header;
  return new RtpPacket(new RtpHeader({ sequenceNumber, timestamp, marker }), payload);
}
