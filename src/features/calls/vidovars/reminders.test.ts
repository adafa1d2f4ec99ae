/*
 * Runs planned calls through whole simulated devices: cards are sent or handed in, the clock is
 * moved, and then the list of calls and the reminders on the screen are compared. The tests cover
 * who may remind the user, what a flood of calls may cost, and what outlasts a sleep, a restart or
 * a wrong clock. The order of steps matters, since reminders appear as the clock passes them.
 */
import { expect, test } from "vitest";
import type { CallSchedule } from "#records/calls/call-schedule.ts";
import { minutes } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { sayIn, sendBody } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";

const day = minutes(24 * 60);

/** The card that somebody's device would send, to nobody in particular. */
const cardOf = (from: Phone, id: string, at: number, more: object = {}) => ({
  mid: `${id}${JSON.stringify(more)}`.slice(0, 60),
  scall: { id, n: id, at, org: idOf(from), gid: "g".repeat(16), inv: [], ...more },
});

const namesAt = ({ app }: Phone) =>
  [...app.calls.vidovArs.callSchedules.values()].map(({ name }: CallSchedule) => name);

/**
 * Gathers every notice so far, so a reminder from an earlier day still counts. The slice drops
 * "VidovAr · ", which is ten characters.
 */
const remindersOf = ({ screen }: Phone) =>
  screen.all.flatMap(({ title }) => (title.startsWith("VidovAr ·") ? title.slice(10) : []));

test("a stranger's call waits with their request, and one who is blocked rings no bell", async () => {
  const [a, b] = await phones(2, { registered: true });
  b.screen.allowed = true;
  const start = a.clock.now() + minutes(30);
  await sendBody(a, b, cardOf(a, "Call me", start, { rp: "daily" }));
  // This goes past the start at minute 30, so a reminder would have come by now if strangers could
  // cause one.
  await a.clock.skip(minutes(31));
  expect([namesAt(b), remindersOf(b)]).toEqual([[], []]);
  b.app.requests.acceptRequest(chatOf(b, a));
  expect(namesAt(b)).toEqual(["Call me"]);
  // The call repeats daily, so after the missed first day there is one more to be reminded of.
  await a.clock.jump(day);
  expect(remindersOf(b)).toEqual(["Call me"]);
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.jump(day);
  // The list loses the call, while the one reminder is that of the day before: blocking has added
  // none.
  expect([namesAt(b), remindersOf(b)]).toEqual([[], ["Call me"]]);
});

test("what the window reminds of goes once its organiser is blocked, and doesn't come back the next day", async () => {
  const { a, b } = await friends();
  await sendBody(a, b, cardOf(a, "Board", a.clock.now() + minutes(30), { rp: "daily" }));
  await a.clock.skip(minutes(26));
  // The screen isn't allowed to show notices here, so the reminder is looked for in the window,
  // four minutes before the start.
  expect(b.app.notices.due?.title).toBe("VidovAr · Board");
  await b.app.blocks.setBlocked(idOf(a), true);
  await a.clock.settle();
  expect(b.app.notices.due).toBeUndefined();
  // Notices are allowed from here on, so a reminder that came back the next day would be seen on
  // the screen.
  b.screen.allowed = true;
  await a.clock.jump(day);
  expect(remindersOf(b)).toEqual([]);
});

test("a stranger's group reminds of nothing before the user has written there, and costs no friend's reminder", async () => {
  const [stranger, friend, b] = await phones(3, { registered: true });
  b.screen.allowed = true;
  await b.app.contacts.addContact("", "", idOf(friend));
  const gid = (await stranger.app.groups.admin.createGroup("Mum", [idOf(b), idOf(friend)]))?.group?.id ?? "";
  await b.clock.settle();
  const start = b.clock.now() + minutes(30);
  // Hands the card straight to the receiving side as if it had come in the group, without sending
  // sixty messages.
  const plan = async (by: Phone, name: string, at: number) => {
    const { scall } = cardOf(by, name, at, { gid, grp: true, rp: "daily" });
    const read = { fields: { mediaKind: "callSchedule", text: JSON.stringify(scall) }, notice: () => "" };
    await b.app.calls.vidovArs.takeCard(idOf(by), read as never, { groupId: gid });
  };
  for (let count = 0; count < 60; count++) await plan(stranger, `Spam ${count}`, start);
  await plan(friend, "Lunch", start + minutes(2));
  await sendBody(friend, b, cardOf(friend, "Board", start + minutes(1), { rp: "daily" }));
  await b.clock.skip(minutes(33));
  // "Lunch" was taken first but starts a minute after "Board", so the list and the reminders
  // differ in order. The friend's call in the stranger's group counts, and the sixty others
  // neither show nor crowd it out.
  expect([namesAt(b), remindersOf(b)]).toEqual([
    ["Lunch", "Board"],
    ["Board", "Lunch"],
  ]);
  // Writing in the group is what lets its calls remind, from the next day on.
  await sayIn(b, gid, "Who are you?");
  await b.clock.jump(day);
  // The slice skips the two reminders of the first day. The others may come in any order and
  // number.
  expect(remindersOf(b).slice(2)).toEqual(expect.arrayContaining(["Spam 0", "Board"]));
});

test("a daily call of 1970 keeps nothing busy, and a thousand others leave the next reminder on time", {
  timeout: 120_000,
}, async () => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  const start = a.clock.now() + minutes(30);
  // A start of 0 is in 1970, and 4000 daily steps from there end around 1980. Its last occurrence
  // is long over, so no reminder may come of it.
  await sendBody(a, b, cardOf(a, "Old", 0, { rp: "daily" }));
  const { vidovArs } = b.app.calls;
  // These start a day after "Soon", one millisecond apart, so none of them is due while the test
  // runs.
  for (let count = 0; count < 1000; count++) {
    const { scall } = cardOf(a, `Later ${count}`, start + day + count, { rp: "daily" });
    const read = { fields: { mediaKind: "callSchedule", text: JSON.stringify(scall) }, notice: () => "" };
    await vidovArs.takeCard(idOf(a), read as never, {});
  }
  await sendBody(a, b, cardOf(a, "Soon", start));
  // The restart makes the device work from what it has stored, with all the calls there at once.
  await b.restart();
  await b.clock.skip(minutes(26));
  expect(remindersOf(b)).toEqual(["Soon"]);
  // With over a thousand calls planned, the stored notices must stay far fewer than the calls.
  expect((await b.app.secureStore.scheduledNotices.read()).length).toBeLessThan(100);
});

test("a reminder that fell due during a sleep is shown, and stays when another call begins", async () => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  const start = a.clock.now() + minutes(60);
  await sendBody(a, b, cardOf(a, "Daily", start, { rp: "daily" }));
  await sendBody(a, b, cardOf(a, "Other", start + minutes(4)));
  // The jump ends at minute 62, after the start of "Daily" at 60 and before that of "Other" at 64,
  // so both reminders fell due on the way.
  await a.clock.jump(minutes(62));
  expect(remindersOf(b).sort()).toEqual(["Daily", "Other"]);
  await a.clock.skip(minutes(1));
  expect(b.screen.shown.size).toBeGreaterThanOrEqual(2);
  await a.clock.jump(day);
  expect(remindersOf(b).sort()).toEqual(["Daily", "Daily", "Other"]);
});

test.each([
  ["an open", async () => {}],
  [
    "a locked",
    async (phone: Phone) => {
      await armLock(phone);
      await phone.app.appLock.lockNow();
    },
  ],
  ["a closed", (phone: Phone) => phone.closeWindow()],
])("%s Velmura reminds of each day's call, also on a computer that sleeps until it", async (_, leave) => {
  const { a, b } = await friends();
  b.screen.allowed = true;
  await sendBody(a, b, cardOf(a, "Daily", a.clock.now() + minutes(30), { rp: "daily" }));
  await leave(b);
  await a.clock.skip(minutes(26));
  // The first reminder has come by minute 26, and each jump brings one more. The jump of two days
  // also brings one, not two, which makes 1 + 3 = 4.
  for (const days of [1, 1, 2]) await a.clock.jump(days * day);
  expect(b.screen.all.filter(({ title }) => title.startsWith("VidovAr"))).toHaveLength(4);
});

test("a clock that is months ahead at a start costs neither the calls nor their reminders", async () => {
  const { a, b } = await friends();
  const start = a.clock.now() + minutes(90);
  await sendBody(a, b, cardOf(a, "Board", start));
  // With the clock 90 days ahead, a call in 90 minutes looks long over when the device starts. It
  // must not be dropped for that, since the clock may be put right.
  b.clockLead = 90 * day;
  await b.restart();
  b.screen.allowed = true;
  await a.clock.skip(minutes(1));
  b.clockLead = 0;
  await a.clock.skip(minutes(2));
  // Four minutes before the start the reminder has to be there, although it was first worked out
  // with the wrong clock.
  await a.clock.jump(start - minutes(4) - a.clock.now());
  expect([namesAt(b), remindersOf(b)]).toEqual([["Board"], ["Board"]]);
});

test("a cancelled call that was removed from the list stays cancelled on its older cards", async () => {
  const { a, b } = await friends();
  const at = a.clock.now() + day;
  const { vidovArs } = a.app.calls;
  await vidovArs.scheduleCall({ name: "Board", agenda: "", at, repeat: "weekly", video: false }, [
    chatOf(a, b),
  ]);
  await a.clock.settle();
  for (const one of vidovArs.callSchedules.values()) await vidovArs.cancelSchedule(one);
  await a.clock.settle();
  // Both sides are checked, the one who planned the call and the one invited. The call is
  // forgotten before the restart, so the cancellation has to come from what is stored.
  for (const [phone, other] of [
    [a, b],
    [b, a],
  ] as const) {
    const [planned] = phone.app.calls.vidovArs.callSchedules.values();
    if (planned) await phone.app.calls.vidovArs.forgetSchedule(planned);
    await phone.restart();
    const card = (await storedAt(phone, other)).find(({ mediaKind }) => mediaKind === "callSchedule");
    expect(namesAt(phone)).toEqual([]);
    // The list is empty, yet the card in the chat must still find its call cancelled. Without a
    // card the value is undefined, and the test fails rather than passing unnoticed.
    expect(card && phone.app.calls.vidovArs.scheduleOf(card)?.cancelled).toBe(true);
  }
});
