/*
 * Turns the live state of a group call into one plain object for the screen. The exported builder
 * first fills the fields of the common `ShownCall` shape, the banner and the recording question
 * among them, then adds what belongs to group calls, with one member entry for each leg. Names are
 * looked up in the contacts while it is built, and sets are copied into arrays, so the object has
 * to be built anew to show who has come or gone since.
 */
import type { AppState } from "#core/hall.ts";
import { type CallNet, callNets } from "../../engine/call-session.ts";
import { type ShownCall, shownDevices } from "../../live/live-call.ts";
import { callNetBanner } from "../../screen/net-banner.ts";
import type { GroupCall } from "./group-call.ts";

/** Somebody else on the call, as their tile shows them. */
function shownMember({ scope: { app }, state }: GroupCall, id: string) {
  const leg = state.legs.get(id);
  return {
    id,
    label: app.contacts.groupSenderLabel(id),
    up: leg?.up ?? false,
    videoTrack: leg?.videoTrack,
    videoOn: app.calls.group.peerVideoOn(id),
    sharing: state.screenPeers.has(id),
    muted: state.mutedPeers.has(id),
    cameraOff: state.video && state.cameraOffPeers.has(id),
    recording: state.recorder === id,
  };
}

/** The member whose network gives the most trouble; none when all are good. */
function worstPeerNet({ legs, net, state }: GroupCall) {
  const members = new Set([...net.speakers, ...state.legs.keys()]);
  const nets = Array.from(members, (member): { member: string; net: CallNet } => {
    const said = net.netOf(member);
    // A leg that is down counts as being repaired only after at least one attempt, so a first
    // connection that is still being set up isn't called reconnecting. With one attempt, "good"
    // becomes "reconnecting", while "offline" stays.
    const isRepaired = !state.legs.get(member)?.up && (legs.all.get(member)?.repairAttempts ?? 0) > 0;
    return { member, net: isRepaired && said !== "offline" ? "reconnecting" : said };
  });
  // Relies on `callNets` running from best to worst. Equal nets keep their order in the set, so
  // speakers come before those who only have a leg; with nobody there, the result is undefined.
  const [worst] = nets.toSorted((a, b) => callNets.indexOf(b.net) - callNets.indexOf(a.net));
  return worst?.net === "good" ? undefined : worst;
}

/** All that the screen shows of a group's call. */
export function shownGroupCall(call: GroupCall) {
  const { recording, scope, state } = call;
  const { app } = scope;
  const { askNoExport, cid, consentGiven, gid, paused, pauseWhy, recordError, roundOpen, video } = state;
  const label = (id: string | undefined) =>
    id === undefined ? undefined : app.contacts.groupSenderLabel(id);
  // The pending flag decides: an id alone raises no question.
  const askFrom = state.askPending ? label(state.askFrom) : undefined;
  const worst = worstPeerNet(call);
  const common: ShownCall = {
    ...shownDevices(state),
    isGroup: true,
    title: callTitle(app, gid),
    video,
    since: state.clock.displayStart(app.clock.now()),
    isPaused: false,
    banner: callNetBanner(state.ownNet, worst?.net ?? "good", label(worst?.member) ?? ""),
    question: askFrom === undefined ? undefined : ["{0} wants to record this call", askFrom],
    isRecorded: state.recording || recording.peerRecording,
  };
  return {
    ...common,
    cid,
    gid,
    askNoExport,
    consentGiven,
    paused,
    pauseWhy,
    recordError,
    roundOpen,
    members: [...state.legs.keys()].map((id) => shownMember(call, id)),
    sharers: [...state.screenPeers],
    recording: state.recording,
    peerRecording: recording.peerRecording,
    stopAsked: state.stopAsked,
    recorder: label(state.recorder),
    pausedBy: label(state.pausedBy),
    askFrom,
  };
}

export type ShownGroupCall = ReturnType<typeof shownGroupCall>;
export type ShownMember = ShownGroupCall["members"][number];

/** The name of the group, or of those who are in a group that was made for the call. */
export function callTitle({ contacts, groups }: AppState, gid: string): string {
  const chat = groups.groupConvo(gid);
  return chat ? contacts.contactDisplay(chat.contact) : "::Group";
}
