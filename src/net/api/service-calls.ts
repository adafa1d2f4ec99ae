import { asObject, asObjects, asText } from "#core/json.ts";
import { pathOf } from "../address.ts";
import type { Reply } from "../exchange.ts";
import { anonymously, ask, call, isDone, type Operation, orElse } from "./call.ts";
import { errorCode } from "./refusals.ts";
import { InVerifyRefused } from "./relay-errors.ts";

/** Answers for the assistant, in addition to those that are built in. */
export interface Corpus {
  version: number;
  /** By the id of the question. */
  entries: Map<string, { answer: string; base: string }>;
}

/** The relay's services for single features. Most features can do without an answer. */
export const serviceCalls = {
  /** Tells where this device can be woken. The answer says which push service took it. */
  registerPushToken: (
    platform: string,
    pushToken: string,
    { deviceId, topic }: { deviceId?: string | undefined; topic?: string | undefined } = {},
  ) =>
    call({
      to: "POST /api/push_token",
      as: "account",
      body: { platform, token: pushToken, device_id: deviceId, topic },
      limit: 8000,
      read: ({ status, json }) => (status === 200 ? json : undefined),
    }),

  deletePushToken: (platform: string, deviceId?: string) =>
    call({
      to: pathOf`DELETE /api/push_token/${platform}`,
      as: "account",
      query: { device_id: deviceId },
      limit: 8000,
    }),

  /** Asks for a token with which this computer may look at the previews of what waits for this device. */
  mintPeekToken: (deviceId: string) =>
    orElse(
      call({
        to: "POST /api/peek/mint",
        as: "account",
        body: { dev: deviceId },
        limit: 12_000,
        read: ({ status, json }) => (status === 200 ? asText(json?.token) : undefined),
      }),
      undefined,
    ),

  /** How a payment went. Once it has arrived, there is a "code" for what it bought. */
  payStatus: (order: string) =>
    orElse(
      call({ to: "GET /api/pay/status", query: { order_id: order }, limit: 8000, read: ({ json }) => json }),
      undefined,
    ),

  turnCredentials: () =>
    call({
      to: "GET /api/turn",
      as: "account",
      limit: 8000,
      read: (reply) => {
        if (reply.status === 429) return { error: "turn_budget" };
        return reply.status === 200 ? reply.fields.fields : undefined;
      },
    }),

  callTicket: () => call({ to: "GET /api/call/ticket", as: "account", limit: 8000, read: contentOf }),

  callServerJoin: (room: string) =>
    call({ to: "GET /api/call/server", as: "account", query: { room }, limit: 8000, read: contentOf }),

  /** Asks the server that the ticket names. */
  callMint: (mintUrl: string, ticket: string, room: string) =>
    anonymously(call({ to: `POST ${mintUrl}`, body: { ticket, room }, limit: 8000, read: contentOf })),

  /** Nothing when this device has the newest one. */
  corpus: (have: number) =>
    orElse(
      call({ to: "GET /api/corpus", query: { have: String(have) }, limit: 8000, read: readCorpus }),
      undefined,
    ),

  /** How phone numbers are verified here, as anybody can ask. Nothing when that can't be learned. */
  inVerifyHealth: (): Operation<Record<string, unknown> | undefined> => (relay) =>
    ask(relay, { to: "GET /api/health", limit: 6000 }).then(
      ({ json }) => {
        const found = asObject(json?.in_verify);
        return typeof found?.mode === "string" ? found : undefined;
      },
      () => undefined,
    ),

  inVerifyStart: (deviceId?: string) =>
    call(({ build }) => ({
      to: "POST /api/in/verify/start",
      as: "account",
      body: { platform: build.platform, device_id: deviceId },
      limit: 10_000,
      ok: ({ status, json }) => status === 200 && json !== undefined,
      read: ({ fields }) => fields.fields,
      errors: [(reply) => new InVerifyRefused(errorCode(reply) ?? `http_${reply.status}`)],
    })),

  inVerifyStatus: (deviceId?: string) =>
    call(({ build }) => ({
      to: "GET /api/in/verify/status",
      as: "account",
      query: { platform: build.platform, device_id: deviceId },
      limit: 8000,
      read: contentOf,
    })),

  inVerifySimChanged: () =>
    call({ to: "POST /api/in/verify/sim_changed", as: "account", limit: 8000, read: isDone }),

  /** Gives the status, from which the caller sees what to do; 0 when the relay hasn't answered. */
  orgLeave: (orgId: string, body: object) =>
    call({
      to: pathOf`POST /api/org/${orgId}/leave`,
      as: "account",
      body,
      limit: 20_000,
      read: ({ isPage, status }) => (isPage ? 0 : status),
    }),
};

/** The object that comes with status 200. */
function contentOf(reply: Reply): Record<string, unknown> | undefined {
  return reply.status === 200 ? asObject(reply.value) : undefined;
}

function readCorpus(reply: Reply): Corpus | undefined {
  if (reply.status !== 200) return undefined;
  const { fields } = reply;
  const version = fields.get("version");
  if (fields.get("unchanged") === true || !Number.isInteger(version)) return undefined;
  const entries = asObjects(asObject(fields.get("book"))?.entries).flatMap(({ id, answer, base }) => {
    const key = asText(id);
    const said = asText(answer);
    const from = asText(base);
    return key && said?.trim() && from ? [[key, { answer: said, base: from }] as const] : [];
  });
  return entries.length > 0 ? { version: version as number, entries: new Map(entries) } : undefined;
}
