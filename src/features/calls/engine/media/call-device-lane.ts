import type { RtcSender, RtcTrack } from "#platform/rtc.ts";
import type { DeviceLane } from "../../live/devices.ts";
import type { CallScope } from "../call-scope.ts";
import type { Link } from "../connection/call-link.ts";
import type { Readers } from "../signalling/call-messages.ts";

/** A call's lanes: one of sound, and one of video, which a shared screen borrows from the camera. */
export class CallDeviceLane implements DeviceLane {
  readonly format = { width: 1280, height: 720, frameRate: 24 };
  readonly keepsCamera = true;
  readonly opensBothAtOnce = true;
  #sound: RtcSender | undefined;
  #video: RtcSender | undefined;
  #screen: RtcTrack | undefined;

  constructor(
    private readonly call: CallScope,
    private readonly link: Link,
  ) {
    call.onEnd(() => {
      call.state.remoteVideoTrack = undefined;
    });
  }

  readonly readers: Readers = {
    cam: ({ on }) => {
      this.call.log("peer_cam", { on });
      this.call.set({ peerCamOn: on });
    },
  };

  get suppressesNoise(): boolean {
    return this.call.app.settings.noiseCancellation;
  }

  /** Attaches the devices to a new connection. A video call has its lane also without a camera, or the peer's pictures would have no way here. */
  async attach(): Promise<void> {
    const { microphone, video } = this.call.state;
    this.#sound = this.link.connection.addSender("audio");
    await this.sendMicrophone(microphone);
    if (!video) return;
    this.addVideoLane();
    await this.sendCamera();
  }

  /** The peer would otherwise wait for pictures. */
  connected(): void {
    const { cameraOn, video } = this.call.state;
    if (video && !cameraOn) this.tell("camera");
  }

  /** Gives whether it is new, and so has to be negotiated. */
  addVideoLane(): boolean {
    if (this.#video) return false;
    this.#video = this.link.connection.addSender("video");
    return true;
  }

  async sendMicrophone(track: RtcTrack | undefined): Promise<void> {
    if (this.#sound) await this.call.step(this.#sound.send(track));
  }

  async sendCamera(): Promise<void> {
    if (this.#video) await this.call.step(this.#video.send(this.#screen ?? this.call.state.localVideoTrack));
  }

  /** Sends the screen in the place of the camera, or the camera again. */
  showScreen(screen: RtcTrack | undefined): Promise<void> {
    this.#screen = screen;
    return this.sendCamera();
  }

  /** The peer isn't told of a mute, nor of a camera that a voice call doesn't have. */
  tell(what: "mute" | "camera"): void {
    const { cameraOn: on, video } = this.call.state;
    if (what === "mute" || !video) return;
    this.call.log(on ? "video_on" : "video_off");
    this.call.send({ kind: "cam", on });
  }
}
