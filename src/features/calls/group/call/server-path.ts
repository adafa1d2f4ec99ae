import type { RtcReport, RtcTrack } from "#platform/rtc.ts";
import type { GroupReaders } from "../signalling/group-call-messages.ts";

/** What the other parts of a group call have of its way over the call server. */
export interface ServerPath {
  readonly readers: GroupReaders;
  /** This device is connected to the call server. */
  readonly isOpen: boolean;
  /** The call has begun here or has grown, or the relay is back. */
  consider(why: "start" | "join" | "reconnect"): void;
  /** The computer has slept for so long that the others may have taken this device for gone. */
  awoke(): void;
  /** Somebody has joined while the server is open: they are pointed there, and reached directly if they don't come. */
  invite(member: string): void;
  /** The member is moving between the two ways, so their direct connection isn't repaired. */
  isCrossing(member: string): boolean;
  /** The member is out of the call. */
  forget(member: string): void;
  /** A member's direct connection has come up or broken. */
  directChanged(member: string): void;
  /** The user has blocked somebody, or nobody any more. */
  blocksChanged(): void;
  setMuted(muted: boolean): void;
  /** The call has another one now. */
  sendMicrophone(): void;
  /** Without a track, nothing is sent any more. */
  sendCamera(track: RtcTrack | undefined): void;
  sendScreen(track: RtcTrack | undefined): void;
  /** The statistics of the connection to the server, by the members who are heard over it. */
  stats(): Promise<[member: string, RtcReport[]][]>;
  /** How many pictures have left. */
  framesEncoded(): Promise<number>;
}
