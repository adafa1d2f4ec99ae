import type { RtcReport, RtcTrack } from "./rtc.ts";

/** What lets somebody into one room of a call server. The token is never logged or kept. */
export interface CallServerJoin {
  /** Begins with "wss://". */
  readonly url: string;
  readonly token: string;
}

export type ServerTrackKind = "audio" | "camera" | "screen";

/** What a room tells. People are called by the names that the server has given them. */
export interface ServerLinkEvents {
  onPeerIn(identity: string): void;
  onPeerOut(identity: string): void;
  /** Sound is played by the link, unless `enabled` is turned off. */
  onTrack(identity: string, kind: ServerTrackKind, track: RtcTrack): void;
  onTrackGone(identity: string, kind: ServerTrackKind): void;
  /** Nothing comes from the server any more, or it does again. The link still tries to get back. */
  onCut(isCut: boolean): void;
  /** Once, and never after `close`. */
  onLost(reason: string): void;
}

/** A room of a call server, which forwards sealed frames. */
export interface ServerLink {
  /** My name in the room. */
  readonly identity: string;
  /**
   * Sends a copy of the track, which is muted apart from it. What is published is silent or black until its frames are sealed, or
   * fails with `NotSealed`.
   */
  publishMic(track: RtcTrack, muted: boolean): Promise<void>;
  /** Another microphone takes the place of the one that was published. */
  replaceMic(track: RtcTrack): Promise<void>;
  setMicMuted(muted: boolean): Promise<void>;
  /** The tracks stay the caller's. */
  publishCamera(track: RtcTrack): Promise<void>;
  publishScreen(track: RtcTrack): Promise<void>;
  unpublishCamera(): Promise<void>;
  unpublishScreen(): Promise<void>;
  /** 32 bytes. Frames are sealed with the latest, and opened with any of the last 16. */
  setKey(key: Uint8Array, generation: number): Promise<void>;
  /** The statistics of the sound of each person who is heard, with those of my own. */
  stats(): Promise<[identity: string, RtcReport[]][]>;
  /** Of my screen. */
  videoFramesEncoded(): Promise<number>;
  /** Never fails. */
  close(): Promise<void>;
}

/** The frames of a track weren't sealed in time, so it isn't sent. */
export class NotSealed extends Error {
  override readonly name = "NotSealed";
  constructor(readonly what: "mic" | "camera" | "screen") {
    super(`NotSealed(${what})`);
  }
}
