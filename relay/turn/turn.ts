import { createHmac, randomBytes } from "node:crypto";
import { day, hour } from "#core/durations.ts";
import type { Relay, RelayOptions } from "../relay.ts";
import { ownSecret } from "../server/disk/own-secret.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { credentialsFor } from "./credentials.ts";
import { addressOf, isLoopback } from "./peer-rules.ts";
import { nameOf } from "./stun.ts";
import { TurnServer } from "./turn-server.ts";

/** A TURN server that accepts credentials made with this secret. */
export interface TurnService {
  readonly urls: readonly string[];
  readonly secret: string;
}

const credentialsLife = hour;

/** Gives callers the way to a TURN server: the relay's own, or one that its settings name. */
export class Turn {
  #service: TurnService | undefined;
  #server: TurnServer | undefined;
  readonly #holderKey = randomBytes(32);

  constructor(private readonly relay: Relay) {}

  readonly calls: Calls = {
    "GET /api/turn": (call) => {
      const { clock, limits, rates, tokens } = this.relay;
      const { account } = tokens.caller(call);
      rates.count(`turn ${account}`, limits.turnCredentialsPerMinute);
      // Whoever comes through a proxy is on another machine, and would look for a loopback address on their own.
      const isOutOfReach =
        "x-forwarded-for" in call.headers && isLoopback(this.#server?.endpoint.address ?? "");
      if (!this.#service || isOutOfReach) throw new Refusal(503, "turn_unavailable");
      const { urls, secret } = this.#service;
      const credentials = credentialsFor(secret, this.#holderOf(account), clock.now() + credentialsLife);
      return { ttl: credentialsLife / 1000, servers: [{ urls: [...urls], ...credentials }] };
    },
  };

  /** Listens on the UDP port that has the number of the relay's own. Where it can't, the relay goes on without it. */
  async start({ turnService, turnAddress, host = "127.0.0.1", port, folder }: RelayOptions): Promise<void> {
    this.#service = turnService;
    if (turnService) return;
    try {
      const secret = await ownSecret(folder, "turn-secret");
      const address = await addressOf(turnAddress ?? host);
      this.#server = await TurnServer.start(this.relay, { address, port }, secret);
      this.#service = { urls: [`turn:${nameOf(this.#server.endpoint)}?transport=udp`], secret };
    } catch (error) {
      this.relay.failed("turn", error);
    }
  }

  stop(): void {
    this.#server?.stop();
    this.#server = undefined;
    this.#service = undefined;
  }

  /** User names travel in the clear. This lets a server count an account's allocations, and means nothing a day later. */
  #holderOf(account: string): string {
    const about = `${account} ${Math.floor(this.relay.clock.now() / day)}`;
    return createHmac("sha256", this.#holderKey).update(about).digest("hex").slice(0, 16);
  }
}
