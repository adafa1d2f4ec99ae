import { expect, test } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { groupEngineOf, heardBy, untilHeard } from "#test/calls/group-calls.ts";
import type { ScriptedTrack } from "#test/calls/rtc.ts";
import { ScriptedCallServer, type ScriptedLink } from "#test/calls/scripted-call-server.ts";
import { seconds } from "#test/clock.ts";
import { makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";
import { callKeyholderOf, callServerJoinBlind, callServerRoomFor } from "./server-join.ts";

/** So many members of a group, whose calls go over a server from three people on. The first one's id sorts first. */
async function members(count: number) {
  const all = await phones(count, { registered: true, relay: { callServer: { from: 3, port: 0 } } });
  all.sort((a, b) => (idOf(a) < idOf(b) ? -1 : 1));
  const [first] = all as [Phone];
  first.relay.test.answer("/api/call/ticket", 404);
  first.relay.test.answer("/api/call/server", 200, { url: "wss://calls.velmura.invalid", token: "t" });
  const server = new ScriptedCallServer();
  const links = new Map<Phone, ScriptedLink>();
  const connect = (phone: Phone) => {
    phone.rtc.callServer = {
      enter(events) {
        const link = server.enter(events);
        links.set(phone, link);
        return link;
      },
    };
  };
  for (const phone of all) connect(phone);
  const gid = await makeGroup(first, all.slice(1));
  const join = async (phone: Phone) => {
    expect(await groupEngineOf(phone).join(gid)).toBe(true);
    await untilHeard(phone);
  };
  /** Whom each hears over the server, by their places: those whose frames it can open. */
  const heardThere = (...present: Phone[]) =>
    present.map((phone) =>
      present
        .flatMap((other, at) => {
          const own = links.get(phone);
          const theirs = links.get(other);
          const leg = groupEngineOf(phone).current?.legs.get(idOf(other));
          return own && leg?.onServer && leg.up && theirs?.isReadBy(own) ? at : [];
        })
        .join(""),
    );
  /** The phone's computer sleeps. The function that this gives wakes it up. */
  const sleep = (phone: Phone) => {
    const wakings = [links.get(phone)?.sleep(), phone.sleep()];
    return () => {
      for (const wake of wakings) wake?.();
    };
  };
  return { all, connect, gid, heardThere, join, links, server, sleep };
}

async function threeInCall() {
  const group = await members(3);
  const [a, b, c] = group.all as [Phone, Phone, Phone];
  await groupEngineOf(a).start(group.gid);
  await a.clock.settle();
  await group.join(b);
  await group.join(c);
  return { ...group, a, b, c };
}

test("whoever comes late or leaves, all who are there can open each other's frames, and nobody else can", {
  timeout: 90_000,
}, async () => {
  const { all, gid, heardThere, join, links } = await members(4);
  const [late, a, b, c] = all as [Phone, Phone, Phone, Phone];
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  expect(links.size).toBe(0);
  await join(c);
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
  expect(a.rtc.connections.every(({ state }) => state === "closed")).toBe(true);

  await groupEngineOf(a).setCamera(true);
  await groupEngineOf(b).live?.screen.startScreenShare();
  await a.clock.skip(seconds(2));
  // They will make the keys, and begin to count them anew.
  await join(late);
  expect(heardThere(late, a, b, c)).toEqual(["123", "023", "013", "012"]);
  expect([a, b, c].map((phone) => groupEngineOf(late).peerVideoOn(idOf(phone)))).toEqual([true, true, false]);

  const gone = links.get(late) as ScriptedLink;
  await groupEngineOf(late).leave();
  await a.clock.settle();
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
  expect([a, b, c].filter((phone) => links.get(phone)?.isReadBy(gone))).toEqual([]);

  // Who isn't in the call can't choose its key.
  const { cid = "" } = groupEngineOf(a);
  const key = { kind: "gkey", cid, gid, to: idOf(b), k: toBase64(new Uint8Array(32)), g: 1000 } as const;
  groupEngineOf(b).handleCtl(idOf(late), key);
  await a.clock.settle();
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
});

test("a member can neither silence another by taking their name on the server, nor hold on to the key", async () => {
  const { a, b, c, gid, heardThere, links } = await threeInCall();

  const { cid = "" } = groupEngineOf(a);
  const last = { k: toBase64(new Uint8Array(32)), g: Number.MAX_SAFE_INTEGER };
  for (const phone of [a, b])
    groupEngineOf(phone).handleCtl(idOf(c), { kind: "gkey", cid, gid, to: idOf(phone), ...last });
  const { identity = "", published } = links.get(b) ?? {};
  groupEngineOf(a).handleCtl(idOf(c), { kind: "gsrv_in", cid, gid, id: identity });
  await a.clock.settle();
  groupEngineOf(a).handleCtl(idOf(c), { kind: "gsrv_out", cid, gid });
  await a.clock.settle();
  expect(heardThere(a, b)).toEqual(["1", "0"]);
  expect(published?.get("audio")?.enabled).toBe(true);

  const gone = links.get(c) as ScriptedLink;
  await groupEngineOf(c).leave();
  await a.clock.settle();
  expect(heardThere(a, b)).toEqual(["1", "0"]);
  expect([a, b].filter((phone) => links.get(phone)?.isReadBy(gone))).toEqual([]);
});

test("whoever only listens on the server is shown, and once they are gone without a word the others have keys of their own", async () => {
  const { all, gid, heardThere, join, server } = await members(4);
  const [listener, b, c, late] = all as [Phone, Phone, Phone, Phone];
  await groupEngineOf(b).start(gid);
  await b.clock.settle();
  await join(c);
  const no = () => {};
  const seat = server.enter({
    onPeerIn: no,
    onPeerOut: no,
    onTrack: no,
    onTrackGone: no,
    onCut: no,
    onLost: no,
  });
  const { cid = "" } = groupEngineOf(b);
  for (const phone of [b, c])
    groupEngineOf(phone).handleCtl(idOf(listener), { kind: "gsrv_in", cid, gid, id: seat.identity });
  await untilHeard(b);
  const isShown = (phone: Phone) => groupEngineOf(phone).current?.legs.has(idOf(listener));
  expect([b, c].map(isShown)).toEqual([true, true]);

  await seat.close();
  await b.clock.skip(seconds(40));
  expect([b, c].map(isShown)).toEqual([false, false]);
  await join(late);
  expect(heardThere(b, c, late)).toEqual(["12", "02", "01"]);
});

test("whoever has gone without a word before the others came to the server doesn't keep them from hearing each other", async () => {
  const { all, gid, heardThere, join } = await members(4);
  const [gone, b, c] = all as [Phone, Phone, Phone];
  await groupEngineOf(b).start(gid);
  await b.clock.settle();
  await join(c);
  const { cid = "" } = groupEngineOf(b);
  for (const phone of [b, c])
    groupEngineOf(phone).handleCtl(idOf(gone), { kind: "gsrv_in", cid, gid, id: "gone" });
  await b.clock.skip(seconds(40));
  expect(heardThere(b, c)).toEqual(["1", "0"]);
});

test("a member who loses the server is heard directly, and so is everybody once it is gone for all, with the screen that is shared", async () => {
  const { a, b, c, heardThere, links, server } = await threeInCall();
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
  await groupEngineOf(c).live?.screen.startScreenShare();

  b.rtc.callServer = undefined;
  links.get(b)?.lose();
  await a.clock.skip(seconds(3));
  await untilHeard(a);
  expect(heardThere(a, b, c)).toEqual(["2", "", "0"]);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);

  server.goDown();
  await a.clock.skip(seconds(3));
  await untilHeard(a);
  expect(heardThere(a, b, c)).toEqual(["", "", ""]);
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  await a.clock.skip(seconds(60));
  expect(heardBy(a, b, c)).toEqual(["12", "02", "01"]);
  expect([a, b].map((phone) => groupEngineOf(phone).peerVideoOn(idOf(c)))).toEqual([true, true]);
});

test("a call goes on after the server was restarted, also when who makes the keys has gone meanwhile without a word", async () => {
  const { a, b, c, heardThere, server } = await threeInCall();
  server.restart();
  await a.kill();
  await b.clock.skip(seconds(40));
  expect(heardThere(b, c)).toEqual(["1", "0"]);
});

test("a call that went on directly while the relay was away is back on the server soon after it", async () => {
  const { a, b, c, all, heardThere, server } = await threeInCall();
  server.goDown();
  await a.clock.skip(seconds(5));
  for (const { wire } of all) wire.cut();
  await a.clock.skip(seconds(5));
  expect(heardThere(a, b, c)).toEqual(["", "", ""]);
  server.isUp = true;
  for (const { wire } of all) wire.mend();
  await a.clock.skip(seconds(30));
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
});

test("a bad and a dead line to the server are told of, and everybody is heard again once it is back", async () => {
  const { a, b, c, heardThere, links } = await threeInCall();
  const told = () => [groupEngineOf(a).current?.ownNet, groupEngineOf(b).shown?.banner?.net];
  const line = links.get(a) as ScriptedLink;
  const slow = [{ type: "remote-inbound-rtp", kind: "audio", roundTripTime: 0.9 }];
  line.reports = [b, c].map((phone) => [links.get(phone)?.identity ?? "", slow]);
  await a.clock.skip(seconds(6));
  expect(told()).toEqual(["poor", "poor"]);

  line.events.onCut(true);
  await a.clock.settle();
  expect(told()).toEqual(["reconnecting", "reconnecting"]);
  line.reports = [];
  line.events.onCut(false);
  await a.clock.skip(seconds(6));
  expect(told()).toEqual(["good", undefined]);
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
});

test.each(["makes the keys", "has them from another"])(
  "whoever %s and sleeps until the others take them for gone hears everybody again, and is heard and shown as before",
  async (who) => {
    const { a, b, c, heardThere, sleep } = await threeInCall();
    const sleeper = who === "makes the keys" ? a : c;
    await groupEngineOf(sleeper).setCamera(true);
    groupEngineOf(sleeper).live?.devices.toggleMute();
    const recording = groupEngineOf(sleeper).live?.recording;
    recording?.requestGroupRecording({ start: () => recording.setGroupRecording(true), stop() {} });
    await a.clock.settle();
    for (const phone of [a, b, c]) groupEngineOf(phone).live?.recording.respondGroupRecording(true);
    await a.clock.settle();
    const shown = () => {
      const { mutedPeers, recorder } = groupEngineOf(b).current ?? {};
      const id = idOf(sleeper);
      return [groupEngineOf(b).peerVideoOn(id), mutedPeers?.has(id), recorder === id];
    };
    expect(shown()).toEqual([true, true, true]);
    const wake = sleep(sleeper);
    await a.clock.skip(seconds(45));
    expect(shown()).toEqual([false, false, false]);
    wake();
    await a.clock.skip(seconds(30));
    expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
    expect(shown()).toEqual([true, true, true]);
    // Earlier versions take a key only if its number is higher than that of the last one.
    const numbers = b.log.flatMap((line) => /call_key.*"gen":(\d+)/.exec(line)?.[1] ?? []).map(Number);
    expect(numbers).toEqual([...new Set(numbers)].sort((one, other) => one - other));
  },
);

test("whoever loses the server is heard there again at once, also while the relay doesn't let them in to read", async () => {
  const { a, b, c, heardThere, links } = await threeInCall();
  for (let tries = 0; tries < 3; tries++) a.relay.test.refuseNextJoin("busy");
  a.relay.test.close(idOf(a));
  links.get(a)?.lose();
  await a.clock.skip(seconds(5));
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
});

test("a call that has gone on at the user's other device stays there when the first one wakes up", async () => {
  const { all, connect, gid, heardThere, join, sleep } = await members(3);
  const [a, b, c] = all as [Phone, Phone, Phone];
  const tablet = await c.another();
  connect(tablet);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  await join(c);
  const wake = sleep(c);
  await a.clock.skip(seconds(45));
  await join(tablet);
  expect(heardThere(a, b, tablet)).toEqual(["12", "02", "01"]);
  // The relay has closed the old line meanwhile, so a new one is there at once.
  c.wire.mend();
  wake();
  await a.clock.skip(seconds(30));
  expect([groupEngineOf(c).phase, heardThere(a, b, tablet)]).toEqual(["idle", ["12", "02", "01"]]);
});

test("a bad line is told of while the keys of the server are still on their way over it", async () => {
  const { all, gid, join, links, server } = await members(3);
  const [a, b, c] = all as [Phone, Phone, Phone];
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  a.rtc.callServer = {
    enter(events) {
      const link = server.enter(events);
      link.publishMic = () => new Promise(() => {});
      links.set(a, link);
      return link;
    },
  };
  await join(c);
  for (const { reports } of a.rtc.connections)
    reports.push({ type: "remote-inbound-rtp", kind: "audio", fractionLost: 0.1 });
  const path = [{ type: "candidate-pair", nominated: true, currentRoundTripTime: 0.1 }];
  (links.get(a) as ScriptedLink).reports = [b, c].map((phone) => [links.get(phone)?.identity ?? "", path]);
  await a.clock.skip(seconds(6));
  expect(groupEngineOf(a).current?.ownNet).toBe("poor");
});

test("a microphone that is unplugged is replaced on the server too", async () => {
  const { a, links } = await threeInCall();
  const first = links.get(a)?.microphone as ScriptedTrack;
  first.end();
  await a.clock.settle();
  const second = links.get(a)?.microphone as ScriptedTrack;
  expect([first.isLive, second.isLive]).toEqual([false, true]);
});

test("who blocks somebody in a call over the server goes on directly with the others", async () => {
  const { all, gid, heardThere, join } = await members(4);
  // The one who makes the keys, and the one who would be without them.
  const [a, b, c, absent] = all as [Phone, Phone, Phone, Phone];
  await c.app.blocks.setBlocked(idOf(absent), true);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  await join(c);
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
  await c.app.blocks.setBlocked(idOf(a), true);
  await a.clock.skip(seconds(20));
  expect([heardThere(a, b, c), heardBy(a, b, c)]).toEqual([
    ["1", "0", ""],
    ["1", "02", "1"],
  ]);
});

test("who has blocked somebody that isn't in the call stays on the server when another member comes back to it", async () => {
  const { all, gid, heardThere, join } = await members(4);
  const [a, b, c, absent] = all as [Phone, Phone, Phone, Phone];
  await c.app.blocks.setBlocked(idOf(absent), true);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  await join(c);
  await b.kill();
  await b.start();
  await join(b);
  await a.clock.skip(seconds(20));
  expect(heardThere(a, b, c)).toEqual(["12", "02", "01"]);
});

test("who has blocked a member stays on the server while the letters of somebody who joins are late, and leaves it when the member comes", async () => {
  const { all, gid, heardThere, join } = await members(5);
  const [a, b, c, late, blocked] = all as [Phone, Phone, Phone, Phone, Phone];
  await c.app.blocks.setBlocked(idOf(blocked), true);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  await join(c);
  const release = a.relay.test.hold(idOf(c));
  await join(late);
  await a.clock.skip(seconds(12));
  await release();
  await untilHeard(a);
  expect(heardThere(a, b, c, late)).toEqual(["123", "023", "013", "012"]);
  await join(blocked);
  await a.clock.skip(seconds(20));
  expect([heardThere(a, b, c, late, blocked), heardBy(c, a, b, late, blocked)[0]]).toEqual([
    ["134", "034", "", "014", "013"],
    "123",
  ]);
});

test("a member who has lost the server for a while hears everybody again once somebody brings them back", {
  timeout: 90_000,
}, async () => {
  const { all, gid, heardThere, join, links } = await members(4);
  const [a, b, c, late] = all as [Phone, Phone, Phone, Phone];
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await join(b);
  await join(c);
  const { callServer } = b.rtc;
  b.rtc.callServer = undefined;
  links.get(b)?.lose();
  await a.clock.skip(seconds(40));
  b.rtc.callServer = callServer;
  await join(late);
  await a.clock.skip(seconds(60));
  expect(heardThere(a, b, c, late)).toEqual(["123", "023", "013", "012"]);
});

const mint = "https://calls.example/mint";
const url = "wss://calls.example";
test.each([
  ["the mint is the server's own", { mint, url, ticket: "t1.x" }, "ticket"],
  ["it is another host's", { mint: "https://other.example/mint", url, ticket: "t1.x" }, "legacy"],
  ["it is asked in the clear", { mint: "http://calls.example/mint", url, ticket: "t1.x" }, "legacy"],
  ["there is no ticket", undefined, "legacy"],
])("the relay learns the room only where it has to: %s", async (_, offered, path) => {
  const paths: string[] = [];
  const join = await callServerJoinBlind("room", {
    ticketFetch: async () => offered,
    mint: async () => ({ token: "minted" }),
    legacyJoin: async () => ({ url, token: "legacy" }),
    pathNote: (taken) => paths.push(taken),
  });
  expect(paths).toEqual([path]);
  expect(join).toEqual({ url, token: path === "ticket" ? "minted" : "legacy" });
});

test("everybody finds the same room and keyholder, as other devices do", () => {
  expect(callServerRoomFor("call")).toMatch(/^[0-9a-f]{32}$/);
  expect(callServerRoomFor("call")).not.toBe(callServerRoomFor("call2"));
  expect([callKeyholderOf([]), callKeyholderOf(["b", "a", "B"])]).toEqual([undefined, "B"]);
});
