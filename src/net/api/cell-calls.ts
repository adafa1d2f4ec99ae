import type { Build } from "#build";
import { asObject, asObjects } from "#core/json.ts";
import { logError } from "#platform/log-error.ts";
import type { Reply } from "../exchange.ts";
import { call, isDone, type Operation, orElse, type RelayParts } from "./call.ts";

/** The most hosts that are kept, and the most addresses of each: they are written with the settings at each change. */
const mostFrontends = 16;
const longestHost = 253;
const longestAddress = 45;

/** Where an account's data lies. */
export type DataRegion = "eu" | "in";

/** The relay that is to have a new account, or why none was named. */
export interface Placement {
  cellId?: string;
  endpoint?: string;
  why: string;
}

/** Which relay an account belongs to, and how that is reached. */
export const cellCalls = {
  dataRegion: () =>
    call({ to: "GET /api/account/data_region", as: "account", limit: 8000, read: regionIf(200) }),

  /** Gives the region in force, which is another one when the account had one already. */
  tagDataRegion: (region: DataRegion) =>
    call({
      to: "PUT /api/account/data_region",
      as: "account",
      body: { region },
      limit: 8000,
      read: regionIf(200, 409),
    }),

  /** The region that suits whoever asks. */
  acdRegion: () =>
    orElse(
      call(({ build }) => ({
        to: `GET https://${build.hosts.directory}/api/acd/region`,
        limit: 8000,
        read: regionIf(200),
      })),
      undefined,
    ),

  /** Asks which relay is to have a new account. */
  acdBootstrap: (): Operation<Placement> =>
    orElse(
      call((relay) => ({
        to: `GET https://${relay.build.hosts.directory}/api/acd/bootstrap`,
        limit: 8000,
        read: (reply) => (reply.status === 200 ? acdParse(relay, reply) : { why: `http_${reply.status}` }),
      })),
      { why: "unreachable" },
    ),

  /** The relay's front ends: the addresses of each by its host. */
  frontends: () => orElse(call({ to: "GET /api/frontends", limit: 6000, read: readFrontends }), undefined),

  /** Whether the relay answers. */
  health: () => orElse(call({ to: "GET /api/health", limit: 6000, read: isDone }), false),
};

/** The one host that may be named for a cell. */
export function acdEndpointFor({ hosts }: Pick<Build, "hosts">, cellId: string): string {
  return hosts.cell.replace("{}", cellId);
}

/** The cell whose relay this is. None for a relay of somebody's own. */
export function cellOf({ hosts }: Pick<Build, "hosts">, relayUrl: string): string | undefined {
  const [before = "", after = ""] = hosts.cell.split("{}");
  const host = URL.canParse(relayUrl) ? new URL(relayUrl).host : "";
  const isCell = host.startsWith(before) && host.endsWith(after);
  return isCell ? host.slice(before.length, -after.length) : undefined;
}

/** Accepts only the known host of a cell, so that the directory can't send an account to a foreign relay. */
function acdParse({ build, log }: RelayParts, reply: Reply): Placement {
  try {
    const { cell_id: cellId, endpoint } = asObject(reply.value) ?? {};
    if (typeof cellId !== "string" || typeof endpoint !== "string") return { why: "bad_answer" };
    if (!/^cell[1-9]\d{0,3}$/.test(cellId)) return { why: "bad_answer" };
    const host = endpoint.trim().toLowerCase();
    if (host !== acdEndpointFor(build, cellId)) return { why: "refused_host" };
    return { cellId, endpoint: host, why: "ok" };
  } catch (error) {
    logError(log, "relay_api", error);
    return { why: "bad_answer" };
  }
}

function regionIf(...codes: number[]): (reply: Reply) => DataRegion | undefined {
  return ({ status, json }) => {
    const region = json?.region;
    return codes.includes(status) && (region === "eu" || region === "in") ? region : undefined;
  };
}

function isShort(value: unknown, longest: number): value is string {
  return typeof value === "string" && value !== "" && value.length <= longest;
}

function readFrontends(reply: Reply): Map<string, string[]> | undefined {
  if (reply.status !== 200) return undefined;
  const named = asObjects(reply.fields.listOrNone("frontends"));
  const frontends = fewFrontends(named.map(({ host, ips }) => [host, ips]));
  return frontends.size > 0 ? frontends : undefined;
}

function fewFrontends(named: Iterable<readonly [host: unknown, ips: unknown]>): Map<string, string[]> {
  const frontends = new Map<string, string[]>();
  for (const [host, ips] of named) {
    const addresses = Array.isArray(ips) ? ips.filter((ip) => isShort(ip, longestAddress)) : [];
    if (!isShort(host, longestHost) || addresses.length === 0) continue;
    frontends.set(host, addresses.slice(0, mostFrontends));
    if (frontends.size === mostFrontends) break;
  }
  return frontends;
}
