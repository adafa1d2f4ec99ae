import { asInteger, asObjects, asText } from "#core/json.ts";
import { type RsaKey, readRsaKey } from "#crypto/discovery/blind-rsa.ts";
import type { Reply } from "../exchange.ts";
import { call, isDone } from "./call.ts";
import { errorCode } from "./refusals.ts";
import { DiscoveryBudget, DiscoveryError } from "./relay-errors.ts";

const asked = { as: "account", limit: 20_000 } as const;

export interface BeaconPage {
  /** This account has a beacon, on this page or another. */
  readonly mine: boolean;
  readonly next: number;
  readonly rows: readonly { token: string; box: string }[];
}

/** Finding people by their phone numbers, of which the relay never sees one. */
export const discoveryCalls = {
  /** Fails with "no_key" when the relay gives none that can be used. */
  discoveryKey: () => call({ ...asked, to: "GET /api/discovery/key", read: readKey }),

  /** One answer for each, in their order; nothing where the relay has signed none. */
  blindSign: (blinded: readonly string[]) =>
    call({
      ...asked,
      to: "POST /api/discovery/blind_sign",
      body: { blinded },
      read: ({ json }) =>
        blinded.map((_, at) => (Array.isArray(json?.sigs) ? asText(json.sigs[at]) : undefined)),
      errors: [
        ({ json, status }) =>
          status === 429
            ? new DiscoveryBudget(asInteger(json?.budget) ?? 0)
            : new DiscoveryError(`blind_sign ${status}`),
      ],
    }),

  beacons: (since: number) =>
    call<BeaconPage>({
      ...asked,
      to: "GET /api/discovery/beacons",
      query: { since: String(since) },
      isLong: true,
      read: (reply) => readBeacons(reply, since),
      errors: [({ status }) => new DiscoveryError(`beacons ${status}`)],
    }),

  /** Gives the relay's code when it refuses. */
  putBeaconAt: (token: string, box: string, slot: number) =>
    call({
      ...asked,
      to: "PUT /api/discovery/beacon",
      body: { token, box, ...(slot !== 0 && { slot }) },
      read: (reply) => (isDone(reply) ? undefined : errorCode(reply) || `http_${reply.status}`),
    }),

  /** Without a slot, all of the account's. */
  deleteBeacon: (slot?: number) =>
    call({
      ...asked,
      to: "DELETE /api/discovery/beacon",
      query: { slot: slot?.toString() },
      read: isDone,
    }),
};

/** An answer without the list must not pass for an empty one: hellos would be dropped, and links removed. */
function readBeacons({ json, status }: Reply, since: number): BeaconPage {
  if (!Array.isArray(json?.beacons)) throw new DiscoveryError(`beacons ${status}`);
  return {
    mine: json.mine === true,
    next: asInteger(json.next) ?? since,
    rows: asObjects(json.beacons).map(({ b, t }) => ({ token: asText(t) ?? "", box: asText(b) ?? "" })),
  };
}

function readKey({ json, status }: Reply): RsaKey {
  const key = status === 200 ? readRsaKey(json ?? {}) : undefined;
  if (!key) throw new DiscoveryError("no_key");
  return key;
}
