/*
 * Checks the pairing code and the address filter on plain values, then runs whole syncs between
 * simulated phones. The phone that listens yields a code, and the port parsed out of it is probed
 * with real sockets on 127.0.0.1. Those syncs have to end in the expected state and also leave
 * that port closed.
 */
import { connect } from "node:net";
import { expect, test } from "vitest";
import { b64u } from "#crypto/primitives/encoding.ts";
import { type Phone, phones } from "#test/phone.ts";
import { inOneNetwork } from "#test/servers/home-network.ts";
import { isPrivateIPv4, LanSyncOffer } from "./local-network.ts";

const code = b64u(new Uint8Array(16));

test.each([
  [`velmura-sync:1:192.168.1.20,10.0.0.5:40123:${code}`, ["192.168.1.20", "10.0.0.5"]],
  [`velmura-sync:1:10.1.2.3,999.1.1.1:1:${code}`, ["10.1.2.3"]],
  [`velmura-sync:1:fe80::1,192.168.0.4:1:${code}`, undefined],
  [`velmura-sync:1:10.0.0.1:0:${code}`, undefined],
  [`velmura-sync:1:10.0.0.1:65536:${code}`, undefined],
  [`velmura-sync:1:10.0.0.1:1:${b64u(new Uint8Array(15))}`, undefined],
  [`velmura-sync:2:10.0.0.1:1:${code}`, undefined],
])("the code %s leads to %s", (text, hosts) => {
  const offer = LanSyncOffer.parse(text);
  expect(offer?.hosts).toEqual(hosts);
  if (hosts?.length === 2) expect(offer?.encode()).toBe(text);
});

test("only addresses of a network at home count", () => {
  const own = ["10.0.0.1", "172.16.0.1", "172.31.255.255", "192.168.0.4"];
  const others = ["172.32.0.1", "192.169.0.1", "11.0.0.1", "10.0.0", "fe80::1"];
  expect([...own, ...others].filter(isPrivateIPv4)).toEqual(own);
});

const syncOf = ({ app }: Phone) => app.linking.sync;

test("neither noise nor another account gets through the port, and the right device still does", async () => {
  const [a, other] = await phones(2, { registered: true });
  const tablet = await a.another();
  inOneNetwork(a, tablet, other);
  const shown = (await syncOf(a).startLanSyncListen()) ?? "";
  const port = LanSyncOffer.parse(shown)?.port ?? 0;
  const noise = [
    Uint8Array.of(0, 0, 0, 28),
    new TextEncoder().encode("GET / HTTP/1.1\r\n\r\n"),
    new Uint8Array(99),
    // They say nothing, and stay.
    ...Array<Uint8Array>(20).fill(new Uint8Array()),
  ];
  for (const bytes of noise) {
    const stranger = connect(port, "127.0.0.1");
    // Without a listener, Node throws a socket's error event, and a connection reset by the server
    // would fail the test.
    stranger.on("error", () => {});
    stranger.write(bytes);
  }
  await a.clock.settle();
  await syncOf(other).startLanSyncScan(shown);
  expect(syncOf(other).deviceSync?.error).toContain("not this identity, or the code was wrong");
  await syncOf(other).startLanSyncScan("velmura-invite:x");
  expect(syncOf(other).deviceSync?.error).toBe("That is not a Velmura sync code.");

  // The same code works after the failed attempt of the other account, so a refused connection
  // must not end the listening.
  await syncOf(tablet).startLanSyncScan(shown);
  await a.clock.settle();
  expect([a, tablet].map((phone) => syncOf(phone).deviceSync?.stage)).toEqual(["done", "done"]);
  expect(await refuses(port)).toBe(true);
});

test("a code that nobody scans, or that is taken back, leaves no port open", async () => {
  const [a] = await phones(1, { registered: true });
  expect(await syncOf(a).startLanSyncListen()).toBeUndefined();
  expect(syncOf(a).deviceSync?.error).toBe("This device is not on a Wi-Fi or local network.");
  inOneNetwork(a);
  const ends: [() => Promise<unknown>, string][] = [
    [() => a.clock.skip(300_000), "No device connected. Show the code again to try once more."],
    [() => syncOf(a).cancelSync(), "Stopped."],
    [() => a.app.hangUp(), "Stopped."],
  ];
  // Each round needs the run before it to be over, since listening gives no code while a sync is
  // busy.
  for (const [end, error] of ends) {
    const { port = 0 } = LanSyncOffer.parse((await syncOf(a).startLanSyncListen()) ?? "") ?? {};
    // This probe connects and leaves without a word, and the listening has to outlast it.
    expect(await refuses(port)).toBe(false);
    await end();
    expect([syncOf(a).deviceSync?.error, await refuses(port)]).toEqual([error, true]);
  }
});

function refuses(port: number): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(port, "127.0.0.1", () => {
      socket.destroy();
      resolve(false);
    });
    socket.on("error", () => resolve(true));
  });
}
