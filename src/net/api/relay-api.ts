import { accountCalls } from "./account-calls.ts";
import { blobCalls } from "./blob-calls.ts";
import type { Operation, RelayParts } from "./call.ts";
import { cellCalls } from "./cell-calls.ts";
import { deviceCalls } from "./device-calls.ts";
import { discoveryCalls } from "./discovery-calls.ts";
import { keyCalls } from "./key-calls.ts";
import { linkingCalls } from "./linking-calls.ts";
import { pinCalls } from "./pin-calls.ts";
import { safetyCalls } from "./safety-calls.ts";
import { serviceCalls } from "./service-calls.ts";
import { websiteCalls } from "./website-calls.ts";

const calls = {
  ...accountCalls,
  ...keyCalls,
  ...deviceCalls,
  ...linkingCalls,
  ...blobCalls,
  ...pinCalls,
  ...safetyCalls,
  ...cellCalls,
  ...discoveryCalls,
  ...serviceCalls,
  ...websiteCalls,
};
type Calls = typeof calls;

/**
 * All that an account can ask of its relay over HTTP. Each is a row of the tables in this folder:
 *
 *     const { accountId, token } = await app.relay.register(bundle);
 *
 * A refusal fails with a `RelayException`, and the way there with a `PlatformError`.
 */
export type RelayApi = {
  readonly [Name in keyof Calls]: Calls[Name] extends (...args: infer Args) => Operation<infer Result>
    ? (...args: Args) => Promise<Result>
    : never;
};

export function relayApi(relay: RelayParts): RelayApi {
  const rows: [string, (...args: never[]) => Operation<unknown>][] = Object.entries(calls);
  // Async, so that an id that can't be part of a path fails as everything else does.
  const operations = rows.map(([name, row]) => [name, async (...args: never[]) => row(...args)(relay)]);
  return Object.fromEntries(operations);
}
