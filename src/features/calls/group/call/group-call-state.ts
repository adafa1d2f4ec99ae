import type { RtcTrack } from "#platform/rtc.ts";
import { CallClock } from "../../engine/call-clock.ts";
import type { CallNet } from "../../engine/call-session.ts";
import { DeviceState } from "../../live/device-state.ts";

/** How one other member is reached. */
export class LegState {
  /** Sound flows. */
  up = false;
  /** It has flowed since they were last reached. */
  hasBeenUp = false;
  /** Over the call server, and not directly. */
  onServer = false;
  /** The member's camera or screen. */
  videoTrack: RtcTrack | undefined;
}

/** Why a recording that newcomers have interrupted doesn't go on. */
export type PauseWhy = "new_joiner" | "declined" | "no_answer";

/** All that is shown of the call that this device is in. Only its parts change it; everybody else has a `GroupCallSession`. */
export class GroupCallState extends DeviceState {
  /** By account, in the order in which they were first reached. */
  readonly legs = new Map<string, LegState>();
  /** By their own word. */
  readonly mutedPeers = new Set<string>();
  readonly cameraOnPeers = new Set<string>();
  readonly cameraOffPeers = new Set<string>();
  readonly screenPeers = new Set<string>();

  /** Runs from the moment at which this device is in it. */
  readonly clock = new CallClock();
  ownNet: CallNet = "good";

  /** This device records. */
  recording = false;
  /** Who records, or is about to. */
  recorder: string | undefined;
  /** The others are being asked by this device. */
  roundOpen = false;
  paused = false;
  /** The newcomer who hasn't agreed yet. */
  pausedBy: string | undefined;
  pauseWhy: PauseWhy | undefined;
  /** Who has begun the recording that is running or paused. */
  seriesOwner: string | undefined;
  /** By those who were asked; undefined while they haven't answered. */
  readonly consents = new Map<string, boolean | undefined>();
  /** Somebody waits for this user's answer. */
  askPending = false;
  askFrom: string | undefined;
  askNoExport = false;
  /** Somebody agreed only to a recording that never leaves the application. */
  noExportAsked = false;
  consentGiven = false;
  /** This user has withdrawn their consent, and whoever records hasn't stopped yet. */
  stopAsked = false;
  recordError: string | undefined;
  /** Members whose settings forbid recordings. */
  readonly recordBlockers = new Set<string>();

  constructor(
    readonly gid: string,
    readonly cid: string,
    readonly video: boolean,
  ) {
    super();
  }
}

type Shown<Field> =
  Field extends Map<infer Key, infer Value>
    ? ReadonlyMap<Key, Readonly<Value>>
    : Field extends Set<infer Item>
      ? ReadonlySet<Item>
      : Field;

export type GroupCallSession = { readonly [Name in keyof GroupCallState]: Shown<GroupCallState[Name]> };
