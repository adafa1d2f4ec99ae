import type { Conversation } from "#records/conversation.ts";
import type { Words } from "#ui/language/lang.ts";
import type { NetBanner } from "../screen/net-banner.ts";
import type { ScreenShare } from "../screen-share.ts";
import type { DeviceState } from "./device-state.ts";
import type { CallDevices } from "./devices.ts";

/** The call that is placed, rings, is being entered or goes on, in whichever engine. There is one at most. */
export interface LiveCall {
  readonly shown: ShownCall;
  /** The user has placed, accepted or joined it, so it doesn't only ring here. */
  readonly isTaken: boolean;
  readonly devices: CallDevices;
  readonly screen: ScreenShare;
  /** Where its files go. */
  readonly chat: Conversation | undefined;
  /** The key under which its notes and records lie. */
  readonly recordsKey: string;
  /** Done once the others have been told. */
  end(): Promise<void>;
}

/** What every call's screen, controls and bar show, in plain values: for `useAppData`. */
export interface ShownCall extends ShownDevices {
  readonly isGroup: boolean;
  /** Whom it is with, or as much as the user may know. */
  readonly title: string;
  readonly video: boolean;
  /** What its duration is counted from. None while it connects. */
  readonly since: number | undefined;
  /** The duration stands still while the other side can't be heard. */
  readonly isPaused: boolean;
  readonly banner: NetBanner | undefined;
  /** What somebody waits for the user to answer. */
  readonly question: Words | undefined;
  readonly isRecorded: boolean;
}

type ShownDevices = Readonly<Omit<DeviceState, "microphone">>;

export function shownDevices(state: ShownDevices): ShownDevices {
  const { cameraBusy, cameraOn, cameraTrouble, frontCamera, localVideoTrack } = state;
  const { microphoneLost, muted, screenLive, screenNote, sharingScreen } = state;
  return {
    cameraBusy,
    cameraOn,
    cameraTrouble,
    frontCamera,
    localVideoTrack,
    microphoneLost,
    muted,
    screenLive,
    screenNote,
    sharingScreen,
  };
}
