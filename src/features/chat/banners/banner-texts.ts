import type { AppState } from "#core/hall.ts";
import type { ReachVerdict } from "#net/health/reach-probe.ts";
import type { Conversation } from "#records/conversation.ts";
import { shownName } from "#records/shown-name.ts";

/** The organisations that keep what is written here. */
export function archivedBy({ chatSettings }: AppState, { contact, group }: Conversation): string | undefined {
  const people = group?.members ?? [contact.accountId];
  const labels = people.flatMap((person) => chatSettings.archivedBy(person) ?? []);
  // A name of nothing but marks mustn't hide that there is an archive.
  const names = new Set(labels.map((label) => shownName(label) || "…"));
  return [...names].sort().join(", ") || undefined;
}

export function connectionText(verdict: ReachVerdict | undefined): string {
  switch (verdict) {
    case "relayDown":
      return "Velmura’s relay is not answering right now — your connection is fine. Messages will send as soon as it is back.";
    case "likelyBlocked":
      return "Velmura can’t be reached, but your internet looks fine — this network may be blocking it. Messages will send when a path opens.";
    default:
      return "Reconnecting to relay — messages will send once you’re back online.";
  }
}

/** Why the user can't write in this group; nothing where they can. */
export function readOnlyNotice({ groups }: AppState, { group }: Conversation): string | undefined {
  if (group?.ended) return "This group has ended — read-only history.";
  return group && groups.sending.refusalFor(group);
}

/** Whether the chat has a composer. */
export function canWriteIn(app: AppState, conversation: Conversation): boolean {
  return !app.blocks.isBlocked(conversation.contact.accountId) && !readOnlyNotice(app, conversation);
}
