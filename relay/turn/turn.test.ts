/*
 * Plays callers against a relay's TURN server over real UDP sockets on loopback. A test gets a
 * user name and credential from the relay over HTTP, hands them to a client that speaks STUN from
 * a socket of its own, and reads error codes and relayed packets from what comes back. Time moves
 * by a test clock, so lifetimes are skipped instead of waited for. Answers aren't matched to
 * requests: the next packet on a socket is taken for the answer, so each exchange has to end
 * before the next one starts. The last tests leave the sockets aside and check which address
 * callers are sent to and which peers may be forwarded to.
 */
import { createSocket } from "node:dgram";
import { on, once } from "node:events";
import { expect, onTestFinished, test } from "vitest";
import { minutes, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { nameServers } from "#test/network.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { relayAlone, startRelay } from "#test/relay.ts";
import { signingKey } from "./credentials.ts";
import { mayForward } from "./peer-rules.ts";
import {
  type Attributes,
  classes,
  type Endpoint,
  framed,
  methods,
  readChannelData,
  readEndpoint,
  StunMessage,
  uint32,
  writeEndpoint,
  writeStun,
} from "./stun.ts";

interface Server {
  urls: string[];
  username: string;
  credential: string;
}

async function serverFor(device: PlainDevice): Promise<Server> {
  return (await device.call("GET /api/turn")).body.servers[0];
}

/**
 * Port 0 lets the system choose a free port. The message iterator is made as soon as the socket
 * listens, so packets that arrive before anybody calls next are queued in order. Where nothing
 * arrives, next waits until the test times out.
 */
async function udpSocket(address = "127.0.0.1") {
  const socket = createSocket("udp4");
  onTestFinished(() => void socket.close());
  await once(socket.bind(0, address), "listening");
  const packets = on(socket, "message");
  const next = async (): Promise<Buffer> => (await packets.next()).value[0];
  return { socket, next, endpoint: { address, port: socket.address().port } };
}

async function clientOf({ urls, username, credential }: Server, from?: string) {
  const { socket, next, endpoint } = await udpSocket(from);
  const send = (bytes: Buffer) => socket.send(bytes, Number(/:(\d+)\?/.exec(`${urls}`)?.[1]), "127.0.0.1");
  const exchange = async (bytes: Buffer) => {
    send(bytes);
    return StunMessage.read(await next());
  };
  /** As a browser asks: first without credentials, to learn the nonce. */
  const ask = async (method: number, attributes: Attributes = {}) => {
    // The unsigned request is expected to be refused with an answer that carries the nonce. The
    // signed one repeats the same attributes and adds the user name and that nonce.
    const nonce = (await exchange(writeStun(method, attributes)))?.get("nonce") ?? Buffer.alloc(0);
    const signed = { ...attributes, username: Buffer.from(username), nonce };
    const request = writeStun(method, signed, { key: signingKey(username, credential) });
    const answer = await exchange(request);
    return { request, answer, error: errorOf(answer) };
  };
  const allocate = async () => {
    // The protocol number sits in the first of the four bytes: 17, which is UDP, becomes
    // 0x11000000.
    const asked = await ask(methods.allocate, { transport: uint32(17 << 24) });
    return { ...asked, relayed: readEndpoint(asked.answer?.get("relayedAddress")) as Endpoint };
  };
  const permit = (peer: Endpoint) => ask(methods.createPermission, { peerAddress: writeEndpoint(peer) });
  // An indication gets no answer, so there is nothing to await. Whether it was forwarded shows
  // only at the receiving socket.
  const sendTo = (peer: Endpoint, text: string) => {
    const attributes = { peerAddress: writeEndpoint(peer), data: Buffer.from(text) };
    send(writeStun(methods.send | classes.indication, attributes));
  };
  return { endpoint, send, next, exchange, ask, allocate, permit, sendTo };
}

/**
 * STUN splits the code over two bytes, the hundreds and the rest: 4 and 38 give 438. Without an
 * error code the result is undefined, which the tests take for success.
 */
function errorOf(answer: StunMessage | undefined): number | undefined {
  const code = answer?.get("errorCode");
  return code && code.readUInt8(2) * 100 + code.readUInt8(3);
}

test("credentials are for accounts only, within a budget, and don't name the account", async () => {
  const { device } = await relayAlone({ turnCredentialsPerMinute: 1 });
  expect((await device().call("GET /api/turn")).status).toBe(401);
  const anna = await device().signUp();
  const { body } = await anna.call("GET /api/turn");
  const urls = [expect.stringMatching(/^turn:127\.0\.0\.1:\d+\?transport=udp$/)];
  expect(body).toMatchObject({ ttl: 3600, servers: [{ urls }] });
  expect(JSON.stringify(body)).not.toContain(anna.account.id.slice(0, 8));
  // The budget is counted for each account, and anna's single request for this minute was the one
  // above.
  expect((await anna.call("GET /api/turn")).status).toBe(429);
});

test("packets pass between two allocations once both allow it, and to no other port of the machine", async () => {
  const server = await serverFor(await (await relayAlone()).device().signUp());
  const a = await clientOf(server);
  const b = await clientOf(server);
  // An ordinary socket that has no allocation, in the place of some other service on the machine.
  // What it receives tells whether the relay let anything through.
  const service = await udpSocket();
  const seen = await a.exchange(writeStun(methods.binding, {}));
  expect(readEndpoint(seen?.get("mappedAddress"))).toEqual(a.endpoint);
  const { relayed: atA } = await a.allocate();
  const { relayed: atB } = await b.allocate();

  // So far only one side agrees. A TURN permission covers an address whatever the port, so this
  // one doesn't by itself keep packets from other ports there.
  await a.permit(atB);
  a.sendTo(atB, "before b allows it");
  a.sendTo(service.endpoint, "through the firewall");
  expect((await a.permit({ address: "127.0.0.2", port: 53 })).error).toBe(403);
  // The channel number fills the upper two of four bytes, 0x40010000. Binding a channel also
  // permits its peer, so b needs no permission of its own, and what a sends now arrives as channel
  // data.
  await b.ask(methods.channelBind, { channel: uint32(0x4001 << 16), peerAddress: writeEndpoint(atA) });
  a.sendTo(atB, "hello");
  expect(readChannelData(await b.next())).toEqual({ channel: 0x4001, data: Buffer.from("hello") });
  // The other way round, a has bound no channel, so the same data reaches it as an indication that
  // names the peer.
  b.send(framed(0x4001, Buffer.from("hello again")));
  const heard = StunMessage.read(await a.next());
  expect([readEndpoint(heard?.get("peerAddress")), `${heard?.get("data")}`]).toEqual([atB, "hello again"]);

  a.sendTo(service.endpoint, "once more");
  // The wait for these answers gives the server time to handle the packet sent just before. If
  // either packet for the service had been forwarded, it would be queued ahead of the one that the
  // service now sends to itself.
  await a.permit(atB);
  service.socket.send("nothing before this", service.endpoint.port, "127.0.0.1");
  expect(`${await service.next()}`).toBe("nothing before this");
});

test("a wrong, replayed or expired credential opens nothing, while a call outlasts its own", async () => {
  const { device, clock } = await relayAlone();
  const server = await serverFor(await device().signUp());
  // The user name changes but the credential is still the one made for the old name, so they no
  // longer belong together.
  const forged = { ...server, username: server.username.replace(/^\d/, "9") };
  expect((await (await clientOf(forged)).allocate()).error).toBe(401);

  const caller = await clientOf(server);
  const { request, relayed } = await caller.allocate();
  // The same bytes from the same socket count as a repeat and get the same relayed address. From
  // another socket they meet 438, the code for a stale nonce.
  expect(readEndpoint((await caller.exchange(request))?.get("relayedAddress"))).toEqual(relayed);
  expect(errorOf(await (await clientOf(server)).exchange(request))).toBe(438);

  // Eight steps of 9 minutes make 72, past the 60 that the credential lasts. Each step stays below
  // the 10 minutes after which an allocation that isn't refreshed ends. So the old call goes on,
  // while the same credential can't start a new one.
  for (let refreshes = 0; refreshes < 8; refreshes++) {
    await clock.skip(minutes(9));
    expect((await caller.ask(methods.refresh)).error).toBeUndefined();
  }
  expect((await (await clientOf(server)).allocate()).error).toBe(401);
});

test("allocations are bounded for each account and in all, and end when they are given back or forgotten", async () => {
  const { device, clock } = await relayAlone({ turnAllocationsEach: 1, turnAllocations: 2 });
  const anna = await device().signUp();
  const ben = await device().signUp();
  const cleo = await device().signUp();
  const refusalOf = async (who: PlainDevice) =>
    (await (await clientOf(await serverFor(who))).allocate()).error;
  const first = await clientOf(await serverFor(anna));
  await first.allocate();
  await clock.skip(1000);
  // The three ask in this order, which matters. Anna already has the one that an account may have:
  // 486. Ben takes the second and last place. Cleo is within her own bound but finds no place
  // left: 508.
  expect([await refusalOf(anna), await refusalOf(ben), await refusalOf(cleo)]).toEqual([486, undefined, 508]);
  // A lifetime of zero gives the allocation back at once, and cleo takes the place.
  await first.ask(methods.refresh, { lifetime: uint32(0) });
  expect(await refusalOf(cleo)).toBeUndefined();
  // Ben may have one only, so his second success shows that his first has run out.
  await clock.skip(minutes(10));
  expect(await refusalOf(ben)).toBeUndefined();
});

test("whoever has taken all allocations, with many accounts, gives way to callers from elsewhere", async () => {
  const { device } = await relayAlone({ turnAllocationsEach: 1, turnAllocations: 3 });
  // Each comes with a new account, so the bound for one account is never what refuses them here.
  const come = async (from?: string) => {
    const client = await clientOf(await serverFor(await device().signUp()), from);
    return { ...client, refusal: (await client.allocate()).error };
  };
  const crowd = [await come(), await come(), await come()];
  const friend = await come("127.0.0.2");
  // The friend from another address is let in though all three places are taken. After that the
  // crowd's address has two and the friend's has one, and one more from the crowd's gets 508.
  expect([friend.refusal, (await come()).refusal]).toEqual([undefined, 508]);
  const stay = [];
  for (const client of [...crowd, friend]) stay.push((await client.ask(methods.refresh)).error);
  // The newest of the crowd paid for the friend's place: 437 says that its socket has no
  // allocation any more.
  expect(stay).toEqual([undefined, undefined, 437, undefined]);
});

test("neighbours behind one address keep their places, and get some, when another there has taken the rest", async () => {
  const { device } = await relayAlone({ turnAllocationsEach: 3, turnAllocations: 4 });
  const eve = await serverFor(await device().signUp());
  const crowd = [await clientOf(eve), await clientOf(eve), await clientOf(eve)];
  for (const client of crowd) await client.allocate();
  const others = [];
  // Eve has three of the four places. The first neighbour takes the free one, and the next two
  // callers each cost eve one, down to her oldest. The neighbours, who have one each, lose
  // nothing.
  for (const from of ["127.0.0.1", "127.0.0.1", "127.0.0.2"]) {
    const client = await clientOf(await serverFor(await device().signUp()), from);
    expect((await client.allocate()).error).toBeUndefined();
    others.push(client);
  }
  const stay = [];
  for (const client of [...crowd, ...others]) stay.push((await client.ask(methods.refresh)).error);
  expect(stay).toEqual([undefined, 437, 437, undefined, undefined, undefined]);
});

test("packets that are cut short or damaged don't upset the server", async () => {
  const client = await clientOf(await serverFor(await (await relayAlone()).device().signUp()));
  const { relayed } = await client.allocate();
  await client.permit(relayed);
  // The address is permitted and the packet well formed, but node:dgram throws when asked to send
  // to port 0.
  const attributes = { peerAddress: writeEndpoint({ ...relayed, port: 0 }), data: Buffer.from("x") };
  const whole = writeStun(methods.send | classes.indication, attributes);
  // Each round sends the packet cut to its first bytes, from none up to all but one, and a
  // full-length copy with one byte set to 0x7f. The copy is needed because fill writes in place
  // and would damage the packet for the rounds after it.
  for (let at = 0; at < whole.length; at++) {
    client.send(whole.subarray(0, at));
    client.send(Buffer.from(whole).fill(0x7f, at, at + 1));
  }
  expect((await client.ask(methods.refresh)).error).toBeUndefined();
});

test("credentials outlive a restart of the relay", async () => {
  const folder = await emptyFolder();
  const before = await startRelay({ folder });
  const device = await new PlainDevice(before.url).signUp();
  const held = await serverFor(device);
  await before.stop();
  device.relay = (await startRelay({ folder })).url;
  const { urls } = await serverFor(device);
  // The old user name and credential go with the new URLs, as the port may differ after the
  // restart. They still work because the secret is kept in the folder that both relays share.
  expect((await (await clientOf({ ...held, urls })).allocate()).error).toBeUndefined();
});

test("callers are sent to the server that the settings name, and never to one that they can't reach", async () => {
  const answerOf = async (options: object, headers = {}) => {
    const relay = await startRelay({ folder: await emptyFolder(), ...options });
    return (await new PlainDevice(relay.url).signUp()).call("GET /api/turn", undefined, headers);
  };
  const proxied = { "x-forwarded-for": "203.0.113.9" };
  const turnService = { urls: ["turns:turn.example.org:443"], secret: "s" };
  expect((await answerOf({ turnService }, proxied)).body.servers[0].urls).toEqual(turnService.urls);
  expect((await answerOf({}, proxied)).status).toBe(503);
  // This call has no proxy header, so the refusal means that the relay has no TURN server at all
  // for this address. The start goes on after that failure, and the empty log keeps the message
  // out of the test's output.
  expect((await answerOf({ turnAddress: "::1", log: () => {} })).status).toBe(503);
});

test("callers are sent where the relay's name leads by now, also when it started without a network", async () => {
  const asked = nameServers();
  asked.mockRejectedValue(new Error("no network yet"));
  const clock = new TestClock();
  const folder = await emptyFolder();
  const relay = await startRelay({ clock, folder, turnAddress: "home.example.org", log() {} });
  const anna = await new PlainDevice(relay.url).signUp();
  // Without addresses the lookup goes on failing. One minute is the time between two lookups, so
  // each call lets the relay look once more. A refused request has no servers in its body and
  // gives undefined.
  const sentTo = async (...addresses: string[]) => {
    if (addresses.length > 0) asked.mockResolvedValue(addresses.map((address) => ({ address, family: 4 })));
    await clock.skip(minutes(1));
    const { body } = await anna.call("GET /api/turn");
    return /\d+\.\d+\.\d+\.\d+/.exec(String(body.servers?.[0].urls))?.[0];
  };
  expect(await sentTo()).toBeUndefined();
  expect(await sentTo("192.0.2.7")).toBe("192.0.2.7");
  // The address in use is still among those found, so the server stays as it is. Only when it is
  // gone from the answer, as in the next line, does another one take over.
  expect(await sentTo("192.0.2.8", "192.0.2.7"), "one of two, in any order").toBe("192.0.2.7");
  expect(await sentTo("192.0.2.8")).toBe("192.0.2.8");
});

const outside = "203.0.113.9";
const inside = "192.168.1.9";

test.each([
  ["198.51.100.4", "203.0.113.7", outside, true],
  ["10.0.0.5", "203.0.113.7", inside, false],
  ["198.51.100.1", "203.0.113.7", outside, false],
  ["224.0.0.251", "203.0.113.7", outside, false],
  ["192.168.1.20", "192.168.1.2", inside, true],
  ["192.168.1.20", "192.168.1.2", outside, false],
  ["169.254.169.254", "192.168.1.2", inside, false],
  ["127.0.0.53", "192.168.1.2", inside, false],
  ["0.0.0.0", "192.168.1.2", inside, false],
  ["192.168.1.20", "127.0.0.1", "127.0.0.1", false],
])("forwarding to %s by a server at %s for a client at %s: %s", (peer, own, client, allowed) => {
  expect(mayForward(peer, { own, client, machine: ["127.0.0.1", "198.51.100.1"] })).toBe(allowed);
});
