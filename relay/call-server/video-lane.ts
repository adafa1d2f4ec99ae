import { RtpHeader, RtpPacket } from "werift";

/** One picture more, at the usual 30 a second: what a viewer sees between the last one of a layer and the first of the next. */
const oneFrame = 3000;
/** Later, a lower number no longer means an older packet, since they go round. */
const mostOvertaken = 500;

interface Offsets {
  sequence: number;
  timestamp: number;
  picture: number;
  tl0: number;
}

/** The descriptor in front of each piece of VP8 (RFC 7741), as far as a forwarder has to change it. */
export interface Vp8Descriptor {
  readonly length: number;
  readonly beginsKeyFrame: boolean;
  readonly picture: { at: number; bits: 7 | 15; value: number } | undefined;
  readonly tl0: { at: number; value: number } | undefined;
}

export function readVp8Descriptor(payload: Buffer): Vp8Descriptor | undefined {
  const first = payload[0] ?? 0;
  let at = 1;
  let picture: Vp8Descriptor["picture"];
  let tl0: Vp8Descriptor["tl0"];
  if (first & 0x80) {
    const present = payload[at++] ?? 0;
    if (present & 0x80) {
      const bits = (payload[at] ?? 0) & 0x80 ? 15 : 7;
      if (payload.length < at + 2) return undefined;
      picture = { at, bits, value: bits === 15 ? payload.readUInt16BE(at) & 0x7fff : (payload[at] ?? 0) };
      at += bits === 15 ? 2 : 1;
    }
    if (present & 0x40) {
      tl0 = { at, value: payload[at] ?? 0 };
      at++;
    }
    if (present & 0x30) at++;
  }
  if (payload.length <= at) return undefined;
  const beginsFrame = (first & 0x17) === 0x10;
  return { length: at, beginsKeyFrame: beginsFrame && ((payload[at] ?? 1) & 1) === 0, picture, tl0 };
}

/**
 * Makes one unbroken stream of the layers in which a camera sends its picture. It changes the layer at a key frame, which
 * can be told from encrypted pictures too, and goes on counting where the last layer stopped.
 */
export class VideoLane {
  #layer: string | undefined;
  #offsets: Offsets = { sequence: 0, timestamp: 0, picture: 0, tl0: 0 };
  /** The number of this layer's first packet, and how many came after it. */
  #first = 0;
  #taken = 0;
  #last: Offsets | undefined;

  /** The packet as the viewer gets it. Nothing while a key frame has to come first. */
  take(packet: RtpPacket, layer: string, wanted: string): RtpPacket | undefined {
    const descriptor = readVp8Descriptor(packet.payload);
    if (!descriptor) return undefined;
    const { sequenceNumber, timestamp, marker } = packet.header;
    if (layer !== this.#layer) {
      if (layer !== wanted || !descriptor.beginsKeyFrame) return undefined;
      this.#begin(layer, packet, descriptor);
    } else if (++this.#taken < mostOvertaken && ((sequenceNumber - this.#first) & 0xffff) > 0x8000) {
      // The packet was overtaken by the key frame with which this layer began.
      return undefined;
    }
    const now: Offsets = {
      sequence: (sequenceNumber + this.#offsets.sequence) & 0xffff,
      timestamp: (timestamp + this.#offsets.timestamp) >>> 0,
      picture: ((descriptor.picture?.value ?? 0) + this.#offsets.picture) & 0x7fff,
      tl0: ((descriptor.tl0?.value ?? 0) + this.#offsets.tl0) & 0xff,
    };
    const isNewer = !this.#last || ((now.sequence - this.#last.sequence) & 0xffff) < 0x8000;
    if (isNewer) this.#last = now;
    const payload = Buffer.from(packet.payload);
    const { picture, tl0 } = descriptor;
    if (picture?.bits === 15) payload.writeUInt16BE(now.picture | 0x8000, picture.at);
    else if (picture) payload[picture.at] = now.picture & 0x7f;
    if (tl0) payload[tl0.at] = now.tl0;
    const header = new RtpHeader({ sequenceNumber: now.sequence, timestamp: now.timestamp, marker });
    return new RtpPacket(header, payload);
  }

  /** After a pause, a viewer needs a key frame again. */
  pause(): void {
    this.#layer = undefined;
  }

  #begin(layer: string, { header }: RtpPacket, { picture, tl0 }: Vp8Descriptor): void {
    const last = this.#last;
    this.#layer = layer;
    this.#first = header.sequenceNumber;
    this.#taken = 0;
    if (!last) return;
    this.#offsets = {
      sequence: last.sequence + 1 - header.sequenceNumber,
      timestamp: last.timestamp + oneFrame - header.timestamp,
      picture: last.picture + 1 - (picture?.value ?? 0),
      tl0: last.tl0 + 1 - (tl0?.value ?? 0),
    };
  }
}
