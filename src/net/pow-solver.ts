import type { Fields, Platform } from "#platform/platform.ts";
import { ask, type RequestClient } from "./exchange.ts";

const answerLimit = 8000;
/** Each bit doubles the work: what asks for more would keep a computer busy for hours. */
const mostBits = 32;

/** A proof of work, sent along with a request. */
export type PowSolution = { challenge: string; sig: string; nonce: string };

/** Solves the proof of work that a service may ask for before it accepts a costly request. */
export class PowSolver {
  constructor(private readonly platform: Pick<Platform, "clock" | "jobs" | "log">) {}

  /** Nothing when no work is asked for or the service doesn't answer; the caller then goes on without. */
  async fetchAndSolve(
    baseUrl: string,
    client: RequestClient,
    { path = "/api/pow", signal }: { path?: string; signal?: AbortSignal } = {},
  ): Promise<PowSolution | undefined> {
    const { clock, jobs } = this.platform;
    const asked = await this.#fetch(baseUrl + path, client, signal);
    if (!asked) return undefined;
    const { challenge, sig } = asked;
    const bits = typeof asked.bits === "number" ? Math.trunc(asked.bits) : 0;
    if (bits <= 0 || typeof challenge !== "string" || typeof sig !== "string")
      return this.#skip({ why: "disabled" });
    if (bits > mostBits) return this.#skip({ why: "too_hard", bits });
    const begin = clock.steady();
    const { nonce, tries } = await jobs.solvePowChallenge({ challenge, bits, ...(signal && { signal }) });
    this.platform.log("pow", "solved", { bits, ms: Math.round(clock.steady() - begin), tries });
    return { challenge, sig, nonce };
  }

  async #fetch(
    url: string,
    client: RequestClient,
    signal: AbortSignal | undefined,
  ): Promise<Record<string, unknown> | undefined> {
    const { clock, log } = this.platform;
    const request = { method: "GET", url, ...(signal && { signal }) };
    for (let attempt = 1; attempt <= 3; attempt++) {
      const reply = await ask(client, clock, request, answerLimit).catch((error) => {
        if (signal?.aborted) throw error;
      });
      if (reply && reply.status !== 200) return this.#skip({ why: `http_${reply.status}`, try: attempt });
      const asked = reply?.json;
      if (asked) return asked;
      log("pow", "retry", { why: "fetch_fail", try: attempt });
      if (attempt < 3) await clock.sleep(attempt * 400, signal);
    }
    return this.#skip({ why: "fetch_fail_final" });
  }

  #skip(why: Fields): undefined {
    this.platform.log("pow", "skip", why);
  }
}
