import { VideoQuality } from "@livekit/protocol";
import {
  MediaStream,
  type RTCPeerConnection,
  type RTCRtpSender,
  RtcpRrPacket,
  RtpHeader,
  RtpPacket,
} from "werift";
import type { Publication } from "./publication.ts";
import { VideoLane } from "./video-lane.ts";
import { Deliveries, type ViewerLine } from "./viewer-line.ts";

/** How often a viewer whose picture hasn't begun asks for a key frame. */
const askEvery = 30;

/** Brings one guest what another publishes. */
export class Forwarding {
  readonly #sender: RTCRtpSender;
  readonly #lane = new VideoLane();
  readonly #deliveries = new Deliveries();
  readonly #end: () => void;
  #quality: VideoQuality = VideoQuality.HIGH;
  #isOff = false;
  #missed = 0;
  #last: RtpPacket | undefined;

  constructor(
    to: RTCPeerConnection,
    from: string,
    private readonly publication: Publication,
    private readonly line: ViewerLine,
  ) {
    const { info, kind } = publication;
    const streams = [new MediaStream({ id: `${from}|${info.sid}` })];
    this.#sender = to.addTransceiver(kind, { direction: "sendonly", streams }).sender;
    this.#end = publication.follow((packet, layer) => this.#pass(packet, layer));
    this.#sender.onPictureLossIndication.subscribe(() => this.#askForKeyFrame());
    this.#sender.onRtcp.subscribe((packet) => {
      const reports = packet.type === RtcpRrPacket.type ? packet.reports : [];
      const report = reports.find(({ ssrc }) => ssrc === this.#sender.ssrc);
      if (report) line.hear(this.#deliveries.read(report, line.cuts));
    });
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
    if (!passed) return;
    this.#deliveries.sent(passed.header.sequenceNumber);
    this.#sender.sendRtp(passed).catch(() => {});
    this.#last = passed;
  }

  #picture(packet: RtpPacket, layer: string): RtpPacket | undefined {
    if (this.line.most === VideoQuality.OFF) {
      this.#pause();
      return undefined;
    }
    const wanted = this.#wanted;
    const passed = this.#lane.take(packet, layer, wanted);
    if (layer === wanted && !passed && this.#missed++ % askEvery === 0) this.#askForKeyFrame();
    return passed;
  }

  /** Leaves the line to the voices. The viewer goes on asking for what it has missed, so the engine has to forget that. */
  #pause(): void {
    this.#lane.pause();
    if (this.#last) this.#sender.replaceRTP(this.#last.header);
    this.#last = undefined;
    this.#missed = 0;
  }

  get #wanted(): string {
    return this.publication.layerFor(Math.min(this.#quality, this.line.most));
  }

  #askForKeyFrame(): void {
    if (this.line.most !== VideoQuality.OFF) this.publication.askForKeyFrame(this.#wanted);
  }
}

/** Without its extensions, whose numbers mean something else on the other connection. */
function copyOf({ header, payload }: RtpPacket): RtpPacket {
  const { sequenceNumber, timestamp, marker } = header;
  return new RtpPacket(new RtpHeader({ sequenceNumber, timestamp, marker }), payload);
}
