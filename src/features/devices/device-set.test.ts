/*
 * Runs phones against a test relay and checks who hears of an account's devices, when a change is
 * announced and how a peer's announcement is answered. What was sent is read from the sender's log
 * or from what its relay received, and what was taken from the receiver's `peerDevices`. Time
 * moves only when a test moves the phones' clock.
 */
import { expect, test } from "vitest";
import { seconds } from "#test/clock.ts";
import { type Phone, phones } from "#test/phone.ts";

async function write(from: Phone, to: Phone, text: string): Promise<void> {
  const chat = from.app.incoming.connectedConversationFor(to.app.relayAccountId ?? "");
  from.app.outgoing.sendMessage(chat, text);
  await from.clock.skip(seconds(10));
}

/**
 * Counts rounds, not recipients: `sendDeviceSet` logs one such line however many peers it writes
 * to, and none when it finds nobody to tell.
 */
function timesTold({ log }: Phone): number {
  return log.filter((line) => line.includes("[device] devlist_sent")).length;
}

test("only those who may write learn of the devices", async () => {
  const [a, b] = await phones(2, { registered: true });
  const mine = a.app.relayAccountId ?? "";
  const theirs = b.app.relayAccountId ?? "";
  await write(b, a, "who are you?");
  expect(a.app.requests.isRequest(theirs)).toBe(true);
  a.relay.test.received.length = 0;
  const tablet = await a.another();
  await a.clock.skip(seconds(10));
  expect(a.relay.test.received.filter(({ to }) => to.includes(theirs))).toEqual([]);

  await write(a, b, "a friend");
  expect(b.app.peerDevices.peerDevices.get(mine)).toHaveLength(2);

  await a.app.blocks.setBlocked(theirs, true);
  const before = timesTold(a);
  await a.app.devices.revokeDevice(tablet.app.devices.deviceId ?? "");
  await a.clock.skip(seconds(10));
  // With the peer blocked there is nobody left to tell, so the removal shortens the own list but
  // adds no log line.
  expect([a.app.devices.ownDevices.length, timesTold(a)]).toEqual([1, before]);
});

test("friends hear of each change, also of one that came while there was no connection", async () => {
  const [a, b] = await phones(2, { registered: true });
  await write(a, b, "hello");
  a.log.length = 0;
  const { devices, connection, relayAccountId = "" } = a.app;
  const told = () => a.log.flatMap((line) => /devlist_sent {2}\{"n":(\d+)/.exec(line)?.[1] ?? []).map(Number);
  connection.disconnect();
  const tablet = await a.another();
  await devices.refreshDevices();
  // `sendDeviceSet` gives false without a channel, and the change stays marked as untold, so
  // connecting again announces it once.
  expect([devices.ownDevices.length, told()]).toEqual([2, []]);
  await connection.connectChannel();
  await a.clock.settle();
  expect(told()).toEqual([2]);

  // The relay keeps one that was turned away until it has erased itself.
  a.relay.blocks.putOut("not_me", { account: relayAccountId, id: tablet.app.devices.deviceId ?? "" });
  await devices.refreshDevices();
  await a.clock.settle();
  expect(devices.ownDevices).toHaveLength(2);
  // The blocked device is still among the relay's rows but no longer speaks, so the second
  // announcement counts 1 instead of 2.
  expect([devices.siblingDevices(), told()]).toEqual([[], [2, 1]]);
});

test("a peer's devices are answered with the own ones, at most once a minute, and taken as far as they are vouched for", async () => {
  const [a, b] = await phones(2, { registered: true });
  await write(a, b, "hello");
  await write(b, a, "hello to you");
  const peer = b.app.relayAccountId ?? "";
  const { deviceId = "", ownDevices } = b.app.devices;
  const [{ spk, spk_sig } = {}] = ownDevices;
  const hear = async (...devices: object[]) => {
    const before = timesTold(a);
    a.app.devices.applyDevlist(peer, peer, { op: "devlist", devices });
    await a.clock.settle();
    return timesTold(a) - before;
  };
  const own = { id: deviceId, spk, spk_sig };
  await a.clock.jump(seconds(61));
  expect([await hear(own), await hear(own)]).toEqual([1, 0]);
  await a.clock.jump(seconds(60) - 1);
  // The invented id comes with a genuine prekey and signature, but that signature covers the other
  // device's id as well, so it doesn't fit. One tick of the minute is still missing, hence no
  // answer.
  expect(await hear(own, { id: "invented", spk, spk_sig })).toBe(0);
  expect(a.app.peerDevices.peerDevices.get(peer)).toMatchObject([{ id: deviceId }]);
  await a.clock.jump(1);
  expect(await hear(own)).toBe(1);
});
