import { Family } from "#core/family.ts";

/** Room for what sealing adds, and for the rest of a request. */
const headroom = 65_536;
/** What a relay is taken to accept until it has said so. */
const usualLimit = 50_000_000;
const bytesPerMb = 1_000_000;

/** How an item leaves. "notYet": the relay would keep one so large, but can't take it in parts. */
export type MediaWay = "oneRequest" | "parts" | "notYet";

/** How large an item may be, by what the relay says whenever it lets this device in. */
export class MediaLimits extends Family {
  #oneRequestBytes = usualLimit;
  #largeMediaMaxBytes = usualLimit - headroom;

  override async load(): Promise<void> {
    this.#largeMediaMaxBytes = (await this.app.secureStore.mediaMaxBytes.read()) ?? this.#largeMediaMaxBytes;
  }

  override joined(): void {
    const settings = this.app.relayChannel?.settings;
    this.#adoptOneRequest(settings?.oneRequestBytes);
    this.#adoptMediaLimit(settings?.mediaBytes);
  }

  /** The largest body of a request: the limit for an item once it is sealed. */
  get oneRequestBytes(): number {
    return this.#oneRequestBytes;
  }

  /** The largest that others can have sent in one request. */
  get mostInOne(): number {
    return Math.max(this.#oneRequestBytes, usualLimit);
  }

  /** The largest item that goes in one request. */
  get mediaMaxBytes(): number {
    return Math.max(0, Math.min(this.#largeMediaMaxBytes, this.#oneRequestBytes - headroom));
  }

  /** The largest item that can be sent at all. */
  get largeMediaMaxBytes(): number {
    return this.#largeMediaMaxBytes;
  }

  get mediaMaxLabel(): string {
    return wholeMb(this.#largeMediaMaxBytes);
  }

  /** Nothing for an item that is too large. */
  mediaWay(size: number): MediaWay | undefined {
    if (size <= this.mediaMaxBytes) return "oneRequest";
    if (size > this.#largeMediaMaxBytes) return undefined;
    return this.app.connection.protocol.has("chunked_media") ? "parts" : "notYet";
  }

  /** Tells the user why an item is above `mediaMaxBytes`, and what they can do. `label` names it: "This photo". */
  refusalOf(size: number, label: string): string {
    const mb = (size / bytesPerMb).toFixed(1);
    return size <= this.#largeMediaMaxBytes
      ? `${label} is ${mb}MB. Send a file this large from a chat, with Attach.`
      : `${label} is ${mb}MB. That is too large to send: the limit is ${this.mediaMaxLabel}.`;
  }

  /** What a chosen photo is scaled to: the pixels of its longer side, and its quality as a JPEG. */
  get photoPickerLimits(): { longest: number; quality: number } {
    return this.app.settings.sendFullQuality
      ? { longest: 2048, quality: 100 }
      : { longest: 1600, quality: 82 };
  }

  #adoptOneRequest(bytes: number | undefined): void {
    if (!bytes || bytes === this.#oneRequestBytes) return;
    this.#oneRequestBytes = bytes;
    this.app.log("relay", "one_request", { bytes });
  }

  /** Takes the relay's limit for files. It is stored, so that a large file can be chosen right after a start without a connection. */
  #adoptMediaLimit(bytes = 0): void {
    const live = bytes - headroom;
    if (live <= 0 || live === this.#largeMediaMaxBytes) return;
    this.#largeMediaMaxBytes = live;
    this.app.aside("media_limit_unsaved", this.app.secureStore.mediaMaxBytes.keep(live));
    this.app.log("relay", "media_limit", { bytes });
  }
}

/** "50MB". */
export function wholeMb(bytes: number): string {
  return `${Math.round(bytes / bytesPerMb)}MB`;
}
