/*
 * These tests run two registered phones on a clock they move themselves, and check how soon one
 * answers an envelope from the other that doesn't open. A helper spoils an envelope before it is
 * posted, and a counter tells how many envelopes the sender was sent since the last look. Silence
 * is checked inside the shortest wait, an answer after the longest.
 */
import { expect, test } from "vitest";
import { fromUtf8, readBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { say } from "#test/friends.ts";
import { makeGroup } from "#test/groups.ts";
import { idOf, post, write } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

/**
 * Must be no shorter than the longest wait in stranger-repairs.ts. A draw there stays under 30
 * minutes, so skipping this long passes each of them.
 */
const longestWait = minutes(30);

/** A first envelope that doesn't open: for one device, or for the account as a whole. */
async function sendBroken(from: Phone, to: Phone, toDevice: boolean): Promise<void> {
  const { peerDevices, peerKeys, sessions } = from.app;
  const peer = idOf(to);
  const device = to.app.devices.deviceId ?? "";
  await peerDevices.ensurePeerDeviceBundles(peer);
  const identity = peerKeys.peerIdKeys.get(peer);
  const signed = peerDevices.peerDeviceSpk.get(peer)?.get(device);
  // Without both keys nothing can be encrypted, so a missing one fails the test here and not later
  // as a silence that looks right.
  const keys = [readBase64(identity) ?? expect.fail(), readBase64(signed) ?? expect.fail()] as const;
  const envelope = toDevice
    ? await sessions.ratchetEncryptToDevice(peer, device, ...keys, utf8('"x"'))
    : await write(from, to, "x");
  const text = fromUtf8(readBase64(envelope) ?? expect.fail());
  // Only the first four characters of the mac change. The envelope keeps its length and form, and
  // fails where it is authenticated.
  const broken = toBase64(utf8(text.replace(/"mac":"..../, '"mac":"AAAA')));
  // Spreading false adds nothing, so an envelope for the account goes out without a dev field.
  post(from, to, broken, { wake: "msg", ...(toDevice && { dev: device }) });
  await from.clock.settle();
}

/** Gives a function that tells how many envelopes this phone was sent since it was asked last. */
function heardBy(phone: Phone) {
  const count = () => phone.relay.test.received.filter(({ to }) => to[0] === idOf(phone)).length;
  let before = count();
  return () => {
    // With 3 counted before and 5 now this gives 2, and 0 when asked again at once.
    const news = count() - before;
    before += news;
    return news;
  };
}

test.each([
  ["device", true],
  ["account", false],
])(
  "a stranger can't tell from an envelope to the %s that doesn't open whether the user is here",
  async (_, toDevice) => {
    const [a, stranger] = await phones(2, { registered: true });
    const heard = heardBy(stranger);
    await sendBroken(stranger, a, toDevice);
    // One second short of the shortest wait, so even a draw of zero hasn't come due.
    await a.clock.skip(seconds(59));
    expect(heard()).toBe(0);
    // Nothing is lost when the user isn't here as it falls due.
    a.wire.cut();
    // Each possible draw comes due while the wire is cut, so the repair has to draw again instead
    // of being dropped.
    await a.clock.skip(longestWait);
    a.wire.mend();
    await a.clock.skip(longestWait + minutes(1));
    expect(heard()).toBeGreaterThan(0);

    await sendBroken(stranger, a, toDevice);
    // The restart empties the set of waiting peers. What keeps the phone silent now is the day
    // noted on the disk.
    await a.restart();
    await a.clock.skip(longestWait);
    expect(heard()).toBe(0);
    await a.clock.jump(hours(24));
    await a.clock.skip(minutes(1));
    await sendBroken(stranger, a, toDevice);
    await a.clock.skip(longestWait);
    expect(heard()).toBeGreaterThan(0);
  },
);

test("a stranger gets their repair also when the user is only here for a few minutes at a time", async () => {
  const [a, stranger] = await phones(2, { registered: true });
  const heard = heardBy(stranger);
  await write(stranger, a, "lost");
  post(stranger, a, await write(stranger, a, "x"));
  // A draw of 4 minutes is answered before the restart, one of 20 is lost with it. The day is
  // noted only when a repair runs, so the lost one may begin anew. The counter isn't read in
  // between, so either way passes.
  await a.clock.skip(minutes(6));
  await a.restart();
  await a.clock.skip(longestWait + minutes(1));
  expect(heard()).toBeGreaterThan(0);
});

test("whoever waits for an answer to their request learns as little, and a member of a group is answered at once", async () => {
  const [a, stranger] = await phones(2, { registered: true });
  await stranger.app.contacts.addContact("", "", idOf(a));
  await say(stranger, a, "hello");
  await a.clock.skip(minutes(1));
  const heard = heardBy(stranger);
  await sendBroken(stranger, a, true);
  await stranger.app.controls.sendControl(
    idOf(a),
    { op: "rekey", dev: stranger.app.devices.deviceId },
    { late: 0 },
  );
  await a.clock.skip(seconds(50));
  expect(heard()).toBe(0);

  await makeGroup(a, [stranger]);
  // The stranger's own repair is over by then.
  await a.clock.skip(longestWait);
  heard();
  await sendBroken(stranger, a, true);
  // Half the shortest wait, so an answer by now can't have come from the delayed path.
  await a.clock.skip(seconds(30));
  expect(heard()).toBeGreaterThan(0);
});
