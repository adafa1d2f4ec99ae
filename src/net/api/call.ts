import type { Build } from "#build";
import { utf8 } from "#crypto/primitives/encoding.ts";
import type { Clock } from "#platform/clock.ts";
import { logError } from "#platform/log-error.ts";
import { type Files, type HttpRequest, type Platform, PlatformError } from "#platform/platform.ts";
import { ask as exchange, type Reply, type RequestClient, until } from "../exchange.ts";
import type { CountedBlobs } from "../health/counted-blobs.ts";
import type { PowSolver } from "../pow-solver.ts";
import { type ErrorReader, errorCode } from "./refusals.ts";
import { RelayUnauthorized } from "./relay-errors.ts";

/** A server and the account's credentials for it. Read anew for each call, since accounts move and get new tokens. */
export interface ServerParts {
  readonly client: RequestClient;
  readonly clock: Clock;
  /** Aborts all calls when the account is closed. */
  readonly ended: AbortSignal;
  relayUrl(): string;
  token(): Promise<string | undefined>;
  deviceToken(): Promise<string | undefined>;
}

/** All that the calls to the account's relay need. */
export interface RelayParts extends ServerParts {
  /** Has connections of its own, on which the relay never sees the account's token. */
  readonly anonymous: RequestClient;
  readonly log: Platform["log"];
  readonly files: Files;
  readonly countedBlobs: CountedBlobs;
  readonly powSolver: PowSolver;
  readonly build: Pick<Build, "hosts" | "platform">;
}

/** What is asked of a relay, and what comes of it. */
export type Operation<Result, Parts = RelayParts> = (relay: Parts) => Promise<Result>;

type Rows = Record<string, (...args: never[]) => unknown>;

/** The rows of a table as operations of one server. */
export type ApiOf<Calls> = {
  readonly [Name in keyof Calls]: Calls[Name] extends (...args: infer Args) => Operation<infer Result, never>
    ? (...args: Args) => Promise<Result>
    : never;
};

export function apiOf<Calls extends Rows, Parts>(calls: Calls, parts: Parts): ApiOf<Calls> {
  const rows = Object.entries(calls) as [string, (...args: never[]) => Operation<unknown, Parts>][];
  // Async, so that an id that can't be part of a path fails as everything else does.
  const operations = rows.map(([name, row]) => [name, async (...args: never[]) => row(...args)(parts)]);
  return Object.fromEntries(operations);
}

export interface Question {
  /** Method and path; in place of the path also a whole address. */
  readonly to: string;
  /** Whose token goes with the request. Without it the request is anonymous. */
  readonly as?: "account" | "device";
  /** What is empty or nothing is left out. */
  readonly query?: Readonly<Record<string, string | undefined>>;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: object | undefined;
  /** Milliseconds for the whole exchange. */
  readonly limit: number;
  /** The answer is long. It may take ten times the limit, as long as it goes on coming. */
  readonly isLong?: true;
}

export interface Reading<Result> {
  /** The status of success, where it isn't 200, or how to see it. */
  readonly ok?: number | ((reply: Reply) => boolean);
  /** What the caller gets of the answer. */
  readonly read?: (reply: Reply) => Result;
  /** Turn a refusal into an error; the first that gives one counts. Without them, `read` gets every answer. */
  readonly errors?: readonly [...ErrorReader[], (reply: Reply) => Error];
}

export type Call<Result> = Question & Reading<Result>;

/** One row of the tables: one exchange with the relay. */
export function call<Result = void>(
  row: Call<Result> | ((relay: RelayParts) => Call<Result>),
): Operation<Result> {
  return async (relay) => {
    const asked = typeof row === "function" ? row(relay) : row;
    return resultOf(await ask(relay, asked), asked);
  };
}

/** For optional calls: a failure is logged, and the fallback is returned. */
export function orElse<Result>(operation: Operation<Result>, instead: Result): Operation<Result> {
  return (relay) =>
    operation(relay).catch((error) => {
      if (!relay.ended.aborted) logError(relay.log, "relay_api", error);
      return instead;
    });
}

/**
 * For questions about others that carry no token: over a connection with the account's own requests, the relay would see who is
 * asking all the same, and so who writes to whom.
 */
export function anonymously<Result>(operation: Operation<Result>): Operation<Result> {
  return (relay) => operation({ ...relay, client: relay.anonymous });
}

export async function ask(relay: ServerParts, question: Question): Promise<Reply> {
  const { isLong, limit } = question;
  const request = await requestFor(relay, question);
  const client = until(relay.ended, relay.client);
  if (!isLong) return exchange(client, relay.clock, request, limit);
  const limits = { connect: limit, answer: limit, silence: limit };
  return exchange(client, relay.clock, { ...request, limits }, 10 * limit);
}

/** Builds the request without sending it, for transfers that have no fixed time limit. */
export async function requestFor(
  relay: ServerParts,
  question: Omit<Question, "limit">,
): Promise<Omit<HttpRequest, "file">> {
  const { to, query = {}, body } = question;
  const method = to.slice(0, to.indexOf(" "));
  const place = to.slice(to.indexOf(" ") + 1);
  const address = place.startsWith("/") ? relay.relayUrl() + place : place;
  const asked = Object.entries(query).filter((entry): entry is [string, string] => !!entry[1]);
  return {
    method,
    url: asked.length > 0 ? `${address}?${new URLSearchParams(asked)}` : address,
    headers: {
      ...(await proofOf(relay, question)),
      ...(body && { "content-type": "application/json; charset=utf-8" }),
      ...question.headers,
    },
    ...(body && { body: utf8(JSON.stringify(body)) }),
  };
}

export function resultOf<Result>(reply: Reply, { ok = 200, read, errors }: Reading<Result>): Result {
  const succeeded = typeof ok === "number" ? reply.status === ok : ok(reply);
  if (errors && !succeeded) throw errors.map((reader) => reader(reply)).find((error) => error !== undefined);
  if (!read && reply.isPage)
    throw new PlatformError("answered", `no answer of the relay's (${reply.status})`, reply.status);
  return read?.(reply) as Result;
}

async function proofOf(relay: ServerParts, { as }: Pick<Question, "as">): Promise<Record<string, string>> {
  if (!as) return {};
  const token = await relay.token();
  if (!token) throw new RelayUnauthorized();
  const deviceToken = as === "device" && (await relay.deviceToken());
  return { authorization: `Bearer ${token}`, ...(deviceToken && { "x-velmura-device": deviceToken }) };
}

export function isDone({ isPage, status }: Reply): boolean {
  return status === 200 && !isPage;
}

/** Whatever stands before the relay says 404 as well when that is down, but without its error code. */
export function doneOrMissing(reply: Reply): boolean {
  return reply.status === 200 || (reply.status === 404 && errorCode(reply) !== undefined);
}

/** For what may not be there: the relay's 404 says that it isn't. */
export function ifThere<Result>(read: (reply: Reply) => Result): Reading<Result | undefined> {
  return { ok: doneOrMissing, read: (reply) => (reply.status === 404 ? undefined : read(reply)) };
}
