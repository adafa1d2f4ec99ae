import { websiteOf } from "#build";
import { BoardApi } from "#net/api/board-api.ts";
import { type RelayApi, relayApi } from "#net/api/relay-api.ts";
import type { RequestClient } from "#net/exchange.ts";
import type { AppState } from "./app-state.ts";

interface Way {
  /** Another relay than the account's, such as the one that it is about to move to. */
  readonly relayUrl?: string;
  /** Nothing is asked anonymously. */
  readonly isForOwn?: boolean;
}

/** The account's relay API. Address and tokens are read anew for each call. */
export function relayOf(app: AppState, { isForOwn = false, relayUrl }: Way = {}): RelayApi {
  const { clock, ended, program, secureStore } = app;
  const { build, countedBlobs, http, platform, powSolver } = program;
  const over = (way: () => RequestClient): RequestClient => ({
    async send(request) {
      const askedAt = clock.now();
      const answer = await way().send(request);
      // Some requests go to other hosts, whose clocks tell nothing of the relay's.
      if (request.url.startsWith(app.connection.relayUrl))
        app.connection.noteRelayTime(askedAt, answer.headers.date);
      return answer;
    },
  });
  return relayApi({
    client: over(() => http),
    anonymous: over(() => (isForOwn ? http : app.connection.anonymousHttp)),
    build,
    clock,
    countedBlobs,
    ended,
    powSolver,
    log: platform.log,
    files: platform.files,
    relayUrl: () => relayUrl ?? app.connection.relayUrl,
    token: () => secureStore.token.read(),
    deviceToken: () => secureStore.deviceToken.read(),
  });
}

/** The support board. Until there is a website, it is the one on the account's relay. */
export function boardOf(app: AppState): BoardApi {
  const { clock, ended, program } = app;
  const site = websiteOf(program.build);
  const origin = () => (site ? `https://${site}` : app.connection.relayUrl);
  return new BoardApi({ client: program.http, clock, ended, origin, powSolver: program.powSolver });
}
