import type { RtcTrack } from "#platform/rtc.ts";
import { DeviceState } from "../live/device-state.ts";
import { CallClock } from "./call-clock.ts";

/** "ended" is the moment in which the end screen shows. A call that reconnects stays "active". */
export type CallPhase = "idle" | "outgoing" | "incoming" | "connecting" | "active" | "ended";

export type CallEndReason =
  "answeredElsewhere" | "busy" | "declined" | "failed" | "hangup" | "noAnswer" | "unavailable";

export const callNets = ["good", "poor", "reconnecting", "offline"] as const;
export type CallNet = (typeof callNets)[number];

export interface CallFacts {
  /** The other side's account. */
  readonly peer: string;
  readonly callId: string;
  readonly incoming: boolean;
  /** The caller lets their name and picture be shown while it rings. */
  readonly show: boolean;
  readonly video: boolean;
  readonly offerTs?: number | undefined;
}

/** All that is shown or kept of one call. Only the engine changes it; everybody else has it as a `CallSession`. */
export class CallState extends DeviceState {
  readonly peer: string;
  readonly callId: string;
  readonly incoming: boolean;
  readonly show: boolean;
  /** When the offer left, in seconds by the caller's clock. */
  offerTs: number | undefined;
  phase: Exclude<CallPhase, "idle">;
  /** A device of the callee is answering. */
  peerAccepting = false;
  /** That device has to be unlocked first. */
  waitingUnlock = false;

  readonly clock = new CallClock();
  /** What a view counts the duration from. None until sound has flowed. */
  connectedAt: number | undefined;
  reconnecting = false;
  ownNet: CallNet = "good";
  peerNet: CallNet = "good";
  /** Frame encryption was given up. The connection's own stays. */
  e2eeOff = false;

  /** A voice call can become a video call, but never the other way round. */
  video: boolean;
  peerCamOn = true;
  /** This side has asked for video, and waits. */
  videoAsked = false;
  peerAsksVideo = false;
  /** The peer's camera or screen. */
  remoteVideoTrack: RtcTrack | undefined;

  peerSharingScreen = false;

  /** This side has asked to record, and waits. */
  recordingAsked = false;
  recordingApproved = false;
  /** The peer agreed only to a recording that never leaves the application. */
  recordingNoExport = false;
  /** For the rest of the call. */
  recordingDeclined = false;
  peerBlocksRecording = false;
  recording = false;
  peerAsksRecording = false;
  peerOffersNoExport = false;
  /** This side has agreed, and the peer's recording hasn't begun yet. */
  consentWaiting = false;
  peerRecording = false;
  /** This side has withdrawn its consent, and the peer hasn't stopped yet. */
  stopAsked = false;
  recordingNote: string | undefined;

  constructor({ peer, callId, incoming, show, video, offerTs }: CallFacts) {
    super();
    this.peer = peer;
    this.callId = callId;
    this.incoming = incoming;
    this.show = show;
    this.offerTs = offerTs;
    this.phase = incoming ? "incoming" : "outgoing";
    this.video = video;
    this.cameraOn = video;
  }
}

export type CallSession = Readonly<Omit<CallState, "clock">> & {
  readonly clock: Pick<CallClock, "started" | "elapsedMs" | "elapsedSeconds">;
};
