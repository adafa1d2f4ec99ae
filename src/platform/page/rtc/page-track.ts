/*
 * Wraps a browser's media track as the RtcTrack that the rest of the program handles; sourceOf
 * takes it out again where the browser needs it.
 */
import type { RtcTrack, TrackKind } from "../../rtc.ts";

export class PageTrack implements RtcTrack {
  constructor(readonly source: MediaStreamTrack) {}

  get kind(): TrackKind {
    return this.source.kind === "audio" ? "audio" : "video";
  }

  get enabled(): boolean {
    return this.source.enabled;
  }

  set enabled(on: boolean) {
    this.source.enabled = on;
  }

  stop(): void {
    this.source.stop();
  }

  onEnded(ended: () => void): void {
    // The browser sends this when the source goes away, not after stop().
    this.source.addEventListener("ended", ended, { once: true });
  }

  showIn(player: { srcObject: unknown }): () => void {
    const stream = new MediaStream([this.source]);
    player.srcObject = stream;
    return () => {
      // The player may show another stream by now, which has to stay.
      if (player.srcObject === stream) player.srcObject = null;
    };
  }
}

export function sourceOf(track: RtcTrack | undefined): MediaStreamTrack | null {
  return track instanceof PageTrack ? track.source : null;
}
