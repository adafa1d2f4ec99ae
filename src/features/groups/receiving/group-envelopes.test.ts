/*
 * Plays lost, held back, copied, forged and junk envelopes against a reader's phone and checks
 * which texts it shows in the end. Most tests put the reader out of reach, let a writer begin a
 * new chain and write under it, then bring the reader back and give the clock time. Beside the
 * chat they look at the early store and at what still waits at the relay: something left there was
 * neither opened nor given up.
 */
import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import { distributionOf } from "#crypto/groups/group-chain.ts";
import { groupKeys } from "#crypto/groups/group-keys.ts";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { bodyBytes } from "#features/messaging/sending/wire-body.ts";
import { minutes, seconds } from "#test/clock.ts";
import {
  chainedTrio,
  groupChat,
  sayIn,
  sendBody,
  shareChains,
  textsAt,
  watchChained,
  writtenAt,
} from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

const week = minutes(7 * 24 * 60);

/** What anybody can give the relay without saying who they are. */
async function sendNameless(via: Phone, to: string, ciphertexts: readonly string[]): Promise<void> {
  for (const ciphertext of ciphertexts)
    via.app.relayChannel?.sendGroup({ to: [to], ciphertext, type: "seal", wake: "none" }, { until: 0 });
  await via.clock.settle();
}

function waitingAt({ app, relay }: Phone) {
  return relay.envelopes.waiting(app.relayAccountId ?? "", app.devices.deviceId ?? "", 0, 1000);
}

/** A new chain whose hand-over the relay takes and loses. The reader is off afterwards. */
async function loseHandOver(writer: Phone, reader: Phone, gid: string, text: string): Promise<void> {
  // With the reader on, the hand-over would arrive before it could be deleted. The text has to
  // come after the new chain, or it would travel under one that the reader knows.
  await reader.stop();
  await writer.app.groups.ownChains.gkRekeyGroups(() => true);
  await sayIn(writer, gid, text);
  // A hand-over travels pairwise and lacks the prefix, so only the text under the chain stays.
  // Envelopes to everybody are hit, not just the reader's.
  writer.relay.store.run(
    "DELETE FROM envelopes WHERE letter IN (SELECT id FROM letters WHERE ciphertext NOT LIKE 'gs1.%')",
  );
}

test("the texts of a second chain appear although its hand-over was lost, in order with their edits", async () => {
  const { a, b, gid } = await chainedTrio();
  await loseHandOver(a, b, gid, "One");
  await a.app.messages.editMessage(groupChat(a, gid), await sayIn(a, gid, "Two"), "Two!");
  await b.start();
  expect([await textsAt(b, gid), await b.app.messageStore.loadEarly()]).toEqual([["One", "Two!"], []]);

  // Too soon to ask again, and nothing more is written that would remind of it.
  await b.clock.skip(minutes(2));
  const release = b.relay.test.hold(idOf(b));
  await a.app.groups.ownChains.gkRekeyGroups(() => true);
  const chained = watchChained(a);
  await sayIn(a, gid, "Three");
  // Lets what is sent from here on through, while the first hold still has the hand-over and the
  // envelope of "Three". B so gets the copies without their chain and has to ask for it.
  await b.relay.test.hold(idOf(b))();
  await sendNameless(
    a,
    idOf(b),
    chained().map(({ ciphertext }) => ciphertext),
  );
  expect(await textsAt(b, gid)).toHaveLength(2);
  await b.clock.skip(minutes(11));
  expect(await textsAt(b, gid)).toEqual(["One", "Two!", "Three"]);
  // The originals come after their copies were opened. Their places in the chain are spent, so
  // isRepeat ends them: still 3 texts, and nothing kept.
  await release();
  await b.clock.settle();
  expect([(await textsAt(b, gid)).length, await b.app.messageStore.loadEarly()]).toEqual([3, []]);
});

test("a text whose chain was lost on the way appears although its writer goes on with another one", async () => {
  const { a, b, gid } = await chainedTrio();
  await loseHandOver(a, b, gid, "One");
  await a.restart();
  await sayIn(a, gid, "Two");
  await b.start();
  expect(new Set(await textsAt(b, gid))).toEqual(new Set(["One", "Two"]));
});

test("broken envelopes and 600 of unknown groups leave the real kept one in place", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const reader = idOf(b);
  await loseHandOver(a, b, gid, "Real");
  // With A on, B's request would be answered and "Real" opened before the junk could compete with
  // it for room.
  await a.stop();
  const junk = Array.from({ length: 600 }, (_, count) =>
    groupKeys.seal(groupKeys.newChain(`other${count}`, "", 0), bodyBytes({})),
  );
  await sendNameless(c, reader, ["gs1.", "gs1.!", `gs1.${toBase64(new Uint8Array(107))}`, ...junk]);
  await b.start();
  // 600 of unknown groups and "Real" make 601, and givingWay keeps 500. Unknown groups go first,
  // so the 101 that give way are all junk.
  expect([(await b.app.messageStore.loadEarly()).length, waitingAt(b)]).toEqual([500, []]);
  await a.start();
  await a.clock.skip(seconds(10));
  expect(await textsAt(b, gid)).toEqual(["Real"]);
  // No chain will ever come for the junk that is left, so only its age clears it. At exactly a
  // week it would still stay, hence the 1 more.
  await b.clock.jump(week + 1);
  await b.restart();
  expect(await b.app.messageStore.loadEarly()).toEqual([]);
});

test.for(["is killed", "is locked", "runs out of room"] as const)(
  "a reader who %s amid 200 envelopes loses and doubles none",
  { timeout: 120_000 },
  async (mishap) => {
    const { a, b, gid } = await chainedTrio();
    const release = b.relay.test.hold(idOf(b));
    await a.app.groups.ownChains.gkRekeyGroups(() => true);
    const texts = Array.from({ length: 200 }, (_, count) => `${count}`);
    for (const text of texts) await a.app.outgoing.sendMessage(groupChat(a, gid), text);
    await a.clock.settle();
    await release();
    // Gives way to the event loop without moving the clock, so that the mishap falls in the middle
    // of the batch: some texts are in, and the rest are still on their way.
    while (groupChat(b, gid).unread < 70) await turn();
    const { appLock } = b.app;
    if (mishap === "is killed") {
      await b.kill();
      await b.start();
    } else if (mishap === "is locked") {
      appLock.appLockEnabled = true;
      await appLock.lockNow();
      await appLock.unlock();
    } else {
      b.disk.fill();
      await b.clock.skip(seconds(15));
      b.disk.free();
    }
    await b.clock.skip(minutes(1));
    // Comparing the whole list in order shows a missing, a doubled and a misplaced text alike.
    expect([await textsAt(b, gid), waitingAt(b), await b.app.messageStore.loadEarly()]).toEqual([
      texts,
      [],
      [],
    ]);
  },
);

test("what a member seals is refused when it only travels pairwise, is for another group or is forged", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const grp = { id: gid, e: 1 };
  const chain = groupKeys.newChain(gid, "", 0);
  await sendBody(c, b, { grp, gsk: distributionOf(chain, undefined) });
  // The first five carry a key that only travels pairwise, the next names another group and the
  // one after it none. #take refuses these seven although the chain opens them; "Fine" alone
  // passes.
  const bodies = [
    ...["ss", "xf", "gsk", "gskq", "grp_meta"].map((key) => ({ grp, text: key, [key]: {} })),
    { grp: { id: "other", e: 1 }, text: "other" },
    { text: "no group" },
    { grp, text: "Fine" },
  ];
  const sealed = bodies.map((body) => groupKeys.seal(chain, bodyBytes(body)));
  // Every member has the keys of A's chain, but for the one that signs.
  const theirs = await a.app.groups.ownChains.inUse(groupChat(a, gid).group);
  const forged = theirs && groupKeys.seal({ ...theirs, sk: chain.sk }, bodyBytes({ grp, text: "Forged" }));
  // Refused envelopes spend their place in the chain too, so the second round is nothing but
  // repeats and "Fine" appears once. The forged one mustn't use up a place in A's chain, or
  // "Genuine" could fail.
  await sendNameless(c, idOf(b), [...sealed, ...sealed, forged ?? ""]);
  await c.clock.skip(seconds(1));
  await sayIn(a, gid, "Genuine");
  expect(await textsAt(b, gid)).toEqual(["Fine", "Genuine"]);
  expect([b.app.groups.groupOf("other"), b.app.conversations.byAccount(idOf(c))]).toEqual([
    undefined,
    undefined,
  ]);
});

test("a member who hands on somebody's chain as their own, and first, neither takes nor stops their words", async () => {
  const { a, b, c, gid } = await chainedTrio();
  await loseHandOver(a, b, gid, "Mine");
  const chain = await a.app.groups.ownChains.inUse(groupChat(a, gid).group);
  const gsk = chain && distributionOf(chain, undefined);
  await a.stop();
  await b.start();
  // The exact copy can open "Mine", but the body names A while the chain came from C, so #open
  // passes over it. The other copy has a signing key that doesn't fit. Either way the envelope has
  // to stay kept until A hands over the chain.
  for (const copy of [gsk, { ...gsk, kid: "other", spk: toBase64(groupKeys.newChain(gid, "", 0).spk) }])
    await sendBody(c, b, { grp: { id: gid, e: 1 }, gsk: copy });
  expect(await textsAt(b, gid)).toEqual([]);
  await a.start();
  await a.clock.skip(seconds(10));
  await sayIn(a, gid, "Mine too");
  expect(await writtenAt(b, gid)).toMatchObject([{ senderId: idOf(a) }, { senderId: idOf(a) }]);
});

test("a chain ends after a week, and when a member or the user takes a device away", async () => {
  const { a, b, c, gid } = await chainedTrio();
  const tablet = await b.another();
  await b.app.devices.refreshDevices();
  // Members say once a day at most that they read chains.
  await b.clock.jump(week / 7);
  await b.clock.skip(minutes(1));
  await a.app.groups.admin.groupRename(groupChat(a, gid), "Rowers");
  await a.clock.settle();
  await shareChains([a, b, c, tablet], gid);
  const chainsAfterWriting = async () => {
    for (const writer of [b, c]) await sayIn(writer, gid, "Ahoy");
    const inUse = [b, c].map((phone) => phone.app.groups.ownChains.inUse(groupChat(phone, gid).group));
    return (await Promise.all(inUse)).map((chain) => chain?.kid);
  };
  const kids = await chainsAfterWriting();
  const stolen = await tablet.app.groups.ownChains.inUse(groupChat(tablet, gid).group);
  await b.app.devices.revokeDevice(tablet.app.devices.deviceId ?? "");
  await b.clock.skip(minutes(1));
  kids.push(...(await chainsAfterWriting()));
  // The rename has raised the epoch to 2, so the text is refused for its revoked device and not
  // for an old epoch. Without a stolen chain nothing is sent, but then the check of its size below
  // fails.
  await sendNameless(
    a,
    idOf(c),
    stolen ? [groupKeys.seal(stolen, bodyBytes({ grp: { id: gid, e: 2 }, text: "Thief" }))] : [],
  );
  await b.clock.jump(week + 1);
  await b.clock.skip(minutes(1));
  kids.push(...(await chainsAfterWriting()));
  // Two writers in three rounds make 6 chains, none used in two rounds.
  expect([stolen?.to.size, new Set(kids).size]).toEqual([2, 6]);
  expect(await textsAt(c, gid)).toEqual(Array(6).fill("Ahoy"));
});
