/*
 * Checks what a device hears on its push line while it isn't joined, what its calls do there, and
 * what a peek token shows. `sleeping` sets the scene for each test: ada is joined and writes,
 * while bea has only registered a push token. A test then opens lines with `listen`, moves the
 * relay's clock, and compares the frames that `said` returns. Pauses and expiries follow that
 * clock, so a test has to skip time before it expects what comes after one.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { hours, minutes, seconds } from "#test/clock.ts";
import { relayAlone } from "#test/relay.ts";
import type { Fields } from "../server/requests/calls.ts";

async function sleeping() {
  const { relay, clock, device } = await relayAlone();
  const [ada, bea] = await Promise.all([device().signUp(), device().signUp()]);
  const register = (who = bea, token = "bea's", device_id = who.id) =>
    who.call("POST /api/push_token", { platform: "android", token, device_id });
  expect((await register()).body).toEqual({ fcm: "ok" });
  const line = await ada.connect();
  const write = async (wake: string | null, marks = {}) => {
    // The marks come last, so a test can also replace the ciphertext with them.
    await line.push("message:send", { to: bea.account.id, ciphertext: "sealed", wake, ...marks });
    await clock.settle();
  };
  const listen = async (token?: string) => {
    const socket = new WebSocket(`${relay.url.replace("http", "ws")}/push/websocket`);
    onTestFinished(() => socket.terminate());
    const heard: string[] = [];
    // The envelope's id differs from message to message, so it is cut out: `{"k":"msg","id":"17"}`
    // is kept as `{"k":"msg"}`.
    socket.on("message", (frame) => heard.push(String(frame).replace(/,"id":"\d+"/, "")));
    // This listens before the socket opens, so that a close right after the token isn't missed.
    const closed = once(socket, "close").then(([code]) => code);
    await once(socket, "open");
    if (token) socket.send(token);
    /** All that the relay has said so far. */
    const said = async () => {
      // Frames keep their order, so the first pong shows that the relay has received what this
      // socket sent before. The second comes after anything that the relay said while the store
      // was writing.
      socket.ping();
      await once(socket, "pong");
      await relay.store.onDisk();
      socket.ping();
      await once(socket, "pong");
      // This is the live array and not a copy: it grows with later frames, and a test may empty
      // it.
      return heard;
    };
    const say = async (word: Fields) => {
      socket.send(JSON.stringify(word));
      await said();
    };
    const close = async () => {
      socket.close();
      await closed;
    };
    return { close, closed, heard, said, say };
  };
  return { ada, bea, clock, listen, register, write };
}

const wake = '{"k":"msg"}';

test("a device that isn't joined hears of messages alone, at most once in ten seconds, and again on a new line", async () => {
  const { bea, clock, listen, write } = await sleeping();
  for (const other of ["none", null]) await write(other);
  const first = await listen("bea's");
  await write("none");
  expect(await first.said()).toEqual([]);
  await write("msg");
  // This one falls within the ten seconds after the first, so it adds no frame.
  await write("msg");
  expect(await first.said()).toEqual([wake]);
  await clock.skip(seconds(10));
  await write("msg");
  expect(await first.said()).toEqual([wake, wake]);

  // A new line is told at once of what still waits, even within the pause of the old one, which is
  // closed in its favour.
  const second = await listen("bea's");
  expect(await second.said()).toEqual([wake]);
  await first.closed;

  // With the pause over, the silence below can only come from bea being joined.
  await clock.skip(seconds(10));
  const queue = await bea.connect();
  await write("msg");
  expect(await second.said()).toEqual([wake]);
  // It never said that it has them.
  await queue.break();
  await expect.poll(() => second.heard).toEqual([wake, wake]);
});

test("nobody listens with an unknown or removed token, with none, or for another's device", async () => {
  const { ada, bea, clock, listen, register, write } = await sleeping();
  expect((await register(ada, "ada's", bea.id)).status).toBe(403);
  expect(await (await listen("ada's")).closed).toBe(1008);

  const line = await listen("bea's");
  // The account is taken from the caller, so ada's request finds no row for bea's device, and
  // bea's token goes on working.
  await ada.call(`DELETE /api/push_token/android?device_id=${encodeURIComponent(bea.id)}`);
  await write("msg");
  expect(await line.said()).toEqual([wake]);
  await bea.call("DELETE /api/push_token/android");
  await clock.skip(seconds(10));
  await write("msg");
  expect([await line.closed, line.heard]).toEqual([1008, [wake]]);

  const tooLarge = 1009;
  expect(await (await listen("x".repeat(2000))).closed).toBe(tooLarge);

  // A line that never says its token is closed within a minute.
  const silent = await listen();
  await clock.skip(minutes(1));
  await silent.closed;
});

const one = "1".repeat(16);
const two = "2".repeat(16);
const ring = (cid: string) => JSON.stringify({ k: "ring", cid });
const missed = (cid: string) => JSON.stringify({ k: "ring_end", cid, missed: true });

test("only an offer rings, a second one after the pause, and only a ring that was said is ended", async () => {
  const { clock, listen, write } = await sleeping();
  const line = await listen("bea's");
  // None of these three may be heard: a call message that is no offer, an offer whose id is
  // malformed, and the end of a ring that was never said.
  await write("call");
  await write("call", { ring: true, cid: "<b>not an id</b>" });
  await write("call", { ring_end: true, cid: "3".repeat(16) });
  expect(await line.said()).toEqual([]);

  await write("call", { ring: true, cid: one });
  await write("call", { ring_end: true, cid: one });
  await write("call", { ring_end: true, cid: one });
  // This offer comes within the pause that the first ring began. It is held back and not dropped,
  // so it rings once ten seconds have passed.
  await write("call", { ring: true, cid: two });
  expect(await line.said()).toEqual([ring(one), missed(one)]);
  await clock.skip(seconds(10));
  expect(await line.said()).toEqual([ring(one), missed(one), ring(two)]);
});

test("a new line hears of a call that still rings, and of one whose end, or whose whole ring, no line has heard", async () => {
  const { clock, listen, write } = await sleeping();
  await write("call", { ring: true, cid: one });
  const first = await listen("bea's");
  expect(await first.said()).toEqual([ring(one)]);
  await first.close();
  // No line is open now, so the end has to wait for the next one.
  await write("call", { ring_end: true, cid: one });
  const second = await listen("bea's");
  expect(await second.said()).toEqual([missed(one)]);
  await second.close();

  await write("call", { ring: true, cid: two });
  // The second call has no end of its own, but after 45 seconds its ring counts as missed. The end
  // of the first is said again, because each new line is told afresh.
  await clock.skip(seconds(45));
  expect(await (await listen("bea's")).said()).toEqual([missed(two), missed(one)]);
  await clock.skip(hours(24));
  expect(await (await listen("bea's")).said(), "old calls").toEqual([]);
});

test("a call that an open device can't take rings on for the others, and one that was declined rings when the user is asked anew", async () => {
  const { bea, clock, listen, register, write } = await sleeping();
  const tablet = bea.sibling();
  const laptop = bea.sibling();
  for (const device of [tablet, laptop]) {
    await device.signIn();
    await device.register();
    await register(device, device.id);
  }
  await write("call", { ring: true, cid: one });
  const awake = await tablet.connect();
  await awake.push("ring:done", { cid: one });
  const line = await listen("bea's");
  // Signing in the siblings has also changed the account, which this line may hear of, so the ring
  // needn't be the only frame.
  expect(await line.said()).toContain(ring(one));

  const decline = () => line.say({ k: "declined", cid: one });
  await decline();
  const other = await listen(laptop.id);
  expect(await other.said()).not.toContain(ring(one));
  await clock.skip(seconds(10));
  // Emptying the array in place leaves only later frames for the comparison below. The laptop's
  // isn't emptied, so there only the last frame is compared.
  line.heard.length = 0;
  // The same call is offered anew. The decline covered only offers up to the one that had rung, so
  // both devices ring again.
  await write("call", { ring: true, cid: one });
  expect([await line.said(), (await other.said()).at(-1)]).toEqual([[ring(one)], ring(one)]);
});

test("whoever has a device that was reported lost can't decline its owner's calls there", async () => {
  const { bea, listen, register, write } = await sleeping();
  const newer = bea.sibling();
  await newer.signIn();
  await newer.register();
  await register(newer, newer.id);
  // The report comes from the newer device and makes bea's first one the lost one, whose decline
  // is then ignored.
  await newer.call("POST /api/lost/report", { proof: "proof" });
  await write("call", { ring: true, cid: one });
  await (await listen("bea's")).say({ k: "declined", cid: one });
  expect(await (await listen(newer.id)).said()).toContain(ring(one));
});

test("a ring without an end is over after its time, and one that another device has answered isn't missed", async () => {
  const { bea, clock, listen, write } = await sleeping();
  const tablet = bea.sibling();
  await tablet.signIn();
  await tablet.register();
  const awake = await tablet.connect();
  const line = await listen("bea's");
  await write("call", { ring: true, cid: one });
  await clock.skip(seconds(44));
  // It has let the time run out too.
  await awake.push("ring:done", { cid: one });
  // This completes the 45 seconds. The tablet's word after 44 is too late to count as an answer,
  // so the call is missed, whereas the second call below is answered at once and its end doesn't
  // say `missed`.
  await clock.skip(seconds(1));
  expect(await line.said()).toEqual([ring(one), missed(one)]);

  await write("call", { ring: true, cid: two });
  await awake.push("ring:done", { cid: two });
  await write("call", { ring_end: true, cid: two });
  expect((await line.said()).slice(2)).toEqual([ring(two), JSON.stringify({ k: "ring_end", cid: two })]);
});

test("sleeping devices hear that the account has changed, and one that is to erase itself hears it on each new line", async () => {
  const { ada, bea, clock, listen, register } = await sleeping();
  const tablet = bea.sibling();
  const line = await listen("bea's");
  await clock.skip(seconds(1));
  await tablet.signIn();
  await tablet.register();
  expect(await line.said()).toEqual(['{"k":"sec"}']);
  await register(tablet, "tablet's");
  const lost = await listen("tablet's");
  await bea.call("POST /api/lost/report", { proof: "proof" });
  expect(await lost.said()).toEqual(['{"k":"lost"}']);
  await lost.close();
  // The word is repeated on each new line, and without `sec`, since a device that is to erase
  // itself gets no other news of the account.
  expect(await (await listen("tablet's")).said()).toEqual(['{"k":"lost"}']);
  await register(ada, "ada's");
  expect(await (await listen("ada's")).said()).toEqual([]);
  // It hasn't joined since.
  expect(await (await listen("bea's")).said()).toEqual(['{"k":"sec"}']);
  await clock.skip(hours(24));
  expect(await (await listen("bea's")).said(), "old news").toEqual([]);
});

test("previews are shown without their messages, which stay, to whoever has the device's token, until it is lost or signed out", async () => {
  const { ada, bea, write } = await sleeping();
  expect((await ada.call("POST /api/peek/mint", { dev: bea.id })).status).toBe(403);
  const { token } = (await bea.call("POST /api/peek/mint", { dev: bea.id })).body;
  // Ada makes the request with bea's token: the token alone decides whose messages are shown.
  const peek = async (after = "0") => (await ada.call("POST /api/peek", { token, after })).body;
  await write("none", { ciphertext: "receipt~preview" });
  await write("msg", { ciphertext: "seal~preview" });
  await write("msg", { ciphertext: "picture" });
  // The seal is the digest of what stands before the tilde, here `seal` from `seal~preview`.
  // `picture` has no tilde and shows its id alone, and the receipt isn't listed because it wakes
  // nobody.
  const seal = createHash("sha256").update("seal").digest("hex");
  const messages = (await peek()).messages as { id: string }[];
  expect(messages).toEqual([{ id: expect.any(String), pv: "preview", seal }, { id: expect.any(String) }]);
  expect((await peek(messages[0]?.id)).messages).toEqual([messages[1]]);

  const queue = await bea.connect();
  // All three still arrive when bea joins, so peeking has delivered none of them.
  expect(await queue.hears("message:new", 3)).toHaveLength(3);
  const tablet = bea.sibling();
  await tablet.signIn();
  await tablet.register();
  await tablet.call("POST /api/lost/report", { proof: "proof" });
  expect((await peek()).error).toBe("lost_pending");
  await bea.call(`DELETE /api/devices/${bea.id}`);
  // A token whose device is signed out has no owner any more, and that is checked before the loss,
  // so the error changes.
  expect((await peek()).error).toBe("unauthorized");
});

test("many rings for a device whose queue is long take no longer than other messages", async () => {
  const { ada, bea, listen } = await sleeping();
  const line = await listen("bea's");
  const lane = await ada.lane();
  const time = async (marks: (n: number) => Fields = () => ({})) => {
    const items = Array.from({ length: 600 }, (_, n) => ({
      to: bea.account.id,
      ciphertext: "sealed",
      wake: "call",
      ...marks(n),
    }));
    const began = performance.now();
    expect((await lane.push("sealed:send_batch", { items })).status).toBe("ok");
    return performance.now() - began;
  };
  const usual: number[] = [];
  // This puts 18,000 messages in bea's queue before the rings are timed. They carry no ring, so
  // the line says nothing of them.
  for (let batch = 0; batch < 30; batch++) usual.push(await time());
  const cid = (n: number) => n.toString(16).padStart(16, "0");
  const rings = await time((n) => ({ ring: true, cid: cid(n) }));
  const ends = await time((n) => ({ ring_end: true, cid: cid(n) }));
  // Of 600 offers only the last rings: 599 is 257 in hexadecimal, padded with zeros to sixteen
  // digits.
  expect((await line.said()).slice(0, 2)).toEqual([ring(cid(599)), missed(cid(599))]);
  // The bound is relative to the slowest usual batch, so it holds on slow machines too, and taking
  // the faster of the two forgives a single hiccup.
  expect(Math.min(rings, ends)).toBeLessThan(10 * Math.max(...usual));
});
