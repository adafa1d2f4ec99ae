import { createHmac, randomBytes } from "node:crypto";
import { isIP } from "node:net";
import { day, hour, minute } from "#core/durations.ts";
import type { Timer } from "#platform/clock.ts";
import type { Relay, RelayOptions } from "../relay.ts";
import { ownSecret } from "../server/disk/own-secret.ts";
import type { Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";
import { credentialsFor } from "./credentials.ts";
import { addressesOf, isLoopback } from "./peer-rules.ts";
import { nameOf } from "./stun.ts";
import { TurnServer } from "./turn-server.ts";

/** A TURN server that accepts credentials made with this secret. */
export interface TurnService {
  readonly urls: readonly string[];
  readonly secret: string;
}

const credentialsLife = hour;
/** How often a name is looked up again. */
const lookEvery = minute;

/** Gives callers the way to a TURN server: the relay's own, or one that its settings name. */
export class Turn {
  #service: TurnService | undefined;
  #server: TurnServer | undefined;
  #looks: Timer | undefined;
  #isOver = false;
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
    const reached = turnAddress ?? host;
    try {
      const secret = await ownSecret(folder, "turn-secret");
      // A relay at home gets a new address now and then, which its name follows. It may also start before there is a network.
      if (!isIP(reached)) {
        const follow = () => this.#listen(reached, port, secret).catch(() => {});
        this.#looks = this.relay.clock.every(lookEvery, follow);
      }
      await this.#listen(reached, port, secret);
    } catch (error) {
      this.relay.failed("turn", error);
    }
  }

  stop(): void {
    this.#isOver = true;
    this.#looks?.stop();
    this.#close();
  }

  /** Goes on as it is where callers still reach it. Otherwise, nothing arrives any more for those who called through it. */
  async #listen(reached: string, port: number, secret: string): Promise<void> {
    const addresses = await addressesOf(reached);
    if (this.#isOver || (this.#server && addresses.includes(this.#server.endpoint.address))) return;
    this.#close();
    const server = await TurnServer.start(this.relay, { address: addresses[0], port }, secret);
    if (this.#isOver) return server.stop();
    this.#server = server;
    this.#service = { urls: [`turn:${nameOf(server.endpoint)}?transport=udp`], secret };
  }

  #close(): void {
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
