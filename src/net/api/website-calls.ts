import { asObject, asObjects } from "#core/json.ts";
import { pathOf } from "../address.ts";
import type { Reply } from "../exchange.ts";
import { ask, call, type Operation } from "./call.ts";
import { pinError } from "./pin-errors.ts";
import { errorCode, failed, notByRelay, on } from "./refusals.ts";
import { RelayException } from "./relay-errors.ts";

/** The short code with which an account's people sign in on the relay's website. */
interface AccountCode {
  code: string;
  n: number;
  /** Its people can sign in there. */
  web: boolean;
}

/** The account's code, and its people's way into the relay's website. */
export const websiteCalls = {
  myVelmuraCode,

  /** Lets this device register a key for the website once. */
  webEnrolTicket: (pin: string) =>
    call({
      to: "POST /api/code/enrol-ticket",
      as: "device",
      body: { pin },
      limit: 15_000,
      ok: ({ status, json }) => status === 200 && typeof json?.ticket === "string" && json.ticket !== "",
      read: ({ fields }) => fields.text("ticket"),
      errors: [on(409, "no_pin"), tooOften, pinError, failed("enrol ticket")],
    }),

  putWebKey: (key: string, ticket: string) =>
    call({
      to: "PUT /api/board/code/web-key",
      as: "device",
      body: { ticket, key },
      limit: 15_000,
      errors: [notByRelay, failed("web key")],
    }),

  deleteWebKey: () =>
    call({
      to: "DELETE /api/board/code/web-key",
      as: "device",
      limit: 15_000,
      errors: [notByRelay, failed("web key off")],
    }),

  webSessions: () =>
    call({
      to: "GET /api/board/web/sessions",
      as: "device",
      limit: 12_000,
      read: ({ fields }) => asObjects(fields.get("sessions")),
      errors: [failed("web sessions")],
    }),

  /** Ends one, or all of them. */
  endWebSessions: (sessionId?: string) =>
    call({
      to:
        sessionId === undefined
          ? "DELETE /api/board/web/sessions"
          : pathOf`DELETE /api/board/web/sessions/${sessionId}`,
      as: "device",
      limit: 12_000,
      errors: [notByRelay, failed("end web session")],
    }),

  /** Somebody else is signed in there. */
  webNotMe: () =>
    call({
      to: "POST /api/board/web/not-me",
      as: "device",
      body: {},
      limit: 15_000,
      errors: [notByRelay, failed("not me")],
    }),
};

/** Creates a code for an account that has none. `again` says whether another try in this run makes sense. */
function myVelmuraCode(): Operation<{ code: AccountCode | undefined; again: boolean }> {
  return async (relay) => {
    const mine = await ask(relay, { to: "GET /api/board/code/mine", as: "device", limit: 12_000 });
    if (mine.status !== 404 || errorCode(mine) !== "none") return { code: readCode(mine), again: true };
    const minted = await ask(relay, { to: "POST /api/board/code/mint", as: "device", limit: 12_000 });
    return { code: readCode(minted), again: minted.status !== 429 };
  };
}

function readCode(reply: Reply): AccountCode | undefined {
  if (reply.status !== 200) return undefined;
  const { code, n, web } = asObject(reply.value) ?? {};
  if (typeof code !== "string" || !Number.isInteger(n)) return undefined;
  return { code, n: n as number, web: asObject(web)?.enrolled === true };
}

function tooOften({ status, text }: Reply): RelayException | undefined {
  return status === 429 && !text.includes("pin_locked") ? new RelayException("web_rate") : undefined;
}
