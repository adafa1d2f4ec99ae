/*
 * Runs the HTTP client against a real server on the loopback interface, covering bodies, time
 * limits, kept connections, errors and WebSockets. `serve` starts both for a test and clears them
 * away afterwards. Requests go to a made-up host name that the dialler's table leads to the
 * server's port. Time limits run on a test clock, so a test first starts its requests and then
 * moves the clock to make them late.
 */
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer } from "ws";
import { TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { Desktop } from "../desktop/desktop.ts";
import { NodeFiles } from "../files/files.ts";
import { NodeHttp } from "./http.ts";
import { NodeNet } from "./net.ts";

async function serve(answer: RequestListener) {
  const server = createServer(answer);
  // Port 0 lets the system choose a free one. The table below needs it, so the server must listen
  // first.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const clock = new TestClock();
  const files = new NodeFiles(await emptyFolder());
  await files.prepare();
  const { machine } = Desktop.within(files.root);
  const net = new NodeNet(clock, { "relay.invalid": { address: "127.0.0.1", port } }, files, machine);
  const http = new NodeHttp({ clock, files, net });
  onTestFinished(async () => {
    await http.close();
    net.stop();
    server.closeAllConnections();
    server.close();
  });
  return { server, clock, files, net, http, url: "http://relay.invalid" };
}

test("a large body goes out from a file and comes back into one", async () => {
  const { files, http, url } = await serve((request, response) => request.pipe(response));
  const from = `${files.documents}/from`;
  const to = `${files.documents}/to`;
  await files.write(from, new Uint8Array(300_000).fill(7));
  const sent: number[] = [];
  const answer = await http.send({
    method: "POST",
    url,
    file: { path: from, from: 100_000 },
    onSent: (bytes) => sent.push(bytes),
  });
  expect(await answer.save(to)).toBe(200_000);
  // Three full pieces of 65,536 bytes make 196,608; the last has the 3,392 that remain of 200,000.
  expect(sent).toEqual([65_536, 131_072, 196_608, 200_000]);
  expect(Buffer.compare(await files.read(to), Buffer.alloc(200_000, 7))).toBe(0);

  const long = await http.send({ method: "POST", url, file: { path: from } });
  // The echoed answer has no content-length, so the limit takes effect by the bytes counted as
  // they arrive.
  await expect(long.bytes({ most: 1000 })).rejects.toMatchObject({ code: "too-long" });
});

test("each wait has its own limit, and a caller may give up", async () => {
  const { clock, http, url } = await serve((request, response) => {
    if (request.url === "/half") response.write("half");
  });
  const limits = { answer: 5000, silence: 2000 };
  const stop = new AbortController();
  const none = http.send({ method: "GET", url, limits });
  const left = http.send({ method: "GET", url, signal: stop.signal });
  const half = await http.send({ method: "GET", url: `${url}/half`, limits });
  const body = half.bytes();
  // The handlers must be in place before the clock moves, or a rejection would count as unhandled.
  // At 5000 the first has had no answer, the second no more body for over 2000, and the third,
  // without limits, waits until it is aborted.
  const outcomes = Promise.allSettled([none, body, left]);
  await clock.skip(5000);
  stop.abort();
  expect((await outcomes).map((one) => one.status === "rejected" && one.reason.code)).toEqual([
    "timeout",
    "timeout",
    "aborted",
  ]);

  // This dialler never connects, so only the limit of 1000 or the closing of the client can end a
  // request.
  const nowhere = await http.client({ dial: () => new Promise(() => {}) });
  const late = nowhere.send({ method: "GET", url, limits: { connect: 1000 } }).catch((error) => error.code);
  const open = nowhere.send({ method: "GET", url }).catch((error) => error.code);
  await clock.skip(1000);
  expect(await late).toBe("timeout");
  await nowhere.close();
  expect(await open).toBe("gone");
  await expect(nowhere.send({ method: "GET", url })).rejects.toMatchObject({ code: "gone" });
});

test("a connection that was kept too long costs no request, unless that could be done twice", async () => {
  const used = new WeakSet<object>();
  const { http, url } = await serve(({ socket }, response) => {
    // A connection's second request is cut off. The repeated GETs and the PUT thus fail once on
    // the kept connection and succeed on a new one, while the POST is given up, as the server may
    // already have acted on it.
    if (used.has(socket)) socket.destroy();
    used.add(socket);
    response.end("done");
  });
  const ask = async (method: string) => (await http.send({ method, url })).bytes();
  for (let count = 0; count < 3; count++) expect(await ask("GET")).toHaveLength(4);
  expect(await ask("PUT")).toHaveLength(4);
  await expect(ask("POST")).rejects.toMatchObject({ code: "reset" });
});

test("connections that died without a word cost one request, and not one each", async () => {
  const kept = new WeakSet<object>();
  let dead = false;
  const { clock, http, url } = await serve(({ socket }, response) => {
    if (dead && kept.has(socket)) return;
    kept.add(socket);
    response.end("done");
  });
  const ask = async () => (await http.send({ method: "GET", url, limits: { answer: 5000 } })).bytes();
  // Sent together, they need three connections, which are then kept. The late request uses one of
  // them; its time-out must close the other two, or the last request would hang on one as well.
  await Promise.all([ask(), ask(), ask()]);
  dead = true;
  const late = ask().catch((error) => error.code);
  await clock.skip(5000);
  expect(await late).toBe("timeout");
  expect(await ask()).toHaveLength(4);
});

test("an upload ends with its answer, also when nobody read the whole of it", async () => {
  let end = () => {};
  const ended = new Promise<void>((resolve) => {
    end = resolve;
  });
  const { server, http, url } = await serve(({ socket }, response) => {
    socket.once("close", end);
    response.writeHead(413).end("too much");
  });
  // With 0 the server doesn't close idle connections by itself, so `ended` shows that the client
  // hung up on the unread upload.
  server.keepAliveTimeout = 0;
  const answer = await http.send({ method: "POST", url, body: new Uint8Array(50_000_000) });
  expect([answer.status, await answer.bytes()]).toEqual([413, new Uint8Array(Buffer.from("too much"))]);
  await ended;
});

test("errors carry the words by which the network is judged", async () => {
  const { http, url } = await serve((request) => {
    if (request.url === "/upgrade")
      request.socket.end("HTTP/1.1 101 Switching\r\nConnection: upgrade\r\nUpgrade: x\r\n\r\n");
    else request.socket.destroy();
  });
  const get = (address: string) => http.send({ method: "GET", url: address });
  await expect(get(url)).rejects.toThrow(/connection reset/);
  await expect(get("http://nowhere.invalid")).rejects.toThrow(/failed host lookup/);
  await expect(get("http://127.0.0.1:1")).rejects.toThrow(/connection refused/);
  await expect(get(`${url}/upgrade`)).rejects.toThrow("nobody asked for");
  await expect(get("file:///etc/passwd")).rejects.toThrow("not an address of the web");
});

test("a WebSocket over one's own dialler keeps its order and tells why it was refused", async () => {
  const { server, http, net, url } = await serve((_, response) => response.end());
  const sockets = new WebSocketServer({ noServer: true });
  server.on("upgrade", (request, socket, head) => {
    if (request.url === "/no") socket.end("HTTP/1.1 401 Unauthorized\r\n\r\n");
    else
      sockets.handleUpgrade(request, socket, head, (open) => {
        // Sent right at the handshake, to show that a message that comes so early isn't lost.
        open.send("first");
        open.on("message", (data, binary) => open.send(data, { binary }));
      });
  });
  const dialled: string[] = [];
  const client = await http.client({
    dial: (to) => {
      dialled.push(`${to.host}:${to.port}`);
      return net.dial(to);
    },
  });
  const seen: unknown[] = [];
  const socketUrl = url.replace("http", "ws");
  const opened = await client.webSocket({
    url: socketUrl,
    // `push` gives the new length, so the third message closes the socket. `opened` is set by
    // then, as no message comes before the caller has the socket.
    onMessage: (data) => seen.push(data) === 3 && opened.close(1000),
  });
  await opened.send("second");
  await opened.send(new Uint8Array([3]));
  expect(await opened.closed()).toEqual({ code: 1000, reason: "" });
  expect(seen).toEqual(["first", "second", new Uint8Array([3])]);
  // The dialler is asked with the URL's default port; the table's port is put in only by
  // `net.dial`.
  expect(dialled).toEqual(["relay.invalid:80"]);

  // Whoever reads slowly isn't flooded, and misses nothing.
  const read: number[] = [];
  // Handlers under way at the same time. The server's "first" and 49 echoes make 50 messages, yet
  // fewer than 20 may be in hand at once.
  let reading = 0;
  const slow = await client.webSocket({
    url: socketUrl,
    onMessage: async () => {
      read.push(++reading);
      await new Promise(setImmediate);
      reading--;
    },
  });
  const page = "x".repeat(20_000);
  for (let count = 1; count < 50; count++) slow.send(page);
  while (read.length < 50) await new Promise(setImmediate);
  expect(Math.max(...read)).toBeLessThan(20);
  await slow.close(1000);

  // On a slow line, a long message shows that it is coming.
  const told: (number | "part")[] = [];
  const long = await client.webSocket({
    url: socketUrl,
    onMessage: (data) => told.push(data.length),
    onPart: () => told.push("part"),
  });
  await long.send("x".repeat(1_000_000));
  while (!told.includes(1_000_000)) await new Promise(setImmediate);
  // "first" has 5 characters and is too short to be told as a part; the long message must then
  // show parts before it is complete.
  expect([told[0], told[1]]).toEqual([5, "part"]);
  await long.close(1000);

  const refused = client.webSocket({ url: `${socketUrl}/no`, onMessage: () => {} });
  await expect(refused).rejects.toMatchObject({
    status: 401,
    message: expect.stringMatching(/not upgraded to websocket.*status code: 401/),
  });
});
