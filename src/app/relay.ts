import { type RelayApi, relayApi } from "#net/api/relay-api.ts";
import type { AppState } from "./app-state.ts";

/**
 * An account's relay, wherever that is by now, asked with the tokens that the account has by now. Another address
 * leads to the relay that the account is about to move to.
 */
export function relayOf(app: AppState, relayUrl?: string): RelayApi {
  const { clock, ended, program, secureStore } = app;
  const { build, countedBlobs, http: client, platform, powSolver } = program;
  return relayApi({
    ...{ build, client, clock, countedBlobs, ended, powSolver, log: platform.log, files: platform.files },
    relayUrl: () => relayUrl ?? app.connection.relayUrl,
    token: () => secureStore.token.read(),
    deviceToken: () => secureStore.deviceToken.read(),
  });
}
