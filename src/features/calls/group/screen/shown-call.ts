/*
 * Flattens the running group call into one plain object that the screen can draw from. The call's
 * own maps and sets are turned into arrays, booleans and names, with one entry per leg for the
 * members. The title and the network banner are worked out along the way, and the types at the end
 * are taken from the result.
 */
import type { AppState } from "#core/hall.ts";
import { callNetBanner, type NetBanner } from "../../screen/elements/call-net-banner.tsx";
import type { GroupCallSession } from "../call/group-call-state.ts";

/** Somebody else on the call, as their tile shows them. */
function shownMember(app: AppState, call: GroupCallSession, id: string) {
  // Callers here pass ids taken from the legs themselves; for an id without a leg the member
  // counts as not connected and has no video.
  const leg = call.legs.get(id);
  return {
    id,
    label: app.contacts.groupSenderLabel(id),
    up: leg?.up ?? false,
    videoTrack: leg?.videoTrack,
    videoOn: app.calls.group.peerVideoOn(id),
    sharing: call.screenPeers.has(id),
    muted: call.mutedPeers.has(id),
    cameraOff: call.video && call.cameraOffPeers.has(id),
    recording: call.recorder === id,
  };
}

/** All that the screen shows of the call, in plain values: for `useAppData`. */
export function shownCall(app: AppState) {
  const { group } = app.calls;
  const call = group.current;
  if (!call) return undefined;
  const { cid, gid, muted, video } = call;
  // Nobody stays undefined instead of becoming a name, so the screen can tell "no recorder" from a
  // recorder.
  const label = (id: string | undefined) =>
    id === undefined ? undefined : app.contacts.groupSenderLabel(id);
  return {
    ...{ cid, gid, muted, video },
    title: callTitle(app, gid),
    members: [...call.legs.keys()].map((id) => shownMember(app, call, id)),
    sharers: [...call.screenPeers],
    cameraOn: call.cameraOn,
    cameraBusy: call.cameraBusy,
    cameraRefused: call.cameraRefused,
    frontCamera: call.frontCamera,
    localVideoTrack: call.localVideoTrack,
    sharingScreen: call.sharingScreen,
    screenLive: call.screenLive,
    screenNote: call.screenNote,
    recording: call.recording,
    peerRecording: group.peerRecording,
    recorder: label(call.recorder),
    roundOpen: call.roundOpen,
    paused: call.paused,
    pausedBy: label(call.pausedBy),
    pauseWhy: call.pauseWhy,
    askFrom: call.askPending ? label(call.askFrom) : undefined,
    askNoExport: call.askNoExport,
    consentGiven: call.consentGiven,
    recordError: call.recordError,
    banner: bannerOf(app, call),
  };
}

/**
 * Derived from what is returned, less the undefined of no call, so a field added above is in the
 * type at once.
 */
export type ShownCall = NonNullable<ReturnType<typeof shownCall>>;
export type ShownMember = ShownCall["members"][number];

/** The name of the group, or of those who are in a group that was made for the call. */
export function callTitle({ contacts, groups }: AppState, gid: string): string {
  const chat = groups.groupConvo(gid);
  return chat ? contacts.contactDisplay(chat.contact) : "::Group";
}

function bannerOf({ calls, contacts }: AppState, { ownNet }: GroupCallSession): NetBanner | undefined {
  // With no worst peer the others count as "good", and the banner then rests on this device's own
  // network.
  const worst = calls.group.worstPeerNet;
  return callNetBanner(ownNet, worst?.net ?? "good", worst ? contacts.groupSenderLabel(worst.member) : "");
}
