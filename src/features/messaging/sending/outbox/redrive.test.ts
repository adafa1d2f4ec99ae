/*
 * Runs whole apps against a relay, a wire and a clock that the tests control, to check when a
 * message goes out again and to which device. A test sends texts, disturbs delivery by dropping,
 * stopping, stalling or blocking, moves the clock on, and then reads the chat, the disk, the app's
 * log or what the relay received. Some tests wait for the app to send again by itself, others ask
 * for it through `redrive`. The spans skipped matter, since the rules for another try compare ages
 * and pauses with fixed limits.
 */
import { expect, test } from "vitest";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { sendPicture } from "#test/send-media.ts";

test("what reached nobody goes again a few times, and once more to a new device", async () => {
  const { a, b, atA } = await friends();
  const told = (event: string) => a.log.filter((line) => line.includes(`[msg] ${event} `));
  // Both texts, the key for previews that follows the first one, and both texts three times more.
  a.relay.test.drop(atA.contact.accountId ?? "", 9);
  for (const text of ["one", "two"]) await a.app.outgoing.sendMessage(atA, text);
  await a.clock.skip(minutes(10));
  // `isQuiet` holds for tries 0, 1 and 2, so two texts make six tries that wake nobody. The next
  // step is to look up the friend's devices, which is logged once for the friend and not per text.
  expect(told("redrive").map((line) => /"wake":"(.+)"/.exec(line)?.[1])).toEqual(Array(6).fill("none"));
  expect(told("redrive_stale_peer")).toHaveLength(1);

  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  const chat = tablet.app.conversations.byAccount(a.app.relayAccountId ?? "");
  expect(chat?.messages.map(({ text }) => text)).toEqual(["one", "two"]);
  expect(atA.messages.map(({ status }) => status)).toEqual(["delivered", "delivered"]);
});

test("what is written to somebody who is back with the words alone comes within the hour, on the same connection", async () => {
  const { a, b, atA } = await friends();
  const words = b.app.onboarding.recoveryPhrase.join(" ");
  await b.stop();
  await a.app.outgoing.sendMessage(atA, "where are you?");
  await a.clock.skip(minutes(10));
  const back = await b.beside();
  expect(await back.app.recovery.restoreFromPhrase(words)).toBeUndefined();
  back.app.onboarding.completeOnboarding();
  await a.app.outgoing.sendMessage(atA, "still away?");
  // Longer than `lookUpPause` of 30 minutes, so at least one look-up falls into it although
  // nothing tells this device that the friend is back.
  await a.clock.skip(minutes(50));
  expect((await storedAt(back, a)).map(({ text }) => text)).toEqual(["where are you?", "still away?"]);
});

test("a text that is on its way while a friend's new device becomes known reaches that too", async () => {
  const { a, b, atA } = await friends();
  const friend = idOf(b);
  await say(a, b, "Hello");
  await a.clock.skip(minutes(20));
  const release = a.relay.test.hold(idOf(a));
  const tablet = await b.another();
  const goOn = a.wire.stall();
  await a.app.outgoing.sendMessage(atA, "Dinner?");
  // They take the connections that are stuck, so that the devices are asked for over a new one.
  const stuck = Array.from({ length: 4 }, () => a.app.relay.fetchBundle(friend));
  await a.app.peerDevices.lookUpAnew(friend);
  // Shows that the look-up has ended while the text is still on its way. If the text had left
  // already, the test would no longer cover the overlap it is about.
  expect(atA.messages.at(-1)?.status).toBe("sending");
  goOn();
  await Promise.all(stuck);
  await release();
  await a.clock.skip(minutes(1));
  expect((await storedAt(tablet, a)).map(({ text }) => text)).toEqual(["Dinner?"]);
});

test("a device can ask for what the others of its user have had", async () => {
  const { a, b, atA, atB } = await friends();
  const { outgoing, redrive, relayAccountId = "" } = a.app;
  const bea = atA.contact.accountId ?? "";
  const began = a.clock.now();
  for (const text of ["one", "two"]) await outgoing.sendMessage(atA, text);
  await a.clock.skip(minutes(20));
  const tablet = await b.another();
  const device = tablet.app.devices.deviceId ?? "";
  await a.clock.skip(minutes(1));
  const texts = () => tablet.app.conversations.byAccount(relayAccountId)?.messages.map(({ text }) => text);
  // An empty list, not undefined: the chat is there on the new device, but the texts that went to
  // its sibling are not.
  expect(texts()).toEqual([]);

  const sent = a.relay.test.received.length;
  // Four requests, of which one has an effect. "yesterday" is no number, and an hour after `began`
  // is later than both texts, which are about 21 minutes old at most. The first `began` brings
  // both, and its repetition brings nothing more.
  for (const since of ["yesterday", began + hours(1), began, began])
    await redrive.resendOpenedElsewhere(bea, device, since);
  await a.clock.settle();
  expect(texts()).toEqual(["one", "two"]);
  expect(atB.messages).toHaveLength(2);
  // What left before the requests is cut off by `sent`. Two entries, both with the asking device
  // in `dev`, show that neither the repetition nor the friend's first device caused further
  // sending.
  const byFriend = a.relay.test.received.slice(sent).filter(({ to }) => to.includes(bea));
  expect(byFriend.map(({ dev }) => dev)).toEqual([device, device]);
});

test("what a device has asked for on a line that was dead goes once there is one", async () => {
  const { a, b, atA } = await friends();
  const { outgoing, redrive, relayAccountId = "" } = a.app;
  const began = a.clock.now();
  for (const text of ["one", "two"]) await outgoing.sendMessage(atA, text);
  await a.clock.skip(minutes(20));
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  a.wire.swallow();
  // Not awaited, because the line is dead at this point and the clock has to move on before the
  // request can get anywhere.
  void redrive.resendOpenedElsewhere(idOf(b), tablet.app.devices.deviceId ?? "", began);
  await a.clock.skip(minutes(2));
  a.wire.mend();
  await a.clock.skip(minutes(10));
  const texts = tablet.app.conversations.byAccount(relayAccountId)?.messages.map(({ text }) => text);
  expect(texts).toEqual(["one", "two"]);
});

test("a copy that is asked for right after a start goes once the device has been in for a while", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  // Lets the first device learn of the tablet before it writes. `copyOf` makes no copies while
  // `hasOthers` is false, and the tablet would then have nothing to pass on.
  await a.app.devices.refreshDevices();
  const began = a.clock.now();
  for (const text of ["one", "two"]) await say(a, b, text);
  const ann = idOf(a);
  const bob = idOf(b);
  await a.clock.skip(minutes(20));
  const newer = await b.another();
  await a.clock.skip(minutes(1));
  // With the device that wrote the texts gone, whatever arrives later must come from the tablet's
  // copies.
  await a.stop();
  await tablet.restart();
  const ask = () => tablet.app.redrive.resendOpenedElsewhere(bob, newer.app.devices.deviceId ?? "", began);
  await ask();
  const heard = () => newer.app.conversations.byAccount(ann)?.messages.map(({ text }) => text) ?? [];
  // `isInLongEnough` wants 300 seconds since the device was let in. After 4 minutes it is at 240,
  // so nothing may arrive; 2 minutes later it is at 360, and the request made earlier is met
  // without being repeated.
  await a.clock.skip(minutes(4));
  expect(heard()).toEqual([]);
  await a.clock.skip(minutes(2));
  expect(heard()).toEqual(["one", "two"]);
});

test("what was taken back from the others stays away from their new device, also after a restart", async () => {
  const { a, b, atA } = await friends();
  const began = a.clock.now();
  await say(a, b, "one");
  const oops = await say(a, b, "oops");
  await a.clock.skip(seconds(10));
  await a.app.messages.deleteForThem(atA, oops);
  // The restart empties the memory, so that what was taken back has to be known from the disk.
  await a.restart();
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await a.app.redrive.resendOpenedElsewhere(idOf(b), tablet.app.devices.deviceId ?? "", began);
  await a.clock.settle();
  expect((await storedAt(tablet, a)).map(({ text }) => text)).toEqual(["one"]);
});

test("what somebody got while they were blocked counts as delivered once they aren't", async () => {
  const { a, b, atA } = await friends();
  const peer = idOf(b);
  await b.stop();
  await a.app.outgoing.sendMessage(atA, "one");
  await a.clock.skip(minutes(10));
  await a.app.blocks.setBlocked(peer, true);
  // The friend fetches the text while blocked, so word of its delivery comes at a time when it
  // isn't shown. It has to count after the block is lifted.
  await b.start();
  await a.clock.skip(minutes(5));
  await a.app.blocks.setBlocked(peer, false);
  await a.clock.skip(minutes(1));
  expect(atA.messages).toMatchObject([{ status: "delivered" }]);
});

test("a text that the relay has forgotten is written anew", async () => {
  const { a, b, atA } = await friends();
  const { messageStore, outgoing, redrive } = a.app;
  await outgoing.sendMessage(atA, "old news", { fwdHops: 2 });
  await a.clock.settle();
  const [message] = atA.messages;
  if (!message) throw new Error("no message");
  expect(redrive.canResendUndelivered(atA, message)).toBe(false);
  // Makes the message 30 days old in memory. Just before, `canResendUndelivered` was false for the
  // same message while it was new.
  message.ts -= hours(720);
  await redrive.resendUndelivered(atA, message);
  await a.clock.settle();
  // Memory and disk must agree, and each holds a single entry: writing the text anew replaces the
  // old message instead of adding a second.
  for (const messages of [atA.messages, await messageStore.loadAllMessages(atA.contact.id)])
    expect(messages).toMatchObject([{ text: "old news", id: "m1001", status: "sent" }]);
  // Its reader may have had it all the same.
  expect(await storedAt(b, a)).toMatchObject([{ text: "old news", forwardHops: 2 }]);
});

test.for(["lost", "delivered", "taken back"] as const)(
  "a friend who never stops asking for what was %s gets it a few times",
  async (what) => {
    const { a, b, atA } = await friends();
    // More than the test can use up, so no text gets through in this case, however often it is
    // sent.
    if (what === "lost") a.relay.test.drop(idOf(b), 1000);
    for (const text of ["one", "two"]) {
      const message = await say(a, b, text);
      if (what === "taken back") await a.app.messages.unsend(atA, message);
    }
    await a.clock.skip(seconds(10));
    const sent = a.relay.test.received.length;
    const { deviceId } = b.app.devices;
    for (let time = 0; time < 100; time++) {
      // In the last case every second request names a device never heard of before, such as
      // `made-up-1` and then `made-up-3`. A limit counted per device alone would start afresh with
      // each of them.
      const dev = what === "taken back" && time % 2 > 0 ? `made-up-${time}` : deviceId;
      const asked = { op: "rekey_ping", ...(what !== "lost" && { dev, since: 1 }) };
      await b.app.controls.sendControl(idOf(a), asked, { late: 0 });
      await a.clock.skip(seconds(1));
    }
    const again = a.relay.test.received.slice(sent).filter(({ to }) => to.includes(idOf(b)));
    // A hundred requests for two texts must lead to between 4 and 9 sendings: asking does help,
    // but asking more often doesn't bring more.
    expect(again.length).toBeGreaterThan(3);
    expect(again.length).toBeLessThan(10);
  },
);

test("a photo that a device has asked for goes once the relay takes its file again", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const began = a.clock.now();
  await sendPicture(a, b);
  await a.clock.skip(minutes(20));
  const tablet = await b.another();
  await a.clock.skip(minutes(6));
  // Fails one upload and no more. The request that follows runs into it, and the later
  // `redriveUndelivered` finds the relay taking files again.
  a.relay.test.answer("/api/blobs", 500, {}, { times: 1 });
  await a.app.redrive.resendOpenedElsewhere(idOf(b), tablet.app.devices.deviceId ?? "", began);
  await a.clock.skip(seconds(3));
  await a.app.redrive.redriveUndelivered();
  await a.clock.skip(minutes(2));
  expect((await storedAt(tablet, a)).map(({ mediaKind }) => mediaKind)).toContain("image");
});
