/*
 * Drives simulated phones into collisions, crashes, lost lines and odd messages around a group's
 * call, and checks who is still connected to whom. A test takes phones from `trio`, `trioInCall`
 * or `phones`, acts on them through `groupEngineOf`, bends delivery with the relay, the wire or
 * `rtc`, and then moves the clock by hand so that timeouts and retries can run. The results of
 * `heardBy` follow the order of its arguments: each string holds the positions of those whom that
 * phone hears, and "-" stands for a phone that is in no call.
 */
import { expect, test, vi } from "vitest";
import { PlatformError } from "#platform/platform.ts";
import { groupEngineOf, heardBy, trioInCall, untilHeard } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { groupChat, makeGroup, trio } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

/**
 * Counts whatever isn't closed, so a failed or half-built connection counts too. That shows
 * leftovers and doubles which `heardBy` can't tell apart from a sound call.
 */
const openConnections = ({ rtc }: Phone) => rtc.connections.filter(({ state }) => state !== "closed").length;
/**
 * Gives undefined when the phone knows of no call in the group, so the tests can tell a forgotten
 * call from a known one. The phone needn't be in the call itself.
 */
const participants = (phone: Phone, gid: string) => groupEngineOf(phone).infoFor(gid)?.participants.size;

test.each(["in order", "in disorder", "twice"])(
  "two who join in the same moment have one connection between them, when their messages come %s",
  async (how) => {
    const { a, b, c, gid } = await trio();
    await groupEngineOf(a).start(gid);
    await a.clock.settle();
    // The relay is disturbed after the call of `a` has settled, so that the disorder or the
    // doubles strike the two joins and not the start of the call.
    for (const phone of [a, b, c]) {
      if (how === "in disorder") a.relay.test.reorder(idOf(phone), 2);
      if (how === "twice") a.relay.test.double(idOf(phone), 6);
    }
    // Both joins begin before either has ended, so each of the two may offer a connection to the
    // other.
    await Promise.all([b, c].map((phone) => groupEngineOf(phone).join(gid)));
    await untilHeard(a);
    await a.clock.skip(seconds(40));
    expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
    // Three phones make three pairs, and each phone has a part in two of them. A second connection
    // for one pair would make a count 3, even if everybody were heard.
    expect([a, b, c].map(openConnections)).toEqual([2, 2, 2]);
  },
);

test("two who call the group in the same moment meet in one call", async () => {
  const { a, b, c, gid } = await trio();
  await Promise.all([a, b].map((phone) => groupEngineOf(phone).start(gid)));
  await untilHeard(a);
  expect(heardBy(a, b)).toEqual(["1", "0"]);
  // The two calls have merged while they go on, so the one that gave way mustn't appear in a log
  // as a call that ended.
  expect([a, b].flatMap(({ app }) => app.calls.log.entries)).toEqual([]);
  expect(await c.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("whoever moves to another call of the group reads why, when the microphone doesn't open there, and shares no screen any more", async () => {
  const { a, b, gid } = await trio();
  // The phone whose id sorts last is the one that has to give up its own call, so the ids decide
  // here who plays which part.
  const [first, second] = idOf(a) < idOf(b) ? [a, b] : [b, a];
  // While the relay holds back for the second phone, it stays in a call of its own and can share
  // its screen there. Without that it might have moved before the share began.
  const release = a.relay.test.hold(idOf(second));
  await Promise.all([first, second].map((phone) => groupEngineOf(phone).start(gid)));
  expect(await second.app.calls.live?.screen.startScreenShare()).toBeUndefined();
  // The microphone goes missing after the own call has opened it, so the failure strikes the move
  // and not the start.
  second.rtc.devices.microphone = "missing";
  await release();
  await untilHeard(a);
  expect(groupEngineOf(second).takeEndNotice()).toMatch(/^Could not join the call — check the microphone/);
  // Neither the shared screen nor a microphone of the call that was given up may stay open after
  // the failed move.
  expect(second.rtc.open).toEqual([]);
});

test.each([3, 4])(
  "%i who call the group in the same moment meet in one call, however their letters come",
  async (count) => {
    const all = await phones(count, { registered: true });
    const [a] = all as [Phone];
    const gid = await makeGroup(a, all.slice(1));
    // Three rounds differ in whose letters are late: the first phone, all but the first, and the
    // last but one. With 3 phones the reversed order is 2, 1, 0, so `slice(1, 2)` picks phone 1;
    // with 4 phones it picks phone 2.
    for (const late of [all.slice(0, 1), all.slice(1), [...all].reverse().slice(1, 2)]) {
      const releases = late.map((phone) => a.relay.test.hold(idOf(phone)));
      await Promise.all(all.map((phone) => groupEngineOf(phone).start(gid)));
      await a.clock.skip(seconds(1));
      // The held letters are let go one phone after the other, so that the phones learn of each
      // other's calls at different moments.
      for (const release of releases) await release();
      // A connection that doesn't come up is begun anew after 15 s.
      await a.clock.skip(seconds(20));
      // Builds what `heardBy` should give for any count: each place lists all positions but its
      // own. For 3 phones that is "12", "02", "01", and for 4 it begins with "123".
      const others = all.map((_, at) => all.flatMap((_, other) => (other === at ? [] : other)).join(""));
      expect(heardBy(...all)).toEqual(others);
      // Everybody leaves and time passes, so that the next round starts without a call to join.
      // Otherwise it would test joining and not calls that collide.
      for (const phone of all) await groupEngineOf(phone).leave();
      await a.clock.skip(seconds(20));
    }
  },
);

test.each([
  ["a crash", (phone: Phone) => phone.kill().then(() => phone.start())],
  [
    "a lock",
    async ({ app: { appLock } }: Phone) => {
      await appLock.setAppPin("135790");
      await appLock.setAppLockEnabled(true);
      await appLock.lockNow();
      await appLock.unlock();
    },
  ],
])("after %s the call that went on is still there, and leads back without a ring", async (_, comeBack) => {
  const { a, b, c, gid } = await trioInCall();
  // The notices at the two others are counted before, because the return of `b` mustn't ring them.
  // Equal counts at the end show that no new one came.
  const rung = [a, c].map(({ screen }) => screen.all.length);
  await comeBack(b);
  await a.clock.settle();
  expect(groupEngineOf(b).infoFor(gid)).toBeDefined();
  await a.clock.skip(minutes(1));
  // Undefined means that there was no refusal, so `b` is in the call again.
  expect(await b.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  expect([a, c].map(({ screen }) => screen.all.length)).toEqual(rung);

  // This time `b` comes back and doesn't join. Once the others have left, it has to find out by
  // itself that the call is over, or the chat would offer a dead call.
  await comeBack(b);
  for (const phone of [a, c]) await groupEngineOf(phone).leave();
  await a.clock.skip(minutes(1));
  expect(groupEngineOf(b).infoFor(gid)).toBeUndefined();
});

test("a call is still known when the line drops while those in it are asked", async () => {
  const { a, b, gid } = await trioInCall();
  await b.kill();
  await b.start();
  // The line is cut right after the start, while `b` is finding out whether the call goes on.
  // Silence for 20 s on a dead line is no proof that nobody is there, so the call has to stay
  // known.
  b.wire.cut();
  await a.clock.skip(seconds(20));
  expect(groupEngineOf(b).infoFor(gid)).toBeDefined();
  b.wire.mend();
  await a.clock.skip(seconds(40));
  // Once the line is back, the answers correct the number: `a` and `c` are in the call, and the
  // session of `b` that crashed no longer counts.
  expect(participants(b, gid)).toBe(2);
});

test("whoever gives up joining a call that has just ended isn't taken into the next one", async () => {
  const { a, b, gid } = await trio();
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  // The question for the microphone stays open until `allow` is called, which keeps the join of
  // `b` waiting while the call ends around it.
  const allow = b.rtc.ask();
  // Not awaited here, since the join can't finish before `allow`. Its result is looked at in the
  // end.
  const joined = groupEngineOf(b).join(gid);
  await groupEngineOf(a).leave();
  await a.clock.settle();
  allow();
  await a.clock.skip(seconds(1));
  await b.app.calls.live?.end();
  await groupEngineOf(a).start(gid);
  await a.clock.skip(seconds(6));
  // The join has to give false, and the microphone that was allowed too late has to be closed
  // again. The next call of `a` finds `b` outside.
  expect([await joined, heardBy(b), b.rtc.open]).toEqual([false, ["-"], []]);
});

test.each([
  ["has left it", (phone: Phone) => phone.restart()],
  ["has crashed in it", (phone: Phone) => phone.kill().then(() => phone.start())],
])(
  "whoever calls a group without knowing that it talks already is led into that call, also who %s",
  async (_, comeBack) => {
    const { a, b, c, gid } = await trioInCall();
    await a.clock.skip(minutes(1));
    await comeBack(b);
    // As when the letters about the call never came.
    groupEngineOf(b).shutdown();
    // `b` starts a call instead of joining one, since it knows of none after the shutdown. The
    // others have to lead it into theirs, or the group would have two.
    await groupEngineOf(b).start(gid);
    await untilHeard(a);
    expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
    expect(b.app.calls.groupSurface.wantsGroupCallScreen(gid)).toBe(true);
  },
);

// With a clock two minutes behind, the tablet's join would look older than that of `b` if bare
// device times were compared. The tablet still has to count as the later one.
test.each([
  ["", 0],
  [", also when its clock is behind", -minutes(2)],
])(
  "the call goes on at the device that the user joins last%s, and the others lose nobody",
  async (_, clockLead) => {
    const [a, b, c] = await phones(3, { registered: true });
    const tablet = await b.another({ clockLead });
    const gid = await makeGroup(a, [b, c]);
    await groupEngineOf(a).start(gid);
    await a.clock.settle();
    // One after the other: these two have never written to each other, and first words that cross can get lost.
    for (const phone of [b, c]) {
      await groupEngineOf(phone).join(gid);
      await untilHeard(a);
    }
    // The tablet isn't in the call and yet knows of all three people in it, as it needs to for
    // taking the call over.
    expect([heardBy(a, b, c), participants(tablet, gid)]).toEqual([["12", "02", "01"], 3]);

    expect(await tablet.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
    await untilHeard(a);
    expect(heardBy(a, tablet, c)).toEqual(["12", "02", "01"]);
    const { phase } = groupEngineOf(b);
    expect([phase, groupEngineOf(b).takeEndNotice()]).toEqual([
      "idle",
      "The call continued on your other device",
    ]);
    // People are counted, not devices: `b` and the tablet are one user, so `a` still counts 3. The
    // old device has closed both its connections, and the tablet has two of its own.
    expect([participants(a, gid), ...[a, b, tablet, c].map(openConnections)]).toEqual([3, 2, 0, 2, 2]);
  },
);

test.each(["peer", "user's old device"])(
  "a call of two goes on at the user's other device when the %s hears of that late",
  async (who) => {
    const { a, b, c, gid } = await trio();
    const tablet = await b.another();
    await groupEngineOf(a).start(gid);
    await a.clock.settle();
    await groupEngineOf(b).join(gid);
    await untilHeard(a);
    // Either the peer or the old device gets nothing for 6 s while the tablet joins. Whoever hears
    // of it late has to come to the same result as the others.
    const release = (who === "peer" ? a : b).wire.stall();
    await groupEngineOf(tablet).join(gid);
    await a.clock.skip(seconds(6));
    release();
    await untilHeard(a);
    // `c` has never joined and counts 2 people, so the tablet isn't taken for a third one.
    expect([heardBy(a, tablet), heardBy(b), participants(c, gid)]).toEqual([["1", "0"], ["-"], 2]);
  },
);

test("when two devices of a user join at once, the call stays at one of them", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await b.another();
  const gid = await makeGroup(a, [b]);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  // Neither hears of the other before both are in.
  const release = a.relay.test.hold(idOf(b));
  await groupEngineOf(b).join(gid);
  // Sets the tablet's join a little later than that of `b`, so that there is a last one of the
  // two.
  await b.clock.jump(40);
  await groupEngineOf(tablet).join(gid);
  await release();
  await untilHeard(a);
  // `a` hears the user at position 1 in both comparisons, since the two devices share one account
  // id. What tells the devices apart is their own entry: "0" at the tablet and "-" at `b`.
  expect([heardBy(a, tablet), heardBy(a, b)]).toEqual([
    ["1", "0"],
    ["1", "-"],
  ]);
});

test("a member who is gone without a word loses their place, and one who only lost the way is soon back", async () => {
  const { a, b, c, gid } = await trioInCall();
  // The path breaks for a while.
  for (const { rtc } of [a, b]) rtc.hasPath = false;
  const between = a.rtc.connections.filter(({ state }) => state === "connected")[0];
  // In WebRTC a disconnected connection may still recover, while a failed one doesn't come back
  // without a new attempt. This first half tests the milder case.
  between?.become("disconnected");
  await a.clock.skip(seconds(5));
  expect(heardBy(a)).toEqual([""]);
  for (const { rtc } of [a, b]) rtc.hasPath = true;
  await a.clock.skip(seconds(10));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);

  await c.kill();
  // Every live connection of the two fails, also the one between them. That one has to come back,
  // since both are still there, while the place of `c` has to be given up.
  for (const { rtc } of [a, b])
    for (const connection of rtc.connections)
      if (connection.state === "connected") connection.become("failed");
  await a.clock.skip(minutes(2.5));
  expect([participants(a, gid), participants(b, gid)]).toEqual([2, 2]);
  // Each has one leg left, to the other. A leg that still waited for `c` would show up here as a
  // second id.
  expect([a, b].map((phone) => [...(groupEngineOf(phone).current?.legs.keys() ?? [])])).toEqual([
    [idOf(b)],
    [idOf(a)],
  ]);
});

test("whoever has lost the network for long finds the call that goes on, and so does who never was in it", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c, d]);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  for (const phone of [b, c]) {
    await groupEngineOf(phone).join(gid);
    await untilHeard(a);
  }
  b.wire.cut();
  // The path is closed for all three, but only the connections of `b` are made to fail. So `a` and
  // `c` go on hearing each other, and new attempts by `b` can't succeed.
  for (const { rtc } of [a, b, c]) rtc.hasPath = false;
  for (const connection of b.rtc.connections) connection.fail();
  await a.clock.skip(seconds(45));
  expect(heardBy(a, b, c)).toEqual(["2", "-", "0"]);
  for (const { rtc } of [a, b, c]) rtc.hasPath = true;
  b.wire.mend();
  await a.clock.skip(seconds(30));
  // `b` has dropped out and `d` was never in, and both know of the two who go on, `a` and `c`.
  expect([b, d].map((phone) => participants(phone, gid))).toEqual([2, 2]);
  expect(await b.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);

  // When nobody is left there, it is over for them too.
  for (const phone of [a, c]) await phone.kill();
  for (const connection of b.rtc.connections) connection.fail();
  await a.clock.skip(minutes(3));
  // `d` has no connection whose end could tell it anything, so it has to ask. With no answer after
  // 15 s it forgets the call.
  groupEngineOf(d).verifyAllGossip();
  await a.clock.skip(seconds(15));
  expect([b, d].map((phone) => participants(phone, gid))).toEqual([undefined, undefined]);
});

test("whoever calls the group again after the other one has crashed rings everybody", async () => {
  const { a, b, c, gid } = await trio();
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await groupEngineOf(b).join(gid);
  await untilHeard(a);
  await a.clock.skip(minutes(2));
  await b.kill();
  for (const connection of a.rtc.connections) connection.become("failed");
  await a.clock.skip(seconds(31));
  expect(groupEngineOf(a).takeEndNotice()).toBe("Everyone left the call");
  // Notices are allowed at `c` only now, so the single text found below belongs to the second call
  // and not to the first.
  c.screen.allowed = true;
  expect(await groupEngineOf(a).start(gid)).toBe(true);
  await a.clock.settle();
  expect(c.screen.texts).toEqual(["::Sailors: Incoming call"]);
});

test("whoever comes back while the others are asked, and leaves again, still knows of the call", async () => {
  const { a, c, gid } = await trioInCall();
  await groupEngineOf(c).leave();
  await a.clock.skip(seconds(1.9));
  // The hold begins 1.9 s after `c` has left, and `c` joins again at 2.1 s. A question that goes
  // out in between is still without an answer when `c` is back in the call.
  const release = a.relay.test.hold(idOf(c));
  await a.clock.skip(seconds(0.2));
  await groupEngineOf(c).join(gid);
  await release();
  await a.clock.skip(seconds(11));
  await groupEngineOf(c).leave();
  await a.clock.skip(seconds(1.5));
  // The old question has run out by now. If its missing answers still counted, the call would be
  // forgotten here, though `a` and `b` are in it.
  expect(participants(c, gid)).toBe(2);
});

test("whoever can't tell the others, since the disk is full, reads why, and doesn't wait in the call", async () => {
  const { a, c, gid } = await trio();
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  // The disk is full before the join, so `c` can't get its message to the others out. Staying
  // would mean sitting in a call that nobody else knows of.
  c.disk.fill();
  await groupEngineOf(c).join(gid);
  await a.clock.settle();
  expect([heardBy(c), groupEngineOf(c).takeEndNotice()]).toEqual([
    ["-"],
    "The disk is full. Make some room and try again.",
  ]);
});

test("whoever calls the group right after a start without a line doesn't wait for people whom nobody has rung", async () => {
  const { a, gid } = await trio();
  await a.stop();
  // The line refuses before the phone starts, so the app has had no connection at all since then.
  // That differs from a line that drops later.
  a.wire.refuse();
  await a.start();
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  expect([heardBy(a), groupEngineOf(a).takeEndNotice()]).toEqual([
    ["-"],
    "Could not start the call. Try again.",
  ]);
});

test("whoever is taken out of the group is out of its call, and hears nothing more of it", async () => {
  const { a, b, c, gid } = await trioInCall();
  await a.app.groups.admin.groupRemoveMember(groupChat(a, gid), idOf(c));
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["1", "0", "-"]);
  // The connection between `a` and `b` stays, and both connections to the removed member are
  // closed, not just silent.
  expect([a, b, c].map(openConnections)).toEqual([1, 1, 0]);
  await a.app.groups.admin.groupDissolve(groupChat(a, gid));
  await untilHeard(a);
  expect(heardBy(a, b)).toEqual(["-", "-"]);
  expect([a, b, c].flatMap(({ rtc }) => rtc.open)).toEqual([]);
});

test("whoever deletes the group's chat is out of its call, and none is left to be joined there", async () => {
  const { a, b, c, gid } = await trioInCall();
  await c.app.conversations.deleteConversation(groupChat(c, gid));
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["1", "0", "-"]);
  // `a` and `b` still talk, but without the chat there is nothing from which `c` could join, so
  // the call is no longer known there.
  expect([c.rtc.open, groupEngineOf(c).infoFor(gid)]).toEqual([[], undefined]);
});

test("a member can't speak for another group, fill a call with invented people, or break it with a bad offer", async () => {
  const { a, b, c, gid } = await trioInCall();
  // Sends a control message with any content in a member's own name. The given fields come last
  // and so may replace `cid` or `gid`. The call's id is taken from `a`, or from `b` if `a` has
  // dropped out.
  const say = async (from: Phone, ctl: object) => {
    const cid = groupEngineOf(a).cid ?? groupEngineOf(b).cid;
    const chat = groupChat(from, gid);
    await from.app.controls.sendControl(chat, { op: "gcall", cid, gid, ...ctl }, { late: 0 });
    await from.clock.settle();
  };
  // `c` leaves first, so its next messages come from a member who isn't in the call.
  await groupEngineOf(c).leave();
  await untilHeard(c);
  await say(c, { kind: "gkey", to: idOf(a), k: "AAAA", g: 99 });
  await say(c, { kind: "offer", to: idOf(a), fresh: true, sdp: { type: "offer", sdp: "broken" } });
  await say(c, { kind: "leave", gid: "elsewhere" });
  // `b` is connected to `a` while it sends these, so a bad description mustn't cost the connection
  // that works.
  await say(b, { kind: "offer", to: idOf(a), sdp: { type: "offer", sdp: "{}" } });
  await say(b, { kind: "offer", to: idOf(a), sdp: "none" });
  // An invented later session would say that the call goes on at another device of theirs.
  const sdp = { type: "offer", sdp: "{}" };
  await say(b, { kind: "offer", to: idOf(a), fresh: true, jn: "9999999999999.later", sdp });
  expect(heardBy(a, b, c)).toEqual(["1", "0", "-"]);
  const invented = Array.from({ length: 50 }, (_, n) => `nobody${n}`);
  // The list has 52 names, of which 2 belong to members. If all counted, the call would look full,
  // and the join of `c` below would be refused.
  await say(b, { kind: "here", to: idOf(c), on: [idOf(a), idOf(b), ...invented] });
  expect(participants(c, gid)).toBe(2);
  expect(await c.app.calls.joining.joinOrExplain(gid)).toBeUndefined();
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("a member can't part others by giving the call of another group the same name", async () => {
  const { a, b, c } = await trioInCall();
  const gid = await makeGroup(c, [a, b], "Trap");
  const trap = groupChat(c, gid);
  const { cid } = groupEngineOf(a);
  // The messages carry the id of the running call but go to the other group. They mustn't touch
  // the first call, and neither may the removal of `b` from that other group.
  for (const said of [{ kind: "join" }, { kind: "here", on: [idOf(b)] }])
    await c.app.controls.sendControl(trap, { op: "gcall", cid, gid, ...said }, { late: 0 });
  await c.app.groups.admin.groupRemoveMember(trap, idOf(b));
  await untilHeard(a);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("whoever makes an offer that can't be answered, and is gone then, keeps nobody in the call", async () => {
  const { a, b, c, gid } = await trioInCall();
  const { cid } = groupEngineOf(a);
  const sdp = { type: "offer", sdp: "broken" };
  const offer = { op: "gcall", kind: "offer", cid, gid, to: idOf(a), fresh: true, sdp };
  await c.app.controls.sendControl(groupChat(c, gid), offer, { late: 0 });
  await a.clock.settle();
  await c.kill();
  // After `b` has left, just the offer that couldn't be answered speaks for `c`. If it counted as
  // somebody on the way, `a` would sit alone with an open microphone.
  await groupEngineOf(b).leave();
  await a.clock.skip(minutes(3));
  expect([heardBy(a), a.rtc.open]).toEqual([["-"], []]);
});

test("whoever joins while the browser refuses a connection is heard a little later", async () => {
  const { a, b, c, gid } = await trioInCall();
  await groupEngineOf(c).leave();
  await a.clock.settle();
  // Just the first attempt at `a` throws, and later ones reach the real `connect` again. So the
  // engine has to try anew by itself within the 30 s.
  vi.spyOn(a.rtc, "connect").mockImplementationOnce(() => {
    throw new PlatformError("failed", "UnknownError");
  });
  await groupEngineOf(c).join(gid);
  await a.clock.skip(seconds(30));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
});

test("hearsay about a call is checked, and one whose members are silent is forgotten", async () => {
  const { a, b, c, gid } = await trio();
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await groupEngineOf(b).join(gid);
  await untilHeard(a);
  // `c` never joins and knows the call from messages alone. The first check finds members who
  // answer, so the call stays; the second comes after both have crashed, so it goes.
  await c.clock.skip(minutes(1.1));
  groupEngineOf(c).verifyAllGossip();
  await c.clock.skip(seconds(13));
  expect(participants(c, gid)).toBe(2);
  await a.kill();
  await b.kill();
  await c.clock.skip(minutes(1));
  groupEngineOf(c).verifyGossip(gid);
  await c.clock.skip(seconds(13));
  expect(groupEngineOf(c).infoFor(gid)).toBeUndefined();
});

test("a call that rang when its caller's window was closed is soon over for the caller's other device too", async () => {
  const [a, b] = await phones(2, { registered: true });
  const tablet = await a.another();
  const gid = await makeGroup(a, [b]);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await a.kill();
  groupEngineOf(tablet).verifyAllGossip();
  // No time has passed since the check, and the young call is still kept. The same check more than
  // a minute later leaves nothing of it, again without any waiting.
  expect(participants(tablet, gid)).toBe(1);
  await tablet.clock.skip(minutes(1.1));
  groupEngineOf(tablet).verifyAllGossip();
  expect(participants(tablet, gid)).toBeUndefined();
});

test.each([
  [false, 8, "This call is full."],
  [true, 4, "This video call is full."],
])("without a call server a call has room for so many (video: %s, %i)", async (video, most, refusal) => {
  const [a, b] = await phones(2, { registered: true });
  // These eight are members of the group without a phone, so they count as people in the call when
  // `a` names them.
  const others = Array.from({ length: 8 }, (_, n) => `somebody${n}`);
  const gid = (await a.app.groups.admin.createGroup("Crowd", [idOf(b), ...others]))?.group?.id ?? "";
  await groupEngineOf(a).start(gid, video);
  await a.clock.settle();
  // Lets `a` tell that `count` people are in the call, itself among them, and then lets `b` try to
  // join. With 8 that is `a` and seven others, so `b` would be the ninth.
  const joinWhen = async (count: number) => {
    const { cid } = groupEngineOf(b).infoFor(gid) ?? {};
    const on = [idOf(a), ...others].slice(0, count);
    const here = { op: "gcall", kind: "here", cid, gid, on };
    await a.app.controls.sendControl(groupChat(a, gid), here, { late: 0 });
    await a.clock.settle();
    return b.app.calls.joining.joinOrExplain(gid);
  };
  // The attempts run one after the other, and the second message lowers the number again. With 7
  // in an audio call `b` is the eighth and gets in.
  expect([await joinWhen(most), await joinWhen(most - 1)]).toEqual([refusal, undefined]);
});
