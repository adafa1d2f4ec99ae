import type { AppState } from "#core/hall.ts";
import { searchable } from "#core/searchable.ts";
import { type CallRecording, ofCall } from "#records/calls/call-recording.ts";
import { groupConversationId } from "#records/group.ts";
import type { Lang } from "#ui/language/lang.ts";

export interface RecordsQuery {
  /** As it was typed. */
  readonly search: string;
  /** The id of a call, or the series of a group's parts. */
  readonly onlyCall?: string | undefined;
}

/** The names of the recordings that are looked for, the newest first. */
export function recordingsFor(app: AppState, { onlyCall, search }: RecordsQuery): string[] {
  const { recordings } = app.calls;
  const wanted = searchable(search.trim());
  const known = new Map<string, boolean>();
  const matches = (recording: CallRecording) => {
    if (!wanted) return true;
    const who = recording.group?.gid ?? recording.peer ?? "";
    const isMeant = known.get(who) ?? searchable(chatNameOf(app, recording) ?? "").includes(wanted);
    known.set(who, isMeant);
    return isMeant;
  };
  return recordings.names.filter((name) => {
    const recording = recordings.get(name);
    return recording && (!onlyCall || ofCall(recording, onlyCall)) && matches(recording);
  });
}

/** The user's own name for it, or else whom the call was with. */
export function titleOf(app: AppState, recording: CallRecording, lang: Lang): string {
  return recording.label?.trim() || chatNameOf(app, recording) || lang.tx("Former :Handle");
}

/** Whom the call was with, or in which group. Nothing when that chat is gone. */
export function chatNameOf(
  { contacts, conversations }: AppState,
  { group, peer }: CallRecording,
): string | undefined {
  const chat = group
    ? conversations.byId(groupConversationId(group.gid))
    : conversations.byAccount(peer ?? "");
  return chat && contacts.contactDisplay(chat.contact);
}

/** "75:03" */
export function lengthOf(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return [Math.floor(seconds / 60), seconds % 60].map((part) => `${part}`.padStart(2, "0")).join(":");
}
