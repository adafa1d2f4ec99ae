/*
 * Plays planned calls through between simulated devices and checks what each ends up with: its
 * list, cards, reminders and ringing. The tests plan, change and cancel through
 * `app.calls.vidovArs`, or send a raw card with `sendBody` where the app itself wouldn't write
 * such a one. Time passes only as a test moves the clock, so the steps between an action and its
 * check give cards time to arrive and reminders time to fall due. Devices that share a clock are
 * moved together through any one of them.
 */
import { expect, test } from "vitest";
import { type CallSchedule, decodeScheduleCard, scheduleToWire } from "#records/calls/call-schedule.ts";
import { importFile } from "#test/backups.ts";
import { befriendAll, groupEngineOf, heardBy, untilHeard } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends } from "#test/friends.ts";
import { groupChat, makeGroup, sendBody } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import type { CallPlan } from "./vidovars.ts";

const week = minutes(7 * 24 * 60);

/**
 * The blanks around the name are there on purpose: the first test expects "Board", so it also
 * checks that a plan is tidied before it is kept. Unless `more` says otherwise, the call is held
 * once.
 */
const planAt = (at: number, more: Partial<CallPlan> = {}): CallPlan => ({
  name: " Board ",
  agenda: "Money",
  at,
  repeat: "none",
  video: false,
  ...more,
});

/**
 * Reads the list anew at each call. A change puts a new object in place of the old one, so a
 * schedule fetched earlier keeps showing the former state, which some tests below use as what the
 * user has `seen`.
 */
function onlyOf({ app }: Phone): CallSchedule {
  const [schedule, ...others] = app.calls.vidovArs.callSchedules.values();
  if (!schedule || others.length > 0) throw new Error(`${others.length + 1} planned calls`);
  return schedule;
}

/** What was shown since the last time that this was asked. */
function remindersOf({ screen }: Phone): string[] {
  // `splice(0)` empties the list of the screen while reading it, so every check sees only what
  // came after the one before. Other notices are thrown away with it.
  return screen.all
    .splice(0)
    .flatMap(({ title, body }) => (title.includes("VidovAr ·") ? `${title}: ${body}` : []));
}

/** Gives the new computer of somebody whose old one broke two weeks ago. Their friend has heard of it by then. */
async function replaced(old: Phone, friend: Phone, backup?: string): Promise<Phone> {
  const words = old.app.onboarding.recoveryPhrase.join(" ");
  await old.stop();
  await old.clock.jump(2 * week);
  const computer = await old.beside();
  await computer.app.recovery.restoreFromPhrase(words);
  computer.app.onboarding.completeOnboarding();
  if (backup) await importFile(computer, backup);
  await old.clock.skip(minutes(1));
  friend.app.presence.polls.refreshAllPresence();
  await old.clock.skip(minutes(10));
  return computer;
}

test("a weekly call reminds everybody each week, on each device, and whoever is invited can begin it", {
  timeout: 120_000,
}, async () => {
  const [a, b, c] = await phones(3, { registered: true });
  await befriendAll(a, b, c);
  const b2 = await b.another();
  await a.clock.skip(minutes(1));
  const all = [a, b, b2, c];
  for (const { screen } of all) screen.allowed = true;
  const { vidovArs } = a.app.calls;
  // Rounds up to a full minute and adds an hour: at 90.5 minutes on the clock, the call starts at
  // 151.
  const start = Math.ceil(a.clock.now() / minutes(1)) * minutes(1) + minutes(60);
  const people = [chatOf(a, b), chatOf(a, c)];
  expect(await vidovArs.scheduleCall(planAt(start, { repeat: "weekly" }), people)).toBeUndefined();
  await a.clock.settle();
  expect([b, c].map((phone) => chatOf(phone, a).messages.map(({ mediaKind }) => mediaKind))).toEqual([
    ["callSchedule"],
    ["callSchedule"],
  ]);
  expect(all.map((phone) => onlyOf(phone).name)).toEqual(["Board", "Board", "Board", "Board"]);

  const reminder = "VidovAr · Board: Starts in 5 minutes. Open Velmura to start or join it.";
  for (let held = 0; held < 3; held++) {
    await a.clock.jump(start + held * week - minutes(5) - a.clock.now());
    expect(all.map(remindersOf)).toEqual([[reminder], [reminder], [reminder], [reminder]]);
    // From five minutes before to one minute after the beginning. The app plans its reminders anew
    // just after a call begins, so this step lets the next week's get its turn.
    await a.clock.skip(minutes(6));
  }

  // One millisecond before the call opens. The next step of 1 lands exactly on two minutes before,
  // which already counts as open.
  await a.clock.jump(start + 3 * week - minutes(2) - 1 - a.clock.now());
  const begin = (phone: Phone) => phone.app.calls.vidovArs.startScheduledCall(onlyOf(phone));
  expect(await begin(b)).toBe("A VidovAr can be started from two minutes before it begins.");
  await a.clock.skip(1);
  expect(await begin(b)).toBeUndefined();
  await a.clock.settle();
  // The call is already running by now, so `c` comes to the same one and doesn't begin a second.
  expect(await begin(c)).toBeUndefined();
  await untilHeard(a);
  expect(heardBy(b, c)).toEqual(["1", "0"]);
  for (const phone of [b, c]) await groupEngineOf(phone).leave();

  // Throws away what was shown up to now, so that the next check counts only the reminders of the
  // edited call.
  for (const phone of all) remindersOf(phone);
  const later = start + 3 * week + minutes(600);
  // `planAt` sets `repeat` to "none" here, so the edit also turns the weekly call into one that is
  // held once, ten hours after its fourth time.
  const edited = planAt(later, { name: "Late board" });
  expect(await b.app.calls.vidovArs.updateSchedule(onlyOf(b), edited)).toMatch(/Only the person/);
  await vidovArs.updateSchedule(onlyOf(a), edited);
  await a.clock.jump(later - minutes(5) - a.clock.now());
  expect(all.flatMap(remindersOf)).toEqual(Array(4).fill(reminder.replace("Board", "Late board")));
  // Moved and cancelled straight after each other. The jump of two weeks goes past the new time,
  // so a reminder left over from the move would show up here.
  await vidovArs.updateSchedule(onlyOf(a), planAt(later + week));
  await vidovArs.cancelSchedule(onlyOf(a));
  await a.clock.jump(2 * week);
  expect(all.map(remindersOf)).toEqual([[], [], [], []]);
  expect(all.map((phone) => onlyOf(phone).cancelled)).toEqual([true, true, true, true]);
  const last = chatOf(c, a).messages[0];
  // A card carries the plan as it was when sent, but `scheduleOf` answers with the row that is
  // held for the same id and organiser.
  expect(last && c.app.calls.vidovArs.scheduleOf(last)?.cancelled).toBe(true);
});

test.each(["a friend’s", "the user’s own"])(
  "a computer that was off for 45 days lists %s calls as they stand: one was cancelled, and one moved",
  async (whose) => {
    const { a, b } = await friends();
    const b2 = await b.another();
    await a.clock.skip(minutes(1));
    // `b2` belongs to `b` in both cases. It has to catch up either with what a friend changed or
    // with what its own user did on the other computer.
    const [by, to] = whose === "a friend’s" ? [a, b] : [b, a];
    const { vidovArs } = by.app.calls;
    const start = a.clock.now() + week;
    for (const name of ["Board", "Choir"])
      await vidovArs.scheduleCall(planAt(start, { name, repeat: "weekly" }), [chatOf(by, to)]);
    await a.clock.skip(minutes(1));
    await b2.stop();
    for (const one of [...vidovArs.callSchedules.values()])
      if (one.name === "Board") await vidovArs.cancelSchedule(one);
      else await vidovArs.updateSchedule(one, { ...one, at: start + minutes(90) });
    await a.clock.skip(minutes(1));
    // A seventh of a week is a day, so this is 45 days.
    await a.clock.jump(45 * (week / 7));
    await a.clock.skip(minutes(60));
    await b2.start();
    await a.clock.skip(minutes(2));
    // Takes the next time along with the name. With names alone, a device that had missed the move
    // of "Choir" by 90 minutes would pass as well.
    const listed = ({ app }: Phone) =>
      app.calls.vidovArs.schedulesUpcoming.map(({ next, schedule: { name } }) => [name, next]);
    expect(listed(b)).toEqual([["Choir", expect.any(Number)]]);
    expect(listed(b2)).toEqual(listed(b));
  },
);

test.each([
  ["with the words alone", "was invited", "in a chat"],
  ["with a backup from before", "was invited", "in a group"],
  ["with a backup from before", "had planned it", "in a chat"],
])("a weekly call rings at whoever is back on a new computer %s, and %s %s", async (how, who, where) => {
  const { a, b } = await friends();
  const [old, friend] = who === "was invited" ? [b, a] : [a, b];
  const gid = where === "in a group" ? await makeGroup(a, [b]) : undefined;
  // Exported before the call is planned, so the backup can't hold it. The new computer has to
  // learn of the call after it is set up.
  const before = await old.app.backups.archives.exportBackupToFile();
  const start = a.clock.now() + minutes(60);
  const chat = gid ? groupChat(a, gid) : chatOf(a, b);
  await a.app.calls.vidovArs.scheduleCall(planAt(start, { repeat: "weekly" }), [chat]);
  await a.clock.skip(minutes(1));
  const computer = await replaced(old, friend, how === "with the words alone" ? undefined : before);
  const request = computer.app.conversations.byAccount(idOf(friend));
  // A call isn't listed while its organiser isn't let in, so the chat is accepted before `onlyOf`
  // looks for the call.
  if (request) await computer.app.requests.acceptRequest(request);
  const planned = onlyOf(friend);
  if (who === "was invited") expect(scheduleToWire(onlyOf(computer))).toEqual(scheduleToWire(planned));
  await a.clock.jump(start + 3 * week - a.clock.now());
  expect(await friend.app.calls.vidovArs.startScheduledCall(planned)).toBeUndefined();
  await a.clock.skip(seconds(5));
  expect(computer.app.calls.groupRing.ringing?.gid).toBe(planned.gid);
});

test("a call that was cancelled doesn't ring on from a backup that somebody made before", async () => {
  const { a, b } = await friends();
  const { vidovArs } = a.app.calls;
  const plan = planAt(a.clock.now() + week, { repeat: "weekly" });
  await vidovArs.scheduleCall(plan, [chatOf(a, b)]);
  await a.clock.skip(minutes(1));
  // This backup holds the call as still standing, since its card has arrived and the cancelling
  // comes later.
  const before = await b.app.backups.archives.exportBackupToFile();
  await vidovArs.cancelSchedule(onlyOf(a));
  await a.clock.skip(minutes(1));
  // With the two weeks in `replaced`, five weeks pass. The call is weekly, so without the
  // cancelling it would still have times to come.
  await a.clock.jump(3 * week);
  expect(onlyOf(await replaced(b, a, before)).cancelled).toBe(true);
});

test.each([
  ["a crash", (phone: Phone) => phone.kill().then(() => phone.start())],
  [
    "a full disk",
    async ({ clock, disk }: Phone) => {
      disk.fill();
      await clock.skip(minutes(1));
      disk.free();
    },
  ],
  [
    "a lock",
    async ({ app: { appLock } }: Phone) => {
      await appLock.lockNow();
      await appLock.unlock();
    },
  ],
])("everybody hears that a call is cancelled, when %s comes right after it", async (_, comeBack) => {
  const { a, b } = await friends();
  await a.app.appLock.setAppPin("830571");
  await a.app.calls.vidovArs.scheduleCall(planAt(a.clock.now() + week), [chatOf(a, b)]);
  await a.clock.settle();
  // Not awaited, so that the interruption can come while the cards are still owed. It may make
  // this promise fail, which isn't what the test is about.
  a.app.calls.vidovArs.cancelSchedule(onlyOf(a)).catch(() => {});
  // From here the cancelling is on the disk, together with the list of those who still have to be
  // told. Sending goes on from that list once the store is open again.
  await a.app.rows.saved();
  await comeBack(a);
  await a.clock.skip(minutes(1));
  expect([a, b].map((phone) => onlyOf(phone).cancelled)).toEqual([true, true]);
});

test("a card counts only from its organiser, and can't ring another group of the user", async () => {
  const { a, b } = await friends();
  const family = await makeGroup(b, [a], "Family");
  const start = a.clock.now() + minutes(1);
  const card = { id: "evil", n: "Call me", at: start, org: idOf(a), gid: family, inv: [idOf(a), idOf(b)] };
  const { callSchedules, startScheduledCall } = b.app.calls.vidovArs;
  // Each variant spoils one thing in a card that is otherwise fine: an organiser who isn't the
  // sender, an impossible time, a group call sent outside its group, and invitees without the
  // user.
  for (const odd of [{ org: idOf(b) }, { at: 1e300 }, { grp: true }, { inv: ["somebody"] }])
    await sendBody(a, b, { mid: JSON.stringify(odd).slice(0, 20), scall: { ...card, ...odd } });
  expect([callSchedules.size, chatOf(b, a).messages]).toEqual([0, []]);

  await sendBody(a, b, { mid: "w1", scall: card });
  // The method was taken off its object, so `call` gives it back its `this`. The card itself is
  // let in, but its `gid` names the family group, which isn't a call with this organiser, so
  // nothing is started there.
  expect(await startScheduledCall.call(b.app.calls.vidovArs, onlyOf(b))).toMatch(/is not on this device yet/);
  expect(b.app.calls.live).toBeUndefined();

  await sendBody(a, b, { mid: "w2", scall: { ...card, x: true } });
  // The same card without `x` comes after the cancelling and changes nothing: once the held call
  // is cancelled, `latestOf` keeps it.
  await sendBody(a, b, { mid: "w3", scall: card });
  expect(onlyOf(b).cancelled).toBe(true);
});

test("nobody can fill what is read with each start, and a friend's calls stay while strangers plan thousands", async () => {
  const { a, b } = await friends();
  const at = a.clock.now() + week;
  const card = { id: "board", n: "Board", at, org: idOf(a), gid: "g".repeat(16), inv: [idOf(b)] };
  await sendBody(a, b, { mid: "w1", scall: card });
  const { callSchedules } = b.app.rows;
  const known = callSchedules.get("board") ?? expect.fail("it isn't kept");
  // 4000 ids of 64 characters make about 256,000 characters in one row, and the loop below writes
  // 40 such rows.
  const invitees = Array.from({ length: 4000 }, (_, one) => `${one}`.padStart(64, "0"));
  // Written straight into the rows, past the check that makes room, and spread over three
  // organisers who are strangers. Only the next card that arrives sets that check off.
  for (let one = 0; one < 40; one++)
    callSchedules.set(`${one}`, { ...known, id: `${one}`, org: `stranger-${one % 3}`, invitees });
  await sendBody(a, b, { mid: "w2", scall: { ...card, id: "choir" } });
  expect([...callSchedules.all.keys()]).toEqual(expect.arrayContaining(["board", "choir"]));
  expect(callSchedules.all.size).toBeLessThan(20);
});

test("in a group its chat has the card, members come to its own call, and both go with the chat", async () => {
  const [a, b] = await phones(2, { registered: true });
  const gid = await makeGroup(a, [b]);
  const { vidovArs } = a.app.calls;
  const start = a.clock.now() + minutes(3);
  const chat = groupChat(a, gid);
  // A chat of two made by hand from the group's. Picked along with the group, it makes one group
  // and one person, which can't be invited together.
  const friend = { ...chat, group: undefined, contact: { ...chat.contact, accountId: idOf(b) } };
  expect(await vidovArs.scheduleCall(planAt(start), [chat, friend])).toMatch(/Pick one group/);
  // One minute ahead is still refused, because a plan has to lie more than a minute in the future.
  expect(await vidovArs.scheduleCall(planAt(start - minutes(2)), [chat])).toMatch(/in the future/);
  expect(await vidovArs.scheduleCall(planAt(start), [chat])).toBeUndefined();
  // Three minutes ahead becomes two, the earliest moment at which `b` may start the call.
  await a.clock.skip(minutes(1));
  const sent = groupChat(b, gid).messages.find(({ mediaKind }) => mediaKind === "callSchedule");
  expect(sent && scheduleToWire(decodeScheduleCard(sent) ?? onlyOf(a))).toEqual(scheduleToWire(onlyOf(b)));
  expect(await b.app.calls.vidovArs.startScheduledCall(onlyOf(b))).toBeUndefined();
  await a.clock.settle();
  expect(groupEngineOf(a).infoFor(gid)).toBeDefined();
  await groupEngineOf(b).leave();
  // Drops the planned call on the device of `b` alone. That `a` still has it is checked at the
  // end, after a crash.
  await b.app.conversations.deleteConversation(groupChat(b, gid));
  expect(b.app.calls.vidovArs.callSchedules.size).toBe(0);
  await a.kill();
  await a.start();
  expect(onlyOf(a).name).toBe("Board");
});

test("whoever has left the group is reminded of none of its calls, and can remove them", async () => {
  const [a, b] = await phones(2, { registered: true });
  for (const { screen } of [a, b]) screen.allowed = true;
  const gid = await makeGroup(a, [b]);
  const start = a.clock.now() + minutes(10);
  await a.app.calls.vidovArs.scheduleCall(planAt(start, { repeat: "weekly" }), [groupChat(a, gid)]);
  await a.clock.settle();
  await b.app.groups.admin.groupLeave(groupChat(b, gid));
  await a.clock.jump(minutes(9));
  expect([a, b].map((phone) => remindersOf(phone).length)).toEqual([1, 0]);
  const { vidovArs } = b.app.calls;
  expect(await vidovArs.startScheduledCall(onlyOf(b))).toBe("You are not a member of that group.");
  // The call's time is still to come, but for somebody outside the group it has no next one. So it
  // stands among the past ones, and trying to start it has opened no connection.
  expect([b.rtc.open, vidovArs.schedulesUpcoming, vidovArs.schedulesPast.length]).toEqual([[], [], 1]);
  // Reminders are planned again when the store opens, and that mustn't bring them back for `b`.
  await b.restart();
  await a.clock.skip(minutes(2));
  await a.clock.jump(week);
  expect([a, b].map((phone) => remindersOf(phone).length)).toEqual([1, 0]);
});

test("a voice call that is planned for six can't become a video call, and one that repeats keeps its time when it is renamed", async () => {
  const [a] = await phones(1, { registered: true });
  const gid = "g".repeat(16);
  const invitees = [idOf(a), "b1", "c1", "d1", "e1", "f1"];
  const at = a.clock.now() + week;
  const voice = { ...planAt(at), id: "six", org: idOf(a), gid, isGroup: false, invitees };
  // Written as a row because its invitees are made up. `isGroup` is false, since the limit on
  // people isn't checked here for a group's own call.
  a.app.rows.callSchedules.set("six", { ...voice, cancelled: false, writtenAt: 1 });
  const change = (more?: Partial<CallPlan>) =>
    a.app.calls.vidovArs.updateSchedule(onlyOf(a), planAt(at, more));
  expect(await change({ video: true })).toBe("This call has room for 4 people.");
  expect(await change({ name: "Late board" })).toBeUndefined();
  expect(onlyOf(a)).toMatchObject({ name: "Late board", video: false });
  expect(await change({ repeat: "weekly" })).toBeUndefined();
  await a.clock.jump(2 * week);
  // The first time is a week ago by now. It is let through because the call repeats and `at` is
  // unchanged; the next line drops the repeat, so the same time is refused.
  expect(await change({ repeat: "weekly", name: "Choir" })).toBeUndefined();
  expect(await change()).toMatch(/in the future/);
});

test("saving a new name doesn't take back the time to which another device has moved the call meanwhile", async () => {
  const { a, b } = await friends();
  const { vidovArs } = a.app.calls;
  const at = a.clock.now() + week;
  await vidovArs.scheduleCall(planAt(at), [chatOf(a, b)]);
  const seen = onlyOf(a);
  expect(await vidovArs.updateSchedule(seen, { ...seen, at: at + week })).toBeUndefined();
  // `at` equals what was `seen`, so it doesn't count as a change even though the held call has
  // moved since. Only the name is written over the newer state.
  expect(await vidovArs.updateSchedule(seen, { ...seen, name: "Late board" })).toBeUndefined();
  expect(onlyOf(a)).toMatchObject({ at: at + week, name: "Late board" });
});

test("a new time and a new name, given on two devices without a line, both hold for everybody", async () => {
  const { a, b } = await friends();
  const tablet = await a.another();
  const at = a.clock.now() + week;
  await a.app.calls.vidovArs.scheduleCall(planAt(at), [chatOf(a, b)]);
  await a.clock.skip(minutes(1));
  const seen = onlyOf(a);
  for (const phone of [a, tablet]) phone.wire.cut();
  const moved = a.app.calls.vidovArs.updateSchedule(seen, { ...seen, at: at + week });
  // Puts the renaming a minute after the move. The renamed plan is then the newer one and still
  // carries the old time, so the move holds only because each part has its own time of change.
  await a.clock.skip(minutes(1));
  const renamed = tablet.app.calls.vidovArs.updateSchedule(seen, { ...seen, name: "Late board" });
  expect([await moved, await renamed]).toEqual([undefined, undefined]);
  // The tablet gets its line back first, so the later change goes out before the earlier one.
  for (const phone of [tablet, a]) {
    phone.wire.mend();
    await a.clock.skip(minutes(3));
  }
  const known = [a, tablet, b].map(onlyOf).map(({ at, name }) => ({ at, name }));
  expect(known).toEqual(Array(3).fill({ at: at + week, name: "Late board" }));
});

test("a call that was removed or brought forward doesn't return with an older card or a copy of the same", async () => {
  const { a, b } = await friends();
  const { vidovArs } = b.app.calls;
  const gid = await makeGroup(b, [a]);
  const late = a.clock.now() + 8 * week;
  const card = { id: "c1", n: "Board", at: late, org: idOf(a), gid, inv: [idOf(a), idOf(b)] };
  await sendBody(a, b, { mid: "w1", scall: card });
  const [first] = chatOf(b, a).messages;
  // The row stays and is only marked as removed. That is how the same card under another message
  // id is recognised next and kept off the list, while one with a new time brings the call back.
  await vidovArs.forgetSchedule(onlyOf(b));
  await sendBody(a, b, { mid: "w2", scall: card });
  expect(vidovArs.callSchedules.size).toBe(0);
  await sendBody(a, b, { mid: "w3", scall: { ...card, at: a.clock.now() + minutes(60) } });
  expect(vidovArs.callSchedules.size).toBe(1);
  // The call brought forward was over almost six weeks ago, past the 30 days for which it is
  // listed. The first cards name a date that is still two weeks off, and taking them in again
  // mustn't revive it.
  await a.clock.jump(6 * week);
  await vidovArs.takeRestored();
  expect(vidovArs.callSchedules.size).toBe(0);
  await vidovArs.takeRestored();
  expect(vidovArs.callSchedules.size).toBe(0);
  // The old card still shows its name, but what counts is the held row with the earlier time, so
  // there is no next one.
  const shown = first && vidovArs.scheduleOf(first);
  expect(shown && [shown.name, vidovArs.nextOf(shown, a.clock.now())]).toEqual(["Board", undefined]);
});
