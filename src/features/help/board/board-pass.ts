import { minute } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { RecentMap } from "#core/recent-map.ts";
import { Serial } from "#core/serial.ts";
import { BoardError } from "#net/api/board-api.ts";
import type { Words } from "#ui/language/lang.ts";

const codePatience = 30_000;
/** A pass that ends sooner might end on its way to the board. */
const passMargin = 30_000;
/** For a board that doesn't say. */
const usualLifetime = 25 * minute;
/** Anybody can open gates for an account, so the codes that are held are bounded. */
const mostCodes = 100;

/** There is no pass. `words` tell the user why, and what to do. */
export class SupportPassError extends Error {
  override readonly name = "SupportPassError";
  constructor(readonly words: Words) {
    super("no pass for the support board");
  }
}

/** One opening of a gate. A code often arrives before the answer that names its gate, so codes are held by gate. */
interface Exchange {
  gate?: string;
  readonly codes: RecentMap<string>;
}

/** Gets the pass with which the support board takes a post as coming from somebody with an account. */
export class BoardPass extends Family {
  #held: { readonly pass: string; readonly until: number; usesLeft: number } | undefined;
  #exchange: Exchange | undefined;
  readonly #turns = new Serial();

  override accountForgotten(): void {
    this.dropPass();
  }

  /** A pass for one post. Fails with a `SupportPassError`. */
  boardPassForTicket(): Promise<string> {
    return this.#turns.run(async () => this.#reuse() ?? this.#obtain());
  }

  /** The board doesn't take the pass any more: the next post opens a new gate. */
  dropPass(): void {
    this.#held = undefined;
  }

  /** A code has come over the relay; `gate` is empty when it names none. Says whether it may be the awaited one. */
  takeCode(gate: string, code: string): boolean {
    const exchange = this.#exchange;
    if (!exchange || (gate && exchange.gate && gate !== exchange.gate)) return false;
    exchange.codes.set(gate, code);
    this.app.changed();
    return true;
  }

  #reuse(): string | undefined {
    const held = this.#held;
    const lasts = (held?.until ?? 0) - this.app.connection.toldByRelay;
    if (!held || held.usesLeft <= 0 || lasts <= passMargin) return undefined;
    held.usesLeft--;
    return held.pass;
  }

  async #obtain(): Promise<string> {
    const { board, connection, log, relayAccountId } = this.app;
    if (!relayAccountId || !connection.channelJoined) {
      log("support", "pass_offline", {});
      throw new SupportPassError(
        "Velmura is not connected right now, so it cannot confirm this ticket comes from you. Connect to the internet, wait a moment for Velmura to connect, then tap Send again.",
      );
    }
    const exchange: Exchange = { codes: new RecentMap(mostCodes) };
    this.#exchange = exchange;
    try {
      const gate = await board.gateStart(relayAccountId).catch(explain);
      exchange.gate = gate;
      const code = await this.#codeOf(gate, exchange);
      const { pass, until, uses } = await board.gateConfirm(gate, code).catch(explain);
      this.#held = { pass, until: until ?? connection.toldByRelay + usualLifetime, usesLeft: uses - 1 };
      log("support", "pass_ok", { uses });
      return pass;
    } finally {
      this.#exchange = undefined;
    }
  }

  async #codeOf(gate: string, { codes }: Exchange): Promise<string> {
    const { clock, log } = this.app;
    const arrived = () => codes.get(gate) ?? codes.get("");
    let isLate = false;
    const timer = clock.after(codePatience, () => {
      isLate = true;
      this.app.changed();
    });
    await this.app.until(() => isLate || arrived() !== undefined);
    timer.stop();
    const code = arrived();
    if (code !== undefined) return code;
    log("support", "pass_code_timeout", {});
    throw new SupportPassError(
      "The confirmation did not reach Velmura. Check that Velmura is connected, then tap Send again.",
    );
  }
}

function explain(failure: unknown): never {
  if (!(failure instanceof BoardError))
    throw new SupportPassError("Could not reach the support board. Check the connection and try again.");
  const seconds = /^wait:(.*)/.exec(failure.error)?.[1];
  throw new SupportPassError(
    seconds === undefined
      ? ["The support board could not confirm this ticket ({0}). Try again in a moment.", failure.error]
      : ["A confirmation was asked for a moment ago. Wait {0} seconds, then tap Send again.", seconds],
  );
}
