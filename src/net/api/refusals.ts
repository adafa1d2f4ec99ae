import { asText } from "#core/json.ts";
import { PlatformError } from "#platform/platform.ts";
import type { Reply } from "../exchange.ts";
import { RelayBusy, RelayException, RelayFull } from "./relay-errors.ts";

/** Turns an unsuccessful answer into an error, or gives nothing when it doesn't recognise it. */
export type ErrorReader = (reply: Reply) => Error | undefined;

/** The error code in the relay's answer. */
export function errorCode({ json }: Reply): string | undefined {
  return asText(json?.error);
}

/** What one status means: an error of its own, or one that only has a text. */
export function on(code: number, meaning: string | (new () => Error)): ErrorReader {
  return ({ status }) => {
    if (status !== code) return undefined;
    return typeof meaning === "string" ? new RelayException(meaning) : new meaning();
  };
}

/** Without the relay's own word, something on the way has answered, and nobody here knows what the relay has done. */
export function notByRelay(reply: Reply): PlatformError | undefined {
  if (errorCode(reply) !== undefined) return undefined;
  return new PlatformError("answered", `no answer of the relay's (${reply.status})`, reply.status);
}

/** "me failed (500)" */
export function failed(what: string): (reply: Pick<Reply, "status">) => RelayException {
  return ({ status }) => refusal(status, `${what} failed (${status})`);
}

/** "me failed (500): …" */
export function failedSaying(what: string): (reply: Reply) => RelayException {
  // The body of a success may hold a token.
  return ({ status, text }) => refusal(status, `${what} failed (${status}): ${status < 300 ? "" : text}`);
}

/** "login_device 500" */
export function refused(what: string): (reply: Reply) => RelayException {
  return ({ status }) => refusal(status, `${what} ${status}`);
}

export function refusal(status: number, text: string): RelayException {
  if (status === 507) return new RelayFull(text);
  return status === 429 || status >= 500 ? new RelayBusy(text) : new RelayException(text);
}

/** The text of a refusal in a plain `Error`, which callers treat as a failure of the network. */
export function faulty(what: string): (reply: Reply) => Error {
  return ({ status }) => new Error(`${what} ${status}`);
}
