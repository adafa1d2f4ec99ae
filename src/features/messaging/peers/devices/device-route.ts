import { readBase64 } from "#crypto/primitives/encoding.ts";
import type { Fields } from "#platform/platform.ts";

/** What is known of the devices of both sides when something is to be sent. */
export interface KnownDevices {
  readonly theirs: readonly string[];
  /** Signed prekeys by device, and the account's identity key, all in base64. */
  readonly prekeys: ReadonlyMap<string, string> | undefined;
  readonly ik: string | undefined;
  /** How many this account has, and which is this one. */
  readonly mine: number;
  readonly myId: string | undefined;
}

export function lacksKeys({ theirs, prekeys, ik }: KnownDevices): boolean {
  return !prekeys || !ik || theirs.length === 0 || theirs.some((device) => !prekeys.has(device));
}

/**
 * Whether each device gets an envelope of its own. With one device on both sides that is only worth it when the peer's
 * has keys of its own.
 */
export function reachesEach(known: KnownDevices, hasOwnKeys: (device: string) => boolean): boolean {
  const { theirs, ik, mine, myId } = known;
  if (lacksKeys(known) || !myId || !readBase64(ik)?.length) return false;
  return theirs.length > 1 || mine > 1 || theirs.every(hasOwnKeys);
}

/** For the log: why all of the peer's devices have to do with one envelope. */
export function whySingle({ theirs, prekeys, ik, mine, myId }: KnownDevices): Fields {
  if (theirs.length < 2 && mine < 2)
    return { why: "single_or_unknown", their_devs: theirs.length, my_devs: mine };
  if (!prekeys?.size) return { why: "no_spks" };
  if (!ik) return { why: "no_idkey" };
  if (!myId) return { why: "no_mydevid" };
  const missing = theirs.filter((device) => !prekeys.has(device)).length;
  return { why: `spk_missing:${missing}/${theirs.length}` };
}
