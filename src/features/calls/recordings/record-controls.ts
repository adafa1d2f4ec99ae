/*
 * Turns the state of a call into the spec of its record button: icon, label, tone and what a tap
 * does. The states are checked in order of precedence, and the first that applies returns, so a
 * running recording hides the rest. A tap goes to the recorder, which stops or asks, or else it
 * shows a notice with the reason. No state is kept here, so the spec has to be made anew when the
 * call changes.
 */
import type { Words } from "#ui/language/lang.ts";
import { showVelmuraSnack } from "#ui/over/notices/snacks.ts";
import type { Place } from "#ui/over/place.ts";
import type { CallSession } from "../engine/call-session.ts";
import type { CallControlSpec } from "../screen/elements/call-control-button.tsx";

const texts = {
  blocked: "They have turned off call recording in their settings — this call cannot be recorded.",
  blockedInGroup:
    "Someone on this call has turned off call recording in their settings — this call cannot be recorded.",
  declined: "They said no to recording this call.",
  notHere: "Call recording isn't available on this device.",
  notConnected: "Recording works once the call is connected.",
  notNow: "Cannot ask right now — a recording is already running.",
  notNowInGroup: "Cannot ask right now.",
  othersPaused: "Someone else started this recording — only they can resume it.",
  alone: "Nobody left to ask — they left the call.",
} as const;

/**
 * Spread first into a spec, so that a tone given after it wins: "Asking…" keeps the icon but
 * becomes "pending".
 */
const dot = { icon: "fiberManualRecord", tone: "plain" } as const;
const lock = { icon: "lock", tone: "locked" } as const;

/** For a call between two. */
export function recordControl(call: CallSession, here: Place): CallControlSpec {
  const { peerBlocksRecording, phase, recording, recordingAsked, recordingDeclined } = call;
  const { recorder } = here.app.calls;
  const testId = "record";
  // Comes before the check for a block, so that a running recording can still be stopped if the
  // other side turns recording off meanwhile.
  if (recording)
    return {
      testId,
      icon: "stop",
      label: "Stop rec",
      tone: "danger",
      action: () => recorder.stopCallRecording(),
    };
  const look = recorder.canRecord && !peerBlocksRecording ? dot : lock;
  // Without an action, a tap can't ask a second time while the answer is awaited.
  if (recordingAsked) return { ...look, testId, label: "Asking…", tone: "pending" };
  const label = peerBlocksRecording ? "Blocked" : recordingDeclined ? "Declined" : "Record";
  // Asking comes last, since it really reaches the other side; each check before it only explains
  // why that would be in vain.
  function ask(): void {
    if (peerBlocksRecording) showVelmuraSnack(here, texts.blocked);
    else if (!recorder.canRecord) showVelmuraSnack(here, texts.notHere);
    else if (recordingDeclined) showVelmuraSnack(here, texts.declined);
    else if (phase !== "active") showVelmuraSnack(here, texts.notConnected);
    else if (!recorder.requestRecording()) showVelmuraSnack(here, texts.notNow);
  }
  return { ...look, testId, label, action: ask };
}

/** The record button of a group's call, whose recording can also be somebody else's, or interrupted. */
export function groupRecordControl(here: Place): CallControlSpec {
  const { calls, contacts, settings } = here.app;
  const { group, recorder } = calls;
  // Without a group call all of these are undefined, and the checks below fall through to the last
  // ones.
  const { legs, paused, recordBlockers, recorder: who, recording, roundOpen } = group.current ?? {};
  const consent = group.live?.recording;
  const testId = "record";
  const tell = (text: Words) => () => showVelmuraSnack(here, text);
  if (recording)
    return {
      testId,
      icon: "stop",
      label: "Stop rec",
      tone: "danger",
      action: () => recorder.stopGroupCallRecording(),
    };
  if (roundOpen) return { ...dot, testId, label: "Asking…", tone: "pending" };
  // Has to come before the check for a pause: "Resume" is for a recording held by this device, not
  // for somebody else's.
  if (consent?.recordingHeldByOther) {
    const name = who === undefined ? "" : contacts.groupSenderLabel(who);
    const running: Words = ["{0} is already recording this call — one recorder per call.", name];
    return paused
      ? { ...lock, testId, label: "Paused", action: tell(texts.othersPaused) }
      : { ...lock, testId, label: "Theirs", action: tell(running) };
  }
  if (paused) {
    const resume = () => void (consent?.resumeGroupRecording() || showVelmuraSnack(here, texts.alone));
    return { testId, icon: "playCircle", label: "Resume", tone: "on", action: resume };
  }
  // A block counts only while its member has a leg in the call. With legs of A and B and a block
  // by C, recording stays possible.
  const isBlocked = [...(legs?.keys() ?? [])].some((member) => recordBlockers?.has(member));
  if (isBlocked) return { ...lock, testId, label: "Blocked", action: tell(texts.blockedInGroup) };
  if (!recorder.canRecord) return { ...lock, testId, label: "Record", action: tell(texts.notHere) };
  const ask = () => void (recorder.requestGroupRecording() || showVelmuraSnack(here, texts.notNowInGroup));
  return settings.blockCallRecording
    ? { ...lock, testId, label: "Blocked", action: ask }
    : { ...dot, testId, label: "Record", action: ask };
}
