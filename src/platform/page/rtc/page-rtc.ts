/*
 * Turns the browser's media calls into the tracks, connections and recordings that the rest of the
 * program handles. One Voices gathers the microphone captured here and the remote sound that
 * RemoteSound plays, and record hands its mix to the tape. The same RemoteSound goes to direct
 * connections and to server links, so playThrough moves the sound of both. Capturing, connecting
 * and switching the output let only the name of a browser's error through.
 */
import type { CallServers } from "../../bridge/surface.ts";
import type { CallTape } from "../../call-tape.ts";
import type { Files } from "../../platform.ts";
import type {
  AudioOutput,
  CameraFormat,
  Capture,
  IceServer,
  Rtc,
  RtcConnection,
  RtcListener,
  RtcTrack,
  WantedCapture,
  WantedMicrophone,
} from "../../rtc.ts";
import type { CallServerJoin, ServerLink, ServerLinkEvents } from "../../server-link.ts";
import { soundType, Voices } from "../recording/voices.ts";
import { PageConnection } from "./page-connection.ts";
import { PageTrack, sourceOf } from "./page-track.ts";
import { RemoteSound } from "./remote-sound.ts";
import { unquoted, unquoting } from "./unquoted.ts";

/** Ids that stand for whatever the system has chosen, and for no device of their own. */
const defaultDevices = ["", "default", "communications"];

/** Calls as the browser makes them. */
export class PageRtc implements Rtc {
  readonly available = true;
  readonly #voices = new Voices();
  readonly #sound = new RemoteSound(this.#voices);

  constructor(
    private readonly callServers: CallServers,
    private readonly files: Files,
  ) {}

  capture({ camera, microphone }: WantedCapture): Promise<Capture> {
    const audio = microphone ? wishForMicrophone(microphone) : false;
    // A bare facingMode is a wish, so a computer without a front camera still gives a picture.
    const video = camera ? { facingMode: "user", ...wishFor(camera) } : false;
    return unquoting(async () => {
      // With neither wanted, the browser rejects the call, and the caller gets a PlatformError of
      // the kind "failed".
      const stream = await navigator.mediaDevices.getUserMedia({ audio, video });
      for (const own of stream.getAudioTracks()) this.#voices.add(own);
      return tracksOf(stream);
    });
  }

  nextCamera(camera: RtcTrack, format: CameraFormat): Promise<RtcTrack | undefined> {
    return unquoting(async () => {
      const cameras = (await navigator.mediaDevices.enumerateDevices()).filter(
        ({ kind }) => kind === "videoinput",
      );
      const present = sourceOf(camera)?.getSettings().deviceId;
      // Wraps round: with three cameras and the last in use, (2 + 1) % 3 is 0, the first. A camera
      // that isn't in the list has index -1, which also leads to the first. With no cameras the
      // remainder is NaN, and next is undefined.
      const next = cameras[(cameras.findIndex(({ deviceId }) => deviceId === present) + 1) % cameras.length];
      if (!next || next.deviceId === present) return undefined;
      // Has to be exact: a mere wish could be answered with the camera that is already in use. The
      // track given stays as it is; nothing here stops it.
      const video = { deviceId: { exact: next.deviceId }, ...wishFor(format) };
      return tracksOf(await navigator.mediaDevices.getUserMedia({ video })).camera;
    });
  }

  captureScreen(): Promise<RtcTrack | undefined> {
    return unquoting(async () => {
      const [screen] = (
        await navigator.mediaDevices.getDisplayMedia({ video: true, audio: false })
      ).getVideoTracks();
      return screen && new PageTrack(screen);
    });
  }

  connect(iceServers: readonly IceServer[], listener: RtcListener): RtcConnection {
    // This returns at once and not a promise, so unquoting can't be used, and the error is reduced
    // by hand.
    try {
      return new PageConnection(iceServers, listener, this.#sound);
    } catch (error) {
      throw unquoted(error);
    }
  }

  /** The client is large, and most calls never need it. */
  async openServerLink(join: CallServerJoin, events: ServerLinkEvents): Promise<ServerLink> {
    // Loaded before the stream is opened, so a client that fails to load leaves no stream behind.
    // From then on RoomLink.open closes the stream if entering the room fails.
    const { RoomLink } = await import("./room-link.ts");
    const carried = await this.callServers.open(join.url);
    return RoomLink.open({ carried, token: join.token, events, sound: this.#sound });
  }

  get canRecord(): boolean {
    return soundType() !== undefined;
  }

  /** What writes the files is large, and most calls aren't recorded. */
  async record(path: string, lost: () => void): Promise<CallTape> {
    const { PageTape } = await import("../recording/call-tape.ts");
    return PageTape.begin({ files: this.files, path, mix: this.#voices.mix(), lost });
  }

  playThrough(output: string | undefined): Promise<void> {
    // RemoteSound remembers the output only once its players have taken it, so after a refusal
    // later players still begin on the former one.
    return unquoting(() => this.#sound.playThrough(output ?? ""));
  }

  async outputs(): Promise<AudioOutput[]> {
    const devices = await navigator.mediaDevices.enumerateDevices();
    return devices
      .filter(({ kind, deviceId }) => kind === "audiooutput" && !defaultDevices.includes(deviceId))
      .map(({ deviceId, label }) => ({ id: deviceId, label }));
  }

  async microphoneOf(output: string): Promise<string | undefined> {
    const devices = await navigator.mediaDevices.enumerateDevices();
    const { groupId } =
      devices.find(({ deviceId, kind }) => kind === "audiooutput" && deviceId === output) ?? {};
    // The entries for the system's choice are passed over, since they would follow that choice and
    // not stay with this device. For a headset whose output shares a group with "default" and
    // "m1", the answer is "m1".
    const isBeside = (device: MediaDeviceInfo) =>
      device.kind === "audioinput" && device.groupId === groupId && !defaultDevices.includes(device.deviceId);
    // An output that isn't found has no group, and without this check it would match a microphone
    // that has none either.
    return groupId ? devices.find(isBeside)?.deviceId : undefined;
  }

  followOutputs(change: () => void): () => void {
    // Also comes when a microphone or camera is plugged in, so the outputs may be the same as
    // before.
    navigator.mediaDevices.addEventListener("devicechange", change);
    return () => navigator.mediaDevices.removeEventListener("devicechange", change);
  }
}

function wishForMicrophone({ id, noiseSuppression }: WantedMicrophone): MediaTrackConstraints {
  // Only a wish, so a microphone that has been unplugged gives way to another instead of failing
  // the capture.
  const device = id === undefined ? {} : { deviceId: { ideal: id } };
  return { echoCancellation: true, autoGainControl: true, noiseSuppression, ...device };
}

function wishFor({ width, height, frameRate }: CameraFormat): MediaTrackConstraints {
  // Wishes too: a camera that can't reach the format gives what it can.
  return { width: { ideal: width }, height: { ideal: height }, frameRate: { ideal: frameRate } };
}

function tracksOf(stream: MediaStream): Capture {
  const [microphone] = stream.getAudioTracks();
  const [camera] = stream.getVideoTracks();
  return { microphone: microphone && new PageTrack(microphone), camera: camera && new PageTrack(camera) };
}
