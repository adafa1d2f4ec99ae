import { createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { minute } from "#core/durations.ts";
import { readJsonObject } from "#core/json.ts";

const ticketLife = minute;
/** Joining takes a moment; a client that comes back later asks for a new one. */
const tokenLife = 5 * minute;

/** What signs the room tokens. The name travels in them, and tells a server which secret to check them with. */
export interface TokenKey {
  readonly name: string;
  readonly secret: string;
}

export interface Grant {
  readonly room: string;
  readonly identity: string;
}

export function isRoom(room: string): boolean {
  return /^[0-9a-f]{32}$/.test(room);
}

/**
 * A ticket says that some account of this relay may enter one room, and neither which account nor which room. So whoever
 * sees rooms can't tell who is in them. They end with the relay's process, like the list of those that were used.
 */
export class Tickets {
  readonly #key = randomBytes(32);
  readonly #used = new Map<string, number>();

  issue(now: number): string {
    const content = `${(now + ticketLife).toString(36)}-${randomBytes(16).toString("hex")}`;
    return `t1.${content}.${this.#sign(content)}`;
  }

  /** Whether it is genuine and fresh, and wasn't used before. */
  redeem(ticket: string, now: number): boolean {
    const [version, content = "", signature = "", ...rest] = ticket.split(".");
    if (version !== "t1" || rest.length > 0 || !same(signature, this.#sign(content))) return false;
    for (const [old, until] of this.#used) if (until <= now) this.#used.delete(old);
    const until = Number.parseInt(content, 36);
    if (until <= now || this.#used.has(content)) return false;
    this.#used.set(content, until);
    return true;
  }

  #sign(content: string): string {
    return createHmac("sha256", this.#key).update(content).digest("hex");
  }
}

/** A token that lets a guest with a name of its own into one room, in the form that LiveKit servers read. */
export function tokenFor(room: string, { name, secret }: TokenKey, now: number): string {
  const seconds = Math.floor(now / 1000);
  const claims = {
    iss: name,
    sub: randomBytes(12).toString("hex"),
    nbf: seconds - 60,
    exp: seconds + tokenLife / 1000,
    video: { room, roomJoin: true, canPublish: true, canSubscribe: true, canPublishData: false },
  };
  const content = [{ alg: "HS256", typ: "JWT" }, claims]
    .map((part) => Buffer.from(JSON.stringify(part)).toString("base64url"))
    .join(".");
  return `${content}.${signToken(content, secret)}`;
}

/** Nothing unless it was signed with this key and still holds. */
export function readToken(token: string, { secret }: TokenKey, now: number): Grant | undefined {
  const [head = "", body = "", signature = ""] = token.split(".");
  if (!same(signature, signToken(`${head}.${body}`, secret))) return undefined;
  const claims = readJsonObject(Buffer.from(body, "base64url").toString());
  const { room } = (claims?.video ?? {}) as { room?: unknown };
  if (typeof claims?.exp !== "number" || claims.exp * 1000 <= now) return undefined;
  return typeof room === "string" && typeof claims.sub === "string"
    ? { room, identity: claims.sub }
    : undefined;
}

function signToken(content: string, secret: string): string {
  return createHmac("sha256", secret).update(content).digest("base64url");
}

function same(given: string, expected: string): boolean {
  const a = Buffer.from(given);
  const b = Buffer.from(expected);
  return a.length === b.length && timingSafeEqual(a, b);
}
