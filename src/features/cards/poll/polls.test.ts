/*
 * Tries polls out on several phones that share a group, and checks that they come to the same
 * counts whatever was offline, repeated, forged or withdrawn. The tests create a poll through
 * app.cards.polls, cast with vote, move the clock so that messages can travel, and read the result
 * with countsAt. The helpers look the poll up anew at each call, because a vote changes the text
 * of its message. What a phone shows therefore comes from its own copy, not from that of the phone
 * that voted.
 */
import { expect, test } from "vitest";
import { decodePoll, pollVoters } from "#records/cards/poll.ts";
import { hours, minutes } from "#test/clock.ts";
import { chainedTrio, groupChat, sendBody, trio, writtenAt } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

/**
 * Takes the first poll in the chat, and fails the test if there is none, so callers needn't handle
 * undefined.
 */
async function pollAt(phone: Phone, gid: string) {
  return (
    (await writtenAt(phone, gid)).find(({ mediaKind }) => mediaKind === "poll") ?? expect.fail("no poll")
  );
}

/**
 * The message must come from the voting phone itself, as votePoll compares its local id with the
 * stored one. The answer is dropped: a refused vote shows only in the counts.
 */
async function vote(phone: Phone, gid: string, index: number): Promise<void> {
  await phone.app.cards.polls.votePoll(groupChat(phone, gid), await pollAt(phone, gid), index);
}

/**
 * The counts are in the order of the options: [0, 1, 1] means none for the first and one for each
 * of the others.
 */
async function countsAt(phone: Phone, gid: string): Promise<number[]> {
  return pollVoters(decodePoll((await pollAt(phone, gid)).text)).map(({ count }) => count);
}

test.each([false, true])(
  "all count the same, whoever was offline or hostile (anonymous: %s)",
  async (anonymous) => {
    const { a, b, c, gid } = await chainedTrio();
    // The blank option is dropped and the others are trimmed, so the votes below refer to Sat as
    // 0, Sun as 1 and Never as 2.
    await a.app.cards.polls.createGroupPoll(
      groupChat(a, gid),
      " When? ",
      ["Sat ", "", "Sun", "Never"],
      anonymous,
    );
    await a.clock.settle();
    // From here c is offline, so its vote has to wait on the phone and outlast the restart below.
    c.wire.cut();
    await Promise.all([vote(a, gid, 0), vote(b, gid, 0), vote(c, gid, 2)]);
    // a chooses Sat again, which withdraws its vote, and b moves from Sat to Sun. With c's vote
    // for Never that leaves [0, 1, 1].
    await Promise.all([vote(a, gid, 0), vote(b, gid, 1)]);
    await c.kill();
    c.wire.mend();
    await c.start();
    await a.clock.skip(minutes(1));
    for (const phone of [a, b, c]) expect(await countsAt(phone, gid)).toEqual([0, 1, 1]);
    const own = [a, b, c].map(async (phone) => phone.app.cards.polls.myPollVote(await pollAt(phone, gid)));
    expect(await Promise.all(own)).toEqual([-1, 1, 2]);
    // Votes are written into the text of the message, yet must not mark it as edited. The id of b
    // may stand in that text only if the poll is open.
    const { edited, text, wireId: target } = await pollAt(a, gid);
    expect([edited, text.includes(idOf(b))]).toEqual([false, !anonymous]);

    // These go out as bare controls, past the checks of votePoll: an option that doesn't exist,
    // tokens named like members of every object, a missing option and a token of 33 characters. In
    // the anonymous poll only the second adds a ballot, which takes Sat from 0 to 1.
    for (const odd of [
      { opt: 99, tok: "t" },
      { opt: 0, tok: "__proto__" },
      { tok: "constructor" },
      { opt: 2, tok: "t".repeat(33) },
    ])
      await c.app.controls.queue(groupChat(c, gid), { op: "poll_vote", target, ...odd });
    await a.clock.settle();
    // In an open poll they have only changed their own vote. In an anonymous one a made-up token is one more ballot.
    expect(await countsAt(a, gid)).toEqual(anonymous ? [1, 1, 1] : [0, 1, 1]);
    expect(b.app.cards.polls.myPollVote(await pollAt(b, gid))).toBe(1);
  },
);

test("the log doesn't say from whom an anonymous vote came", async () => {
  const { a, b, gid } = await chainedTrio();
  await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "When?", ["Sat", "Sun"], true);
  await a.clock.skip(minutes(1));
  // Clears what was logged while the group and the poll were made, so that only the vote is looked
  // at.
  await a.platform.eventLog.clear();
  await vote(b, gid, 1);
  await a.clock.settle();
  const lines = JSON.stringify(await a.platform.eventLog.events());
  // Shows first that the vote was logged at all; otherwise the missing id would prove nothing. Six
  // characters are enough to find a shortened id too.
  expect(lines).toContain("poll_vote");
  expect(lines).not.toContain(idOf(b).slice(0, 6));
});

test("two devices of one account cast one anonymous ballot", async () => {
  const { a, b } = await trio();
  const a2 = await a.another();
  await a.clock.skip(minutes(1));
  const gid = (await a.app.groups.admin.createGroup("Two", [idOf(b)]))?.group?.id ?? "";
  await a.clock.settle();
  await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "When?", ["Sat", "Sun"], true);
  // The second device votes after the first one's vote has had time to arrive. Both derive the
  // same token, so the vote for Sun replaces the one for Sat: [0, 1], not [1, 1].
  for (const [phone, index] of [
    [a, 0],
    [a2, 1],
  ] as const) {
    await a.clock.skip(minutes(1));
    await vote(phone, gid, index);
  }
  await a.clock.skip(minutes(1));
  for (const phone of [a, a2, b]) expect(await countsAt(phone, gid)).toEqual([0, 1]);
});

test.each([false, true])(
  "a vote from a device that was offline doesn't replace a newer one (anonymous: %s)",
  async (anonymous) => {
    const { a, b, gid } = await trio();
    const tablet = await b.another();
    await a.clock.skip(minutes(1));
    await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "When?", ["Sat", "Sun"], anonymous);
    await a.clock.skip(minutes(1));
    // In both rounds the tablet votes for Sat while offline, and b acts a minute later. First b
    // chooses Sun, which gives [0, 1]; then b withdraws, which gives [0, 0]. A withdrawal must
    // hold against an older vote that arrives late, just as a vote does.
    for (const newer of [1, -1]) {
      tablet.wire.cut();
      await vote(tablet, gid, 0);
      await a.clock.skip(minutes(1));
      // The second time, the same option once more takes the vote back.
      await vote(b, gid, 1);
      // The tablet comes back only after b has acted, so the older vote is the last to arrive.
      tablet.wire.mend();
      await a.clock.skip(minutes(5));
      const expected = newer === 1 ? [0, 1] : [0, 0];
      for (const phone of [a, b, tablet]) expect(await countsAt(phone, gid)).toEqual(expected);
    }
  },
);

test("no poll that others wouldn't see whole, none against the admins' rule, and no vote after the end", async () => {
  const { a, b, gid } = await trio();
  const create = (phone: Phone, question: string, options: string[]) =>
    phone.app.cards.polls.createGroupPoll(groupChat(phone, gid), question, options);
  await a.app.groups.admin.groupSetPollsAdminsOnly(groupChat(a, gid), true);
  await a.clock.settle();
  // The refusals in order: a blank question, one option left after trimming, eleven options, and a
  // member who is no admin. The last call differs from the fourth only in who asks, and passes.
  expect([
    await create(a, " ", ["A", "B"]),
    await create(a, "?", ["A", " "]),
    await create(a, "?", [..."ABCDEFGHIJK"]),
    await create(b, "?", ["A", "B"]),
    await create(a, "?", ["A", "B"]),
  ]).toEqual([false, false, false, false, true]);
  await a.app.groups.admin.groupDissolve(groupChat(a, gid));
  // Gives b time to learn that the group has ended, since it is b's own phone that refuses the
  // vote.
  await a.clock.skip(minutes(1));
  await vote(b, gid, 0);
  expect(await countsAt(b, gid)).toEqual([0, 0]);
});

test("a member's poll under the wire id of another neither takes its votes nor casts any", async () => {
  const { a, b, c, gid } = await trio();
  await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "When?", ["Sat", "Sun"]);
  await a.clock.skip(minutes(1));
  const { wireId: mid, sentAt = 0 } = await pollAt(a, gid);
  const grp = { id: gid, e: groupChat(c, gid).group.epoch };
  // c sends a poll of its own under the wire id of a's poll, and dates it earlier, so that an
  // older date alone doesn't win it the id.
  await sendBody(c, a, { grp, mid, sts: sentAt - 1000, poll: { q: "Mine", o: ["Yes", "No"] } });
  const forged = groupChat(a, gid).messages.find(({ text }) => text.includes("Mine"));
  // A vote carries only the wire id, so one on the second poll would count in the first. votePoll
  // must refuse it with a text.
  const told = await a.app.cards.polls.votePoll(
    ...([groupChat(a, gid), forged ?? expect.fail("no second poll"), 0] as const),
  );
  expect(told).toMatch(/can’t be counted/);
  await vote(b, gid, 1);
  await a.clock.skip(minutes(1));
  for (const phone of [a, b]) expect(await countsAt(phone, gid)).toEqual([0, 1]);
});

/**
 * Takes the account of a phone through the whole move to new words. The two expects make sure that
 * no step was refused, as the tests would otherwise go on with the old words unnoticed.
 */
async function moveToNewWords({ app, clock }: Phone): Promise<void> {
  const pin = "246813";
  expect(await app.accountPin.setVelmuraPin(pin)).toBeUndefined();
  await clock.jump(hours(73));
  await app.devices.refreshDevices();
  const { newWords } = app;
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  await clock.jump(hours(24.1));
  await clock.skip(minutes(2));
}

test("with new words, nobody has a second anonymous vote, and the first can be taken back", async () => {
  const { a, b, gid } = await trio();
  await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "When?", ["Sat", "Sun"], true);
  await a.clock.settle();
  await vote(a, gid, 0);
  await moveToNewWords(a);
  // The vote for Sat was cast before the move, under the former token. Sun must replace it, Sun
  // again must withdraw it, and Sat then counts once: the total is never above 1.
  for (const [index, counts] of [
    [1, [0, 1]],
    [1, [0, 0]],
    [0, [1, 0]],
  ] as const) {
    await vote(a, gid, index);
    await a.clock.skip(minutes(1));
    for (const phone of [a, b]) expect(await countsAt(phone, gid)).toEqual(counts);
  }
});

test("of two anonymous votes, one from a device that had missed the move to new words, the next one leaves one", async () => {
  const { a, b, gid } = await trio();
  const other = await a.another();
  await a.app.cards.polls.createGroupPoll(groupChat(a, gid), "When?", ["Sat", "Sun"], true);
  await a.clock.skip(minutes(1));
  // Offline, this device misses the move and votes under the former token, while a votes under the
  // new one. That makes two ballots of one account.
  other.wire.cut();
  await moveToNewWords(a);
  await vote(a, gid, 0);
  await vote(other, gid, 1);
  other.wire.mend();
  await a.clock.skip(minutes(5));
  // The next vote withdraws the surplus ballot and puts Sun in the other, which gives [0, 1]. The
  // same choice again withdraws that one too, and nothing is left.
  for (const counts of [
    [0, 1],
    [0, 0],
  ]) {
    await vote(other, gid, 1);
    await a.clock.skip(minutes(1));
    for (const phone of [a, b, other]) expect(await countsAt(phone, gid)).toEqual(counts);
  }
});
