import type { AppState } from "#core/hall.ts";
import { orNone } from "#core/or-none.ts";
import { type Box3, isAccount, openBox3, tagOf } from "#crypto/discovery/number-box.ts";
import { unb64u } from "#crypto/primitives/encoding.ts";
import { DiscoveryError } from "#net/api/relay-errors.ts";
import type { NumberKeys } from "./token-cache.ts";

const pageSize = 5000;
/** Against a relay that never stops: ten million beacons, and far more boxes under one number than it may take. */
const mostPages = 2000;
const mostUnderOneNumber = 20;

export interface Beacon {
  readonly token: string;
  readonly box: Box3;
}

/**
 * The beacons of these numbers, opened. All beacons are downloaded and matched here, so the relay can't tell which were
 * wanted; of each page only those are kept.
 */
export async function beaconsOf(
  { relay, storeBoot }: AppState,
  wanted: ReadonlyMap<string, NumberKeys>,
): Promise<Map<string, Beacon[]>> {
  const byTag = new Map(Array.from(wanted, ([number, { boxKey, tag }]) => [tag, { boxKey, number }]));
  const found = new Map<string, Beacon[]>();
  let since = 0;
  for (let page = 0; page < mostPages; page++) {
    if (!storeBoot.isOpen) throw new DiscoveryError("offline");
    const { next, rows } = await relay.beacons(since);
    for (const { box: sealed, token } of rows) {
      const match = byTag.get(tagOf(token));
      const box = match && orNone(() => openBox3(unb64u(match.boxKey), unb64u(sealed)));
      if (!match || !box) continue;
      found.set(
        match.number,
        [...(found.get(match.number) ?? []), { token, box }].slice(0, mostUnderOneNumber),
      );
    }
    if (rows.length < pageSize || next <= since) break;
    since = next;
  }
  return found;
}

/** The account behind a box, if the user has a chat with it. */
export function knownAccountIn({ conversations }: AppState, box: Box3): string | undefined {
  const chat = conversations.all.find(
    ({ contact, group }) => !group && contact.accountId && isAccount(box, contact.accountId),
  );
  return chat?.contact.accountId;
}
