/*
 * Runs whole phones against a test relay to see that friends and groups follow an account to its
 * new recovery words. `move` takes an account through the change, and the tests then look at the
 * chats, groups and sessions of the others. Between these steps they make the relay fail, hold its
 * answers back, stop a phone or close its lock, so that a move is found late or its work is left
 * half done. The last test gives a friend two rival moves, after which nothing may be sent. An
 * account needs its PIN set before `move` is called.
 */
import { expect, test } from "vitest";
import { VelmuraIdentity } from "#crypto/identity/identity.ts";
import { rotationStatement } from "#crypto/identity/rotation.ts";
import { hours, minutes } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { groupAt } from "#test/group-states.ts";
import { chainedTrio, groupChat, makeGroup, sayIn, textsAt as textsIn, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

const pin = "246813";

/** The account of `phone` moves to new words; the wait for it is over. */
async function move({ app, clock }: Phone, { meanwhile = () => {} } = {}): Promise<void> {
  // 73 hours are 262,800 seconds, just over the 259,200 that `judgeMove` asks of a device. One
  // that was seen at the start can therefore vouch for the move.
  await clock.jump(hours(73));
  await app.devices.refreshDevices();
  expect(await app.newWords.requestRotation(app.newWords.newWordsForRotation(), pin)).toBeUndefined();
  // Runs when the move has been asked for but can't be complete yet, so a false answer set here is
  // in place before any friend looks.
  meanwhile();
  // A statement committed before its lane's wait is over would be refused as "early". The minutes
  // after the jump leave time for the move to be made and noticed.
  await clock.jump(hours(24.1));
  await clock.skip(minutes(5));
}

/**
 * The chat with `other` as `phone` has it, with its own texts and the notices. For groups there is
 * `textsIn`.
 */
const textsAt = (phone: Phone, other: Phone) => chatOf(phone, other).messages.map(({ text }) => text);

test("a friend follows a move, hears of it once, and every text arrives once", async () => {
  const { a, b } = await friends();
  await say(a, b, "before");
  await say(b, a, "hello");
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await move(a);
  await say(b, a, "after, from the friend");
  await a.clock.skip(minutes(5));
  await say(a, b, "after, from who moved");
  await a.clock.skip(minutes(5));
  await say(b, a, "and back");
  await a.clock.skip(minutes(5));

  const spoken = ["before", "hello", "after, from the friend", "after, from who moved", "and back"];
  // Sorted, because the test is about each text being there exactly once and not about the order.
  // Whoever moved gets no notice.
  expect(textsAt(a, b).toSorted()).toEqual(spoken.toSorted());
  const atFriend = textsAt(b, a);
  expect(atFriend.filter((text) => spoken.includes(text)).toSorted()).toEqual(spoken.toSorted());
  // Only the notice for a vouched move says "confirmed by Velmura", so this also checks that the
  // verdict was "green".
  expect(atFriend.filter((text) => !spoken.includes(text))).toEqual([
    expect.stringMatching(/moved to new recovery words\..*confirmed by Velmura/),
  ]);
});

test("while the relay can't tell of a move, the friend refuses nothing and misses nothing", async () => {
  const { a, b } = await friends();
  await say(a, b, "before");
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const chain = `/api/keys/${a.app.relayAccountId}/rotations`;
  // The relay fails four times when asked for the statements and then answers again. `follow`
  // passes such a failure on instead of taking it for "no move".
  await move(a, { meanwhile: () => b.relay.test.answer(chain, 502, {}, { times: 4 }) });
  const after = ["soon after", "later", "much later"];
  for (const text of after) {
    await say(a, b, text);
    await a.clock.skip(minutes(5));
  }
  const notices = textsAt(b, a).filter((text) => !["before", ...after].includes(text));
  expect(notices).toEqual([expect.stringMatching(/moved to new recovery words/)]);
  // One text before, three after and one notice. The filter above would hide a text that came
  // twice; the count doesn't.
  expect(textsAt(b, a)).toHaveLength(5);
});

test("a group goes on with a member who has moved", async () => {
  const { a, b, c, gid } = await chainedTrio();
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await move(a);
  // The one who moved speaks twice, so "from 0" is expected twice, and the others answer in
  // between.
  for (const phone of [b, a, c, a]) await sayIn(phone, gid, `from ${[a, b, c].indexOf(phone)}`);
  await a.clock.skip(minutes(5));
  for (const phone of [a, b, c])
    expect((await textsIn(phone, gid)).toSorted()).toEqual(["from 0", "from 0", "from 1", "from 2"]);
});

// With 0 the relay of `b` answers properly; with 20 it can't tell `b` of the move for a good
// while, and the removal must count all the same.
test.for([0, 20])(
  "whom an admin removes right after a move is out for all, also with %d answers lost",
  async (times) => {
    const { a, b, c, gid } = await trio();
    expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
    await move(a);
    if (times > 0) b.relay.test.answer(`/api/keys/${idOf(a)}/rotations`, 502, {}, { times });
    await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
    await a.clock.settle();
    // Also `c`, who was removed, has to see a group without itself.
    for (const phone of [b, c]) expect(groupAt(phone, gid).members).toEqual([idOf(a), idOf(b)]);
  },
);

test("whoever was away for long hears whom an admin has removed, also when that one has moved since", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c, d]);
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  // `c` is stopped before the removal and the move, so it learns of both together, 35 days later.
  await c.stop();
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(d));
  await move(a);
  await a.clock.jump(hours(24 * 35));
  await sayIn(b, gid, "Hello");
  await c.start();
  await a.clock.skip(minutes(10));
  expect(groupAt(c, gid).members).toEqual(groupAt(a, gid).members);
});

test("what a crash has left of following a move is done at the next start", async () => {
  const { a, b, gid } = await chainedTrio();
  const account = idOf(a);
  const chain = () => b.app.messageStore.loadSession(`gk:o:${gid}`);
  // The starts of the sessions that `b` has with the account of `a`. A session begun anew has
  // another start, which is how the test tells them apart.
  const begun = () =>
    [...b.app.sessions.liveSessions].flatMap(([to, { start }]) => (to.startsWith(account) ? start : []));
  const before = begun();
  // Makes sure that there is a session and a stored group chain to lose; without them the checks
  // below would pass on nothing.
  expect([before, await chain()]).toEqual([expect.arrayContaining([expect.any(String)]), expect.any(String)]);
  // The record as `#apply` saves it before the sessions are ended. A crash at that point leaves
  // `owed` behind, and `storeOpened` takes the work up from it.
  b.app.rows.peerRotations.set(account, { seq: 1, prev: "-", owed: true });
  await b.restart();
  expect(await chain()).toBeUndefined();
  // `owed` goes only when the sessions and the group chains have been dealt with; the rest of the
  // record stays.
  expect(b.app.rows.peerRotations.get(account)).toEqual({ seq: 1, prev: "-" });
  await sayIn(b, gid, "still here");
  expect(await textsIn(a, gid)).toEqual(["still here"]);
  // None of the sessions from before the restart may still be in use.
  expect(begun().filter((start) => before.includes(start))).toEqual([]);
});

test("a friend hears of a move that was found while the lock closed", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  expect(await a.app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  const account = idOf(a);
  const chain = `/api/keys/${account}/rotations`;
  await b.stop();
  await move(a);
  // Held back before `b` starts, so that no request for the statements gets through until
  // `release`.
  const release = b.relay.test.holdRequests(chain);
  await b.start();
  // Not awaited yet: the lock has to close while the relay still owes its answer.
  const following = b.app.peerMoves.maybeApplyRotation(account, { force: true });
  b.app.appLock.appLockEnabled = true;
  await b.app.appLock.lockNow();
  release();
  // The move is taken even though the lock has closed meanwhile; the notice has to wait for the
  // chats to open.
  expect(await following).toBe(1);
  // It is told once, however often the chats open.
  for (const _ of ["first", "second"]) {
    await b.app.appLock.unlock();
    await b.clock.settle();
    expect(textsAt(b, a).filter((text) => /moved to new recovery words/.test(text))).toHaveLength(1);
    await b.app.appLock.lockNow();
  }
});

test("two moves that a friend's old words have signed stop all that is sent there, and are told once", async () => {
  const { a, b } = await friends();
  await say(a, b, "hello");
  const { identity: from, relayAccountId: account = "" } = a.app;
  if (!from) throw new Error("no identity");
  // Both statements claim step 1 after "genesis" but lead to different new keys, so nothing tells
  // which is right. With `at` 0 and a commit time long after it, neither is refused as "early".
  const fork = (["fast", "slow"] as const).map((lane) => {
    const plan = { account, seq: 1, prev: "genesis", lane, at: 0, from, to: VelmuraIdentity.generate() };
    return { ...rotationStatement.build(plan), committed_at: "2026-01-01T00:00:00Z" };
  });
  b.relay.test.answer(`/api/keys/${account}/rotations`, 200, { rotations: fork });
  await b.app.peerMoves.maybeApplyRotation(account, { force: true });
  // The restart calls `tellFrozen` again, which stays silent because `toldIn` already names this
  // chat. The second request ends early, since the peer is frozen.
  await b.restart();
  await b.app.peerMoves.maybeApplyRotation(account, { force: true });
  const unsent = await say(b, a, "a secret");
  await b.clock.skip(minutes(5));
  // The text stays unsent with `b` and doesn't reach `a`.
  expect([unsent.status, textsAt(a, b)]).toEqual(["sending", ["hello"]]);
  const notices = () => textsAt(b, a).filter((text) => /saw two different moves/.test(text));
  expect(notices()).toHaveLength(1);

  // A new chat with them says it too.
  await b.app.conversations.deleteConversation(chatOf(b, a));
  // The contact made here has another id than the one in `toldIn`, so the notice is due again, but
  // two texts must not bring it twice.
  await b.app.contacts.addContact("Ann", "", account);
  for (const text of ["one", "two"]) await say(b, a, text);
  await b.clock.skip(minutes(5));
  expect(notices()).toHaveLength(1);
});
