/*
 * Puts phones before a test relay that disowns an account, loses it or is swapped for another one,
 * and checks what is kept, asked and told. The tests script single answers with relay.test.answer
 * and move a test clock, since reconnecting happens later and not inside the call that fails. To
 * change relays a phone is stopped and started again through startedWith on the other wire. The
 * expectations then follow RelayAccount: isUnknown for a disowned account, mayGoAlong for the open
 * question, hasBegunAnew for the news of a new account.
 */
import { expect, test } from "vitest";
import { deletionProof } from "#crypto/identity/identity-codes.ts";
import { startedWith, wireToAnotherRelay } from "#test/another-relay.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { friends, say, storedAt } from "#test/friends.ts";
import { linkedTo, scan } from "#test/linked.ts";
import { type Phone, phones } from "#test/phone.ts";
import { unknownThere } from "./relay-account.ts";

/**
 * Reduces what storedAt gives to its texts, in the same order, so that a test can compare whole
 * chats.
 */
const textsAt = async (...at: Parameters<typeof storedAt>) => (await storedAt(...at)).map(({ text }) => text);

// None of the five proofs fits. provesDeletion compares with a proof made from this user's own
// lost-device code and account id, so another user's code over the right account fails, as does
// that user's own proof or one made for reporting a loss. The words have to survive each round.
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
    // The spread leaves the field out in the round without a proof. Two refusals are needed: one
    // for the connect below and one for tryAgain. The attempt after them gets the relay's real
    // answer, which is why a minute later the channel is joined.
    a.relay.test.answer("/api/me", 401, { error: "account_gone", ...(proof && { proof }) }, { times: 2 });
    a.app.connection.disconnect();
    await a.app.connection.connectChannel();
    await a.clock.settle();
    expect([relayAccount.isUnknown, a.app.identity?.phrase]).toEqual([true, words.join(" ")]);
    expect(await relayAccount.tryAgain()).toContain("keeps asking");
    await a.clock.skip(minutes(1));
    // Joining is what clears isUnknown, with no step by the user.
    expect([relayAccount.isUnknown, a.app.connection.channelJoined]).toEqual([false, true]);
  }
  // The user may have been asked before that, and answer only now.
  await relayAccount.beginAnew();
  // beginAnew returns at once when isUnknown is false, before it removes the token, so a late
  // answer to an old question can't cost the user the account.
  expect(await a.app.relay.me()).toBe(relayAccountId);
  a.relay.test.answer("/api/me", 401, { error: "account_gone" });
  await a.restart();
  // load() doesn't read isUnknown from the disk, so after a restart it is true because the relay
  // has said so again.
  expect(a.app.relayAccount.isUnknown).toBe(true);
  expect([await textsAt(a, b), a.app.onboarding.recoveryPhrase]).toEqual([["kept"], words]);
});

// One device is running when the account goes, and the other is stopped beforehand and learns of
// it at its next start. Both must end without an identity and with the notice of a fresh start.
test("an account that was deleted everywhere leaves devices of every kind, also one that was off and signed out", async () => {
  const [a] = await phones(1, { registered: true });
  const linked = await linkedTo(a);
  const away = await a.another();
  await away.stop();
  // 73 hours take the devices past the 72 hours in which a newly joined one is refused some
  // actions, as accountControlSentence tells people.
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

// Follows one phone to a second relay and back. The first relay keeps its account meanwhile, so
// messages sent there wait and arrive after the return.
test("an account stays with its relay until its user goes along to another, and is known there when they come back", async () => {
  const { a, b } = await friends({ build: { isRelayHere: false } });
  // Copies the ids as they are now. The phone will get another id at the second relay, while
  // atHome goes on meaning the first account, both as an address for messages and for isKnown.
  // These objects hold nothing but the id, so a helper that reads more of a Phone would fail on
  // them.
  const [atHome, bea] = [a, b].map(({ app: { relayAccountId } }) => ({ app: { relayAccountId } }) as Phone);
  if (!atHome || !bea) throw new Error("nobody");
  const elsewhere = await wireToAnotherRelay(a);
  const stateOf = ({ app: { relayAccount, relayAccountId } }: Phone) => ({
    isKnown: relayAccountId === atHome.app.relayAccountId,
    isAsked: relayAccount.mayGoAlong,
    isTold: relayAccount.hasBegunAnew,
  });
  await a.stop();
  await say(b, atHome, "waited");
  let phone = await startedWith(elsewhere, a, 1);
  // Naming another relay moves nothing by itself. The phone still uses its old relay and fetches
  // "waited" from there, while the question stays open.
  expect(stateOf(phone)).toEqual({ isKnown: true, isAsked: true, isTold: false });
  expect(await textsAt(phone, bea)).toEqual(["waited"]);
  elsewhere.cut();
  // With the other relay cut off, going along must fail without giving up the old account: ten
  // seconds after the mend the phone is joined under its known id.
  expect(await phone.app.connection.goAlong()).toContain("could not be reached");
  elsewhere.mend();
  await phone.clock.skip(seconds(10));
  expect([phone.app.connection.channelJoined, stateOf(phone).isKnown]).toEqual([true, true]);
  // stay() saves the relayNamedAt of this build, and mayGoAlong wants a strictly greater one.
  // After a restart with the same naming the two are equal, so nobody is asked again.
  await phone.app.relayAccount.stay();
  await phone.restart();
  expect(stateOf(phone).isAsked).toBe(false);
  await phone.stop();

  phone = await startedWith(elsewhere, a, 2);
  expect(await phone.app.connection.goAlong()).toBeUndefined();
  await phone.clock.skip(seconds(10));
  // noteAccount has put the first id on the list of accounts told of. The current id isn't on it
  // and there is a chat with a friend, so the user is told.
  expect(stateOf(phone)).toEqual({ isKnown: false, isAsked: false, isTold: true });
  // Adds the second id to the list as well, which now holds both.
  await phone.app.relayAccount.dismissNews();
  await phone.stop();
  // Goes to the first account while the phone lives in the second, so it can't arrive before the
  // return.
  await say(b, atHome, "waited again");

  // Others who use this computer have named theirs meanwhile.
  phone = await startedWith(a.wire, a, 3);
  expect(stateOf(phone)).toEqual({ isKnown: false, isAsked: true, isTold: false });
  expect(await phone.app.connection.goAlong()).toBeUndefined();
  await phone.clock.skip(seconds(10));
  // Back under the first id, which is on the list already, so coming home is no news.
  expect(stateOf(phone)).toEqual({ isKnown: true, isAsked: false, isTold: false });
  expect(await textsAt(phone, bea)).toEqual(["waited", "waited again"]);
});

// Both relays have a PIN of their own here, 314159 at the first and 271830 at the second, and the
// return is given up at the PIN question.
test("a relay that asks for its PIN at the return isn't shown the token of the other one", async () => {
  const [a] = await phones(1, { registered: true, build: { isRelayHere: false } });
  await a.app.accountPin.setVelmuraPin("314159");
  const elsewhere = await wireToAnotherRelay(a);
  await a.stop();
  const there = await startedWith(elsewhere, a, 1);
  expect(await there.app.connection.goAlong()).toBeUndefined();
  await there.clock.skip(seconds(10));
  await there.app.accountPin.setVelmuraPin("271830");
  await there.stop();
  const { app } = await startedWith(a.wire, a, 2);
  const { asked } = a.relay.test;
  // The first question gets a wrong PIN, 314150 in place of 314159. The next one carries a
  // message, and undefined then gives up, or the asking would go on. Clearing the record drops the
  // requests from before the PIN, so the check below sees what came after it.
  app.accountPin.pinAsker = async ({ message }) => {
    if (message) return undefined;
    asked.clear();
    return { pin: "314150" };
  };
  expect(await app.connection.goAlong()).toBe("Enter your Velmura PIN.");
  expect([...asked]).not.toContain("/api/rotation");
});

// noteAccount puts the old account on the list if it has entries, the user has people here or the
// chats can't be read. None of that held at the move, so the list stayed empty. Ada is added
// afterwards to show that a later contact doesn't bring the news up.
test("who tried Velmura alone is told nothing of the new account", async () => {
  const [a] = await phones(1, { registered: true, build: { isRelayHere: false } });
  const elsewhere = await wireToAnotherRelay(a);
  await a.stop();
  const there = await startedWith(elsewhere, a, 1);
  expect(await there.app.connection.goAlong()).toBeUndefined();
  await there.app.contacts.addContact("Ada", "", "aaaaaaaa-0000-4000-8000-000000000001");
  expect(there.app.relayAccount.hasBegunAnew).toBe(false);
});

// The relay first refuses the token and then claims once not to know the keys. Both answers are
// used up after one time, and the device has to end up joined under the same account id, not a new
// one.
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

// The whole way after a real loss: unknown, a failed try at a new account, success by a later
// retry, then a friend who adds the new id.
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
  // The refused registration comes back as the sentence of tryAgain. It mustn't set betaFullHold,
  // and the retry two minutes later needs no second call of beginAnew.
  expect(await relayAccount.beginAnew()).toContain("Velmura keeps asking");
  expect([a.app.accounts.betaFullHold, connection.netVerdict]).toEqual([false, "closed"]);
  await a.clock.skip(minutes(2));
  expect([relayAccount.isUnknown, relayAccount.hasBegunAnew, connection.channelJoined]).toEqual([
    false,
    true,
    true,
  ]);
  expect(a.app.relayAccountId).not.toBe(before);
  // The friend knows just the former id, so no message can reach the new account until it is
  // added. The final check wants "kept" and the later texts in one chat on both sides, not in two.
  await b.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  await say(b, a, "found you");
  await a.clock.skip(seconds(10));
  await say(a, b, "at last");
  await a.clock.skip(minutes(1));
  for (const [one, other] of [
    [a, b],
    [b, a],
  ] as const)
    expect(await textsAt(one, other)).toEqual(["kept", "found you", "at last"]);
  // Only a device that the new account has may do that.
  await a.app.relay.deleteAccount();
});

// The linked device has a message that the other phone never got, since that one was stopped when
// it was sent. Moving to the new relay's account must not lose it.
test("a device without the words is linked at another relay before it leaves its own, and keeps what only it has", async () => {
  const { a, b } = await friends({ build: { isRelayHere: false } });
  const linked = await linkedTo(a);
  await a.stop();
  await say(b, linked, "only there");
  const chat = b.app.relayAccountId ?? "";
  const elsewhere = await wireToAnotherRelay(a);
  await linked.stop();
  const device = await startedWith(elsewhere, linked, 1);
  // Gives whether the question of going along is still open and whether the channel is joined. It
  // reads both anew at each call, so it also serves after the move, when [false, true] is
  // expected.
  const isAtHome = () => [device.app.relayAccount.mayGoAlong, device.app.connection.channelJoined];
  expect(await device.app.connection.goAlong()).toBe(unknownThere);
  const { newDevice } = device.app.linking;
  const code = await newDevice.beginDeviceLink({ along: true });
  await device.clock.skip(seconds(10));
  // Nobody has scanned the code yet, so the poll gives false, and the device is still joined at
  // its old relay with the question open.
  expect([await newDevice.pollDeviceLink(), ...isAtHome()]).toEqual([false, true, true]);

  // The phone with the words has to go first: it gets its account at the other relay by them, and
  // can then let the device in by scanning its code.
  const holder = await startedWith(elsewhere, a, 1);
  expect(await holder.app.connection.goAlong()).toBeUndefined();
  await holder.clock.skip(seconds(10));
  expect(await scan(holder, code)).toBeUndefined();
  expect(await newDevice.pollDeviceLink()).toBe(true);
  await device.clock.skip(minutes(1));
  await device.restart();
  await device.clock.skip(minutes(1));
  expect([isAtHome(), device.app.relayAccountId]).toEqual([[false, true], holder.app.relayAccountId]);
  // Looks the chat up by the friend's id at the first relay, taken before the move.
  expect(device.app.conversations.byAccount(chat)?.messages.map(({ text }) => text)).toEqual(["only there"]);
});
