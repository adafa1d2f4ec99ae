/*
 * Starts a relay for each test and loads it from made-up addresses, to see who waits, who loses a
 * connection and who is refused. `relayAlone` takes limits, often small ones that are soon used
 * up; `device` gives a client at an address, and some raw connections name theirs in
 * `x-forwarded-for`. Some tests change a limit through `relay.test.limits` while the relay runs,
 * for instance to let held work end. A wait for `close` has no bound of its own, so a connection
 * that wrongly stays open shows as a test that times out.
 */
import { once } from "node:events";
import { readdirSync } from "node:fs";
import { type IncomingMessage, request } from "node:http";
import { connect } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { Line } from "#test/plain/plain-line.ts";
import { relayAlone } from "#test/relay.ts";

/**
 * An IPv4 address is a line by itself. `quiet` is in the network 2001:db8:1::, so it shares
 * nothing with `busy` or with the 2001:db8:9:: addresses below.
 */
const busy = "192.0.2.1";
const quiet = "2001:db8:1:2::3";

test.each([
  ["a line", () => busy],
  ["somebody with a whole network of lines", (count: number) => `2001:db8:9:${count}::1`],
])("%s that keeps the relay busy waits, and loses nothing", async (_, addressOf) => {
  const { device, relay } = await relayAlone({ lineThreadMs: 10 });
  const lanes = await Promise.all(Array.from({ length: 10 }, (_, count) => device(addressOf(count)).lane()));
  const other = device(quiet);
  await other.call("GET /api/health");
  let answered = 0;
  const slow = { values: Array(40_000).fill({}) };
  const asked = lanes.flatMap((lane) =>
    [1, 2, 3].map(() => lane.push("heartbeat", slow, "phoenix").then(() => answered++)),
  );
  for (let count = 0; count < 10; count++) await other.call("GET /api/health");
  // Ten calls, one after another, were answered before ten of the 30 heartbeats: the flood waits,
  // and the other line doesn't.
  expect(answered).toBeLessThan(10);
  // The larger share lets the rest through. All 30 promises have to be fulfilled, so a dropped
  // heartbeat would show here.
  relay.test.limits.lineThreadMs = 1000;
  await Promise.all(asked);
});

// All 20 lines are in 2001:db8:9::, so this network has every connected line and its `Debt` is
// given 1000 instead of 1.5 × 10 = 15.
test("people of one network have the whole relay while nobody else is there", async () => {
  const { device } = await relayAlone({ lineThreadMs: 10 });
  const lanes = await Promise.all(
    Array.from({ length: 20 }, (_, count) => device(`2001:db8:9:${count}::1`).lane()),
  );
  const slow = { values: Array(40_000).fill({}) };
  const asked = Promise.all(lanes.map((lane) => lane.push("heartbeat", slow, "phoenix")));
  const longEnough = new Promise((resolve) => setTimeout(resolve, 3000));
  // The timer gives undefined, which has no length, so this fails unless all 20 answers come
  // within three seconds.
  expect(await Promise.race([asked, longEnough])).toHaveLength(20);
});

test("what a sleeping device says takes of its line's share too", async () => {
  const { device, relay } = await relayAlone({ lineThreadMs: 1 });
  // Somebody else has to be connected, or `isShared` is false for the sleeper's line and nothing
  // holds it back.
  await device(quiet).lane();
  const sleeper = await device().signUp();
  await sleeper.call("POST /api/push_token", { token: "theirs" });
  const socket = new WebSocket(`${relay.url}/push/websocket`, { headers: { "x-forwarded-for": busy } });
  onTestFinished(() => socket.terminate());
  await once(socket, "open");
  socket.send("theirs");
  for (let count = 0; count < 3000; count++) socket.send('{"k":"declined","cid":"none"}');
  // Frames are read in order, so no pong can come before the 3000 messages are read, and reading
  // pauses while a turn is waited for.
  socket.ping();
  const heard = once(socket, "pong");
  const longEnough = new Promise((resolve) => setTimeout(resolve, 1000));
  expect(await Promise.race([heard, longEnough])).toBeUndefined();
  relay.test.limits.lineThreadMs = 1000;
  await heard;
});

test("a file goes when its sender has gone before their line's turn", async () => {
  const { device, relay } = await relayAlone();
  await device(quiet).lane();
  const sender = await device(busy).signUp();
  const headers = { "x-forwarded-for": busy, authorization: `Bearer ${sender.token}` };
  const upload = request(`${relay.url}/api/blobs`, { method: "POST", headers });
  upload.on("error", () => {}).write("x");
  const kept = () => readdirSync(relay.blobs.files.folder);
  // The upload has to be under way before the limit drops to 0, or there would be no file to see
  // go.
  await expect.poll(kept).toHaveLength(1);
  relay.test.limits.lineThreadMs = 0;
  await new Promise<void>((sent) => upload.end(sent));
  await new Promise((resolve) => setTimeout(resolve, 100));
  // The whole body was sent and had time to arrive, so the sender goes while the work still waits
  // for its turn.
  upload.destroy();
  await expect.poll(kept).toEqual([]);
});

test("when the memory is full, the line that holds most of it loses connections, and nobody else", async () => {
  const { device, relay } = await relayAlone({ heldBytes: 3_000_000 });
  const newcomer = device();
  const headers = { "x-forwarded-for": quiet };
  const largest = request(`${relay.url}/api/register`, { method: "POST", headers });
  // JSON may begin with spaces, so this request holds memory now and can still be finished as a
  // valid one.
  largest.write(" ".repeat(900_000));
  const closed = Array.from({ length: 5 }, async () => {
    const socket = new WebSocket(`${relay.url}/sealed/websocket`, { headers: { "x-forwarded-for": busy } });
    // With `fin: false` no message becomes whole, so the 700,000 bytes go on counting. Once all
    // hold more than 3,000,000, this line has over 2,000,000 of them and `quiet` about 920,000, so
    // this line gives way although the other has the largest single connection.
    socket.on("error", () => {}).once("open", () => socket.send("x".repeat(700_000), { fin: false }));
    onTestFinished(() => socket.terminate());
    await once(socket, "close");
  });
  await Promise.any(closed);
  largest.end(JSON.stringify(newcomer.bundle()));
  const [answer]: IncomingMessage[] = await once(largest, "response");
  expect(answer?.statusCode).toBe(201);
});

test("when somebody's thousands of lines fill the memory, they lose connections, and neither whoever has two nor a neighbour", async () => {
  const { device, relay } = await relayAlone({ heldBytes: 5_000_000 });
  const neighbour = device("2001:db8:9:ffff::1");
  const lanes = [await device(quiet).lane(), await device(quiet).lane(), await neighbour.lane()];
  const lost = lanes.map(({ closed }) => closed.then(() => "lost"));
  // 300 connections of 20,000 bytes pass the limit of 5,000,000. One of these lines with two
  // weighs 40,000 and a hundredth of its network's 6,020,000, about 100,200 in all. The neighbour
  // weighs about 80,200, and `quiet` with its two about 40,400. Without that hundredth, `quiet`
  // would weigh as much as the flooding lines.
  const closed = Array.from({ length: 300 }, async (_, count) => {
    const headers = { "x-forwarded-for": `2001:db8:9:${count % 150}::1` };
    const socket = new WebSocket(`${relay.url}/sealed/websocket`, { headers }).on("error", () => {});
    onTestFinished(() => socket.terminate());
    await once(socket, "close");
  });
  await Promise.any(closed);
  const heard = lanes.map((lane) => lane.push("heartbeat", {}, "phoenix"));
  // A lost lane would give "lost", which has four characters, so the length of 3 also tells that
  // none was.
  expect(await Promise.race([...lost, Promise.all(heard)])).toHaveLength(3);
});

test("what is asked for behind an unread answer waits for it, and counts as memory", async () => {
  const { device, relay } = await relayAlone({ heldBytes: 3_000_000 });
  const { hostname, port } = new URL(relay.url);
  const socket = connect(Number(port), hostname).on("error", () => {});
  onTestFinished(() => void socket.destroy());
  const ask = (path: string) => `GET ${path} HTTP/1.1\r\nhost: relay\r\n\r\n`;
  const release = relay.test.holdRequests("/api/health");
  // `repeat` is for the second path alone: one held request with two behind it.
  socket.write(ask("/api/health") + ask("/api/corpus").repeat(2));
  await device(quiet).call("GET /api/pow");
  expect(relay.test.asked).not.toContain("/api/corpus");
  // Each request that waits behind an answer counts 10,000 bytes, so 500 more come to 5,000,000,
  // beyond the 3,000,000 allowed.
  socket.write(ask("/api/corpus").repeat(500));
  await once(socket.resume(), "close");
  release();
});

test("connections on which nobody ever finishes a request count as memory", async () => {
  const { relay } = await relayAlone({ heldBytes: 1_000_000 });
  const { hostname, port } = new URL(relay.url);
  // The header never ends, so there is no request to count. The 20,000 bytes for each open
  // connection are enough: 100 make 2,000,000, twice the limit.
  const closed = Array.from({ length: 100 }, async () => {
    const socket = connect(Number(port), hostname).on("error", () => {});
    onTestFinished(() => void socket.destroy());
    socket.resume().write("GET / HTTP/1.1\r\nhost:");
    await once(socket, "close");
  });
  await Promise.any(closed);
});

test("a frame that comes byte by byte counts as the memory that it takes", async () => {
  const { relay } = await relayAlone({ heldBytes: 300_000 });
  const { hostname, port } = new URL(relay.url);
  const socket = connect(Number(port), hostname)
    .on("error", () => {})
    .setNoDelay();
  onTestFinished(() => void socket.destroy());
  const key = "sec-websocket-version: 13\r\nsec-websocket-key: dGhlIHNhbXBsZSBub25jZQ==";
  socket.write(
    `GET /sealed/websocket HTTP/1.1\r\nhost: relay\r\nconnection: upgrade\r\nupgrade: websocket\r\n${key}\r\n\r\n`,
  );
  await once(socket, "data");
  socket.resume();
  // The beginning of a text with 15,000 bytes.
  socket.write(Buffer.from([0x81, 0xfe, 0x3a, 0x98, 0, 0, 0, 0]));
  // At most 10,000 of the 15,000 bytes are sent, so the frame never becomes whole. By their length
  // they would stay far below 300,000, but each part counts 350 more, so some 800 parts reach the
  // limit.
  for (let count = 0; count < 10_000 && !socket.destroyed; count++) {
    socket.write("x");
    // Together with `setNoDelay` this lets each byte go out by itself; bytes that arrive together
    // count as one part.
    await new Promise(setImmediate);
  }
  await expect.poll(() => socket.destroyed).toBe(true);
});

test("a frame in very many small pieces, which take far more memory than they count, ends its connection", async () => {
  const { relay } = await relayAlone();
  const socket = new WebSocket(`${relay.url}/sealed/websocket`).on("error", () => {});
  onTestFinished(() => socket.terminate());
  await once(socket, "open");
  // No piece is the last one, so no message is ever whole. The limits are the usual ones here, and
  // the connection has to end all the same.
  for (let count = 0; count < 1000; count++) socket.send("x", { fin: false });
  await once(socket, "close");
});

test("a device that sleeps with large messages ahead of it holds little of the memory", async () => {
  const { device } = await relayAlone({ heldBytes: 4_000_000 });
  const a = await device(quiet).signUp();
  const lane = await a.lane();
  const ciphertext = "x".repeat(900_000);
  // The 16 messages come to 14,400,000 bytes, far more than the 4,000,000 allowed. Unsent bytes
  // count through `writableLength`, so writing them all to a paused reader would cost it the
  // connection.
  for (let count = 0; count < 16; count++) await lane.push("sealed:send", { to: a.account.id, ciphertext });
  const line = await a.connect();
  line.pause();
  // Long enough for the relay to look at its memory, which it does every 200 ms, while nothing is
  // read.
  await new Promise((resolve) => setTimeout(resolve, 500));
  line.resume();
  expect(await line.hears("message:new", 16)).toHaveLength(16);
});

test("one line makes so many accounts and says so much that only matters now, whatever addresses it has", async () => {
  const { device } = await relayAlone({ accountsPerHour: 2, signsPerMinute: 3 });
  const statuses = [];
  for (const end of ["1", "2", "3"]) {
    const one = device(`2001:db8::${end}`);
    statuses.push((await one.call("POST /api/register", one.bundle())).status);
  }
  expect(statuses).toEqual([201, 201, 429]);

  const a = await device(quiet).signUp();
  const b = await device().signUp();
  const mine = await a.connect();
  const theirs = await b.connect();
  // Three of these use up the minute's share, so the fourth state is dropped, and so is the
  // ephemeral message from the same line below. The lasting message and the receipt still arrive.
  for (const state of ["1", "2", "3", "4"]) await mine.push("typing", { to: b.account.id, state });
  const lane = await a.lane();
  for (const more of [{ ephemeral: true }, {}])
    await lane.push("sealed:send", { to: b.account.id, ciphertext: `lasts: ${!more.ephemeral}`, ...more });
  expect((await theirs.hears("message:new")).map(({ ciphertext }) => ciphertext)).toEqual(["lasts: true"]);
  await mine.push("receipt", { to: b.account.id, id: "w1", kind: "read" });
  await theirs.hears("receipt");
  // Sent last, so hearing "own" right after "3" shows that "4" was dropped and isn't just late.
  await theirs.push("typing", { to: b.account.id, state: "own" });
  expect((await theirs.hears("typing", 4)).map(({ state }) => state)).toEqual(["1", "2", "3", "own"]);
});

test.each([
  [
    "is long before anybody has joined",
    false,
    JSON.stringify([null, "1", "phoenix", "x".repeat(16_000), {}]),
  ],
  ["has a long reference", true, JSON.stringify([null, "1".repeat(201), "phoenix", "heartbeat", {}])],
  ["has very many values", true, `[null, "1", "phoenix", "heartbeat", [${"{},".repeat(600_000)}{}]]`],
])("a frame ends its connection when it %s", async (_, joins, frame) => {
  const { relay } = await relayAlone();
  const lane = await Line.open(`${relay.url}/sealed/websocket`, "sealed:lobby");
  // The join is answered before the frame goes out, so the frame is judged as one from somebody
  // who has joined.
  if (joins) await lane.push("phx_join", {});
  lane.say(frame);
  await lane.closed;
});
