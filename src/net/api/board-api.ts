import { minute } from "#core/durations.ts";
import { asInteger, asText, readTime } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { fromBase64, utf8 } from "#crypto/primitives/encoding.ts";
import type { FrankMaterial } from "#crypto/sessions/frank.ts";
import { boardCategories } from "#records/board.ts";
import { ask, type Reply, until } from "../exchange.ts";
import type { RelayParts } from "./call.ts";
import { errorCode } from "./refusals.ts";

const usualLimit = 15_000;
const reportLimit = minute;

/** The board has refused. Trouble on the way to it is no `BoardError`. */
export class BoardError extends Error {
  override readonly name = "BoardError";
  /** `error` is the board's own code, else "http_" and the status. */
  constructor(readonly error: string) {
    super(`BoardError(${error})`);
  }

  override toString(): string {
    return this.message;
  }
}

export interface BoardMeta {
  /** The name of the board's environment, or empty. */
  readonly env: string;
  readonly categories: readonly string[];
}

export const defaultBoardMeta: BoardMeta = { env: "", categories: boardCategories };

/** The board's public key, to which senders bind the proofs of their messages. */
export interface AbuseKey {
  readonly kid: string;
  readonly pub: Uint8Array;
}

/** By the same random name, the board knows a post that comes again because its answer was lost. */
interface Named {
  readonly name?: string;
}

export interface Ticket extends Named {
  readonly title: string;
  readonly body: string;
  readonly category: string;
}

export interface Review extends Named {
  readonly rating: number;
  readonly feedback: string;
  readonly platform: string;
}

export interface AbuseReport {
  readonly reporter: string;
  readonly about: string;
  readonly reason: string;
  readonly items: readonly (Partial<FrankMaterial> & { wire: string; at: number })[];
  readonly context: readonly {
    dir: "sent" | "recv";
    text: string;
    at: number;
    wire: string | null;
    kind: string;
  }[];
  readonly scope: "chat" | "selected";
}

export interface ReportResult {
  readonly kept: boolean;
  /** With a proof and without. */
  readonly total: number;
  readonly verified: number;
}

interface BoardParts extends Pick<RelayParts, "client" | "clock" | "ended" | "powSolver"> {
  /** Read anew for each call, since it may follow the account's relay. */
  origin(): string;
}

/** The support board's client. No call carries the account's token, and none is tried twice. */
export class BoardApi {
  constructor(private readonly parts: BoardParts) {}

  get origin(): string {
    return this.parts.origin();
  }

  /** What texts call the board. */
  get host(): string {
    return orNone(() => new URL(this.origin).host) ?? this.origin;
  }

  /** Where people read what was replied to their tickets. */
  get supportPage(): string {
    return `${this.origin}/support.html`;
  }

  /** Never fails: a board that doesn't answer is taken to have the default. */
  async meta(): Promise<BoardMeta> {
    const reply = await this.#ask("/api/board/meta").catch(() => undefined);
    const { env, categories } = (reply?.status === 200 && reply.json) || {};
    const named = Array.isArray(categories) ? categories.filter((one) => typeof one === "string") : [];
    return { env: asText(env) ?? "", categories: named.length > 0 ? named : boardCategories };
  }

  /** Has the board send a code to the account, and gives the gate's id. Too soon, it fails with "wait:" and the seconds. */
  async gateStart(account: string): Promise<string> {
    const reply = await this.#ask("/api/board/gate/start", {
      account,
      purpose: "app",
      pow: await this.#work(),
    });
    if (errorCode(reply) === "wait") throw new BoardError(`wait:${asInteger(reply.json?.retry_after) ?? 60}`);
    return textOf(reply, "gate");
  }

  async gateConfirm(
    gate: string,
    otp: string,
  ): Promise<{ pass: string; until: number | undefined; uses: number }> {
    const reply = await this.#ask("/api/board/gate/confirm", { gate, otp });
    const pass = textOf(reply, "pass");
    return { pass, until: readTime(reply.json?.until), uses: asInteger(reply.json?.uses) ?? 1 };
  }

  /** Gives the ticket's code. */
  async createTicket(
    { title, body, category, name = "" }: Ticket,
    appBuild: string,
    pass: string,
  ): Promise<string> {
    const ticket = { kind: "ticket", title, body, category, app_build: appBuild };
    return textOf(
      await this.#ask("/api/board/post", { ...ticket, pow: await this.#work(), ...filled({ pass, name }) }),
      "code",
    );
  }

  /** Never fails; says whether the board has it. */
  attachLog(code: string, blob: string): Promise<boolean> {
    return this.#ask("/api/board/log", { code, blob }).then(isTaken, () => false);
  }

  async submitReview(
    { rating, feedback, platform, name = "" }: Review,
    appBuild: string,
    pass = "",
  ): Promise<void> {
    const review = { rating, ...filled({ feedback, platform, app_build: appBuild }) };
    const reply = await this.#ask("/api/board/review", {
      ...review,
      pow: await this.#work(),
      ...filled({ pass, name }),
    });
    if (!isTaken(reply)) throw refusalOf(reply);
  }

  async abuseKey(): Promise<AbuseKey | undefined> {
    const { json, status } = await this.#ask("/api/board/abuse/key");
    const kid = asText(json?.kid);
    if (status !== 200 || !kid || typeof json?.pub !== "string") return undefined;
    const pub = fromBase64(json.pub);
    return pub.length === 32 ? { kid, pub } : undefined;
  }

  async abuseReport(report: AbuseReport): Promise<ReportResult> {
    const reply = await this.#ask(
      "/api/board/abuse/report",
      { v: 1, ...report, pow: await this.#work() },
      reportLimit,
    );
    const { context, id, ok, total, verified } = reply.json ?? {};
    if (reply.status !== 200 || ok !== true) throw refusalOf(reply);
    return {
      kept: id !== undefined && id !== null,
      total: (asInteger(total) ?? report.items.length) + (asInteger(context) ?? report.context.length),
      verified: asInteger(verified) ?? 0,
    };
  }

  /** Nothing when the board asks for no proof of work, or doesn't say. The request then goes without. */
  #work() {
    const { client, ended: signal, powSolver } = this.parts;
    return powSolver.fetchAndSolve(this.origin, client, { path: "/api/board/pow", signal });
  }

  #ask(path: string, body?: object, limit = usualLimit): Promise<Reply> {
    const { client, clock, ended } = this.parts;
    const url = this.origin + path;
    const request = body
      ? {
          method: "POST",
          url,
          headers: { "content-type": "application/json" },
          body: utf8(JSON.stringify(body)),
        }
      : { method: "GET", url };
    return ask(until(ended, client), clock, request, limit);
  }
}

/** The text that a successful answer has under this name. */
function textOf(reply: Reply, name: string): string {
  const text = asText(reply.json?.[name]);
  if (reply.status !== 200 || !text) throw refusalOf(reply);
  return text;
}

function isTaken({ status }: Reply): boolean {
  return status === 200 || status === 204;
}

function refusalOf(reply: Reply): BoardError {
  return new BoardError(errorCode(reply) ?? `http_${reply.status}`);
}

/** The fields without the texts that are empty. */
function filled(texts: Record<string, string>): Record<string, string> {
  return Object.fromEntries(Object.entries(texts).filter(([, text]) => text !== ""));
}
