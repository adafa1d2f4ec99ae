import { errorText } from "#platform/log-text.ts";
import type { CallDevices } from "../live/devices.ts";
import { cameraRefusal } from "../live/refusal.ts";
import type { CallScope } from "./call-scope.ts";
import type { MessageOf } from "./signalling/call-messages.ts";

/** The log's events, by what is being set up. */
const events = {
  offer: { abandoned: "offer_abandoned", failed: "call_offer_fail" },
  accept: { abandoned: "accept_abandoned", failed: "call_accept_fail" },
} as const;

/** Runs the steps up to an offer or an answer. When one fails, `giveUp` ends the call. */
export async function setUp(
  call: CallScope,
  what: keyof typeof events,
  steps: () => Promise<void>,
  giveUp: (refused: boolean) => void,
): Promise<void> {
  try {
    await steps();
  } catch (error) {
    if (call.isOver) return call.log(events[what].abandoned);
    call.app.log("error", events[what].failed, { err: errorText(error) });
    giveUp(cameraRefusal(error));
  }
}

/** Opens microphone and camera. A video call goes on without a camera that doesn't open. */
export async function openDevices(call: CallScope, devices: CallDevices): Promise<void> {
  const camera = call.state.cameraOn;
  await devices.open({ camera, muted: false });
  if (camera && !call.state.cameraOn) call.log("cam_refused_audio_only");
  call.host.events.emit("mediaOpened", call.state);
}

/** The peer has ended a call that was answered. */
export function endedByPeer(call: CallScope, { gid, reason }: MessageOf<"end">): void {
  const moved = call.state.phase === "active" && reason === "moved" && gid;
  if (moved) {
    call.log("moved_in");
    call.host.events.emit("moved", call.state.peer, moved);
  }
  call.end("hangup", { mine: Boolean(moved) });
}
