import { expect, onTestFinished, test } from "vitest";
import { layersOf } from "#app/window/layer-rules.ts";
import type { Display, Front, Speaker } from "#platform/platform.ts";
import { callOf, pickUp, ring, untilConnected } from "#test/calls/calls.ts";
import { groupEngineOf, untilHeard } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { Desktop } from "#test/desktop.ts";
import { chatOf, friends } from "#test/friends.ts";
import { makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";

const ringtone = "audio/ringtone.wav";
const ringback = "audio/ringback.wav";
const nameless = "Velmura call: Incoming call";
const missedCall = "Missed call: Open Velmura to see who called";

/** Two friends at one desk: they share a speaker, a screen with its lock, and a window that isn't in front. */
async function atOneDesk() {
  const sounding = new Set<string>();
  const speaker: Speaker = {
    allowed: true,
    check: async () => {},
    own: async () => ({ hasUsual: false, all: [] }),
    play: (sound, { signal } = {}) =>
      new Promise((resolve) => {
        const name = "asset" in sound ? sound.asset : "another";
        sounding.add(name);
        signal?.addEventListener("abort", () => resolve(void sounding.delete(name)));
      }),
  };
  const followers = new Set<() => void>();
  const follow = (change: () => void) => {
    followers.add(change);
    return () => void followers.delete(change);
  };
  const front = { inFront: false, visible: true, follow } satisfies Front as Front;
  const desk = { awake: 0 };
  const display: Display = {
    locked: false,
    follow,
    askToSeeLock: async () => true,
    followCaptures: () => () => {},
    keepAwake() {
      desk.awake++;
      return () => void desk.awake--;
    },
  };
  const people = await friends({ parts: { display, front, speaker } });
  const { a, b, atB } = people;
  b.screen.allowed = true;
  await b.app.contacts.renameContact(atB, "Ada");
  b.app.lifecycle.follow();
  async function change<Part extends object>(part: Part, to: Partial<Part>): Promise<void> {
    Object.assign(part, to);
    for (const follower of followers) follower();
    await a.clock.settle();
  }
  return {
    ...people,
    desk,
    heard: () => [...sounding].sort(),
    setInFront: (inFront: boolean) => change(front, { inFront }),
    lockComputer: (locked: boolean) => change(display, { locked }),
  };
}

async function lock({ app, clock }: Phone): Promise<void> {
  await app.appLock.setAppPin("830571");
  await app.appLock.setAppLockEnabled(true);
  await app.appLock.lockNow();
  await clock.settle();
}

async function unlock({ app, clock }: Phone): Promise<void> {
  await app.appLock.unlock();
  await clock.skip(seconds(1));
}

async function choose({ clock, screen }: Phone, action: string, notice = screen.all.at(-1)): Promise<void> {
  screen.tap(notice, { action });
  await clock.skip(untilConnected);
}

async function giveUp({ app, clock }: Phone): Promise<void> {
  await app.calls.engine.hangUp();
  await clock.skip(seconds(3));
}

const phases = (...all: Phone[]) => all.map(({ app }) => app.calls.engine.phase);
const reasons = ({ app }: Phone) => app.calls.log.entries.map(({ reason }) => reason);

test("a call rings with its tones, has a notice only while the window isn't in front, and is answered on it", async () => {
  const { a, b, desk, heard, setInFront } = await atOneDesk();
  await ring(a, b, true);
  expect([heard(), b.screen.texts]).toEqual([[ringback, ringtone], [":Ada: Incoming video call"]]);
  await setInFront(true);
  expect([heard(), b.screen.texts]).toEqual([[ringback, ringtone], []]);
  await setInFront(false);
  await choose(b, "answer");
  expect([phases(a, b), heard(), b.screen.texts, desk.awake]).toEqual([["active", "active"], [], [], 2]);
  expect(callOf(b).cameraOn).toBe(true);
  await giveUp(a);
  expect(desk.awake).toBe(0);
});

test.each([
  ["the caller", "a", "callHideMyIdentity"],
  ["the callee", "b", "callHidePeerIdentity"],
] as const)(
  "the notice names nobody when %s wishes that, and goes when it is declined",
  async (_, who, wish) => {
    const people = await atOneDesk();
    const { a, b } = people;
    await people[who].app.settings.set(wish, true);
    await ring(a, b);
    expect(b.screen.texts).toEqual([nameless]);
    await choose(b, "decline");
    expect([a.app.calls.engine.endReason, people.heard()]).toEqual(["declined", []]);
  },
);

test("while the user doesn't want to be disturbed, a call makes no sound, with or without a window", async () => {
  const { a, b, heard } = await atOneDesk();
  const desktop = await Desktop.start(b.folder);
  onTestFinished(() => desktop.stop());
  desktop.isQuiet = true;
  await b.app.notices.health.requestPermission();
  await ring(a, b);
  expect([heard(), b.screen.all.at(-1)]).toMatchObject([[ringback], { silent: true, stays: false }]);
  expect(b.log.join("\n")).toMatch(/delivery_health.*ring_blocker.*dnd/);
  await giveUp(a);
  desktop.isQuiet = false;
  await ring(a, b);
  expect(heard()).toEqual([ringback, ringtone]);
  await giveUp(a);

  await b.closeWindow();
  for (const isQuiet of [true, false]) {
    desktop.isQuiet = isQuiet;
    await ring(a, b);
    expect(b.screen.all.at(-1)).toMatchObject({ kind: "call", silent: isQuiet });
    expect(b.screen.all.at(-1)?.sound === undefined).toBe(isQuiet);
    await giveUp(a);
    // The relay takes a pause between two wakes.
    await a.clock.skip(seconds(10));
  }
});

test("a late click on an old notice opens the microphone neither to the call that rings nor to the next", async () => {
  const { a, b } = await atOneDesk();
  await ring(a, b);
  const old = b.screen.all.at(-1);
  await giveUp(a);
  await choose(b, "answer", old);
  await ring(a, b);
  await choose(b, "answer", old);
  expect([phases(b), b.rtc.tracks]).toEqual([["incoming"], []]);
});

test("behind the lock a call rings without a name, and an answer holds until the unlock", async () => {
  const { a, b, heard } = await atOneDesk();
  await lock(b);
  await ring(a, b);
  expect([b.screen.texts, heard()]).toEqual([[nameless], [ringback, ringtone]]);
  expect(layersOf(b.app)).toContain("callAboveLock");
  await choose(b, "answer");
  await b.clock.skip(seconds(10));
  expect([heard(), b.rtc.tracks]).toEqual([[ringback], []]);

  await unlock(b);
  expect([phases(a, b), b.screen.all.length]).toEqual([["active", "active"], 1]);
  expect(layersOf(b.app)).not.toContain("callAboveLock");
});

test.each(["before", "after"])(
  "an answer to the nameless notice %s the unlock leaves the camera of a video call off, until the user turns it on",
  async (when) => {
    const { a, b } = await atOneDesk();
    await lock(b);
    await ring(a, b, true);
    const notice = b.screen.all.at(-1);
    if (when === "before") await choose(b, "answer", notice);
    await unlock(b);
    if (when === "after") await choose(b, "answer", notice);
    const seen = () => [callOf(b).localVideoTrack !== undefined, callOf(a).peerCamOn];
    expect([phases(a, b), seen(), callOf(b).cameraTrouble]).toEqual([
      ["active", "active"],
      [false, false],
      undefined,
    ]);
    await b.app.calls.engine.toggleVideo();
    await b.clock.settle();
    expect(seen()).toEqual([true, true]);
  },
);

test("an offer that came too late leaves no row when its chat is deleted meanwhile", async () => {
  const { a, b } = await atOneDesk();
  await lock(b);
  await ring(a, b);
  await b.clock.skip(minutes(2));
  await unlock(b);
  await b.app.conversations.deleteConversation(chatOf(b, a));
  await b.clock.skip(seconds(5));
  expect(reasons(b)).toEqual([]);
});

test("a call that is declined behind the lock is declined at the unlock, and one that is left alone rings on", async () => {
  const { a, b, heard } = await atOneDesk();
  await lock(b);
  await ring(a, b);
  await choose(b, "decline");
  expect(layersOf(b.app)).not.toContain("callAboveLock");
  await unlock(b);
  expect(a.app.calls.engine.endReason).toBe("declined");

  await b.clock.skip(seconds(3));
  await lock(b);
  await ring(a, b);
  await unlock(b);
  expect([b.screen.texts, heard()]).toEqual([[":Ada: Incoming call"], [ringback, ringtone]]);
});

test.each([5, 180])(
  "two calls that are declined behind the lock are declined, and neither rings again after an unlock %i s later",
  async (later) => {
    const { a, b } = await atOneDesk();
    const c = await a.beside();
    await c.register();
    await c.app.contacts.addContact("", "", idOf(b));
    await b.app.contacts.addContact("", "", idOf(c));
    await lock(b);
    for (const caller of [a, c]) {
      await ring(caller, b);
      // The relay says one thing after the other.
      await b.clock.skip(seconds(10));
      expect(b.screen.texts).toEqual([nameless]);
      await choose(b, "decline");
    }
    await b.clock.skip(seconds(later));
    await unlock(b);
    expect([phases(b), b.screen.texts]).toEqual([["idle"], []]);
    await b.clock.skip(seconds(5));
    expect(reasons(b)).toEqual(["declined", "declined"]);
  },
);

test.each([5, 120])(
  "when the caller gives up behind the lock the ring ends, and an unlock %i s later finds one missed call and no answer",
  async (later) => {
    const { a, b, heard } = await atOneDesk();
    await lock(b);
    await ring(a, b);
    await choose(b, "answer");
    await giveUp(a);
    expect([b.screen.texts, heard(), b.app.calls.ring.wakeCid]).toEqual([[], [], undefined]);
    await b.clock.skip(seconds(later));
    await unlock(b);
    await b.clock.skip(seconds(5));
    expect([reasons(b), b.rtc.tracks, heard()]).toEqual([["noAnswer"], [], []]);
  },
);

test("a call that everybody has let ring, also an open device of theirs, is missed behind the lock until that opens", async () => {
  const { a, b } = await atOneDesk();
  const tablet = await b.another();
  await tablet.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
  await a.app.peerDevices.ensurePeerDeviceBundles(b.app.relayAccountId ?? "");
  await lock(b);
  await ring(a, b);
  expect(phases(tablet)).toEqual(["incoming"]);
  await b.clock.skip(minutes(1));
  expect(b.screen.texts).toEqual([missedCall]);
  await unlock(b);
  expect(b.screen.texts).not.toContain(missedCall);
});

test("a ring behind the lock ends by itself when the line is cut before the caller gives up", async () => {
  const { a, b, heard } = await atOneDesk();
  await lock(b);
  await ring(a, b);
  b.wire.cut();
  await b.clock.skip(seconds(46));
  expect([b.screen.texts, heard()]).toEqual([[], []]);
});

test.each([
  ["answered", "answeredElsewhere", (tablet: Phone) => pickUp(tablet)],
  ["declined", "declined", (tablet: Phone) => tablet.app.calls.engine.reject()],
])(
  "a call that another device has %s isn't missed on one that gets its offer late",
  async (_, reason, act) => {
    const { a, b } = await atOneDesk();
    const tablet = await b.another();
    await tablet.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
    await a.app.peerDevices.ensurePeerDeviceBundles(b.app.relayAccountId ?? "");
    await lock(b);
    await ring(a, b);
    expect(b.screen.texts).toEqual([nameless]);
    await act(tablet);
    await b.clock.skip(minutes(2));
    expect(b.screen.texts).toEqual([]);
    await unlock(b);
    await b.clock.skip(seconds(5));
    expect(reasons(b)).toEqual([reason]);
  },
);

test.each(["behind the lock", "without a window"])(
  "a call that is declined %s rings on none of the user's other devices any more, nor on one that opens then, and isn't missed",
  async (where) => {
    const { a, b, heard } = await atOneDesk();
    const tablet = await b.another();
    const laptop = await b.another();
    laptop.screen.allowed = true;
    await tablet.app.contacts.addContact("", "", a.app.relayAccountId ?? "");
    await a.app.peerDevices.ensurePeerDeviceBundles(b.app.relayAccountId ?? "");
    await (where === "behind the lock" ? lock(b) : b.closeWindow());
    await laptop.closeWindow();
    // It was told of the other two.
    b.screen.shown.clear();
    await ring(a, b);
    await expect.poll(() => [b, laptop].map(({ screen }) => screen.texts)).toEqual([[nameless], [nameless]]);
    expect(phases(tablet)).toEqual(["incoming"]);

    await choose(b, "decline");
    await expect.poll(() => laptop.screen.texts).toEqual([]);
    expect([phases(a, tablet), reasons(tablet), heard()]).toEqual([
      ["outgoing", "idle"],
      ["declined"],
      [ringback],
    ]);
    await laptop.restart();
    expect([phases(laptop), reasons(laptop)]).toEqual([["idle"], ["declined"]]);
    await b.clock.skip(minutes(1));
    expect([b, laptop, tablet].flatMap(({ screen }) => screen.texts)).toEqual([]);
  },
);

test("without a window a call raises a notice, and leaves one when nobody has taken it", async () => {
  const { a, b } = await atOneDesk();
  await b.app.calls.preferences.setRingtone("chime");
  await b.closeWindow();
  await ring(a, b);
  await expect.poll(() => b.screen.texts).toEqual([nameless]);
  const heard = { kind: "call", silent: false, sound: { asset: "audio/ring_chime.wav" } };
  expect([...b.screen.shown.values()]).toMatchObject([heard]);
  await giveUp(a);
  await expect.poll(() => b.screen.texts).toEqual([missedCall]);
  await b.restart();
  await b.clock.skip(seconds(1));
  // By now the account itself tells who called.
  expect(b.screen.texts).not.toContain(missedCall);
});

test("a call that the desktop can't show at first rings once it can, and one that it never showed is missed", async () => {
  const { a, b } = await atOneDesk();
  await b.closeWindow();
  b.screen.asleep = true;
  await ring(a, b);
  await b.clock.skip(seconds(5));
  b.screen.asleep = false;
  await b.clock.skip(seconds(5));
  expect(b.screen.texts).toEqual([nameless]);
  await choose(b, "decline");
  await giveUp(a);

  b.screen.asleep = true;
  await b.clock.skip(seconds(10));
  await ring(a, b);
  await b.clock.skip(seconds(5));
  await giveUp(a);
  b.screen.asleep = false;
  await b.clock.skip(minutes(1));
  expect(b.screen.texts).toEqual([missedCall]);
});

test.each(["during", "before"])(
  "a call is missed when the line dies %s its ring, and isn't told of again on the next line",
  async (when) => {
    const { a, b } = await atOneDesk();
    await lock(b);
    if (when === "before") b.wire.cut();
    await ring(a, b);
    // As over a sleep: the relay says the end into a line that is dead.
    b.wire.forget();
    await giveUp(a);
    b.wire.mend();
    await b.clock.skip(minutes(2));
    expect(b.screen.texts).toEqual([missedCall]);

    b.screen.shown.clear();
    b.wire.cut();
    await b.clock.skip(seconds(5));
    b.wire.mend();
    await b.clock.skip(minutes(2));
    expect(b.screen.texts).toEqual([]);
  },
);

test("a locked computer covers the chats, and holds an answer back only where the user wants that", async () => {
  const { a, b, lockComputer } = await atOneDesk();
  await b.app.settings.set("answerCallsWithoutUnlock", false);
  await lockComputer(true);
  expect(layersOf(b.app)).toContain("phoneLocked");
  await ring(a, b);
  await choose(b, "answer");
  await b.clock.skip(seconds(50));
  expect([
    b.app.calls.answering.answeringHint,
    a.app.calls.engine.current?.waitingUnlock,
    b.rtc.tracks,
  ]).toEqual(["Unlock to answer", true, []]);
  await lockComputer(false);
  await b.clock.skip(untilConnected);
  expect([phases(a, b), b.app.calls.answering.answering]).toEqual([["active", "active"], false]);

  await giveUp(a);
  await b.app.settings.set("answerCallsWithoutUnlock", true);
  await lockComputer(true);
  await ring(a, b);
  await choose(b, "answer");
  expect(phases(a, b)).toEqual(["active", "active"]);
});

test("an answer that waited for the computer's lock in vain doesn't take the next call", async () => {
  const { a, b, lockComputer } = await atOneDesk();
  await b.app.settings.set("answerCallsWithoutUnlock", false);
  await lockComputer(true);
  await ring(a, b);
  await choose(b, "answer");
  await giveUp(a);
  await ring(a, b);
  await lockComputer(false);
  expect([phases(b), b.rtc.tracks, b.app.calls.answering.answering]).toEqual([["incoming"], [], false]);
});

test("an answer that waits for the computer's lock gives way to the one for the next group's call", async () => {
  const { a, b, lockComputer } = await atOneDesk();
  const first = await makeGroup(a, [b]);
  const second = await makeGroup(a, [b], "Bakers");
  await b.app.settings.set("answerCallsWithoutUnlock", false);
  await lockComputer(true);
  for (const gid of [first, second]) {
    await groupEngineOf(a).leave();
    await groupEngineOf(a).start(gid);
    await a.clock.settle();
    await choose(b, "answer");
  }
  await lockComputer(false);
  await untilHeard(a);
  expect(groupEngineOf(b).gid).toBe(second);
});

test("the catching up after a join waits for a ringing call, but not for long", async () => {
  const { a, b } = await atOneDesk();
  await lock(b);
  await ring(a, b);
  await unlock(b);
  const housekeeping = () => b.log.join().match(/housekeeping_\w+/g);
  await b.clock.skip(seconds(13));
  expect(housekeeping()).toEqual(["housekeeping_held"]);
  await b.clock.skip(seconds(2));
  expect(housekeeping()).toEqual(["housekeeping_held", "housekeeping_run"]);
});
