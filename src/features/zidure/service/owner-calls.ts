import { asInteger, asObject, asObjects } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { pathOf } from "#net/address.ts";
import type { PowSolution } from "#net/pow-solver.ts";
import { type Answer, type Asked, asked, exchange, told } from "./asked.ts";

/** A request that its owner has signed for a day. */
interface SignedDay {
  readonly day: string;
  readonly sig: string;
}

/**
 * Stands in when the answer to `broadcasts` has no usable floor.
 */
const usualFloor = 10;

/** What reaches the owner of an @handle, and how they advertise. */
export const ownerCalls = {
  // The proof goes in a header here, beside the body and not in it.
  inboxPut: (echo: string, token: string, blob: string, proof?: PowSolution) =>
    asked("inbox", { to: pathOf`POST /api/echo/${echo}/inbox`, token, proof, body: { blob } }),

  inbox: (echo: string, { day, sig }: SignedDay) =>
    asked(
      "inbox",
      { to: pathOf`GET /api/echo/${echo}/inbox`, query: { day, sig } },
      ({ items, notices }) => ({ items: asObjects(items), notices: asObjects(notices) }),
    ),

  /** Gives how many were deleted. */
  inboxAck: (echo: string, ids: readonly string[], { day, sig }: SignedDay) =>
    asked(
      "ack",
      { to: pathOf`POST /api/echo/${echo}/inbox/ack`, body: { ids, day, sig } },
      ({ deleted }) => asInteger(deleted) ?? 0,
    ),

  portalSign: (echo: string, token: string, body: { code: string; origin: string; sig: string }) =>
    asked("portal", { to: pathOf`POST /api/echo/${echo}/portal`, token, body }),

  portalSessions: (echo: string, { day, sig }: SignedDay) =>
    asked(
      "portal",
      { to: pathOf`GET /api/echo/${echo}/portal/sessions`, query: { day, sig } },
      ({ sessions }) => asObjects(sessions),
    ),

  /** One session, or "all". Gives how many were ended. */
  portalEnd: (echo: string, id: string, { day, sig }: SignedDay) =>
    asked(
      "portal",
      { to: pathOf`POST /api/echo/${echo}/portal/end`, body: { id, day, sig } },
      ({ ended }) => asInteger(ended) ?? 0,
    ),

  // A floor counts only as a whole number from 2 up: 2 stays 2, while 1, 2.5 and "12" all become
  // 10.
  broadcasts: (echo: string, { day, sig }: SignedDay) =>
    asked(
      "broadcasts",
      { to: pathOf`GET /api/echo/${echo}/broadcasts`, query: { day, sig } },
      ({ broadcasts, floor }) => ({
        floor: Number.isInteger(floor) && (floor as number) >= 2 ? (floor as number) : usualFloor,
        rows: asObjects(broadcasts),
      }),
    ),

  // The status is never looked at, so a refused mark passes silently; only trouble on the way
  // rejects.
  broadcastMark: (echo: string, id: string, kind: "seen" | "tap", token: string, tok: string) =>
    told({ to: pathOf`POST /api/echo/${echo}/broadcasts/${id}/${kind}`, token, body: { tok } }),

  // Setting and undoing share one path and differ in the method alone. Both send `tok` in the
  // body, the DELETE too.
  broadcastDampen: (echo: string, id: string, token: string, tok: string, undo: boolean) =>
    asked("dampen", {
      to: undo
        ? pathOf`DELETE /api/echo/${echo}/broadcasts/${id}/dampen`
        : pathOf`POST /api/echo/${echo}/broadcasts/${id}/dampen`,
      token,
      body: { tok },
    }),

  // Gives true only for a literal true in the answer; 1 or "true" count as not discarded.
  broadcastDiscard: (echo: string, id: string, { day, sig }: SignedDay) =>
    asked(
      "broadcast",
      { to: pathOf`POST /api/echo/${echo}/broadcasts/${id}/discard`, body: { day, sig } },
      ({ discarded }) => discarded === true,
    ),

  broadcastConfirm: (echo: string, id: string, token: string, sig: string) =>
    asked("broadcast", { to: pathOf`POST /api/echo/${echo}/broadcasts/${id}/confirm`, token, body: { sig } }),

  /** Asks for the order of a top-up. Never fails: a refusal has an "error", and without an answer there is nothing. */
  velmOrder:
    (velm: number): Asked<Answer | undefined> =>
    async (service) => {
      // Twelve seconds instead of the usual twenty. `exchange` is used directly because `asked`
      // would throw on a refusal.
      const asking = { to: "POST /api/pay/razorpay/order", body: { velm }, limit: 12_000 };
      const reply = await exchange(service, asking).catch(() => undefined);
      if (!reply) return undefined;
      // An empty body counts as an empty object, so that its status is still reported below. A
      // body that isn't JSON gives nothing, as if no answer had come.
      const value = reply.text === "" ? {} : orNone(() => reply.value);
      if (value === undefined) return undefined;
      const answer = asObject(value) ?? {};
      // An empty 502 becomes "http_502", and so does an empty 200 become "http_200", since there
      // is no order in it. Anything else is returned whatever its status, so callers must look for
      // "error" first.
      return Object.keys(answer).length === 0 ? { error: `http_${reply.status}` } : answer;
    },
};

/** Any other call, by its path. Paths are written with `pathOf`, since ids in them come from outside. */
export const openCalls = {
  // Parameters belong in `q`, since `checked` refuses a path with a "?" in it.
  v4Get: (path: string, { attune, q }: { attune?: string; q?: Record<string, string> } = {}) =>
    asked(
      "v4",
      { to: `GET ${checked(path)}`, token: attune, query: q ?? {}, limit: "paced" },
      (answer) => answer,
    ),

  // `limit` gathers the remaining options, so the key is absent unless given and the usual limit
  // then holds. An answer without an object comes out as an empty one.
  v4Post: (
    path: string,
    body: object,
    { attune, ok = [200, 201], ...limit }: { attune?: string; ok?: readonly number[]; limit?: "paced" } = {},
  ) =>
    asked(
      "v4",
      { to: `POST ${checked(path)}`, token: attune, body, ok, mayBeEmpty: true, ...limit },
      (answer) => answer,
    ),

  v4Delete: (path: string, body: object, attune?: string) =>
    asked("v4", { to: `DELETE ${checked(path)}`, token: attune, body }),
};

/** Nothing that `pathOf` has written can lead elsewhere. */
function checked(path: string): string {
  // The first pattern wants a leading slash and no empty segment, so "/api//x" and "/api/" fail.
  // The second refuses "." and "..", which an address resolves: "/api/echo/../pay" would arrive as
  // "/api/pay".
  if (!/^(\/[^/?#\s]+)+$/.test(path) || /\/\.{1,2}(\/|$)/.test(path))
    throw new Error("a path that leads elsewhere");
  return path;
}
