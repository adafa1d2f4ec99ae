import { type RelayApi, relayApi } from "#net/api/relay-api.ts";
import type { AppState } from "./app-state.ts";

/**
 * The account's relay API. Address and tokens are read anew for each call. `relayUrl` names another relay, such as the
 * one that the account is about to move to.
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
