import { createServer, type RequestListener, type Server } from "node:http";
import { createServer as createSecureServer } from "node:https";
import type { AddressInfo } from "node:net";
import { onTestFinished } from "vitest";
import type { DiallerTable } from "#build";

/** A server of the test's own on this computer. It ends with the test. */
export async function serve(answer: RequestListener): Promise<{ server: Server; url: string }> {
  const server = createServer(answer);
  return { server, url: `http://127.0.0.1:${await listen(server)}` };
}

/** One that leaves all requests unanswered as long as it `hangs`, and refuses them afterwards. */
export async function serveNobody(): Promise<{ url: string; asked: number; hangs: boolean }> {
  const server = { url: "", asked: 0, hangs: true };
  const { url } = await serve((_, response) => {
    server.asked++;
    if (!server.hangs) response.writeHead(503).end();
  });
  return Object.assign(server, { url });
}

/** A server under a public name and with TLS. A phone finds it when its build has the `dialler`. */
export async function servePublic(
  answer: RequestListener,
  host = "relay.velmura.invalid",
): Promise<{ server: Server; url: string; dialler: DiallerTable }> {
  const server = createSecureServer({ key, cert: certificate }, answer);
  const port = await listen(server);
  return {
    server,
    url: `https://${host}`,
    dialler: { [host]: { address: "127.0.0.1", port, ca: certificate } },
  };
}

async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}

/** For velmura.invalid and the names right below it. Nobody but the tests trusts it. */
const certificate = `-----BEGIN CERTIFICATE-----
MIIBgTCCASigAwIBAgIBATAKBggqhkjOPQQDAjAYMRYwFAYDVQQDDA1WZWxtdXJh
IHRlc3RzMCAXDTIwMDEwMTAwMDAwMFoYDzIxMjAwMTAxMDAwMDAwWjAYMRYwFAYD
VQQDDA1WZWxtdXJhIHRlc3RzMFkwEwYHKoZIzj0CAQYIKoZIzj0DAQcDQgAEv43s
jumTgp5l9DzDG8ZcOgoV7NzX8TR9tMzESEx+wf5VkNYc7IjiIZpJZlh6zhDhOSSN
ZgZfyA/VKfFUsnaFTqNhMF8wDwYDVR0TAQH/BAUwAwEB/zAtBgNVHREEJjAkgg92
ZWxtdXJhLmludmFsaWSCESoudmVsbXVyYS5pbnZhbGlkMB0GA1UdDgQWBBTTCNTU
+6lcsEbKiHrVtIa5sS9vzzAKBggqhkjOPQQDAgNHADBEAiAsRZKjIbyF/2IKstV/
nchkGgcQ+kmW73/DkZPmVgsW9wIgOPZtPl+Lcnka+okop8LKhhPG6b9d009tT9yv
DLAawXg=
-----END CERTIFICATE-----`;

const key = `-----BEGIN PRIVATE KEY-----
MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgMAOvfmJsy19ZNwde
LN2W8E5/4d5fPneA6jDvlQqQKg+hRANCAAS/jeyO6ZOCnmX0PMMbxlw6ChXs3Nfx
NH20zMRITH7B/lWQ1hzsiOIhmklmWHrOEOE5JI1mBl/ID9Up8VSydoVO
-----END PRIVATE KEY-----`;
