import type { CameraFormat, Capture, Rtc, RtcSender, RtcTrack, WantedCapture } from "#platform/rtc.ts";
import type { CallScope } from "../call-scope.ts";
import type { Link } from "../connection/call-link.ts";
import type { Readers } from "../signalling/call-messages.ts";

const format: CameraFormat = { width: 1280, height: 720, frameRate: 24 };

/** The microphone and the camera of a call, and its one lane of video, which a shared screen borrows. */
export class LocalMedia {
  #microphone: RtcTrack | undefined;
  #screen: RtcTrack | undefined;
  #videoSender: RtcSender | undefined;
  /** A camera is being opened, and the browser may be asking the user. */
  #opening: Promise<void> | undefined;

  constructor(
    private readonly call: CallScope,
    private readonly link: Link,
  ) {
    call.onEnd(() => {
      stopAll({ microphone: this.#microphone, camera: this.#camera });
      call.state.localVideoTrack = undefined;
      call.state.remoteVideoTrack = undefined;
    });
  }

  readonly readers: Readers = {
    cam: ({ on }) => {
      this.call.log("peer_cam", { on });
      this.call.set({ peerCamOn: on });
    },
  };

  get #rtc(): Rtc {
    return this.call.app.program.platform.rtc;
  }

  get #camera(): RtcTrack | undefined {
    return this.call.state.localVideoTrack;
  }

  /** A video call goes on without a camera that is refused, busy or missing. Without a microphone no call does. */
  async open(): Promise<void> {
    const { call } = this;
    const { camOn } = call.state;
    const microphone = { noiseSuppression: call.app.settings.noiseCancellation };
    const capture = await this.#capture({ microphone, ...(camOn && { camera: format }) }).catch(
      (error: unknown) => {
        if (!camOn || call.isOver) throw error;
        return this.#capture({ microphone });
      },
    );
    this.#microphone = capture.microphone;
    const lacksCamera = camOn && !capture.camera;
    if (lacksCamera) call.log("cam_refused_audio_only");
    call.set({
      localVideoTrack: capture.camera,
      camOn: capture.camera !== undefined,
      audioOnlyFallback: lacksCamera,
    });
    call.host.events.emit("mediaOpened", call.state);
  }

  /** A video call has its lane also without a camera, or the peer's pictures would have no way here. */
  async attach(): Promise<void> {
    const { call, link } = this;
    await call.step(link.connection.addSender("audio").send(this.#microphone));
    if (!call.state.video) return;
    this.addVideoLane();
    await this.#sendVideo();
  }

  /** The peer would otherwise wait for pictures. */
  connected(): void {
    const { camOn, video } = this.call.state;
    if (video && !camOn) this.call.send({ kind: "cam", on: false });
  }

  /** Gives whether it is new, and so has to be negotiated. */
  addVideoLane(): boolean {
    if (this.#videoSender) return false;
    this.#videoSender = this.link.connection.addSender("video");
    return true;
  }

  async #sendVideo(): Promise<void> {
    if (this.#videoSender) await this.call.step(this.#videoSender.send(this.#screen ?? this.#camera));
  }

  /** Sends the screen in the place of the camera, or the camera again. */
  showScreen(screen: RtcTrack | undefined): Promise<void> {
    this.#screen = screen;
    return this.#sendVideo();
  }

  /** For a voice call that has just turned to video. Without a camera it goes on, and the peer is told. */
  async addCamera(): Promise<void> {
    const { call } = this;
    if ((await call.attempt("upgrade_fail", () => this.#openCamera())) || call.isOver) return;
    this.turnCamera(false);
    call.set({ audioOnlyFallback: !this.#camera });
  }

  /** Tells the peer, too. */
  turnCamera(on: boolean): void {
    const { call } = this;
    if (this.#camera) this.#camera.enabled = on;
    call.log(on ? "video_on" : "video_off");
    call.send({ kind: "cam", on });
    call.set({ camOn: on });
  }

  toggleMute(): void {
    if (!this.#microphone) return;
    const muted = !this.call.state.muted;
    this.#microphone.enabled = !muted;
    this.call.set({ muted });
  }

  /** A camera that didn't open before gets another try. */
  async toggleVideo(): Promise<void> {
    const { call } = this;
    if (!call.state.video || !this.#microphone) return;
    if (this.#camera || call.state.camOn) this.turnCamera(!call.state.camOn);
    else if (await call.attempt("camera_fail", () => this.#openCamera())) this.turnCamera(true);
  }

  async switchCamera(): Promise<void> {
    const { call } = this;
    const camera = this.#camera;
    if (!camera || this.#opening) return;
    const next = () => call.step(this.#rtc.nextCamera(camera, format), (late) => late?.stop());
    await call.attempt("camera_flip_fail", () => this.#changeCamera(next));
    if (call.isOver || this.#camera === camera) return;
    call.set({ frontCamera: !call.state.frontCamera });
    call.log("camera_flip", { front: call.state.frontCamera });
  }

  #openCamera(): Promise<void> {
    return this.#changeCamera(async () => (await this.#capture({ camera: format })).camera);
  }

  #changeCamera(open: () => Promise<RtcTrack | undefined>): Promise<void> {
    const change = async () => {
      const camera = await open();
      if (!camera) return;
      // The user may have turned it off while it was opening.
      camera.enabled = this.call.state.camOn;
      this.#camera?.stop();
      this.call.set({ localVideoTrack: camera, audioOnlyFallback: false });
      await this.#sendVideo();
    };
    this.#opening ??= change().finally(() => {
      this.#opening = undefined;
    });
    return this.#opening;
  }

  /** The browser's question can stay open for longer than the call lasts. */
  #capture(wanted: WantedCapture): Promise<Capture> {
    return this.call.step(this.#rtc.capture(wanted), stopAll);
  }
}

function stopAll({ microphone, camera }: Capture): void {
  microphone?.stop();
  camera?.stop();
}
