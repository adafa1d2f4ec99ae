import { asText } from "#core/json.ts";
import type { Reply } from "../exchange.ts";
import { RelayBusy, RelayException } from "./relay-errors.ts";

/** Tells what an answer means that isn't the hoped-for one, if it knows. */
export type ErrorReader = (reply: Reply) => Error | undefined;

/** The relay's own word for what went wrong. */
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

function refusal(status: number, text: string): RelayException {
  return status === 429 || status >= 500 ? new RelayBusy(text) : new RelayException(text);
}

/** The same where callers take it for a fault of the way, not for a word of the relay's. */
export function faulty(what: string): (reply: Reply) => Error {
  return ({ status }) => new Error(`${what} ${status}`);
}
