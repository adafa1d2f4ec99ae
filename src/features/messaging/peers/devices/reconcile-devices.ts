import type { KeyBundle } from "#net/api/key-calls.ts";
import type { PeerDevice } from "#records/peer.ts";

/** What the relay says of a peer's devices. */
export interface DeviceOffer {
  /** The prekeys that are good, by device. */
  readonly prekeys: ReadonlyMap<string, string>;
  /** The devices in `prekeys`, and those that show no prekey at all. */
  readonly listed: ReadonlySet<string>;
}

/** `adopts` says whether a prekey is good. */
export function offerOf(
  rows: KeyBundle["devices"],
  adopts: (id: string, spk: string, signature: string | undefined) => boolean,
): DeviceOffer {
  const prekeys = new Map<string, string>();
  const refused = new Set<string>();
  const ids = new Set<string>();
  for (const { device_id: id, spk, spk_sig: signature } of rows) {
    if (!id || ids.has(id)) continue;
    ids.add(id);
    if (spk === undefined) continue;
    if (adopts(id, spk, signature)) prekeys.set(id, spk);
    else refused.add(id);
  }
  return { prekeys, listed: new Set([...ids].filter((id) => !refused.has(id))) };
}

/** Devices that stay keep their records and their order; new ones come behind them. */
export function reconcileDevices(
  stored: readonly PeerDevice[],
  { prekeys, listed }: DeviceOffer,
  pub: string | undefined,
) {
  const known = new Set(stored.map(({ id }) => id));
  const added = [...prekeys].filter(([id]) => !known.has(id)).map(([id, spk]) => ({ id, pub, spk }));
  return {
    records: [...stored.filter(({ id }) => listed.has(id)), ...added],
    added: added.length,
    dropped: [...known].filter((id) => !listed.has(id)),
  };
}
