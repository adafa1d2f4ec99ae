import type { CallTape } from "./call-tape.ts";
import type { CallServerJoin, ServerLink, ServerLinkEvents } from "./server-link.ts";

/**
 * Live sound and pictures between two machines (WebRTC). The errors of this part never quote a description or a server,
 * since those hold passwords.
 */
export interface Rtc {
  /** False without a window: then everything else fails with "not-available". */
  readonly available: boolean;
  /** All that is wanted, or nothing. Fails with "refused" when the user doesn't allow it. */
  capture(wanted: WantedCapture): Promise<Capture>;
  /** The camera that follows this one among the machine's. Nothing when there is no other. */
  nextCamera(camera: RtcTrack, format: CameraFormat): Promise<RtcTrack | undefined>;
  /** Lets the user pick what to share, in answer to a tap. Fails with "refused" when they pick nothing. */
  captureScreen(): Promise<RtcTrack | undefined>;
  connect(iceServers: readonly IceServer[], listener: RtcListener): RtcConnection;
  /** Enters a room of a call server. Fails when it can't be reached or refuses the token. */
  openServerLink(join: CallServerJoin, events: ServerLinkEvents): Promise<ServerLink>;
  readonly canRecord: boolean;
  /**
   * Records all that is heard in the call from now on, with the own microphone as the others hear it, into an MP4 at this
   * path. `lost` is told when it can't go on.
   */
  record(path: string, lost: () => void): Promise<CallTape>;
  /** Where the sound of all connections is played, later ones too: the id of an output, or none for the default. */
  playThrough(output: string | undefined): Promise<void>;
  /** All but the default. A browser names them only while it may use the microphone. */
  outputs(): Promise<AudioOutput[]>;
  /** The id of the microphone in the same device, as headsets have one. Nothing when it has none. */
  microphoneOf(output: string): Promise<string | undefined>;
  /** Tells when outputs or microphones may have come or gone. Returns a function that removes the listener. */
  followOutputs(change: () => void): () => void;
}

export interface AudioOutput {
  readonly id: string;
  readonly label: string;
}

export interface WantedCapture {
  /** Always with echo cancellation and gain control. */
  readonly microphone?: WantedMicrophone;
  readonly camera?: CameraFormat;
}

export interface WantedMicrophone {
  readonly noiseSuppression: boolean;
  /** The machine's default one takes the place of one that isn't there. */
  readonly id?: string | undefined;
}

/** A wish: the camera gives what comes closest. */
export interface CameraFormat {
  readonly width: number;
  readonly height: number;
  readonly frameRate: number;
}

export interface Capture {
  readonly microphone?: RtcTrack | undefined;
  readonly camera?: RtcTrack | undefined;
}

export type TrackKind = "audio" | "video";

export interface RtcTrack {
  readonly kind: TrackKind;
  /** While it is false, the track is silent or black. */
  enabled: boolean;
  /** Frees the device. */
  stop(): void;
  /** When the device is gone, or the user ends the capture in the browser. Not after `stop`. */
  onEnded(ended: () => void): void;
  /** Makes it the source of a video element, and returns a function that takes it out again. */
  showIn(player: { srcObject: unknown }): () => void;
}

export interface IceServer {
  readonly urls: string | readonly string[];
  readonly username?: string | undefined;
  readonly credential?: string | undefined;
}

export type RtcDescription = { readonly type: "offer" | "answer"; readonly sdp: string };

export type RtcCandidate = {
  readonly candidate: string;
  readonly sdpMid: string | null;
  readonly sdpMLineIndex: number | null;
};

/** "closed" is told when the other side has closed it. */
export type RtcState = "new" | "connecting" | "connected" | "disconnected" | "failed" | "closed";

/** Hears nothing once its connection is closed. */
export interface RtcListener {
  state(state: RtcState): void;
  candidate(candidate: RtcCandidate): void;
  /** The other side sends this from now on. The connection plays sound by itself. */
  track(track: RtcTrack): void;
  /** How the search for a path goes, for the log. */
  progress(of: "gathering" | "checking", state: string): void;
  /** The other side has opened it. */
  channel?(channel: DataChannel): void;
}

/** Carries texts and bytes between two machines: each whole, and all in the order in which they were sent. */
export interface DataChannel {
  /** Fails when it is closed before. */
  readonly opened: Promise<void>;
  /** What the other side sends. It ends when either side closes. */
  readonly frames: AsyncIterable<string | Uint8Array>;
  /** Done once there is room for the next one. */
  send(frame: string | Uint8Array): Promise<void>;
  /** Done once the other side has what was sent, or can't be reached. */
  close(): Promise<void>;
}

/** What it carries, in the words of those who speak it. */
export interface ChannelName {
  readonly label: string;
  readonly protocol: string;
}

export interface RtcConnection {
  /**
   * Opens a lane of this kind in both directions, with or without a track to send on it. It takes the one that the other
   * side has offered, if there is one. It carries nothing before the next offer or answer.
   */
  addSender(kind: TrackKind): RtcSender;
  /** Opens it with the next offer that is answered. */
  openChannel(name: ChannelName): DataChannel;
  /** Makes an offer and applies it here. It replaces an own offer that is still unanswered. */
  offer(how?: { restartIce?: boolean }): Promise<RtcDescription>;
  /** Makes the answer to the offer that was applied, and applies it here. */
  answer(): Promise<RtcDescription>;
  /** Applies what the other side has made. An offer withdraws an own one that is still unanswered. */
  applyRemote(description: RtcDescription): Promise<void>;
  addCandidate(candidate: RtcCandidate): Promise<void>;
  /** For the next restart. */
  setIceServers(iceServers: readonly IceServer[]): void;
  stats(): Promise<RtcReport[]>;
  /**
   * Encrypts the frames of every lane, later ones too, and drops those that arrive without that encryption. Gives the
   * number of senders and receivers so far. `report` is told whenever one of them begins or ceases to work.
   */
  encryptFrames(key: FrameKey, report: (report: FrameReport) => void): Promise<number>;
  /** Frames travel under the connection's own encryption alone again. */
  stopEncryptingFrames(): void;
  /** The tracks that it was given stay open. */
  close(): void;
}

export interface RtcSender {
  /** Needs no new offer. */
  send(track: RtcTrack | undefined): Promise<void>;
}

/** One entry of a connection's statistics, under the standard's names. */
export type RtcReport = { readonly type: string; readonly [name: string]: unknown };

export interface FrameKey {
  readonly secret: Uint8Array;
  readonly salt: string;
}

export interface FrameReport {
  /** Names one sender or receiver of the connection. */
  readonly id: number;
  readonly work: "encrypt" | "decrypt";
  readonly ok: boolean;
}
