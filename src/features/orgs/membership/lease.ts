import { day } from "#core/durations.ts";
import type { AppState } from "#core/hall.ts";
import { effectiveRelayUrl } from "#features/messaging/connection/relay-address.ts";
import type { SecureStore } from "#storage/secure-store.ts";
import type { OrgMembership } from "../records/membership.ts";

/**
 * So long after its organisation's last answer, a work account ends even where other accounts keep the computer in touch. Otherwise somebody
 * who was removed could read on for ever, by opening it only without a line.
 */
const longestSilence = 90 * day;

/** When a relay last let this computer in, by the relay's clock and to about a day, and how far the one here was ahead of that. */
export interface LastIn {
  readonly at: number;
  readonly lead: number;
}

/** Until when the account may do without its organisation. The computer isn't away while others of its accounts are at the same relay. */
export function leaseEnd(
  { leaseDays, seen }: Pick<OrgMembership, "leaseDays" | "seen">,
  others: LastIn,
): number {
  const lease = leaseDays * day;
  const withOthers = Math.min(others.at + day + lease, seen + longestSilence);
  return Math.max(seen + lease, withOthers + others.lead);
}

/** When the relay of the open account last let in another one of this computer. */
export async function lastInWithOthers({ program, secureStore, slot }: AppState): Promise<LastIn> {
  const relayOf = async (store: SecureStore) => effectiveRelayUrl(await store.relayUrl.read(), program);
  const relay = await relayOf(secureStore);
  let last: LastIn = { at: 0, lead: 0 };
  for (const other of program.accountSlots.entries) {
    const store = program.secureStoreOf(other.slot);
    if (other.slot === slot || (await relayOf(store)) !== relay) continue;
    const at = await store.lastInAt();
    // A clock that was behind then may have been set right since.
    if (at > last.at) last = { at, lead: Math.max(0, await store.clockLead.read()) };
  }
  return last;
}
