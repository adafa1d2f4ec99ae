import { Family } from "#core/family.ts";
import { asInteger, asObjects, asText, asTexts } from "#core/json.ts";
import type { IceServer } from "#platform/rtc.ts";

type TurnServer = IceServer & { readonly urls: readonly string[] };
type Shortage = "no_token" | "unavailable" | "fetch_fail";

/** Seconds. Credentials are renewed this long before they expire, so that no call begins with their last moments. */
const renewal = 300;

/** The STUN and TURN servers through which a connection looks for its way to the other side. */
export class IceServers extends Family {
  #stun: IceServer[] = [];
  /** Until when they count by the relay's clock, which checks them. */
  #turn: { servers: TurnServer[]; freshUntil: number; validUntil: number } | undefined;

  /** Never fails: without an answer from the relay, it gives the best that is left. */
  async callIceServers(): Promise<IceServer[]> {
    const { connection, log, relay, secureStore } = this.app;
    if (this.#turn && connection.toldByRelay < this.#turn.freshUntil)
      return [...this.#stun, ...this.#turn.servers];
    try {
      if (!(await secureStore.token.read())) return this.#fallback("no_token");
      const answer: Record<string, unknown> = (await relay.turnCredentials()) ?? {};
      const servers = turnServersFrom(answer);
      if (servers.length === 0) return this.#fallback("unavailable");
      const ttl = asInteger(answer.ttl) ?? 3600;
      const validUntil = connection.toldByRelay + ttl * 1000;
      this.#turn = {
        servers,
        validUntil,
        freshUntil: validUntil - (ttl > renewal + 60 ? renewal * 1000 : 0),
      };
      this.#stun = stunFromTurnUris(servers.flatMap(({ urls }) => urls));
      log("call", "turn_creds_ok", { ttl, stun: this.#stun.length });
      return [...this.#stun, ...servers];
    } catch {
      return this.#fallback("fetch_fail");
    }
  }

  #fallback(why: Shortage): IceServer[] {
    const { connection, log, program } = this.app;
    if (this.#turn && connection.toldByRelay < this.#turn.validUntil) {
      log("call", "turn_creds_stale", { why });
      return [...this.#stun, ...this.#turn.servers];
    }
    log("call", why === "fetch_fail" ? "turn_creds_fail" : "turn_unavailable");
    if (this.#stun.length > 0) return [...this.#stun];
    log("call", "stun_public_fallback", { why });
    return program.build.stunHosts.map((host) => ({ urls: `stun:${host}:19302` }));
  }
}

/** A relay names a list of "servers", or a single one with "uris". */
export function turnServersFrom(answer: Record<string, unknown>): TurnServer[] {
  const named = Array.isArray(answer.servers)
    ? asObjects(answer.servers)
    : [{ ...answer, urls: answer.uris }];
  return named
    .map(({ urls, username, credential }: Record<string, unknown>) => ({
      urls: asTexts(urls),
      username: asText(username),
      credential: asText(credential),
    }))
    .filter(({ urls }) => urls.length > 0);
}

/** A TURN server answers STUN too, except on port 443, where it speaks TLS. */
export function stunFromTurnUris(uris: readonly string[]): IceServer[] {
  const found = uris.flatMap((uri) => {
    const [, host, port = "3478"] = /^turns?:(\[[^\]]+\]|[^:?/]+)(?::(\d+))?/.exec(uri.trim()) ?? [];
    return host && port !== "443" ? [`stun:${host}:${port}`] : [];
  });
  return [...new Set(found)].map((urls) => ({ urls }));
}
