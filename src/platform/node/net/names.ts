import { ADDRCONFIG, type LookupAddress } from "node:dns";
import { lookup } from "node:dns/promises";
import type { LookupFunction } from "node:net";
import { minute } from "#core/durations.ts";
import { RecentMap } from "#core/recent-map.ts";
import type { Clock } from "../../clock.ts";
import { inOwnNetwork, ownNetwork } from "./own-network.ts";

/** Whoever runs a relay at home gets another address now and then. */
const answerLasts = minute;
const mostNames = 1000;
/** As Node.js asks for a connection: only for addresses of a kind that this computer has itself. On Windows, that would miss "localhost". */
const hints = process.platform === "win32" ? 0 : ADDRCONFIG;

interface Question {
  readonly answer: Promise<LookupAddress[]>;
  readonly askedAt: number;
}

/**
 * Finds the addresses of hosts. All who ask for the same one share a question and its answer: Node.js looks up only two names at a time, so
 * where a name server takes seconds, a few connections at once would wait for each other until all run out of time.
 */
export class Names {
  readonly #questions = new RecentMap<Question>(mostNames);
  /** Addresses that were reached and then said nothing, the latest last. */
  readonly #silent = new Set<string>();

  constructor(private readonly clock: Pick<Clock, "steady">) {}

  /** Those first from which most is to be expected. */
  async find(host: string): Promise<LookupAddress[]> {
    const found = await this.#ask(host);
    const silent = [...this.#silent];
    return found.toSorted((a, b) => silent.indexOf(a.address) - silent.indexOf(b.address));
  }

  /** For Node's own connections. With `outside`, they get no address of this computer or the user's own network. */
  lookupFor(outside: boolean): LookupFunction {
    return (host, { all }, done) => {
      const answer = (found: LookupAddress[]) => {
        const [first, ...others] = outside ? found.filter(({ address }) => !inOwnNetwork(address)) : found;
        if (!first) done(ownNetwork(host), "");
        else if (all) done(null, [first, ...others]);
        else done(null, first.address, first.family);
      };
      this.find(host).then(answer, (error) => done(error, ""));
    };
  }

  /** It has led to nobody, or to somebody else, so it is looked up anew. A hotel leads all names to its own page until one has logged in. */
  doubt(host: string): void {
    this.#questions.delete(host);
  }

  /** This address is tried after all others of its host, as long as the computer stays in this network. */
  noteSilent(address: string): void {
    this.#silent.delete(address);
    this.#silent.add(address);
  }

  /** Another network may have other answers, and other ways. */
  forget(): void {
    this.#questions.clear();
    this.#silent.clear();
  }

  #ask(host: string): Promise<LookupAddress[]> {
    const last = this.#questions.get(host);
    const now = this.clock.steady();
    if (last && now - last.askedAt < answerLasts) return last.answer;
    const question = { answer: lookup(host, { all: true, hints }), askedAt: now };
    this.#questions.set(host, question);
    question.answer.catch(() => {
      if (this.#questions.get(host) === question) this.#questions.delete(host);
    });
    return question.answer;
  }
}
