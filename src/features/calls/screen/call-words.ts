import { diskIsFull } from "#ui/attempt.ts";
import type { CallEndReason, CallSession } from "../engine/call-session.ts";

const ends: Partial<Record<CallEndReason, string>> = {
  declined: "Call declined",
  busy: "Busy on another call",
  noAnswer: "No answer",
  failed: "Couldn't connect",
};

export interface CallEnd {
  readonly endReason: CallEndReason | undefined;
  /** It failed because the user doesn't allow the microphone. */
  readonly cameraRefused: boolean;
  /** It failed because the disk is full. */
  readonly lackedRoom: boolean;
}

/** The line below the name, for as long as that isn't the call's duration. */
export function statusOf(
  call: Pick<CallSession, "peerAccepting" | "phase" | "video" | "waitingUnlock">,
  { cameraRefused, endReason, lackedRoom }: CallEnd,
): string {
  switch (call.phase) {
    case "outgoing":
      if (call.waitingUnlock) return "Answered · waiting for them to unlock";
      return call.peerAccepting ? "Connecting" : "Ringing";
    case "incoming":
      return call.video ? "Incoming video call" : "Incoming call";
    case "connecting":
      return "Connecting";
    case "active":
      return "Connected";
    case "ended":
      if (endReason === "failed" && cameraRefused)
        return "The microphone is off for Velmura. Allow it in the browser’s site settings, then call again";
      if (lackedRoom) return diskIsFull;
      return (endReason && ends[endReason]) ?? "Call ended";
  }
}
