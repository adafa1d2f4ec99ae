import { readFileSync } from "node:fs";
import { appendFile, mkdir, readdir, readFile, rm } from "node:fs/promises";
import { type IncomingMessage, type RequestListener, request } from "node:http";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { basename, dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { emptyFolder } from "../folder.ts";
import { certificateIn } from "./backup-servers.ts";

/** Stands before a server, and gives the status with which it answers itself, or nothing where it lets the request pass. */
export type Front = (asked: IncomingMessage) => number | undefined | Promise<number | undefined>;

export function before(server: string, front: Front = () => undefined): RequestListener {
  return async (asked, response) => {
    const status = await front(asked);
    if (status) return void asked.resume().once("end", () => response.writeHead(status).end());
    const { headers, method, url } = asked;
    const passed = request(server + url, { method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(response);
    });
    passed.once("error", () => response.destroy());
    asked.pipe(passed);
  };
}

/** Has the server reached over TLS on this computer. Whoever trusts what is in this file accepts its certificate, and nobody else. */
export async function securely(server: string): Promise<{ url: string; certificate: string }> {
  const { cert, key } = await certificateIn(await emptyFolder());
  const proxy = createServer({ cert: readFileSync(cert), key: readFileSync(key) }, before(server));
  await new Promise<void>((resolve) => proxy.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    proxy.closeAllConnections();
    proxy.close();
  });
  return { url: `https://127.0.0.1:${(proxy.address() as AddressInfo).port}`, certificate: cert };
}

/** What servers do that people have, and the plain ones of the tests don't. */
export const habits: Record<string, () => Front> = {
  'refuses names that end in ".part"': () => refusing(/\.(file)?part$/, 400),
  "refuses hidden names": () => refusing(/^\./, 403),
  "can't make the folder in which all others lie":
    () =>
    ({ method, url }) =>
      method === "MKCOL" && url === "/" ? 500 : undefined,
  "looks at each new file for a while": () => {
    const answers = [503, 425, 423];
    return ({ method }) => (method === "MOVE" ? answers.shift() : undefined);
  },
};

function refusing(names: RegExp, status: number): Front {
  return ({ headers: { destination = "" }, url = "" }) =>
    [url, String(destination)].some((address) => names.test(basename(address))) ? status : undefined;
}

/** People type two slashes for one, and these servers don't mind. */
function pathIn(address: string): string {
  return address.replace(/^\/+/, "/");
}

/**
 * Nextcloud's and ownCloud's way with large files, before a plain server whose files lie in `folder`. A request may have 20 MB. Their user
 * "ana" signs in with another name.
 */
export async function nextcloud({ folder, url }: { folder: string; url: string }): Promise<RequestListener> {
  const [files, uploads] = ["/remote.php/dav/files/ana", "/remote.php/dav/uploads/ana"] as const;
  for (const made of [files, uploads]) await mkdir(join(folder, made), { recursive: true });
  const pass = before(url, async ({ headers, method, url: path = "" }) => {
    if (Number(headers["content-length"]) > 20_000_000) return 413;
    const parts = dirname(path);
    if (method !== "MOVE" || dirname(parts) !== uploads) return undefined;
    const to = pathIn(new URL(String(headers.destination), url).pathname);
    if (basename(path) !== ".file" || !to.startsWith(files)) return 403;
    const from = join(folder, parts);
    for (const part of (await readdir(from)).sort())
      await appendFile(join(folder, decodeURIComponent(to)), await readFile(join(from, part)));
    await rm(from, { recursive: true });
    return 201;
  });
  return (asked, response) => {
    asked.url &&= pathIn(asked.url);
    if (asked.url === "/ocs/v1.php/cloud/user?format=json")
      return void response.end(JSON.stringify({ ocs: { data: { id: "ana" } } }));
    // An older address of the same files, under which nothing else can be reached.
    const { headers } = asked;
    if (asked.url?.startsWith("/remote.php/webdav/")) {
      asked.url = asked.url.replace("/remote.php/webdav", files);
      headers.destination &&= String(headers.destination).replace("/remote.php/webdav", files);
    }
    pass(asked, response);
  };
}
