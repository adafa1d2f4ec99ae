import type { Build } from "#build";
import { minute } from "#core/durations.ts";
import { type Dial, type Platform, PlatformError, type Socket } from "#platform/platform.ts";
import { classify, type Reachability } from "../health/reachability.ts";

const lookUpLimit = 4000;
const connectLimit = 7000;
const suspicionLasts = 30 * minute;

/**
 * Opens the connections to the relay, also where somebody tampers with its name: a host whose front ends are
 * known can be reached by their addresses. The certificate is always checked against the host's name.
 */
export class RelayDialler {
  #frontends = new Map<string, string[]>();
  /** When each host's name was last found to resolve to the wrong server. */
  #suspectAt = new Map<string, number>();

  constructor(
    private readonly platform: Pick<Platform, "clock" | "net" | "log">,
    private readonly build: Pick<Build, "frontends">,
    private readonly reachability: Reachability,
  ) {}

  /** Replaces all addresses that the relay gave before. */
  applyFrontends(frontends: ReadonlyMap<string, readonly string[]>): void {
    this.#frontends = new Map([...frontends].map(([host, addresses]) => [host, [...addresses]]));
  }

  isSuspect(host: string): boolean {
    const since = this.#suspectAt.get(host);
    if (since === undefined) return false;
    if (this.platform.clock.now() - since < suspicionLasts) return true;
    this.#suspectAt.delete(host);
    return false;
  }

  readonly dial: Dial = async (to) => {
    const frontends = this.#frontendsOf(to.host);
    if (frontends.length === 0) return this.platform.net.dial({ ...to, limit: connectLimit });
    const found = await this.#lookUp(to.host).catch(() => undefined);
    // One limit for all attempts, the later ones too.
    const end = this.platform.clock.steady() + connectLimit;
    const reach = (addresses: string[]) => {
      const limit = end - this.platform.clock.steady();
      return race(
        addresses.map((address) =>
          this.platform.net.connect({ address, port: to.port, serverName: to.host, limit }),
        ),
      );
    };
    if (!found) return this.#fallBack(to.host, frontends, reach);
    const suspect = this.isSuspect(to.host);
    try {
      return await reach(suspect ? [...found, ...frontends] : found);
    } catch (error) {
      if (suspect || !hijackShaped(error)) throw error;
      return this.#rescue(to.host, frontends, reach, error);
    }
  };

  /** For when the name can't be looked up: tries the front ends by their addresses. */
  async #fallBack(host: string, frontends: string[], reach: Reach): Promise<Socket> {
    const { log } = this.platform;
    log("relay", "dns_fallback", { host, race: frontends.length });
    this.#suspectAt.set(host, this.platform.clock.now());
    const socket = await reach(frontends);
    this.reachability.noteDnsBypassWin();
    log("relay", "fallback_win", { host, ip: socket.remoteAddress });
    return socket;
  }

  /** For when the name leads to the wrong server: tries the front ends by their addresses. */
  async #rescue(host: string, frontends: string[], reach: Reach, error: unknown): Promise<Socket> {
    const { log } = this.platform;
    this.#suspectAt.set(host, this.platform.clock.now());
    log("relay", "dns_rescue", { host, why: isTls(error) ? "tls" : "reset", race: frontends.length });
    const socket = await reach(frontends);
    log("relay", "rescue_win", { host, ip: socket.remoteAddress });
    return socket;
  }

  #frontendsOf(host: string): string[] {
    const builtIn = Object.hasOwn(this.build.frontends, host) ? this.build.frontends[host] : undefined;
    return [...new Set([...(this.#frontends.get(host) ?? []), ...(builtIn ?? [])])];
  }

  /** The first four addresses, those of IPv4 before the others. */
  async #lookUp(host: string): Promise<string[]> {
    const { clock, net } = this.platform;
    const found = await clock.within(lookUpLimit, () => net.lookUp(host));
    if (found.length === 0) throw new PlatformError("lookup", `no address for ${host}`);
    const addresses = found.toSorted((a, b) => a.family - b.family).map(({ address }) => address);
    return addresses.slice(0, 4);
  }
}

type Reach = (addresses: string[]) => Promise<Socket>;

/** The first connection that succeeds; later ones are closed. */
async function race(attempts: Promise<Socket>[]): Promise<Socket> {
  const errors: unknown[] = [];
  for (const attempt of attempts) attempt.catch((error) => errors.push(error));
  const winner = await Promise.any(attempts).catch(() => {
    throw raceError(errors);
  });
  const close = (socket: Socket) => (socket === winner ? undefined : socket.close());
  for (const attempt of attempts) attempt.then(close).catch(() => {});
  return winner;
}

/** The error that says most about the network. */
export function raceError(errors: unknown[]): unknown {
  if (errors.length === 0) return new PlatformError("failed", "relay connect failed");
  return errors.find(isTls) ?? errors.find(isReset) ?? errors.at(-1);
}

/** Forged certificates and resets suggest a hijacked name; time-outs and refusals don't. */
function hijackShaped(error: unknown): boolean {
  return isTls(error) || isReset(error);
}

function isTls(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "tls";
}

function isReset(error: unknown): boolean {
  return classify(String(error)) === "reset";
}
