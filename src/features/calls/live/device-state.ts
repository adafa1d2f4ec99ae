import type { RtcTrack } from "#platform/rtc.ts";

/** The user didn't allow it; or there is none, or another program has it. */
export type CameraTrouble = "refused" | "failed";

/** What a call has of the user's microphone, camera and screen. */
export abstract class DeviceState {
  microphone: RtcTrack | undefined;
  muted = false;
  /** It was unplugged, and no other opened. */
  microphoneLost = false;

  /** Before it opens, whether the user wants it. */
  cameraOn = false;
  /** It is being opened, and the browser may be asking the user. */
  cameraBusy = false;
  /** Why the last camera that the user wanted didn't open. */
  cameraTrouble: CameraTrouble | undefined;
  frontCamera = true;
  /** The camera, also while the screen is sent in its place. */
  localVideoTrack: RtcTrack | undefined;

  sharingScreen = false;
  /** Pictures of the screen are leaving, and the others were told. */
  screenLive = false;
  screenNote: string | undefined;
}
