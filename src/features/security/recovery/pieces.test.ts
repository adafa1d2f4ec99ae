import { setImmediate as turn } from "node:timers/promises";
import { expect, test } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, say, storedAt } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import { linkedTo } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import type { ShareHolder } from "./pieces.ts";
import {
  decodeShare,
  encodeShare,
  mnemonicFromShares,
  type RecoveryShare,
  sharesOf,
} from "./recovery-share.ts";

const words = "legal winner thank year wave sausage worth useful legal winner thank yellow";
const otherWords = "letter advice cage absurd amount doctor acoustic avoid letter advice cage above";

function add(owner: Phone, other: Phone, name: string): Promise<unknown> {
  return owner.app.contacts.addContact(name, "", other.app.relayAccountId ?? "");
}

function heldBy({ app }: Phone): readonly RecoveryShare[] {
  return app.recovery.pieces.heldShares;
}

/** Somebody with three friends, who are to hold the pieces. */
async function ownerAndHolders() {
  const [a, ...holders] = await phones(4, { registered: true });
  for (const [index, holder] of holders.entries()) {
    await add(a, holder, `friend${index}`);
    await add(holder, a, "Ann");
  }
  const accounts = holders.map(idOf);
  const handOut = () => {
    const { conversations, recovery } = a.app;
    return recovery.pieces.setupTrustedContacts(
      accounts.flatMap((account) => conversations.byAccount(account) ?? []),
      2,
    );
  };
  return { a, holders, handOut };
}

function ticksOf({ app }: Phone): boolean[] {
  return app.recovery.pieces.shareHolders.map(({ held }) => held);
}

/** Leaves the lists as earlier versions wrote them: they didn't keep the pieces that were sent, nor of which set one is. */
async function keptEarlier(phones: readonly Phone[]): Promise<void> {
  for (const phone of phones) {
    const { heldShares, shareHolders } = phone.app.secureStore;
    await heldShares.save((await heldShares.read()).map(({ set: _, ...piece }) => piece));
    await shareHolders.save((await shareHolders.read()).map(({ piece: _, ...holder }) => holder));
    await phone.restart();
  }
}

/** The words that the pieces of each two of them give. */
function wordsOf(holders: readonly Phone[]): (string | undefined)[] {
  const held = holders.flatMap(heldBy);
  return held.map((one) => mnemonicFromShares(held.filter((piece) => piece !== one)));
}

test("only enough pieces of one set give words", () => {
  const set = sharesOf(words, 3, 2);
  const again = sharesOf(words, 3, 2);
  const foreign = sharesOf(otherWords, 3, 2);
  const rebuilt = (...pieces: (RecoveryShare | undefined)[]) => mnemonicFromShares(pieces as RecoveryShare[]);
  expect(rebuilt(set[2], set[2], foreign[1], set[0])).toBe(words);
  // One that was replaced doesn't keep the good ones from fitting.
  expect(rebuilt(again[0], set[0], set[1])).toBe(words);
  for (const wrong of [[], [set[1], set[1]], [set[0], foreign[1]], [set[0], again[1]]]) {
    expect(rebuilt(...wrong)).toBeUndefined();
  }
});

test("a piece's text is read back, and what only looks like one is not", () => {
  const piece = sharesOf(words, 5, 3)[3] as RecoveryShare;
  expect(encodeShare(piece)).toMatch(/^VLMS1\.[\w-]{7}\.3\.5\.4\.[\w-]{23}=$/);
  expect(decodeShare(` ${encodeShare(piece)}\n`)).toEqual(piece);
  const changes = [{ d: "BA==" }, { d: "B?" }, { i: 3 }, { t: 1 }, { n: 2 }, { fp: "a.b" }];
  for (const change of changes) expect(decodeShare(encodeShare({ ...piece, ...change }))).toBeUndefined();
});

test("pieces that are handed out, replaced and taken back offline all arrive, also after a kill", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  async function offline(work: () => Promise<unknown>): Promise<void> {
    a.wire.cut();
    expect(await work()).toBeUndefined();
    await a.kill();
    a.wire.mend();
    await a.start();
    await a.clock.skip(minutes(1));
  }

  await offline(handOut);
  const old = holders.flatMap(heldBy);
  expect(ticksOf(a)).toEqual([true, true, true]);
  expect(mnemonicFromShares(old.filter(({ i }) => i !== 2))).toBe(a.app.onboarding.recoveryPhrase.join(" "));

  await offline(handOut);
  await holders[0].restart();
  const fresh = holders.flatMap(heldBy);
  expect(fresh.map(({ i, d }) => [i, old.some((piece) => piece.d === d)])).toEqual([
    [1, false],
    [2, false],
    [3, false],
  ]);

  await offline(() => a.app.recovery.pieces.removeTrustedContacts());
  expect(holders.flatMap(heldBy)).toEqual([]);
  expect((await storedAt(holders[0], a)).at(-1)?.text).toBe(":Ann took back their recovery key piece.");
});

test("a kill while pieces are replaced or taken back leaves all of one set, or none", {
  timeout: 120_000,
}, async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  /** `turns` of the loop after the disk says that a set is under way. */
  async function killedDuring(work: () => unknown, turns: number): Promise<void> {
    await a.clock.skip(minutes(1));
    const { shareHolders } = a.app.secureStore;
    void work();
    while (!(await shareHolders.read()).some(({ due }) => due)) await turn();
    for (let count = 0; count < turns; count++) await turn();
    await a.kill();
    await a.start();
    await a.clock.skip(minutes(1));
  }
  for (const turns of [0, 2, 10, 40]) {
    await handOut();
    await killedDuring(handOut, turns);
    expect([ticksOf(a), wordsOf(holders)], `${turns} turns`).toEqual([
      [true, true, true],
      [words, words, words],
    ]);
    await killedDuring(() => a.app.recovery.pieces.removeTrustedContacts(), turns);
    expect([ticksOf(a), holders.flatMap(heldBy)], `${turns} turns`).toEqual([[], []]);
  }
});

test("a new piece stays when it overtakes the withdrawal of the old one, and one that comes twice is told of once", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const [b, c] = holders as [Phone, Phone, Phone];
  await handOut();
  await a.clock.skip(minutes(1));
  a.relay.test.reorder(idOf(b), 2);
  await handOut();
  await a.clock.skip(minutes(1));
  expect([ticksOf(a), new Set(wordsOf(holders)).size]).toEqual([[true, true, true], 1]);
  const before = (await storedAt(c, a)).length;
  a.wire.swallow();
  await handOut();
  await a.clock.skip(minutes(1));
  a.relay.test.withholdReply("sealed:send");
  a.wire.mend();
  await a.clock.skip(minutes(2));
  expect([heldBy(c).length, (await storedAt(c, a)).length - before]).toEqual([1, 2]);
});

test("a set that a full disk or the lock keeps from being replaced stands", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  await handOut();
  await a.clock.skip(minutes(1));
  const before = holders.flatMap(heldBy);
  a.disk.fill();
  await expect(handOut()).rejects.toThrow("full");
  a.disk.free();
  a.app.appLock.appLockEnabled = true;
  const outcome = handOut().catch(() => "failed");
  await a.app.appLock.lockNow();
  const isReplaced = (await outcome) === undefined;
  await a.app.appLock.unlock();
  await a.clock.skip(minutes(1));
  expect(ticksOf(a)).toEqual([true, true, true]);
  expect(holders.flatMap(heldBy).some((piece) => before.includes(piece))).toBe(!isReplaced);
  expect(new Set(wordsOf(holders)).size).toBe(1);
});

test("pieces are taken back from whoever is blocked or has no chat, also those that haven't left", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const { blocks, conversations, recovery } = a.app;
  const [blocked, deleted, late] = holders as [Phone, Phone, Phone];
  const lateId = idOf(late);
  await blocks.setBlocked(lateId, true);
  await handOut();
  await a.clock.skip(minutes(1));
  expect(ticksOf(a)).toEqual([true, true, false]);
  await blocks.setBlocked(idOf(blocked), true);
  await conversations.deleteConversation(chatOf(a, deleted));
  await recovery.pieces.removeTrustedContacts();
  await a.clock.skip(minutes(1));
  await blocks.setBlocked(lateId, false);
  await a.clock.skip(minutes(1));
  expect(holders.flatMap(heldBy)).toEqual([]);
  expect(conversations.byAccount(idOf(deleted))).toBeUndefined();
});

test("what one device of the owner takes back has no tick on their others", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  await handOut();
  await a.clock.skip(minutes(1));
  const tablet = await a.another();
  for (const [index, holder] of holders.entries()) await add(tablet, holder, `friend${index}`);
  const { conversations, recovery } = tablet.app;
  const chats = holders.flatMap((holder) => conversations.byAccount(idOf(holder)) ?? []);
  expect(await recovery.pieces.setupTrustedContacts(chats, 2)).toBeUndefined();
  await a.clock.skip(minutes(1));
  expect(ticksOf(tablet)).toEqual([true, true, true]);
  await a.app.recovery.pieces.removeTrustedContacts();
  await a.clock.skip(minutes(1));
  expect([holders.flatMap(heldBy), ticksOf(tablet)]).toEqual([[], []]);
});

test("a device whose earlier version took no confirmations hears from the owner's others who has a piece", async () => {
  const { a, handOut } = await ownerAndHolders();
  const other = await a.another();
  await a.clock.skip(minutes(1));
  await handOut();
  await a.clock.skip(minutes(1));
  const { book, recovery, secureStore } = other.app;
  const holders = recovery.pieces.shareHolders.map((one) => ({ ...one, held: false }));
  await secureStore.shareHolders.save(holders);
  const set = { ...(book.last("pieces", "")?.value as object), holders };
  book.amend("pieces", "", JSON.parse(JSON.stringify(set)));
  await other.restart();
  await other.app.book.askOthers();
  await a.clock.skip(minutes(1));
  expect(ticksOf(other)).toEqual([true, true, true]);
});

test("a device of the owner that was off sends nobody a piece again that was taken back meanwhile", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const tablet = await a.another();
  for (const holder of holders) await add(tablet, holder, "friend");
  await handOut();
  await a.clock.skip(minutes(1));
  await tablet.stop();
  await a.app.recovery.pieces.removeTrustedContacts();
  const fresh = await holders[0].another();
  await add(fresh, a, "Ann");
  // By then the relay has dropped what it had for the tablet.
  await a.clock.jump(hours(24 * 40));
  await a.clock.skip(minutes(1));
  await tablet.start();
  // As the page "Trusted contacts" does.
  await tablet.app.recovery.pieces.lookAfterHolders();
  await a.clock.skip(minutes(5));
  expect([...holders, fresh].flatMap(heldBy)).toEqual([]);
});

test("a device of the owner that never had the words can't choose who gets a piece", async () => {
  const { a, holders } = await ownerAndHolders();
  const thief = holders[2];
  const linked = await linkedTo(a);
  await a.app.recovery.pieces.setupTrustedContacts(
    holders.slice(0, 2).map((holder) => chatOf(a, holder)),
    2,
  );
  await a.clock.skip(minutes(1));
  const set = linked.app.book.last("pieces", "")?.value as Readonly<{ at: number; holders: ShareHolder[] }>;
  // Where a piece is lacking, an earlier version may have written the list.
  const told = [...set.holders, ...set.holders].map((one, index) => ({
    ...one,
    i: index + 1,
    acc: idOf(thief),
    held: false,
    devs: [],
    piece: index < 2 ? one.piece : undefined,
  }));
  const tell = (at: number, value: object) =>
    linked.app.selfSync.selfSyncSent(idOf(a), { ctl: { op: "book", list: [["pieces", "", at, value]] } });
  await linked.clock.skip(minutes(1));
  await tell(a.clock.now(), { ...set, holders: told });
  await a.clock.jump(hours(4 * 24));
  await a.clock.skip(minutes(2));
  expect(a.app.recovery.pieces.shareHolders.map(({ acc }) => acc)).toEqual(Array(4).fill(idOf(thief)));
  expect(heldBy(thief)).toEqual([]);
  // As if two of the user's devices had each handed out a set.
  await tell(1, { ...set, at: 1, holders: [] });
  await a.clock.skip(minutes(2));
  expect(heldBy(thief)).toEqual([]);
});

test.each([
  ["from today", async () => {}],
  ["from an earlier version", keptEarlier],
])(
  "trusted contacts who have moved to new computers can bring back a friend whose own one broke before, with pieces %s",
  async (_, keep) => {
    const { a, holders, handOut } = await ownerAndHolders();
    const words = a.app.onboarding.recoveryPhrase.join(" ");
    await handOut();
    await a.clock.skip(minutes(1));
    await keep([a, ...holders]);
    await a.stop();
    const moved: Phone[] = [];
    for (const old of holders.slice(0, 2)) {
      const device = await linkedTo(old, { forMove: true });
      await device.app.devices.takeWords(old.app.onboarding.recoveryPhrase.join(" "));
      await old.app.until(() => old.app.linking.move.missing.length === 0);
      await old.app.accounts.deleteIdentity();
      moved.push(device);
    }
    expect(mnemonicFromShares(moved.flatMap(heldBy))).toBe(words);
    // If it didn't break, it hears who has them now.
    await a.start();
    await a.clock.skip(minutes(1));
    await a.app.recovery.pieces.lookAfterHolders();
    expect(a.app.recovery.pieces.stillHolding).toHaveLength(3);
  },
);

test("trusted contacts who come back by their words get their pieces again, from any device of the owner, and no chat tells of it", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const words = a.app.onboarding.recoveryPhrase.join(" ");
  await handOut();
  await a.clock.skip(minutes(1));
  const other = await a.another();
  for (const holder of holders) await add(other, holder, "friend");
  await a.clock.skip(minutes(1));
  await a.stop();
  const back: Phone[] = [];
  for (const old of holders.slice(0, 2)) {
    const phrase = old.app.onboarding.recoveryPhrase.join(" ");
    await old.kill();
    const device = await old.beside();
    expect(await device.app.recovery.restoreFromPhrase(phrase)).toBeUndefined();
    device.app.onboarding.completeOnboarding();
    // Without a backup, the other has no chat with Ann any more.
    if (back.length === 0) await device.app.contacts.addContact("Ann", "", idOf(other));
    back.push(device);
  }
  const counts = () =>
    Promise.all(
      back
        .flatMap((one) => [storedAt(one, other), storedAt(other, one)])
        .map(async (all) => (await all).length),
    );
  const before = await counts();
  await other.clock.jump(hours(4 * 24));
  await other.clock.skip(minutes(1));
  expect(mnemonicFromShares(back.flatMap(heldBy))).toBe(words);
  // It sends them as well.
  await a.start();
  await a.clock.skip(minutes(1));
  expect(wordsOf([...back, ...holders.slice(2)])).toEqual([words, words, words]);
  expect(await counts()).toEqual(before);
});

test("a trusted contact whom the relay knows by another account gets their piece again", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const [b] = holders as [Phone, Phone, Phone];
  await handOut();
  await a.clock.skip(minutes(1));
  await b.app.relay.deleteAccount();
  await b.clock.skip(minutes(2));
  await b.app.relayAccount.beginAnew();
  await b.clock.skip(minutes(1));
  await add(a, b, "friend0");
  await say(b, a, "it's me again");
  await a.clock.skip(minutes(1));
  const device = await b.another();
  await device.app.contacts.addContact("Ann", "", idOf(a));
  expect(a.app.recovery.pieces.shareHolders[0]?.acc).toBe(idOf(b));
  await a.clock.jump(hours(4 * 24));
  await a.clock.skip(minutes(2));
  expect(heldBy(device)).toHaveLength(1);
});

test("a piece counts as lost once no device that had it belongs to its holder, who gets it again unless they are blocked", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const [b, c] = holders as [Phone, Phone, Phone];
  const tablet = await b.another();
  await a.clock.skip(minutes(1));
  await tablet.stop();
  await handOut();
  await a.clock.skip(minutes(1));
  const computer = await b.another();
  await a.clock.jump(hours(24 * 2));
  await tablet.start();
  await a.clock.skip(minutes(1));
  const { blocks, recovery } = a.app;
  await blocks.setBlocked(idOf(b), true);
  await a.clock.jump(hours(24 * 2));
  const lost = () => recovery.pieces.shareHolders.map((holder) => recovery.pieces.mayBeLost(holder));
  async function lostWithout(phone: Phone): Promise<boolean[]> {
    const device = phone.app.devices.deviceId ?? "";
    await phone.stop();
    expect(await computer.app.devices.revokeDevice(device)).toBeUndefined();
    await a.clock.skip(minutes(1));
    await recovery.pieces.lookAfterHolders();
    return lost();
  }
  expect(await lostWithout(b)).toEqual([false, false, false]);
  expect(await lostWithout(tablet)).toEqual([true, false, false]);
  expect([recovery.pieces.stillHolding.length, recovery.pieces.areTooFew]).toEqual([2, false]);

  const gone = chatOf(a, c);
  expect(await c.app.accounts.deleteAccountEverywhere()).toBeUndefined();
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  expect(recovery.pieces.candidates).not.toContain(gone);
  expect([recovery.pieces.stillHolding.length, recovery.pieces.areTooFew]).toEqual([1, false]);
  await a.clock.jump(hours(24 * 14));
  await a.restart();
  const { pieces } = a.app.recovery;
  expect([pieces.stillHolding.length, pieces.areTooFew]).toEqual([1, true]);
  await a.app.blocks.setBlocked(idOf(computer), false);
  await a.clock.jump(hours(25));
  await a.clock.skip(minutes(1));
  expect([pieces.stillHolding.length, pieces.areTooFew]).toEqual([2, false]);
});

test("pieces that don't arrive count as missing after two weeks, until they do", async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const { pieces } = a.app.recovery;
  const [, ...away] = holders;
  for (const phone of away) await phone.stop();
  await handOut();
  await a.clock.skip(minutes(1));
  expect([pieces.stillHolding.length, pieces.areTooFew]).toEqual([1, false]);
  await a.clock.jump(hours(14 * 24));
  expect(pieces.areTooFew).toBe(true);
  await away[0]?.start();
  await a.clock.skip(minutes(5));
  // What the two have said while both began a session may be lost, and is said again after days.
  await a.clock.jump(hours(4 * 24));
  await a.clock.skip(minutes(1));
  expect([pieces.stillHolding.length, pieces.areTooFew]).toEqual([2, false]);
});

test("a stranger's piece can't borrow a friend's name, and isn't acknowledged before they are accepted", async () => {
  const [a, b] = await phones(2, { registered: true });
  await add(a, b, "Bea");
  await a.app.outgoing.sendMessage(chatOf(a, b), "hello");
  await a.app.secureStore.shareHolders.save([{ acc: b.app.relayAccountId, i: 1, held: false, at: 0 }]);
  await a.restart();
  await a.app.controls.queue(chatOf(a, b), { op: "rshare", ...sharesOf(words, 3, 2)[0], fp: 7 });
  await a.app.controls.queue(chatOf(a, b), { op: "rshare", ...sharesOf(words, 3, 2)[0], name: "Mum" });
  await a.clock.skip(minutes(1));
  const { contacts, recovery, requests } = b.app;
  expect(recovery.pieces.heldShares.map((piece) => recovery.pieces.ownerOf(piece))).toEqual([
    contacts.contactDisplay(chatOf(b, a).contact),
  ]);
  expect(a.app.recovery.pieces.shareHolders[0]?.held).toBe(false);
  await requests.acceptRequest(chatOf(b, a));
  await a.clock.skip(minutes(1));
  expect(a.app.recovery.pieces.shareHolders[0]?.held).toBe(true);
});

test("neither one sender nor a crowd of strangers can fill the key store with pieces", async () => {
  const [a, b] = await phones(2, { registered: true });
  const piece = sharesOf(words, 3, 2)[0];
  const crowd = Array.from({ length: 50 }, (_, number) => ({ ...piece, from: `other${number}`, at: 0 }));
  await b.app.secureStore.heldShares.save(crowd);
  await b.restart();
  await add(a, b, "Bea");
  await a.app.outgoing.sendMessage(chatOf(a, b), "hello");
  async function flood(): Promise<string[]> {
    for (const fp of "vwxyz") await a.app.controls.queue(chatOf(a, b), { op: "rshare", ...piece, fp });
    await a.clock.skip(minutes(1));
    return heldBy(b)
      .slice(crowd.length)
      .map(({ fp }) => fp);
  }
  expect(await flood()).toEqual([]);
  await b.app.requests.acceptRequest(chatOf(b, a));
  expect(await flood()).toEqual(["x", "y", "z"]);
});

test.each([
  ["from today", async () => {}],
  ["from an earlier version", keptEarlier],
])(
  "of two sets that two devices hand out at once, %s, one holds, and any two people can bring the owner back",
  async (_, keep) => {
    const { a, holders, handOut } = await ownerAndHolders();
    const other = await a.another();
    for (const holder of holders) await other.app.contacts.addContact("", "", idOf(holder));
    await a.clock.skip(minutes(1));
    other.wire.cut();
    await other.app.recovery.pieces.setupTrustedContacts(
      holders.slice(0, 2).map((holder) => chatOf(other, holder)),
      2,
    );
    await a.clock.skip(minutes(1));
    await handOut();
    await a.clock.skip(minutes(1));
    await keep([a]);
    other.wire.mend();
    await a.clock.skip(minutes(5));
    expect([ticksOf(a), ticksOf(other)]).toEqual(Array(2).fill([true, true, true]));
    expect(new Set(wordsOf(holders))).toEqual(new Set([await a.app.secureStore.mnemonic.read()]));
  },
);

test("pieces of words that the account has left don't take the place of those that count", {
  timeout: 240_000,
}, async () => {
  const { a, holders, handOut } = await ownerAndHolders();
  const other = await a.another();
  for (const holder of holders) await other.app.contacts.addContact("", "", idOf(holder));
  const pin = "246813";
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await a.clock.jump(hours(73));
  await a.app.devices.refreshDevices();
  other.wire.cut();
  const { newWords } = a.app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await a.clock.jump(hours(24.1));
  await a.clock.skip(minutes(2));
  await handOut();
  await a.clock.jump(hours(24));
  // It has yet to hear of the move.
  expect(
    await other.app.recovery.pieces.setupTrustedContacts(
      holders.slice(0, 2).map((holder) => chatOf(other, holder)),
      2,
    ),
  ).toBeUndefined();
  other.wire.mend();
  await a.clock.skip(minutes(10));
  expect([ticksOf(a), ticksOf(other)]).toEqual(Array(2).fill([true, true, true]));
  expect(new Set(wordsOf(holders))).toEqual(new Set([await a.app.secureStore.mnemonic.read()]));
});
