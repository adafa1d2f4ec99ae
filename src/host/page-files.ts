/*
 * Answers the browser's requests for the page, either from the built files or through Vite from
 * the sources. Both ways give a ServePage function and put the headers from door.ts on their
 * answers. The built way lists its files once and looks each request up in that list; the live way
 * leaves finding and sending to Vite.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { extname, join, sep } from "node:path";
import { programFolder } from "#platform/node/threads/thread.ts";
import { pageHeaders, workerHeaders } from "./door.ts";

/**
 * Keys are as extname gives them, with the dot. A file whose extension is missing here goes out as
 * text/plain.
 */
const types: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript; charset=utf-8",
  ".mjs": "text/javascript; charset=utf-8",
  ".css": "text/css; charset=utf-8",
  ".json": "application/json",
  ".webmanifest": "application/manifest+json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".webp": "image/webp",
  ".woff2": "font/woff2",
  ".wasm": "application/wasm",
  ".ogg": "audio/ogg",
  ".mp3": "audio/mpeg",
  ".wav": "audio/wav",
  ".txt": "text/plain; charset=utf-8",
};

export type ServePage = (request: IncomingMessage, response: ServerResponse) => void;

/** The built page. Only what was there at the start can be asked for. Tests find the kit beside it. */
export function builtPage(port: number, testing: boolean): ServePage {
  const kit = join(programFolder, "dist/kit");
  // Where both folders have the same path, the kit's file wins, since it comes later.
  const files = new Map([
    ...filesIn(join(programFolder, "dist/page")),
    ...(testing && existsSync(kit) ? filesIn(kit) : []),
  ]);
  return (request, response) => {
    // The host is only a base for parsing; a query is dropped before the lookup.
    const asked = new URL(request.url ?? "/", "http://localhost").pathname;
    const name = { "/": "/index.html", "/kit": "/kit.html" }[asked] ?? asked;
    const path = files.get(name);
    // Read anew for each request, so changed content shows up but a new name doesn't. An empty
    // file is still a Buffer, and so answers 200.
    const body = path && readFileSync(path);
    // Whatever is under /assets/ is kept for a year without asking again, so its content must not
    // change under the same name. The rest is checked with the host each time.
    const named = name.startsWith("/assets/") ? "max-age=31536000, immutable" : "no-cache";
    response.writeHead(body ? 200 : 404, {
      ...pageHeaders(port, false),
      ...workerHeaders(name),
      "content-type": (body && types[extname(name)]) ?? "text/plain",
      "cache-control": body ? named : "no-store",
    });
    response.end(request.method === "HEAD" ? undefined : (body ?? "There is nothing here."));
  };
}

function filesIn(folder: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
    // With the folder /p/dist/page, /p/dist/page/assets/a.js becomes /assets/a.js, the form in
    // which a request names it. Source maps are left out and so answer 404.
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile() && extname(path) !== ".map")
      files.set(path.slice(folder.length).split(sep).join("/"), path);
  }
  return files;
}

/** The page from its sources, changed in place while one works on it. */
export async function livePage(port: number): Promise<ServePage> {
  // Imported here, so that Vite is loaded only when the live page is wanted.
  const { createServer } = await import("vite");
  // Vite's reload connection needs a port of its own: 9472 for a host at 8472.
  const hmr = { host: "localhost", port: port + 1000 };
  const vite = await createServer({ root: programFolder, server: { middlewareMode: true, hmr } });
  return (request, response) => {
    const headers = { ...pageHeaders(port, true), ...workerHeaders(request.url ?? "") };
    // Set before Vite gets the request, as it sends the response itself. setHeader throws on
    // undefined, hence the empty string.
    for (const [name, value] of Object.entries(headers)) response.setHeader(name, value ?? "");
    vite.middlewares(request, response);
  };
}
