/*
 * Checks how connections and look-ups behave when the network changes, an address stays silent or
 * a name leads nowhere. Real servers listen on the loopback address, while the clock, the
 * computer's own addresses and the name servers' answers are set by each test. Time passes only by
 * skipping, so cached answers don't grow old by themselves.
 */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { WebSocketServer } from "ws";
import { minutes, seconds, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { nameServers, ownAddresses } from "#test/network.ts";
import { Desktop } from "../desktop/desktop.ts";
import { NodeFiles } from "../files/files.ts";
import { NodeHttp } from "./http.ts";
import { Names } from "./names.ts";
import { NodeNet } from "./net.ts";

async function machineNet(clock: TestClock) {
  const files = new NodeFiles(await emptyFolder());
  const net = new NodeNet(clock, {}, files, Desktop.within(files.root).machine);
  onTestFinished(() => net.stop());
  return { files, net };
}

test("another network ends what was connected by an address that is gone, and what no longer answers", async () => {
  const own = ownAddresses();
  own.change("127.0.0.1");
  const server = createServer().listen(0, "127.0.0.1");
  // Pings are answered by hand, so that the other side can fall silent while its connection stays
  // open.
  const sockets = new WebSocketServer({ server, autoPong: false });
  let answers = true;
  sockets.on("connection", (socket) => socket.on("ping", () => answers && socket.pong()));
  const clock = new TestClock();
  const { files, net } = await machineNet(clock);
  const http = new NodeHttp({ clock, files, net });
  onTestFinished(async () => {
    await http.close();
    sockets.close();
    server.close();
  });
  const told: string[] = [];
  void net.follow(() => void told.push("another network"), new AbortController().signal);
  const open = async () => {
    const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
    const socket = await http.webSocket({ url, limits: { silence: minutes(1) }, onMessage() {} });
    socket.closed().then(() => told.push("ended"));
  };
  // Empties the list as it returns it, so each expectation sees only what its own change brought
  // about.
  const toldAfter = async (...addresses: string[]) => {
    own.change(...addresses);
    await clock.skip(seconds(10));
    return told.splice(0);
  };
  await open();
  expect(await toldAfter("127.0.0.1")).toEqual([]);
  own.missForAMoment();
  expect(await toldAfter("127.0.0.1"), "as with Wi-Fi from room to room").toEqual([]);
  expect(await toldAfter("127.0.0.1", "192.0.2.7"), "as with a VPN").toEqual(["another network"]);
  expect(await toldAfter("::ffff:127.0.0.1", "192.0.2.7"), "in another form").toEqual(["another network"]);
  expect(await toldAfter("fe80::1"), "as without Wi-Fi").toEqual(["another network"]);
  // The order matters: followers are told only after the lost sockets have closed, so they can
  // connect again at once.
  expect(await toldAfter("192.0.2.7")).toEqual(["ended", "another network"]);
  await toldAfter("127.0.0.1");
  await open();
  answers = false;
  // Here the connection keeps its address, so the news comes first, and the missing pong ends it
  // within ten seconds, long before its minute of silence is over.
  expect(await toldAfter("127.0.0.1", "192.0.2.8")).toEqual(["another network", "ended"]);
});

test("all who wait for a name share one question, and an address that stays silent is tried last", async () => {
  const asked = nameServers();
  const [six, four] = [
    { address: "2001:db8::1", family: 6 },
    { address: "192.0.2.1", family: 4 },
  ];
  const clock = new TestClock();
  const names = new Names(clock);
  // A failed question is dropped, so the next one asks anew: one failure and one shared answer
  // make two calls.
  asked.mockRejectedValueOnce(new Error("no network yet"));
  await expect(names.find("relay.example")).rejects.toThrow("no network yet");
  asked.mockResolvedValue([six, four]);
  const found = await Promise.all([names.find("relay.example"), names.find("relay.example")]);
  expect(found).toEqual([
    [six, four],
    [six, four],
  ]);
  names.noteSilent(six.address);
  // Sorted by place in the silent list: four isn't in it and gets -1, six gets 0 and comes last.
  expect(await names.find("relay.example")).toEqual([four, six]);
  expect(asked).toHaveBeenCalledTimes(2);
  // At exactly one minute the answer no longer counts, which makes the third call. What was silent
  // is still remembered, until forgetting brings the fourth.
  await clock.skip(minutes(1));
  expect(await names.find("relay.example")).toEqual([four, six]);
  names.forget();
  expect(await names.find("relay.example")).toEqual([six, four]);
  expect(asked).toHaveBeenCalledTimes(4);
});

test("a name is looked up anew once nobody was reached there, as after the login page of a hotel", async () => {
  const asked = nameServers();
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { net } = await machineNet(new TestClock());
  const to = { address: "relay.example", port: (server.address() as AddressInfo).port };
  asked.mockResolvedValue([{ address: "::1", family: 6 }]);
  await expect(net.connect(to)).rejects.toThrow();
  asked.mockResolvedValue([{ address: "127.0.0.1", family: 4 }]);
  expect((await net.connect(to)).remoteAddress).toBe("127.0.0.1");

  const lookedUp = { address: "127.0.0.1", port: 1, serverName: to.address };
  await expect(net.connect(lookedUp)).rejects.toThrow();
  const moved = [{ address: "192.0.2.1", family: 4 }];
  asked.mockResolvedValue(moved);
  expect(await net.lookUp(to.address)).toEqual(moved);
});
