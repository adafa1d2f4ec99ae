import { type Feature, Relay, type RelayOptions } from "#relay/relay.ts";
import type { Limits } from "#relay/server/limits.ts";
import { Answer, type Fields } from "#relay/server/requests/calls.ts";
import { Refusal } from "#relay/server/requests/refusal.ts";
import type { ReceivedItem, Staging } from "#relay/server/requests/staging.ts";
import { OwnClock } from "./clock.ts";
import { WebsiteVisit } from "./website-visit.ts";

type Send = () => Promise<void>;

export type TestRelay = Relay & { readonly test: Switches };

export async function startWithSwitches({ clock, ...options }: RelayOptions): Promise<TestRelay> {
  let test: Switches | undefined;
  const staging = (relay: Relay) => {
    test = new Switches(relay);
    return test;
  };
  const own = clock && { clock: new OwnClock(clock, () => test?.clockLead ?? 0) };
  return (await Relay.start({ ...options, ...own, staging })) as TestRelay;
}

interface Withheld {
  to: string;
  status: number | undefined;
}

/** Stages faults at a relay and listens in. Accounts are named by their id. */
class Switches implements Staging {
  /** Every item that somebody sent, in order. */
  readonly received: ReceivedItem[] = [];
  /** Every path that was asked for. */
  readonly asked = new Set<string>();
  /** By so many milliseconds, the relay's wall clock is ahead of everybody else's. */
  clockLead = 0;
  #answers = new Map<string, { answer: Answer; times: number }>();
  #withheld: Withheld[] = [];
  /** The paths whose requests wait, each with what ends it. */
  #waiting = new Map<string, Promise<void>>();
  #joinRefusals: Refusal[] = [];
  /** What happens to the next envelopes on their way to an account. */
  #ways = new Map<string, (send: Send) => Promise<void>>();

  constructor(private readonly relay: Relay) {}

  get limits(): Limits {
    return this.relay.limits;
  }

  /** Announces this feature no longer. Devices hear of it at their next join. */
  without(feature: Feature): void {
    this.relay.features.delete(feature);
  }

  /**
   * Answers a path, and all below it, with this status in place of doing anything. "POST /…" means only those who post: where
   * others read the same path, one of them could take an answer that is given once.
   */
  answer(
    path: string,
    status: number,
    body: Answer["body"] = {},
    { times = Number.POSITIVE_INFINITY } = {},
  ): void {
    this.#answers.set(path, { answer: new Answer(status, body), times });
  }

  /**
   * Does what the next request to a path ("POST /…": the next that posts there) or the next frame of an event asks for, and doesn't say
   * so. With a status, something between the relay and the device answers that in its place.
   */
  withholdReply(to: string, status?: number): void {
    this.#withheld.push({ to, status });
  }

  /** Lets all who ask for a path wait, until the function that it gives is called. */
  holdRequests(path: string): () => void {
    const { promise: released, resolve: release } = Promise.withResolvers<void>();
    this.#waiting.set(path, released);
    return () => {
      this.#waiting.delete(path);
      release();
    };
  }

  /** Refuses the next device that joins its queue. */
  refuseNextJoin(reason: string, more: Fields = {}): void {
    this.#joinRefusals.push(new Refusal(403, reason, more));
  }

  /** Keeps envelopes back until the function that it gives is called. */
  hold(account: string): () => Promise<void> {
    const held: Send[] = [];
    this.#ways.set(account, async (send) => void held.push(send));
    return async () => {
      this.#ways.delete(account);
      for (const send of held) await send();
    };
  }

  /** Loses the next envelopes on their way. They come again when the device joins. */
  drop(account: string, count = 1): void {
    this.#next(account, count, async () => {});
  }

  /** Sends the next envelopes twice. */
  double(account: string, count = 1): void {
    this.#next(account, count, async (send) => {
      await send();
      await send();
    });
  }

  /** Sends the next envelopes in reverse, once they are all there. */
  reorder(account: string, count = 2): void {
    const held: Send[] = [];
    this.#next(account, count, async (send) => {
      held.unshift(send);
      if (held.length === count) for (const one of held) await one();
    });
  }

  /** Breaks an account's connections. */
  close(account: string): void {
    this.relay.online.end(account);
  }

  /** Asks everybody to come back after so long, and closes. */
  drain(reconnectIn: number): void {
    this.relay.drain(reconnectIn);
  }

  /** Somebody begins to sign in on the website as this account. */
  visitWebsite(account: string): WebsiteVisit {
    return new WebsiteVisit(this.relay, account).ask();
  }

  async released(path: string): Promise<void> {
    this.asked.add(path);
    await this.#waiting.get(path);
  }

  staged(path: string, method = "GET"): Answer | undefined {
    this.asked.add(path);
    for (const [staged, entry] of this.#answers) {
      const asked = staged.startsWith("/") ? path : `${method} ${path}`;
      if (asked !== staged && !asked.startsWith(`${staged}/`)) continue;
      if (--entry.times <= 0) this.#answers.delete(staged);
      return entry.answer;
    }
    return undefined;
  }

  withheld(what: string, method = ""): Withheld | undefined {
    const at = this.#withheld.findIndex(({ to }) => to === what || to === `${method} ${what}`);
    return at >= 0 ? this.#withheld.splice(at, 1)[0] : undefined;
  }

  refuseJoin(): void {
    const refusal = this.#joinRefusals.shift();
    if (refusal) throw refusal;
  }

  pass(account: string, event: string, send: Send): Promise<void> {
    const way = event === "message:new" ? this.#ways.get(account) : undefined;
    return way ? way(send) : send();
  }

  #next(account: string, count: number, way: (send: Send) => Promise<void>): void {
    let left = count;
    this.#ways.set(account, (send) => {
      if (--left === 0) this.#ways.delete(account);
      return way(send);
    });
  }
}
