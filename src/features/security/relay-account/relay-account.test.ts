import { expect, onTestFinished, test } from "vitest";
import { deletionProof } from "#crypto/identity/identity-codes.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { chatOf, friends, say, storedAt } from "#test/friends.ts";
import { linkedTo } from "#test/linked.ts";
import { Phone, phones } from "#test/phone.ts";
import { startRelay } from "#test/relay.ts";

const textsAt = async (...at: Parameters<typeof storedAt>) => (await storedAt(...at)).map(({ text }) => text);

test("a relay that only says that an account was deleted erases nothing, and may think better of it", async () => {
  const { a, b } = await friends();
  await say(b, a, "kept");
  const { onboarding, relayAccount, relayAccountId } = a.app;
  const words = onboarding.recoveryPhrase;
  const foreign = deletionProof((await b.app.lost.lostDeviceCode()) ?? "", relayAccountId ?? "");
  const lostProof = await a.app.lost.lostProof();
  for (const proof of [
    undefined,
    "0".repeat(64),
    foreign,
    (await b.app.relayAccount.deletionProofs()).proof,
    lostProof,
  ]) {
    a.relay.test.answer("/api/me", 401, { error: "account_gone", ...(proof && { proof }) }, { times: 2 });
    a.app.connection.disconnect();
    await a.app.connection.connectChannel();
    await a.clock.settle();
    expect([relayAccount.isUnknown, a.app.identity?.phrase]).toEqual([true, words.join(" ")]);
    expect(await relayAccount.tryAgain()).toContain("keeps asking");
    await a.clock.skip(minutes(1));
    expect([relayAccount.isUnknown, a.app.connection.channelJoined]).toEqual([false, true]);
  }
  a.relay.test.answer("/api/me", 401, { error: "account_gone" });
  await a.restart();
  expect(a.app.relayAccount.isUnknown).toBe(true);
  expect([await textsAt(a, b), a.app.onboarding.recoveryPhrase]).toEqual([["kept"], words]);
});

test("an account that was deleted everywhere leaves devices of every kind, also one that was off and signed out", async () => {
  const [a] = await phones(1, { registered: true });
  const [linked, away] = [await linkedTo(a), await a.another()];
  await away.stop();
  await a.clock.jump(hours(73));
  expect(await a.app.accountPin.setVelmuraPin("314159")).toBeUndefined();
  await a.clock.jump(hours(7 * 24));
  expect(await a.app.accounts.deleteAccountEverywhere({ pin: "314159" })).toBeUndefined();
  await away.start();
  await a.clock.skip(minutes(5));
  for (const { app } of [linked, away]) {
    expect([app.identity, app.onboarding.freshStartNotice]).toEqual([undefined, true]);
  }
});

test("whoever has friends is told of a new account at another relay, and finds the old one at its own", async () => {
  const { a, b } = await friends();
  const [atHome, bea] = [a, b].map(({ app: { relayAccountId } }) => ({ app: { relayAccountId } }) as Phone);
  if (!atHome || !bea) throw new Error("nobody");
  await a.stop();
  await say(b, atHome, "waited");
  const other = await startRelay({ clock: a.clock, folder: await emptyFolder() });
  const there = new Phone(a.folder, other, a.clock, {});
  onTestFinished(() => there.stop());
  const visit = async (phone: Phone) => {
    await phone.start();
    await phone.clock.skip(seconds(10));
    const { connection, relayAccount, relayAccountId } = phone.app;
    expect(connection.channelJoined).toBe(true);
    return [relayAccountId === atHome.app.relayAccountId, relayAccount.hasBegunAnew];
  };
  expect(await visit(there)).toEqual([false, true]);
  await there.restart();
  expect(there.app.relayAccount.hasBegunAnew).toBe(true);
  await there.stop();

  expect(await visit(a)).toEqual([true, false]);
  expect(await textsAt(a, b)).toEqual(["waited"]);
  await a.stop();
  expect(await visit(there)).toEqual([false, true]);
  await there.app.relayAccount.dismissNews();
  await there.restart();
  expect([there.app.relayAccount.hasBegunAnew, chatOf(there, bea).contact.accountId]).toEqual([
    false,
    bea.app.relayAccountId,
  ]);
});

test("who tried Velmura alone goes to another relay without a question", async () => {
  const [a] = await phones(1, { registered: true });
  await a.stop();
  const other = await startRelay({ clock: a.clock, folder: await emptyFolder() });
  const there = new Phone(a.folder, other, a.clock, {});
  onTestFinished(() => there.stop());
  await there.start();
  await there.clock.skip(seconds(10));
  await there.app.contacts.addContact("Ada", "", "aaaaaaaa-0000-4000-8000-000000000001");
  expect([there.app.connection.channelJoined, there.app.relayAccount.hasBegunAnew]).toEqual([true, false]);
});

test("a device that a relay disowns by mistake, or for which another was quicker, comes in with its keys", async () => {
  const [a] = await phones(1, { registered: true });
  const { connection, relayAccountId } = a.app;
  a.relay.test.answer("/api/me", 401, { error: "unauthorized" }, { times: 1 });
  a.relay.test.answer("/api/login/challenge", 404, { error: "not_registered" }, { times: 1 });
  connection.disconnect();
  await connection.connectChannel();
  await a.clock.skip(seconds(5));
  expect([connection.channelJoined, a.app.relayAccountId]).toEqual([true, relayAccountId]);
});

test("an account that its relay has lost is begun anew with the same words, keeps its chats, and can be added again", async () => {
  const { a, b } = await friends();
  await say(b, a, "kept");
  const before = a.app.relayAccountId;
  // Deleted by a version that sent no proof.
  await a.app.relay.deleteAccount();
  await a.clock.skip(minutes(2));
  const { connection, relayAccount } = a.app;
  expect([relayAccount.isUnknown, connection.channelJoined]).toEqual([true, false]);
  // A relay that is full just then doesn't cover the chats, and is asked again.
  a.relay.test.answer("/api/register", 403, { error: "beta_full", cap: 5 }, { times: 1 });
  expect(await relayAccount.beginAnew()).toContain("Velmura keeps asking");
  expect(a.app.accounts.betaFullHold).toBe(false);
  await a.clock.skip(minutes(2));
  expect([relayAccount.isUnknown, relayAccount.hasBegunAnew, connection.channelJoined]).toEqual([
    false,
    true,
    true,
  ]);
  expect(a.app.relayAccountId).not.toBe(before);
  await b.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  await say(b, a, "found you");
  await a.clock.skip(seconds(10));
  await say(a, b, "at last");
  await a.clock.skip(minutes(1));
  expect([await textsAt(a, b), await textsAt(b, a)]).toEqual([
    ["kept", "found you", "at last"],
    ["found you", "at last"],
  ]);
  // Only a device that the new account has may do that.
  await a.app.relay.deleteAccount();
});
