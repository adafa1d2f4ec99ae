import { existsSync, readdirSync, readFileSync } from "node:fs";
import { extname, join } from "node:path";
import { programFolder } from "#platform/node/threads/thread.ts";
import { Answer, type Calls } from "../server/requests/calls.ts";
import { Refusal } from "../server/requests/refusal.ts";

const types: Readonly<Record<string, string>> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".svg": "image/svg+xml",
};

/** Pages run what this relay serves, and speak to nobody else. WebAssembly is allowed for their cryptography. */
const policy = [
  "default-src 'none'",
  "script-src 'self' 'wasm-unsafe-eval'",
  "style-src 'self'",
  "img-src 'self' data:",
  "connect-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
  "require-trusted-types-for 'script'",
  "trusted-types 'none'",
].join("; ");

/**
 * Serves the relay's own pages, for people with a browser. They are held in memory: only what was built with the relay can be
 * asked for.
 */
export class PageFiles {
  #files: ReadonlyMap<string, Uint8Array> | undefined;

  readonly calls: Calls = {
    "GET /portal": () => this.#file("portal.html"),
    "GET /business.html": () => this.#file("business.html"),
    "GET /i": () => this.#file("invite.html"),
    "GET /support.html": () => this.#file("support.html"),
    "GET /get": () => this.#file("get.html"),
    "GET /download.html": () => this.#file("get.html"),
    "GET /pages/{file}": (call) => this.#file(call.part(0)),
  };

  #file(name: string): Answer {
    this.#files ??= builtFiles();
    const bytes = this.#files.get(name);
    if (!bytes) throw new Refusal(404, "not_found");
    return new Answer(200, [bytes], {
      "content-type": types[extname(name)] ?? "application/octet-stream",
      "content-security-policy": policy,
      "cache-control": "no-cache",
      "cross-origin-opener-policy": "same-origin",
      "cross-origin-resource-policy": "same-origin",
      // The relay has to learn a page's own origin.
      "referrer-policy": "same-origin",
      "x-content-type-options": "nosniff",
    });
  }
}

function builtFiles(): Map<string, Uint8Array> {
  const folder = join(programFolder, "dist/node/pages");
  const all = existsSync(folder) ? readdirSync(folder, { recursive: true, withFileTypes: true }) : [];
  const files = all.filter((entry) => entry.isFile());
  return new Map(files.map(({ name, parentPath }) => [name, readFileSync(join(parentPath, name))]));
}
