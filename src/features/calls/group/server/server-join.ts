import { sha256 } from "@noble/hashes/sha2.js";
import { bytesToHex, utf8ToBytes } from "@noble/hashes/utils.js";
import { asObject } from "#core/json.ts";
import type { CallServerJoin } from "#platform/server-link.ts";

type Answer = Record<string, unknown> | undefined;

/** The ways by which a member gets into a room of the call server. */
export interface JoinPaths {
  ticketFetch(): Promise<Answer>;
  mint(address: string, ticket: string, room: string): Promise<Answer>;
  legacyJoin(room: string): Promise<Answer>;
  /** Told which of them led there. */
  pathNote(path: "ticket" | "legacy"): void;
}

/**
 * The relay hands out a ticket without learning for which room, and only the call server's own mint is told that. The older way
 * names the room to the relay.
 */
export async function callServerJoinBlind(
  room: string,
  { ticketFetch, mint, legacyJoin, pathNote }: JoinPaths,
): Promise<CallServerJoin | undefined> {
  const offered = readTicket(await ticketFetch());
  if (offered) {
    const token = (await mint(offered.mint, offered.ticket, room))?.token;
    if (typeof token === "string" && token) {
      pathNote("ticket");
      return { url: offered.url, token };
    }
  }
  const join = readCallServerJoin(await legacyJoin(room));
  if (join) pathNote("legacy");
  return join;
}

function readCallServerJoin(value: unknown): CallServerJoin | undefined {
  const { url, token } = asObject(value) ?? {};
  const isUsable = typeof url === "string" && url.startsWith("wss://") && typeof token === "string" && token;
  return isUsable ? { url, token } : undefined;
}

/** Everybody finds the same room without being told, and nobody can tell the call from it. */
export function callServerRoomFor(cid: string): string {
  return bytesToHex(sha256(utf8ToBytes(`velmura-gcall:${cid}`))).slice(0, 32);
}

/** Who makes the frame keys: the id that sorts first. */
export function callKeyholderOf(ids: readonly string[]): string | undefined {
  return ids.reduce<string | undefined>(
    (first, id) => (first === undefined || id < first ? id : first),
    undefined,
  );
}

/** Reads where the call server is, and what lets this device in. Both addresses must be of one host: the mint is the call server's own. */
function readTicket(answer: Answer): { mint: string; url: string; ticket: string } | undefined {
  const { mint, url, ticket } = answer ?? {};
  if (typeof mint !== "string" || typeof url !== "string" || typeof ticket !== "string") return undefined;
  if (!ticket.startsWith("t1.") || !URL.canParse(mint) || !URL.canParse(url)) return undefined;
  const from = new URL(mint);
  const to = new URL(url);
  const isSound = from.protocol === "https:" && to.protocol === "wss:" && from.hostname === to.hostname;
  return isSound ? { mint, url, ticket } : undefined;
}
