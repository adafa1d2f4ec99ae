import { expect, test } from "vitest";
import { minutes } from "#test/clock.ts";
import { chatOf, storedAt } from "#test/friends.ts";
import { type Phone, phones } from "#test/phone.ts";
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

test("only enough pieces of one set give words", () => {
  const [set, again, foreign] = [sharesOf(words, 3, 2), sharesOf(words, 3, 2), sharesOf(otherWords, 3, 2)];
  const rebuilt = (...pieces: (RecoveryShare | undefined)[]) => mnemonicFromShares(pieces as RecoveryShare[]);
  expect(rebuilt(set[2], set[2], foreign[1], set[0])).toBe(words);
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
  const [a, ...holders] = await phones(4, { registered: true });
  for (const [index, holder] of holders.entries()) {
    await add(a, holder, `friend${index}`);
    await add(holder, a, "Ann");
  }
  const chats = () => holders.map((holder) => chatOf(a, holder));
  async function offline(work: () => Promise<unknown>): Promise<void> {
    a.wire.cut();
    expect(await work()).toBeUndefined();
    await a.kill();
    a.wire.mend();
    await a.start();
    await a.clock.skip(minutes(1));
  }

  await offline(() => a.app.recovery.pieces.setupTrustedContacts(chats(), 2));
  const old = holders.flatMap(heldBy);
  expect(a.app.recovery.pieces.shareHolders.map(({ held }) => held)).toEqual([true, true, true]);
  expect(mnemonicFromShares(old.filter(({ i }) => i !== 2))).toBe(a.app.onboarding.recoveryPhrase.join(" "));

  await offline(() => a.app.recovery.pieces.setupTrustedContacts(chats(), 2));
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
