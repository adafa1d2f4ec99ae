import { randomBytes, timingSafeEqual } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { IncomingMessage, OutgoingHttpHeaders } from "node:http";
import type { Socket } from "node:net";
import { proofOf } from "#platform/bridge/wire.ts";

/**
 * Who may come in. Every program and web page on the computer can reach a loopback port, so a page shows a
 * ticket that works once, and from then on the secret of this start.
 */
export class Door {
  /** Each with whether other users of the computer can read it. */
  #tickets = new Map<string, boolean>();
  readonly secret = newSecret();

  /** A window that outlived an earlier start may come in with the secret of that one, once. */
  constructor(
    readonly port: number,
    private readonly earlier?: string,
  ) {
    if (earlier) this.#tickets.set(earlier, false);
  }

  get origin(): string {
    return `http://localhost:${this.port}`;
  }

  /** An address that lets one page in. Any user can read a command line, so one that goes there works for this user alone. */
  newAddress({ inCommandLine = false } = {}): string {
    const ticket = newSecret();
    this.#tickets.set(ticket, inCommandLine);
    return `${this.origin}/#${ticket}`;
  }

  /** One for each secret that a window of this host may have. */
  prove(challenge: string): Promise<string[]> {
    const secrets = this.earlier ? [this.secret, this.earlier] : [this.secret];
    return Promise.all(secrets.map((secret) => proofOf(secret, challenge)));
  }

  async trade(ticket: string, { socket }: IncomingMessage): Promise<string | undefined> {
    if (this.#tickets.get(ticket) && (await isOfOtherUser(socket))) return undefined;
    return this.#tickets.delete(ticket) ? this.secret : undefined;
  }

  knows(request: IncomingMessage): boolean {
    return bearer(request, this.secret);
  }

  /** Checks Host and Origin, against DNS rebinding and against requests that other sites may send without asking. */
  admits(request: IncomingMessage): boolean {
    const { host, origin } = request.headers;
    if (host !== `localhost:${this.port}`) return false;
    const reads = (request.method === "GET" || request.method === "HEAD") && !request.headers.upgrade;
    return origin === undefined ? reads : origin === this.origin;
  }
}

/**
 * Whether another user of this computer has opened the connection, as far as the system tells: only Linux does. Root may do anything
 * anyway, and is who passes on what comes from outside a container or a virtual machine.
 */
async function isOfOtherUser({ localPort = 0, remotePort = 0 }: Socket): Promise<boolean> {
  const end = (port: number) => `:${port.toString(16).toUpperCase().padStart(4, "0")}`;
  const read = (path: string) => readFile(path, "latin1").catch(() => "");
  const lines = `${await read("/proc/net/tcp")}${await read("/proc/net/tcp6")}`.split("\n");
  return lines.some((line) => {
    const [, from, to, , , , , user] = line.trim().split(/\s+/);
    const isIt = from?.endsWith(end(remotePort)) && to?.endsWith(end(localPort));
    return isIt && ![0, process.getuid?.()].includes(Number(user));
  });
}

export function newSecret(): string {
  return randomBytes(32).toString("base64url");
}

export function bearer(request: IncomingMessage, secret: string): boolean {
  return same(request.headers.authorization ?? "", `Bearer ${secret}`);
}

export function same(given: string, expected: string): boolean {
  const a = Buffer.from(given);
  const b = Buffer.from(expected);
  return a.length === b.length && timingSafeEqual(a, b);
}

/** The page runs what the host serves, and nothing else. WebAssembly is allowed for its cryptography. */
export function pageHeaders(port: number, dev: boolean): OutgoingHttpHeaders {
  const inline = dev ? " 'unsafe-inline'" : "";
  const policy = [
    "default-src 'none'",
    `script-src 'self' 'wasm-unsafe-eval'${inline}`,
    `style-src 'self'${inline}`,
    "img-src 'self' blob: data:",
    "media-src 'self' blob:",
    "font-src 'self'",
    "worker-src 'self'",
    `connect-src 'self' ws://localhost:${dev ? "*" : port}`,
    "manifest-src 'self'",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'none'",
  ];
  return {
    "content-security-policy": policy.join("; "),
    "cross-origin-opener-policy": "same-origin",
    ...everyAnswer,
  };
}

/**
 * A worker obeys the policy of its own file. The one for videos reads them from memory, and its encoder for sound starts a
 * further worker from there; the page may do neither.
 */
export function workerHeaders(path: string): OutgoingHttpHeaders {
  if (!/\/video-worker[\w-]*\.[jt]s(\?|$)/.test(path)) return {};
  const policy =
    "default-src 'none'; script-src 'self' 'wasm-unsafe-eval'; worker-src blob:; connect-src 'self' blob:";
  return { "content-security-policy": policy };
}

export const everyAnswer: OutgoingHttpHeaders = {
  "cross-origin-resource-policy": "same-origin",
  "referrer-policy": "no-referrer",
  "x-content-type-options": "nosniff",
};
