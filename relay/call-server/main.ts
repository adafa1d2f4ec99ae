import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import { WebSocketServer } from "ws";
import { minute } from "#core/durations.ts";
import { machineClock } from "#platform/node/machine-clock.ts";
import { urlOf } from "../server/requests/http.ts";
import { addressOf } from "../turn/peer-rules.ts";
import { type CallOrders, whoAsks } from "./call-process.ts";
import { Forwarder } from "./forwarder.ts";
import { readToken } from "./tokens.ts";

/** The description of a call with very many tracks. */
const largestMessage = 1_000_000;
/** The process ends beyond so many bytes. The limit of Node.js itself doesn't count what waits for slow guests. */
const mostMemory = 1_500_000_000;
/** How long it waits at its end, so that what its guests are told has left. */
const farewellMs = 300;

// The terminal and the system send these signals to the relay's whole group of processes. This one ends when the relay says so.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => {});

let forwarder: Forwarder | undefined;

process.once("disconnect", async () => {
  forwarder?.stop();
  await sleep(farewellMs);
  process.exit();
});

process.once("message", async ({ reached, key, limits }: CallOrders) => {
  const clock = machineClock((error) => console.error("call server: timer:", error));
  clock.every(1000, () => {
    if (process.memoryUsage.rss() < mostMemory) return;
    console.error("call server: out of memory");
    process.exit(1);
  });
  const calls = new Forwarder({ clock, limits });
  forwarder = calls;
  const look = async () => calls.moveTo(await addressOf(reached));
  clock.every(minute, () => look().catch(() => {}));
  // There may be no network yet.
  await look().catch((error) => console.error("call server:", error));
  const sockets = new WebSocketServer({
    noServer: true,
    maxPayload: largestMessage,
    perMessageDeflate: false,
    // Everybody else gets a turn between two messages.
    allowSynchronousEvents: false,
  });
  const door = createServer((_, response) => response.writeHead(404).end());
  door.on("upgrade", (request, raw, head) => {
    // A guest may be gone before it is answered.
    raw.on("error", () => {});
    const { searchParams } = urlOf(request);
    const grant = readToken(searchParams.get("access_token") ?? "", key, clock.now());
    // Whoever alone reached it, as from this machine, would be heard by nobody else there.
    if (grant && calls.isReachable)
      sockets.handleUpgrade(request, raw, head, (socket) => {
        calls.welcome(socket, grant, `${request.headers[whoAsks]}`, searchParams.has("reconnect"));
      });
    else raw.end("HTTP/1.1 401 Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n");
  });
  door.listen(0, "127.0.0.1", () => process.send?.((door.address() as AddressInfo).port));
});
