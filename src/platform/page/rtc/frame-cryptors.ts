import { PlatformError } from "../../platform.ts";
import type { FrameKey, FrameReport, TrackKind } from "../../rtc.ts";

/** What a transform is for. */
export interface FrameLane extends Omit<FrameReport, "ok"> {
  readonly kind: TrackKind;
}

export type FrameOrder = { key: FrameKey } | "stop";
export type FrameNews = FrameReport | "keyed" | "unkeyed";

const isPossible = "RTCRtpScriptTransform" in globalThis;

/**
 * Leads every frame of one connection through a worker, which passes it on as it is until it has a key.
 *
 * Chromium silently ignores a transform that is set some time after its sender or receiver was made, and the call sounds
 * fine without any frame being encrypted. With `configuration` it holds frames back until there is a transform, so a
 * forgotten one is heard as silence.
 */
export class FrameCryptors {
  static readonly configuration = isPossible ? { encodedInsertableStreams: true } : {};
  readonly #attached = new Set<RTCRtpTransceiver>();
  #worker: Worker | undefined;
  #isBroken = false;
  #report: ((report: FrameReport) => void) | undefined;
  #keying: { resolve(): void; reject(error: Error): void } | undefined;

  /** `onBroken` is told when the worker doesn't run. Then no frame gets through, not even a plain one. */
  constructor(private readonly onBroken: () => void) {}

  attach(transceiver: RTCRtpTransceiver): void {
    if (!isPossible || this.#attached.has(transceiver)) return;
    const id = this.#attached.size * 2;
    this.#attached.add(transceiver);
    const kind = transceiver.receiver.track.kind === "audio" ? "audio" : "video";
    const transform = (lane: FrameLane) => new RTCRtpScriptTransform(this.#start(), lane);
    transceiver.sender.transform = transform({ id, kind, work: "encrypt" });
    transceiver.receiver.transform = transform({ id: id + 1, kind, work: "decrypt" });
    // The part of a frame that stays readable is that of VP8.
    if (kind === "video") transceiver.setCodecPreferences(vp8Only());
  }

  async encrypt(key: FrameKey, report: (report: FrameReport) => void): Promise<number> {
    if (!isPossible || this.#isBroken) throw cannotEncrypt();
    this.#report = report;
    await new Promise<void>((resolve, reject) => {
      this.#keying = { resolve, reject };
      this.#start().postMessage({ key } satisfies FrameOrder);
    });
    return this.#attached.size * 2;
  }

  stopEncrypting(): void {
    this.#report = undefined;
    this.#worker?.postMessage("stop" satisfies FrameOrder);
  }

  close(): void {
    this.#report = undefined;
    this.#keying?.reject(cannotEncrypt());
    this.#worker?.terminate();
  }

  #start(): Worker {
    if (this.#worker) return this.#worker;
    this.#worker = new Worker(new URL("./frame-worker.ts", import.meta.url), { type: "module" });
    this.#worker.onmessage = ({ data }: MessageEvent<FrameNews>) => {
      if (data === "keyed") this.#keying?.resolve();
      else if (data === "unkeyed") this.#keying?.reject(cannotEncrypt());
      else this.#report?.(data);
    };
    this.#worker.onerror = () => {
      this.#isBroken = true;
      this.#keying?.reject(cannotEncrypt());
      this.onBroken();
    };
    return this.#worker;
  }
}

function cannotEncrypt(): PlatformError {
  return new PlatformError("not-available", "frames can't be encrypted");
}

/** With the formats that repair lost packets. */
function vp8Only(): RTCRtpCodec[] {
  const codecs = RTCRtpReceiver.getCapabilities("video")?.codecs ?? [];
  return codecs.filter(({ mimeType }) => /^video\/(vp8|rtx|red|ulpfec)$/i.test(mimeType));
}
