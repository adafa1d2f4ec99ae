import { day, minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import type { Conversation } from "#records/conversation.ts";
import { type Group, groupConversationId, isAdmin, isMember } from "#records/group.ts";
import { byUser } from "#records/message.ts";

/** After so many days without a word from any admin, a member may take over. */
export const silentDaysForClaim = 30;
/** Silence is counted in days, so not every message is worth a write. */
const noteEvery = 10 * minute;

/** Counts for how long the admins of a group haven't written there. */
export class AdminSilence extends Family {
  /** Whole days. Nothing for an admin, for a former member, and on a device that hasn't had the chat long enough to tell. */
  async groupAdminSilentDays({ contact: { id }, group }: Conversation): Promise<number | undefined> {
    const { blocks, clock, messageStore, peerDevices, relayAccountId: me } = this.app;
    if (!group || group.ended || isAdmin(group, me) || !isMember(group, me)) return undefined;
    // Nothing is read of an admin whom the user has blocked. Only when their account is gone are they silent for certain.
    const unread = group.admins.filter((admin) => blocks.isBlocked(admin));
    await Promise.all(unread.map((admin) => peerDevices.lookUpAnew(admin)));
    if (!unread.every((admin) => peerDevices.gonePeers.has(admin))) return undefined;
    const now = clock.now();
    const [first, last] = await Promise.all([messageStore.firstTs(id), this.#lastHeard(id, group, now)]);
    return adminSilentDays([last], first, now);
  }

  /**
   * Whether the admins had been silent for long enough when a member took over, who says so at `at`. The user may be one of them, and have
   * been away. A device that hasn't had the chat long enough believes another member who passes it on, unless an admin has written there since.
   */
  async wereSilent(
    { contact: { id }, group }: Conversation,
    at: number,
    isPassedOn: boolean,
  ): Promise<boolean> {
    const { log, messageStore } = this.app;
    if (!group || group.ended) return false;
    const [first, last] = await Promise.all([messageStore.firstTs(id), this.#lastHeard(id, group, at)]);
    const days = adminSilentDays([last], first, at);
    if (days === undefined ? isPassedOn && last === undefined : days >= silentDaysForClaim) return true;
    log("group", "claim_reject", { d: days ?? null });
    return false;
  }

  /** Of all admins, up to that time. */
  async #lastHeard(chat: string, { admins }: Group, until: number): Promise<number | undefined> {
    const { messageStore, relayAccountId: me, rows } = this.app;
    const stored = admins.map((admin) =>
      messageStore.lastSentFrom(chat, admin === me ? byUser : admin, until),
    );
    const heard = admins.map((admin) => rows.adminsHeard.get(chat)?.get(admin));
    const known = [...(await Promise.all(stored)), ...heard].flatMap((time) =>
      time !== undefined && time <= until ? time : [],
    );
    return known.length > 0 ? Math.max(...known) : undefined;
  }

  /** Notes that a message from this account has come. It still counts when it has disappeared, or was deleted. */
  noteHeard(groupId: string, sender: string): void {
    const { clock, groups, rows } = this.app;
    const group = groups.groupOf(groupId);
    if (!rows.isOpen || !isAdmin(group, sender)) return;
    const chat = groupConversationId(groupId);
    const heard = rows.adminsHeard.get(chat) ?? new Map<string, number>();
    if (clock.now() - (heard.get(sender) ?? 0) < noteEvery) return;
    const ofMembers = [...heard].filter(([account]) => isMember(group, account));
    rows.adminsHeard.set(chat, new Map([...ofMembers, [sender, clock.now()]]));
  }
}

/** `first` is the time of the chat's oldest message on this device. */
export function adminSilentDays(
  lastSent: readonly (number | undefined)[],
  first: number | undefined,
  now: number,
): number | undefined {
  if (first === undefined || now - first < silentDaysForClaim * day) return undefined;
  return Math.trunc((now - Math.max(first, ...lastSent.map((at) => at ?? first))) / day);
}
