/*
 * Checks how a group's call rings at its members, and what is left on the screen and in the call
 * log afterwards. Most tests let `a` call, act on the notices or the lock of the others, and move
 * the clock past the end of the ring. Notices appear where `screen.allowed` is set, so that has to
 * happen before the call starts. A log entry is compared as its reason and whether the user was
 * ever connected.
 */
import { expect, test } from "vitest";
import { ring } from "#test/calls/calls.ts";
import { befriendAll, groupEngineOf, heardBy, untilHeard } from "#test/calls/group-calls.ts";
import { hours, minutes, seconds } from "#test/clock.ts";
import { groupChat, makeGroup, noticesAt, sayIn, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { armLock } from "#test/media.ts";
import { type Phone, phones } from "#test/phone.ts";

/** `a` calls the group of three, whose members have no window in front of them. */
async function calling(video = false) {
  const three = await trio();
  const { a, b, c, gid } = three;
  for (const { screen } of [b, c]) screen.allowed = true;
  await groupEngineOf(a).start(gid, video);
  await a.clock.settle();
  return three;
}

/**
 * Taps the last notice on the screen, so the ring has to be the newest one there. Just the clock
 * is handed on, to give the choice time to take effect.
 */
async function choose({ clock, screen }: Phone, action: string): Promise<void> {
  screen.tap(screen.all.at(-1), { action });
  await untilHeard({ clock } as Phone);
}

/**
 * Gives every entry of the log and not just missed calls, with the newest first: a call joined
 * after a decline comes before the declined one.
 */
const missed = ({ app }: Phone) => app.calls.log.entries.map(({ reason, connected }) => [reason, connected]);

test("a group's call rings at its members: one answers, one declines, and the others learn of it", async () => {
  const { a, b, c, gid } = await calling(true);
  expect([b, c].map(({ screen }) => screen.texts)).toEqual([
    ["::Sailors: Incoming video call"],
    ["::Sailors: Incoming video call"],
  ]);
  expect((await noticesAt(b, gid)).at(-1)).toMatch(/ started a video call$/);

  // The chat would lead away from what this user is writing.
  b.app.pages.keep();
  await choose(b, "answer");
  expect(b.app.navigation.takeNavToConvo()).toBeUndefined();
  await choose(c, "decline");
  expect([heardBy(a, b, c), b.rtc.open]).toEqual([
    ["1", "0", "-"],
    ["microphone", "camera"],
  ]);
  expect(b.app.calls.groupSurface.wantsGroupCallScreen(gid)).toBe(true);
  // The three are the caller, the one who answered and the one who declined, so a refusal counts
  // as a response too.
  expect([...(groupEngineOf(a).infoFor(gid)?.responded ?? [])]).toHaveLength(3);
  expect([b.screen.texts, c.screen.texts, missed(c)]).toEqual([[], [], [["declined", false]]]);
  // The relay hears of the call from those for whom it has rung, and not who has called them.
  expect([a, b, c].map(({ log }) => log.join().includes("ring_done"))).toEqual([false, true, true]);

  // Whoever declined can still join from the chat, and then has talked to them.
  expect(await c.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await untilHeard(c);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  await groupEngineOf(c).leave();
  expect(missed(c)).toEqual([
    ["hangup", true],
    ["declined", false],
  ]);
});

test("a group's call rings in front of the user too, until they decline", async () => {
  // Stands for a window that the user is looking at. `follow` gives back a function that does
  // nothing, since this state never changes.
  const front = { inFront: true, visible: true, follow: () => () => {} };
  const { a, b, gid } = await trio({ parts: { front } });
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  const { groupRing } = b.app.calls;
  expect([groupRing.ringing?.gid, b.log.filter((line) => line.includes("ring_surface"))]).toEqual([
    gid,
    [expect.anything()],
  ]);
  // The false declines. The ring is named by its call's id, so the choice belongs to the call that
  // is ringing now.
  expect(groupRing.ringAction(false, groupRing.ringing?.cid ?? "")).toBe(true);
  await a.clock.settle();
  expect([groupRing.ringing, missed(b)]).toEqual([undefined, [["declined", false]]]);
});

test.each([
  ["nobody answers", async ({ clock }: Phone) => clock.skip(seconds(46))],
  ["the caller gives up", async (caller: Phone) => groupEngineOf(caller).leave()],
  [
    "the group is dissolved",
    async (caller: Phone) =>
      caller.app.groups.admin.groupDissolve(groupChat(caller, groupEngineOf(caller).gid ?? "")),
  ],
])("the ring ends as missed when %s", async (_, end) => {
  const { a, b } = await calling();
  await end(a);
  await a.clock.settle();
  // All three endings look the same to the one who was rung: the notice is gone, and one entry
  // says that nobody answered.
  expect([b.screen.texts, missed(b)]).toEqual([[], [["noAnswer", false]]]);
});

test.each([
  ["rings on in the next window", "a reload", (phone: Phone) => phone.restart()],
  ["rings on in the next window", "a crash", (phone: Phone) => phone.kill().then(() => phone.start())],
  [
    "is missed",
    "a crash that takes longer",
    async (phone: Phone) => {
      await phone.kill();
      // After 50 s the ring is over, so the next window has to log the call as missed and not ring
      // for it.
      await phone.clock.skip(seconds(50));
      await phone.start();
    },
  ],
])("a call that rings %s after %s", async (what, _, comeBack) => {
  const { a, b, gid } = await calling();
  await comeBack(b);
  await a.clock.skip(seconds(3));
  const ringsOn = what !== "is missed";
  expect(b.app.calls.groupRing.ringing?.gid).toBe(ringsOn ? gid : undefined);
  expect(b.screen.texts).toEqual(ringsOn ? ["::Sailors: Incoming call"] : []);
  // By now 48 s have passed since the return, longer than a ring lasts. A single entry is
  // expected, so the call that rang on in a second window isn't logged twice.
  await a.clock.skip(seconds(45));
  expect([b.screen.texts, missed(b)]).toEqual([[], [["noAnswer", false]]]);
});

test("what the user chooses on a notice that a crash has left there still counts after the unlock", async () => {
  const { a, b, gid } = await trio();
  await b.app.appLock.setAppPin("830571");
  await b.app.appLock.setAppLockEnabled(true);
  b.screen.allowed = true;
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await b.kill();
  await b.start();
  // The tap comes while the app is still locked after its start. The choice has to be kept until
  // the unlock, and then end the ring and reach the log.
  await choose(b, "decline");
  await b.app.appLock.unlock();
  await a.clock.skip(seconds(2));
  expect([b.screen.texts, b.app.calls.groupRing.ringing, missed(b)]).toEqual([
    [],
    undefined,
    [["declined", false]],
  ]);
});

test("a group's call rings also right after the clock here was set ahead", async () => {
  const { a, b, gid } = await trio();
  b.screen.allowed = true;
  // By the clock of `b` the invitation looks 90 s old, longer than a ring lasts. Judged by that
  // alone it would be taken for a missed call.
  b.clockLead = seconds(90);
  await groupEngineOf(a).start(gid);
  await a.clock.skip(seconds(1));
  expect(b.screen.texts).toEqual(["::Sailors: Incoming call"]);
});

test("a group that calls is seen again when another group gives up, and when a person is turned down", async () => {
  const { a, b, c, gid } = await trio();
  // `c` needs to know `b` directly, since it makes a group with `b` here and later also rings `b`
  // as a person.
  await befriendAll(b, c);
  const other = await makeGroup(c, [b], "Cooks");
  b.screen.allowed = true;
  for (const [caller, called] of [
    [a, gid],
    [c, other],
  ] as const) {
    await groupEngineOf(caller).start(called);
    await a.clock.skip(seconds(2));
  }
  // Two groups are calling, but one notice is shown, that of the later call. The earlier one waits
  // behind it and returns when the later one ends.
  expect(b.screen.texts).toEqual(["::Cooks: Incoming call"]);
  await groupEngineOf(c).leave();
  await a.clock.settle();
  expect(b.screen.texts).toEqual(["::Sailors: Incoming call"]);
  await ring(c, b);
  b.app.calls.engine.reject();
  await a.clock.settle();
  // Turning down the person ends that call alone. The group's call still rings, so its notice has
  // to be there again.
  expect(b.screen.texts).toEqual(["::Sailors: Incoming call"]);
  await groupEngineOf(a).leave();
  await a.clock.settle();
  expect(b.screen.texts).toEqual([]);
});

test("whoever has declined behind the lock, and is asked again to join, is rung there and on a device that opens then", async () => {
  const { a, b, gid } = await trio();
  await sayIn(b, gid, "Hello");
  const tablet = await b.another();
  await a.app.peerDevices.ensurePeerDeviceBundles(b.app.relayAccountId ?? "");
  await b.app.appLock.setAppPin("830571");
  await b.app.appLock.setAppLockEnabled(true);
  await b.app.appLock.lockNow();
  await tablet.closeWindow();
  for (const { screen } of [b, tablet]) screen.allowed = true;
  await groupEngineOf(a).start(gid, false);
  await a.clock.settle();
  // Behind the lock the notice doesn't name the group, unlike the one that the unlocked tablet
  // shows further down.
  const nameless = "Velmura call: Incoming call";
  expect(b.screen.texts).toContain(nameless);
  // Looks for the ring by its id, since other notices may be on the screen as well and the last
  // one needn't be the ring.
  b.screen.tap(
    [...b.screen.shown.values()].find(({ id }) => id.startsWith("ring:")),
    { action: "decline" },
  );
  await a.clock.skip(seconds(50));
  expect(b.screen.texts).not.toContain(nameless);

  // An earlier decline doesn't keep the member from being rung again when somebody in the call
  // asks for it.
  expect(groupEngineOf(a).live?.ringMember(b.app.relayAccountId ?? "")).toBe(true);
  await a.clock.skip(seconds(1));
  expect(b.screen.texts).toContain(nameless);
  await tablet.restart();
  await a.clock.skip(seconds(1));
  expect([tablet.screen.texts.join(), missed(tablet)]).toEqual([expect.stringContaining("Sailors"), []]);
});

test("a member can be brought into a call that has gone on for over two hours, and finds back to it", async () => {
  const { a, b, c, gid } = await calling();
  await choose(b, "answer");
  await choose(c, "decline");
  // The clock jumps over two hours at once, and the 5 s after it give the phones time to settle
  // before the next step.
  await a.clock.jump(hours(2.1));
  await a.clock.skip(seconds(5));
  expect(groupEngineOf(a).live?.ringMember(idOf(c))).toBe(true);
  await a.clock.settle();
  await choose(c, "answer");
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);

  await groupEngineOf(c).leave();
  await a.clock.jump(hours(2));
  await a.clock.skip(seconds(5));
  // `c` calls the group as if there were no call, over four hours after the first start, and has
  // to land in the one that still goes on.
  await groupEngineOf(c).start(gid);
  await untilHeard(c);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("a call that nobody joins ends a minute after the last ring, and says so", async () => {
  const { a, b, gid } = await calling();
  await choose(b, "decline");
  await a.clock.skip(seconds(50));
  // The second ring begins 50 s after the start. At 100 s the call is still active, though a
  // minute counted from the start would be over; at 111 s, which is 61 s after the last ring, it
  // has ended.
  expect(groupEngineOf(a).live?.ringMember(idOf(b))).toBe(true);
  await a.clock.skip(seconds(50));
  expect(groupEngineOf(a).phase).toBe("active");
  await a.clock.skip(seconds(11));
  expect([groupEngineOf(a).phase, groupEngineOf(a).takeEndNotice(), missed(a)]).toEqual([
    "idle",
    "No one joined the call",
    [["noAnswer", false]],
  ]);
  expect(groupEngineOf(a).infoFor(gid)).toBeUndefined();
});

test("a call that nobody joins ends also at the user's other device, which has taken it over", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await a.another();
  const gid = await makeGroup(a, [b]);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  expect(await tablet.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await a.clock.skip(seconds(1));
  // The call has moved to the tablet, so the first device no longer waits for anybody. The tablet
  // has to end the lonely call by itself.
  expect([a, tablet].map((phone) => groupEngineOf(phone).phase)).toEqual(["idle", "active"]);
  await a.clock.skip(seconds(60));
  expect([groupEngineOf(tablet).phase, tablet.rtc.open]).toEqual(["idle", []]);
  expect(groupEngineOf(tablet).takeEndNotice()).toBe("No one joined the call");
});

test("an invitation that comes late doesn't ring, and the call can be joined once more is heard of it", async () => {
  const { a, b, c, gid } = await trio();
  b.screen.allowed = true;
  b.wire.cut();
  await groupEngineOf(a).start(gid);
  await a.clock.skip(seconds(1));
  // `c` joins while `b` is cut off. So `b` can't know from the invitation alone that `c` is there,
  // and has to learn it after the line is back.
  await groupEngineOf(c).join(gid);
  await a.clock.skip(minutes(1.1));
  await b.wire.mend();
  await a.clock.skip(seconds(30));
  // The invitation arrives over a minute late and brings no notice. It still leaves a missed call
  // in the log.
  expect([b.screen.texts, heardBy(a, b, c)]).toEqual([[], ["2", "-", "0"]]);
  expect(groupEngineOf(b).infoFor(gid)?.participants.has(idOf(c))).toBe(true);
  expect(missed(b)).toEqual([["noAnswer", false]]);
});

test("a call that rang behind the lock is in the log after it, as missed there or joined on another device", async () => {
  const { a, b, c, gid } = await trio();
  const tablet = await c.another();
  const off = [b, tablet];
  for (const { screen } of off) screen.allowed = true;
  for (const phone of off) {
    await armLock(phone);
    await phone.app.appLock.lockNow();
  }
  // So the tablet hears first that its user has joined.
  for (let n = 0; n < 20; n++) await sayIn(a, gid, `${n}`);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  expect(groupEngineOf(a).live?.ringMember(idOf(c))).toBe(true);
  await a.clock.settle();
  await groupEngineOf(c).join(gid);
  await a.clock.skip(minutes(2));
  expect(b.screen.texts).toContain("Missed call: Open Velmura to see who called");
  // The call is over before anybody unlocks, so the entries have to come from what was noted
  // behind the lock.
  for (const phone of [a, c]) await groupEngineOf(phone).leave();
  for (const phone of off) await phone.app.appLock.unlock();
  await a.clock.skip(seconds(10));
  // The same call reads differently at the two: `b` never answered, while the tablet's user joined
  // on another device, so it isn't a missed one there.
  expect(off.map(missed)).toEqual([[["noAnswer", false]], [["answeredElsewhere", false]]]);
});

test("a call that was declined behind the lock isn't a missed one after it", async () => {
  const { a, b, gid } = await trio();
  b.screen.allowed = true;
  await armLock(b);
  await b.app.appLock.lockNow();
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  b.screen.tap(b.screen.all.at(-1), { action: "decline" });
  // The wait is longer than the ring, so the end of the ring can't turn the earlier decline into a
  // missed call.
  await a.clock.skip(minutes(2));
  await b.app.appLock.unlock();
  await a.clock.skip(seconds(10));
  expect(missed(b)).toEqual([["declined", false]]);
});
