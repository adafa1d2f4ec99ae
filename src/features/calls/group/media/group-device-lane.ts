/*
 * Sends the user's microphone and camera over two ways side by side, the server path and the
 * direct legs. The tracks are handed over by the send methods, while tell() informs the members
 * apart from them, from what the call's state holds at that moment. So the state has to be changed
 * before tell() is called. The server path comes from a function and is looked up anew at each
 * use.
 */
import type { RtcTrack } from "#platform/rtc.ts";
import type { DeviceLane } from "../../live/devices.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { ServerPath } from "../call/server-path.ts";
import { capacityFor } from "../known-calls.ts";
import type { Legs } from "../mesh/legs.ts";
import type { GroupReaders } from "../signalling/group-call-messages.ts";

/** Sends microphone and camera to everybody in the call, directly and over the call server. */
export class GroupDeviceLane implements DeviceLane {
  /** Each member gets pictures of their own, so they are smaller than in a call between two. */
  readonly format = { width: 960, height: 540, frameRate: 20 };
  readonly suppressesNoise = true;
  readonly keepsCamera = false;
  readonly opensBothAtOnce = false;

  constructor(
    private readonly call: GroupScope,
    private readonly legs: Legs,
    private readonly server: () => ServerPath,
  ) {}

  readonly readers: GroupReaders = {
    gmute: (from, { on }) => this.call.mark(from, on, this.call.state.mutedPeers),
    gcam: (from, { off }) => {
      const { cameraOffPeers, cameraOnPeers } = this.call.state;
      this.call.mark(from, off, cameraOffPeers);
      this.call.mark(from, !off, cameraOnPeers);
    },
  };

  async sendMicrophone(track: RtcTrack | undefined): Promise<void> {
    this.server().sendMicrophone();
    await this.legs.sendSound(track);
  }

  async sendCamera(track: RtcTrack | undefined): Promise<void> {
    this.server().sendCamera(track);
    const legs = await this.legs.sendVideo();
    this.call.log("cam", { on: track !== undefined, legs });
  }

  tell(what: "mute" | "camera"): void {
    const { cameraOn, muted } = this.call.state;
    // The mute goes to the server path as well. The camera's word is turned round: cameraOn true
    // is sent as off false.
    if (what === "mute") this.server().setMuted(muted);
    this.call.send(what === "mute" ? { kind: "gmute", on: muted } : { kind: "gcam", off: !cameraOn });
  }

  cameraLimit(): string | undefined {
    const { call } = this;
    const { legs, video } = call.state;
    // Legs lead to the others, so the user is added: three legs make four people.
    const people = call.info?.participants.size ?? legs.size + 1;
    const hasServer = call.app.relayChannel?.settings.callServerFrom !== undefined;
    // Without an open server path the cap is that of direct video, 4, even in a voice call, and
    // with five people the camera is refused. With an open path and callServerFrom set it is 128.
    const cap = this.server().isOpen ? capacityFor(video, hasServer) : capacityFor(true, false);
    if (people <= cap) return undefined;
    call.log("cam_refused", { n: people, cap });
    return `Video works with up to ${cap} people on this call.`;
  }
}
