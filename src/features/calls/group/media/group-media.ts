/*
 * Opens, switches and closes the user's microphone and camera in a group call, and passes a shared
 * screen on. A change goes into the call's state or tracks first, then to the legs and the server
 * path, and the members are told from the state. That order matters, since the legs' sendVideo()
 * and the tell methods are given no track or value and have to find the current one. While a
 * camera is being opened or flipped, cameraBusy turns further changes away.
 */
import { errorText } from "#platform/log-text.ts";
import type { CameraFormat } from "#platform/rtc.ts";
import { videoFramesEncoded } from "../../engine/connection/statistics.ts";
import { cameraRefusal } from "../../engine/set-up.ts";
import type { ScreenLane } from "../../screen-share.ts";
import type { GroupScope } from "../call/group-scope.ts";
import type { ServerPath } from "../call/server-path.ts";
import { capacityFor } from "../known-calls.ts";
import type { Legs } from "../mesh/legs.ts";
import type { GroupReaders } from "../signalling/group-call-messages.ts";

/** Each member gets pictures of their own, so they are smaller than in a call between two. */
const format: CameraFormat = { width: 960, height: 540, frameRate: 20 };

/** The microphone and the camera of a group call, and what the others say of theirs. */
export class GroupMedia implements ScreenLane {
  constructor(
    private readonly call: GroupScope,
    private readonly legs: Legs,
    private readonly server: () => ServerPath,
  ) {
    // The end may come before anything was opened, so both may be missing here.
    call.onEnd(() => {
      call.tracks.microphone?.stop();
      this.#releaseCamera();
    });
  }

  readonly readers: GroupReaders = {
    gmute: (from, { on }) => this.#mark(from, on, this.call.state.mutedPeers),
    // Each message puts the member into one set and takes them out of the other. Who has said
    // nothing is put in neither, so unknown stays apart from off.
    gcam: (from, { off }) => {
      const { cameraOffPeers, cameraOnPeers } = this.call.state;
      this.#mark(from, off, cameraOffPeers);
      this.#mark(from, !off, cameraOnPeers);
    },
    gscreen_on: (from) => this.#mark(from, true, this.call.state.screenPeers),
    gscreen_off: (from) => this.#mark(from, false, this.call.state.screenPeers),
  };

  /** Without a microphone there is no call; it begins without a camera that doesn't open. */
  async open({ camera, muted }: { camera: boolean; muted: boolean }): Promise<void> {
    const { call } = this;
    const { rtc } = call.app.program.platform;
    const microphone = { noiseSuppression: true };
    // A microphone that is allowed after the call has ended goes to the second function, which
    // stops it; otherwise it would stay open with nobody to close it.
    const capture = await call.step(rtc.capture({ microphone }), (late) => late.microphone?.stop());
    call.tracks.microphone = capture.microphone;
    // A muted member's microphone is open too, with its track disabled, so unmuting needs no new
    // capture.
    if (capture.microphone) capture.microphone.enabled = !muted;
    call.set({ muted });
    if (camera && !(await this.#openCamera())) call.log("cam_open_at_join_failed");
  }

  /** Gives a text for the user when it can't. */
  async setCamera(on: boolean): Promise<string | undefined> {
    const { call, legs, server } = this;
    const { cameraBusy, cameraOn, video } = call.state;
    // A request during another change is dropped without a text, just like one that changes
    // nothing.
    if (cameraBusy || on === cameraOn) return undefined;
    if (on) {
      const people = call.info?.participants.size ?? call.state.legs.size + 1;
      const hasServer = call.app.relayChannel?.settings.callServerFrom !== undefined;
      // On direct connections the cap is 4 even in a voice call: with five people the camera is
      // refused. An open server path with callServerFrom set allows 128.
      const cap = server().isOpen ? capacityFor(video, hasServer) : capacityFor(true, false);
      if (people > cap) {
        call.log("cam_refused", { n: people, cap });
        return `Video works with up to ${cap} people on this call.`;
      }
      if (!(await this.#openCamera())) return "Could not open the camera.";
    } else this.#releaseCamera();
    // After switching off, localVideoTrack is undefined already, so the same lines also take the
    // picture away.
    const sent = await legs.sendVideo();
    server().sendCamera(call.state.localVideoTrack);
    this.tellCamera();
    call.log("cam", { on, legs: sent });
    return undefined;
  }

  async flipCamera(): Promise<void> {
    const { call } = this;
    const camera = call.state.localVideoTrack;
    if (!camera || call.state.cameraBusy) return;
    call.set({ cameraBusy: true });
    await call.attempt("camera_flip_fail", async () => {
      const { rtc } = call.app.program.platform;
      // The old camera runs on until the next one is there, so if there is none, the picture stays
      // as it was.
      const next = await call.step(rtc.nextCamera(camera, format), (late) => late?.stop());
      if (!next) return;
      camera.stop();
      call.set({ localVideoTrack: next, frontCamera: !call.state.frontCamera });
      await this.legs.sendVideo();
      this.server().sendCamera(next);
      call.log("camera_flip", { front: call.state.frontCamera });
    });
    // Reached after a missing next camera too, so the camera can be switched again.
    if (!call.isOver) call.set({ cameraBusy: false });
  }

  toggleMute(): void {
    const { microphone } = this.call.tracks;
    if (!microphone) return;
    const muted = !this.call.state.muted;
    // Disabling the track keeps the microphone open. The state follows before tellMute(), which
    // reads it.
    microphone.enabled = !muted;
    this.server().setMuted(muted);
    this.call.set({ muted });
    this.tellMute();
  }

  tellMute(): void {
    this.call.send({ kind: "gmute", on: this.call.state.muted });
  }

  tellCamera(): void {
    this.call.send({ kind: "gcam", off: !this.call.state.cameraOn });
  }

  get isReady(): boolean {
    return !this.call.isEntering;
  }

  async show(screen: Parameters<ScreenLane["show"]>[0]): Promise<void> {
    // Set first, because sendVideo() isn't handed the screen; the server path is.
    this.call.tracks.screen = screen;
    await this.legs.sendVideo();
    this.server().sendScreen(screen);
  }

  async framesEncoded(): Promise<number> {
    // Leg.stats() gives an empty list when it can't read, so one broken connection doesn't fail
    // the sum. The sum covers the present legs, so it can drop when one goes.
    const legs = [...this.legs.all.values()].map(async (leg) => videoFramesEncoded(await leg.stats()));
    const counts = await Promise.all([...legs, this.server().framesEncoded()]);
    return counts.reduce((sum, count) => sum + count, 0);
  }

  tell(on: boolean): void {
    this.call.send({ kind: on ? "gscreen_on" : "gscreen_off" });
  }

  /** Gives whether it is open. */
  async #openCamera(): Promise<boolean> {
    const { call } = this;
    call.set({ cameraBusy: true });
    try {
      const { rtc } = call.app.program.platform;
      const { camera } = await call.step(rtc.capture({ camera: format }), (late) => late.camera?.stop());
      // A capture may also succeed without a camera. Then cameraOn stays false and the caller
      // hears that it failed.
      const isOpen = camera !== undefined;
      call.set({ localVideoTrack: camera, cameraOn: isOpen, frontCamera: true, cameraRefused: false });
      return isOpen;
    } catch (error) {
      // After the end of the call the error goes on to the caller, so that it doesn't carry on as
      // if merely the camera were missing.
      if (call.isOver) throw error;
      call.app.log("error", "gcall_cam_open_fail", { err: errorText(error) });
      if (cameraRefusal(error)) call.set({ cameraRefused: true });
      return false;
    } finally {
      if (!call.isOver) call.set({ cameraBusy: false });
    }
  }

  #releaseCamera(): void {
    this.call.state.localVideoTrack?.stop();
    this.call.set({ localVideoTrack: undefined, cameraOn: false });
  }

  #mark(member: string, on: boolean, marked: Set<string>): void {
    // A repeated message changes nothing and so doesn't announce a change either.
    if (on === marked.has(member)) return;
    if (on) marked.add(member);
    else marked.delete(member);
    this.call.app.changed();
  }
}
