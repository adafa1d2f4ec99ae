import { asObject } from "#core/json.ts";
import { type Question, requestFor, type ServerParts } from "#net/api/call.ts";
import { errorCode } from "#net/api/refusals.ts";
import { ask as exchangeWithin, type Reply, until } from "#net/exchange.ts";
import { PacedHttp } from "#net/paced-http.ts";
import type { PowSolution } from "#net/pow-solver.ts";
import { entriesOf } from "../state/kept-forms.ts";
import { EchoApiError } from "./echo-api-error.ts";
import { formOf, type Part } from "./form.ts";

/** The public service, and who gets to know what its answers say in passing. */
export interface ServiceParts extends ServerParts {
  learn(answer: unknown): void;
}

/** What is asked of the public service, and what comes of it. */
export type Asked<Result> = (service: ServiceParts) => Promise<Result>;

export type Answer = Readonly<Record<string, unknown>>;

const usualLimit = 20_000;
/** More than any answer of the service has. */
const mostRecords = 20_000;

interface Asking extends Omit<Question, "limit"> {
  /** The day's token for reading and acting in one echo. */
  readonly token?: string | undefined;
  /** Sent beside the query. Other calls have theirs in the body. */
  readonly proof?: PowSolution | undefined;
  readonly form?: readonly Part[];
  /** Milliseconds. With "paced", it takes as long as it moves. */
  readonly limit?: number | "paced";
  /** Ends it early. */
  readonly unwanted?: AbortSignal | undefined;
  /** The statuses of success, where it isn't 200 alone. */
  readonly ok?: readonly number[];
  /** The code of a refusal is always `name` and the status, whatever the body says. */
  readonly unread?: boolean;
  /** An answer without an object is as good as an empty one. Elsewhere it would look as if there were nothing to read. */
  readonly mayBeEmpty?: boolean;
}

/** One row of the tables. `name` is the first word in the code of a refusal that brings none. */
export function asked<Result = void>(
  name: string,
  asking: Asking,
  read?: (answer: Answer, reply: Reply) => Result,
): Asked<Result> {
  return async (service) => {
    const reply = await exchange(service, asking);
    if (!(asking.ok ?? [200]).includes(reply.status)) throw refusalOf(name, reply, asking);
    const answer = learnt(service, reply, { mayBeEmpty: !read, ...asking });
    return read?.(answer, reply) as Result;
  };
}

/** One row of the tables for what may not be there: 404 gives nothing. */
export function askedIfThere<Result>(
  name: string,
  asking: Asking,
  read: (answer: Answer, reply: Reply) => Result | undefined,
): Asked<Result | undefined> {
  return async (service) => {
    const reply = await exchange(service, asking);
    const isMissing = reply.status === 404;
    if (!isMissing && reply.status !== 200) throw refusalOf(name, reply, asking);
    const answer = learnt(service, reply, { mayBeEmpty: isMissing });
    return isMissing ? undefined : read(answer, reply);
  };
}

/** For files: the bytes, or nothing when there are none to have. */
export function fetched(
  to: string,
  { limit = "paced", unwanted }: Pick<Asking, "limit" | "unwanted"> = {},
): Asked<Uint8Array | undefined> {
  return async (service) => {
    const { bytes, status } = await exchange(service, { to, limit, unwanted });
    return status === 200 ? bytes : undefined;
  };
}

/** Whatever the answer is, nobody reads it. */
export function told(asking: Asking): Asked<void> {
  return async (service) => void (await exchange(service, asking));
}

/**
 * Reads a list of records, which may be absent. One that can't be read doesn't take the others along. Anything but a list is
 * a failure, or it would empty what is shown.
 */
export function readAll<Record>(list: unknown, read: (value: unknown) => Record | undefined): Record[] {
  const values = list ?? [];
  if (!Array.isArray(values)) throw new Error("the answer has no list where there should be one");
  return entriesOf(values.slice(0, mostRecords), read);
}

/** Sends it, and gives any answer. */
export async function exchange(service: ServiceParts, asking: Asking): Promise<Reply> {
  const { form, limit = usualLimit, proof, token, unwanted, ...question } = asking;
  const written = form && formOf(form);
  const type = written?.type ?? (question.body || token ? "application/json" : undefined);
  const headers = {
    ...(type && { "content-type": type }),
    ...(token && { "x-velmura-attune": token }),
    ...(proof && { "x-velmura-pow": JSON.stringify(proof) }),
  };
  const request = {
    ...(await requestFor(service, { ...question, headers })),
    ...(written && { body: written.body }),
  };
  const end = unwanted ? AbortSignal.any([service.ended, unwanted]) : service.ended;
  const client = until(end, service.client);
  if (limit !== "paced") return exchangeWithin(client, service.clock, request, limit);
  const paced = new PacedHttp(client, service.clock);
  return written ? paced.send(request) : paced.get(request);
}

/**
 * An object is what every call but the downloads answers with. Whatever isn't JSON fails, or the page of a company's filter
 * would pass for the service's word that all is done.
 */
function learnt(service: ServiceParts, reply: Reply, { mayBeEmpty }: Pick<Asking, "mayBeEmpty">): Answer {
  const answer = mayBeEmpty ? (asObject(reply.text && reply.value) ?? {}) : reply.fields.fields;
  service.learn(answer);
  return answer;
}

export function refusalOf(name: string, reply: Reply, { unread = false } = {}): EchoApiError {
  const code = unread ? undefined : errorCode(reply);
  return new EchoApiError(code ?? `${name}_${reply.status}`, reply.status);
}
