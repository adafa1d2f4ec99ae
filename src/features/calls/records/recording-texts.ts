import type { AppState } from "#core/hall.ts";
import { type CallRecording, ofCall } from "#records/call-recording.ts";
import { groupConversationId } from "#records/group.ts";
import type { Lang } from "#ui/language/lang.ts";

export interface RecordsQuery {
  /** As it was typed. */
  readonly search: string;
  /** The id of a call, or the series of a group's parts. */
  readonly onlyCall?: string | undefined;
}

/** The names of the recordings that are looked for, the newest first. */
export function recordingsFor({ calls, contacts, conversations }: AppState, query: RecordsQuery): string[] {
  const { onlyCall } = query;
  const wanted = query.search.trim().toLowerCase();
  const names = new Map<string, boolean>();
  const matches = (peer: string | undefined) => {
    if (!wanted) return true;
    if (peer === undefined) return false;
    const chat = conversations.byAccount(peer);
    const known =
      names.get(peer) ??
      (chat !== undefined && contacts.contactDisplay(chat.contact).toLowerCase().includes(wanted));
    names.set(peer, known);
    return known;
  };
  return calls.recordings.names.filter((name) => {
    const recording = calls.recordings.get(name);
    return recording && (!onlyCall || ofCall(recording, onlyCall)) && matches(recording.peer);
  });
}

/** The user's own name for it, or else whom the call was with. */
export function titleOf(
  { contacts, conversations }: AppState,
  { group, label, peer }: CallRecording,
  lang: Lang,
): string {
  if (label?.trim()) return label.trim();
  const chat = group
    ? conversations.byId(groupConversationId(group.gid))
    : conversations.byAccount(peer ?? "");
  return chat ? contacts.contactDisplay(chat.contact) : lang.tx("Former :Handle");
}

/** "75:03" */
export function lengthOf(ms: number): string {
  const seconds = Math.floor(ms / 1000);
  return [Math.floor(seconds / 60), seconds % 60].map((part) => `${part}`.padStart(2, "0")).join(":");
}
