import { accountCalls } from "./account-calls.ts";
import { blobCalls } from "./blob-calls.ts";
import { type ApiOf, apiOf, type RelayParts } from "./call.ts";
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

/**
 * All that an account can ask of its relay over HTTP. Each is a row of the tables in this folder:
 *
 *     const { accountId, token } = await app.relay.register(bundle);
 *
 * A refusal fails with a `RelayException`, and the way there with a `PlatformError`.
 */
export type RelayApi = ApiOf<typeof calls>;

export function relayApi(relay: RelayParts): RelayApi {
  return apiOf(calls, relay);
}
