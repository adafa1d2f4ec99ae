import { errorText } from "#platform/log-text.ts";
import type { CameraFormat, Rtc, RtcTrack } from "#platform/rtc.ts";
import type { Lifetime } from "../lifetime.ts";
import type { CameraTrouble, DeviceState } from "./device-state.ts";
import { cameraRefusal } from "./refusal.ts";

/** The call in which they are used. */
export interface DeviceCall extends Lifetime {
  readonly state: Readonly<DeviceState>;
  set(change: Partial<DeviceState>): void;
}

/** How a call sends them and tells of them, as `ScreenLane` does for a screen. */
export interface DeviceLane {
  readonly format: CameraFormat;
  readonly suppressesNoise: boolean;
  /** A camera that is off stays open, and is black. */
  readonly keepsCamera: boolean;
  /** Microphone and camera are opened together, so that the browser asks the user once. */
  readonly opensBothAtOnce: boolean;
  sendMicrophone(track: RtcTrack | undefined): Promise<unknown>;
  sendCamera(track: RtcTrack | undefined): Promise<unknown>;
  tell(what: "mute" | "camera"): void;
  /** A text for the user when there is no room for one more camera. */
  cameraLimit?(): string | undefined;
}

/** The microphone and the camera of a call. One that is unplugged is replaced, or counts as turned off. */
export class CallDevices {
  /** None for the default one. */
  #microphoneId: string | undefined;
  #hasOpened = false;

  constructor(
    private readonly call: DeviceCall,
    private readonly lane: DeviceLane,
  ) {
    call.onEnd(() => {
      call.state.microphone?.stop();
      call.state.localVideoTrack?.stop();
      call.set({ microphone: undefined, localVideoTrack: undefined });
    });
  }

  get #rtc(): Rtc {
    return this.call.app.program.platform.rtc;
  }

  /** The user has had a microphone in this call, and so can turn it and the camera on and off. */
  get hasOpened(): boolean {
    return this.#hasOpened;
  }

  /** Without a microphone there is no call; it begins without a camera that doesn't open. */
  async open({ camera, muted }: { camera: boolean; muted: boolean }): Promise<void> {
    const { call, lane } = this;
    call.set({ muted });
    if (camera && lane.opensBothAtOnce) return this.#openBoth();
    await this.#openMicrophone();
    if (camera) await this.#openCamera();
  }

  async #openBoth(): Promise<void> {
    const { call, lane } = this;
    try {
      const capture = this.#rtc.capture({ microphone: this.#wanted, camera: lane.format });
      const both = await call.step(capture, (late) => {
        late.microphone?.stop();
        late.camera?.stop();
      });
      await this.#takeMicrophone(both.microphone);
      await this.#changeCamera(async () => both.camera, true);
    } catch (error) {
      if (call.isOver) throw error;
      await this.#openMicrophone();
      call.set({ cameraOn: false, cameraTrouble: troubleOf(error) });
    }
  }

  /** Mutes the microphone, or opens it. One that is lost gets another try instead. */
  toggleMute(): void {
    const { call, lane } = this;
    const { microphone, microphoneLost, muted } = call.state;
    if (microphoneLost) return void this.#replaceMicrophone();
    if (!this.#hasOpened) return;
    // A microphone that is being replaced opens as the user wants it by then.
    if (microphone) microphone.enabled = muted;
    call.set({ muted: !muted });
    lane.tell("mute");
  }

  /** Gives a text for the user when it can't. Turned off while the browser still asks, it doesn't open. */
  async setCamera(on: boolean): Promise<string | undefined> {
    const { call, lane } = this;
    const { cameraBusy, cameraOn, localVideoTrack } = call.state;
    if (on === (cameraOn || cameraBusy)) return undefined;
    if (on && !localVideoTrack) {
      const failure = lane.cameraLimit?.() ?? (await this.#openCamera());
      if (failure) return failure;
    } else if (localVideoTrack && lane.keepsCamera) {
      localVideoTrack.enabled = on;
      call.set({ cameraOn: on, cameraBusy: false });
    } else await this.#closeCamera();
    lane.tell("camera");
    return undefined;
  }

  tellAgain(): void {
    if (!this.#hasOpened) return;
    this.lane.tell("mute");
    this.lane.tell("camera");
  }

  async switchCamera(): Promise<void> {
    const { call, lane } = this;
    const { cameraBusy, frontCamera, localVideoTrack } = call.state;
    if (!localVideoTrack || cameraBusy) return;
    const next = () => this.#rtc.nextCamera(localVideoTrack, lane.format);
    await call.attempt("camera_flip_fail", async () => {
      if (!(await this.#changeCamera(next, call.state.cameraOn))) return;
      call.set({ frontCamera: !frontCamera });
      call.log("camera_flip", { front: !frontCamera });
    });
  }

  /** Speaks into the microphone that belongs to this output, or into the default one. */
  async speakInto(output: string | undefined): Promise<void> {
    const { call } = this;
    const id = output === undefined ? undefined : await call.step(this.#rtc.microphoneOf(output));
    if (id === this.#microphoneId && !call.state.microphoneLost) return;
    this.#microphoneId = id;
    await this.#replaceMicrophone();
  }

  async #replaceMicrophone(): Promise<void> {
    const { call } = this;
    if (await call.attempt("mic_replace_fail", () => this.#openMicrophone())) call.log("mic_replaced");
    else if (!call.isOver && !call.state.microphone) call.set({ microphoneLost: true });
  }

  get #wanted() {
    return { noiseSuppression: this.lane.suppressesNoise, id: this.#microphoneId };
  }

  async #openMicrophone(): Promise<void> {
    const capture = this.#rtc.capture({ microphone: this.#wanted });
    const { microphone } = await this.call.step(capture, (late) => late.microphone?.stop());
    await this.#takeMicrophone(microphone);
  }

  async #takeMicrophone(microphone: RtcTrack | undefined): Promise<void> {
    const { call, lane } = this;
    if (!microphone) return;
    this.#hasOpened = true;
    microphone.enabled = !call.state.muted;
    microphone.onEnded(() => {
      if (call.state.microphone !== microphone) return;
      call.log("mic_lost");
      call.set({ microphone: undefined });
      void this.#replaceMicrophone();
    });
    call.state.microphone?.stop();
    call.set({ microphone, microphoneLost: false });
    await lane.sendMicrophone(microphone);
  }

  /** Gives a text for the user when it can't. */
  async #openCamera(): Promise<string | undefined> {
    const { call, lane } = this;
    try {
      const open = async () => (await this.#rtc.capture({ camera: lane.format })).camera;
      if (await this.#changeCamera(open, true)) call.set({ frontCamera: true, cameraTrouble: undefined });
      return undefined;
    } catch (error) {
      if (call.isOver) throw error;
      call.log("cam_open_fail", { err: errorText(error) });
      call.set({ cameraOn: false, cameraTrouble: troubleOf(error) });
      return "Could not open the camera.";
    }
  }

  /** Gives whether there is another one now. */
  async #changeCamera(open: () => Promise<RtcTrack | undefined>, on: boolean): Promise<boolean> {
    const { call, lane } = this;
    call.set({ cameraBusy: true });
    try {
      const camera = await call.step(open(), (late) => late?.stop());
      // The user has turned it off meanwhile.
      if (!call.state.cameraBusy) camera?.stop();
      if (!camera || !call.state.cameraBusy) return false;
      camera.enabled = on;
      camera.onEnded(() => void this.#cameraLost(camera));
      call.state.localVideoTrack?.stop();
      call.set({ localVideoTrack: camera, cameraOn: on });
      await lane.sendCamera(camera);
      return true;
    } finally {
      if (!call.isOver) call.set({ cameraBusy: false });
    }
  }

  async #cameraLost(camera: RtcTrack): Promise<void> {
    const { call, lane } = this;
    if (call.state.localVideoTrack !== camera) return;
    call.log("cam_lost");
    await this.#closeCamera();
    lane.tell("camera");
  }

  async #closeCamera(): Promise<void> {
    const { call, lane } = this;
    call.state.localVideoTrack?.stop();
    call.set({ localVideoTrack: undefined, cameraOn: false, cameraBusy: false });
    await lane.sendCamera(undefined);
  }
}

function troubleOf(error: unknown): CameraTrouble {
  return cameraRefusal(error) ? "refused" : "failed";
}
