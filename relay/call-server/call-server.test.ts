/*
 * Follows callers from ticket to token to socket, and checks at each step who is let in and what
 * they are told. Most tests drive a relay from outside, with a test clock where lifetimes or
 * repeated looks matter. The helper for guests speaks LiveKit's signalling by hand and gathers
 * what it hears, so that tests can poll it. The last test needs no relay: it feeds handmade
 * packets straight into a video lane.
 */
import {
  AddTrackRequest,
  MuteTrackRequest,
  type ParticipantInfo,
  ParticipantInfo_State,
  SignalRequest,
  SignalResponse,
  TrackType,
} from "@livekit/protocol";
import { expect, test } from "vitest";
import { RtpHeader, RtpPacket } from "werift";
import { WebSocket } from "ws";
import { minutes, seconds, TestClock } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PlainDevice } from "#test/plain/plain-device.ts";
import { startRelay } from "#test/relay.ts";
import { serve } from "#test/servers/server.ts";
import { readVp8Descriptor, VideoLane } from "./video-lane.ts";

const room = "0123456789abcdef0123456789abcdef";

test("a ticket opens one room, once and for a minute, and tells nobody whose it was", async () => {
  const clock = new TestClock();
  const relay = await startRelay({ clock, folder: await emptyFolder(), callServer: { from: 3, port: 0 } });
  const device = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  const stranger = new PlainDevice(relay.url);
  const ticket = async (): Promise<string> => (await device.call("GET /api/call/ticket")).body.ticket;
  const mint = (body: { ticket: string; room: string }) => stranger.call("POST /api/call/mint", body);

  const first = await ticket();
  expect(first).not.toContain(device.account.id);
  // The room is checked before the ticket is redeemed, so this refusal leaves the ticket unspent
  // and the next request can still use it.
  expect((await mint({ ticket: first, room: "somewhere" })).status).toBe(400);
  const { token } = (await mint({ ticket: first, room })).body;
  expect((await mint({ ticket: first, room })).status).toBe(403);
  expect((await mint({ ticket: `${await ticket()}0`, room })).status).toBe(403);
  // Issued before the jump and never used, so only its age can be why it is refused.
  const late = await ticket();
  await clock.jump(minutes(1));
  expect((await mint({ ticket: late, room })).status).toBe(403);

  const enters = async (token: string) =>
    (await stranger.call(`GET /rtc/validate?access_token=${token}`)).status;
  expect(await enters(token)).toBe(200);
  expect(await enters(`${token}0`)).toBe(401);
  // The token was minted at minute 0 and the clock now stands at minute 6.
  await clock.jump(minutes(5));
  expect(await enters(token)).toBe(401);
  expect((await stranger.call("GET /api/call/ticket")).status).toBe(401);
  // No `url` is set and the request came through no proxy, so the answer is the name by which
  // applications on this computer find the door.
  expect((await device.call(`GET /api/call/server?room=${room}`)).body.url).toBe(
    "wss://calls.velmura.invalid",
  );
});

test("a relay names its call server only to those who can reach it, and only while it runs", async () => {
  const relay = await startRelay({ folder: await emptyFolder(), callServer: { from: 3, port: 0 } });
  const device = await new PlainDevice(relay.url).signUp();
  // `#admit` asks only whether this header is there. With it the caller counts as outside, where
  // the local name is of no use.
  const outside = { "x-forwarded-for": "203.0.113.7" };
  expect((await device.call("GET /api/call/ticket", undefined, outside)).status).toBe(503);
  expect([relay.callServer.offerTo(false), relay.callServer.offerTo(true)]).toEqual([
    { calls: { server_from: 3 } },
    {},
  ]);
  // Stopping clears the door, and without it `#urlFor` has no address to give, not even to callers
  // on this computer.
  await relay.callServer.stop();
  expect(relay.callServer.offerTo(false)).toEqual({});
  expect((await device.call("GET /api/call/ticket")).status).toBe(503);
});

test("a device that came back to the relay before its call server was there is soon told of it", async () => {
  const clock = new TestClock();
  let status = 503;
  // Plays the LiveKit server that the settings name. Only its status matters, and the test changes
  // that while the relay runs.
  const { url } = await serve((_, response) => response.writeHead(status).end());
  const callServer = { from: 3, port: 0, service: { url, name: "velmura", secret: "secret" } };
  const relay = await startRelay({ clock, folder: await emptyFolder(), callServer });
  const device = await new PlainDevice(relay.url, undefined, () => clock.now()).signUp();
  const early = await device.connect();
  status = 200;
  // One interval of the relay's looks. The look that first finds a good answer closes the
  // connections that were never told of a call server, which is what `early` waits for.
  await clock.skip(seconds(30));
  await early.closed;
  const again = await device.connect();
  expect([early, again].map(({ joining }) => joining.response.calls)).toEqual([
    undefined,
    { server_from: 3 },
  ]);
});

test("nobody comes into a call server that has no address for callers, so they go on hearing each other directly", async () => {
  const callServer = { from: 3, port: 0 };
  // The address goes to the call process as the place where callers reach it. The relay still
  // hands out a token, so the refusal comes only at the socket.
  const relay = await startRelay({ folder: await emptyFolder(), callServer, turnAddress: "::1", log() {} });
  const device = await new PlainDevice(relay.url).signUp();
  const { token } = (await device.call(`GET /api/call/server?room=${room}`)).body;
  const { socket } = guest(relay.url, token);
  // Resolves on "open" too, so that a guest who is let in by mistake fails the expectation at once
  // instead of running into the timeout.
  const refusal = await new Promise((resolve) => socket.once("error", resolve).once("open", resolve));
  expect(String(refusal)).toContain("401");
});

/** Enters a room by hand, and notes what the server says there. */
function guest(relay: string, token: string) {
  const socket = new WebSocket(`${relay.replace("http", "ws")}/rtc?access_token=${token}`);
  const heard: SignalResponse["message"][] = [];
  socket.on("message", (data: Buffer) => heard.push(SignalResponse.fromBinary(new Uint8Array(data)).message));
  return {
    heard,
    socket,
    // One entry for each participant in each update, in order of arrival, so a guest who changes
    // twice is listed twice.
    told: (): ParticipantInfo[] =>
      heard.flatMap(({ case: what, value }) => (what === "update" ? value.participants : [])),
    say: (message: SignalRequest["message"]) => socket.send(new SignalRequest({ message }).toBinary()),
  };
}

test("a guest holds one seat however often it comes, and can't flood the others", async () => {
  const relay = await startRelay({ folder: await emptyFolder(), callServer: { from: 3, port: 0 } });
  const device = await new PlainDevice(relay.url).signUp();
  const token = async (): Promise<string> =>
    (await device.call(`GET /api/call/server?room=${room}`)).body.token;
  const watcher = guest(relay.url, await token());
  // The watcher has to be inside before the others come, since it counts their arrivals by the
  // updates it gets.
  await expect.poll(() => watcher.heard.length).toBeGreaterThan(0);

  // Used twice below. The same token means the same identity, so the second arrival dismisses the
  // first.
  const seat = await token();
  const { ACTIVE, DISCONNECTED } = ParticipantInfo_State;
  guest(relay.url, seat);
  await expect.poll(() => watcher.told().length).toBe(1);
  const back = guest(relay.url, seat);
  await expect.poll(() => watcher.told().map(({ state }) => state)).toEqual([ACTIVE, DISCONNECTED, ACTIVE]);

  // Muting needs the sid of a track, which the server gives only in its answer to this.
  back.say({ case: "addTrack", value: new AddTrackRequest({ cid: "mic", type: TrackType.AUDIO }) });
  const published = () => back.heard.find(({ case: what }) => what === "trackPublished")?.value;
  await expect.poll(published).toBeDefined();
  const { sid } = (published() as { track: { sid: string } }).track;
  // Alternates between muted and not, so that each message is a real change and none could be
  // dropped as a repetition.
  for (let i = 0; i < 2000; i++)
    back.say({ case: "mute", value: new MuteTrackRequest({ sid, muted: i % 2 === 0 }) });
  // Sent behind the 2000 changes on the same socket, so the pong shows that the guest is still
  // served after them.
  back.say({ case: "ping", value: 1n });
  await expect.poll(() => back.heard.some(({ case: what }) => what === "pong")).toBe(true);
  expect(watcher.told().length).toBeLessThan(100);
});

/** A piece of VP8 with a picture id and a TL0 index, as browsers send it. */
function piece(sequenceNumber: number, picture: number, isKey: boolean): RtpPacket {
  const header = new RtpHeader({ sequenceNumber, timestamp: sequenceNumber * 3000 });
  // The picture id takes two bytes, the upper bits beside the flag 0x80: picture 300 would give
  // 0x81 and 0x2c. In the VP8 data that follows, a cleared lowest bit marks a key frame.
  return new RtpPacket(
    header,
    Buffer.from([0x90, 0xc0, 0x80 | (picture >> 8), picture & 0xff, 9, isKey ? 0 : 1, 7]),
  );
}

test("a viewer gets one unbroken picture while its layer changes", () => {
  const lane = new VideoLane();
  const seen: (number | undefined)[][] = [];
  const take = (packet: RtpPacket, layer: string, wanted: string) => {
    // Nothing comes back for a packet that the viewer isn't to get.
    const passed = lane.take(packet, layer, wanted);
    if (passed) seen.push([passed.header.sequenceNumber, readVp8Descriptor(passed.payload)?.picture?.value]);
  };
  // Dropped, since a picture can begin only with a key frame.
  take(piece(9, 4, false), "q", "q");
  take(piece(10, 5, true), "q", "q");
  take(piece(700, 90, false), "f", "f");
  // The wanted layer has had no key frame yet, so the old one goes on.
  take(piece(11, 6, false), "q", "f");
  // The switch: 702 goes out as 12 and picture 91 as 7, right after 11 and 6. The same shifts, 690
  // and 84, later turn 703 and 92 into 13 and 8.
  take(piece(702, 91, true), "f", "f");
  // Dropped, though its number would fit: the lane has left this layer.
  take(piece(12, 7, false), "q", "f");
  // Comes late from before the key frame, and would land on 11, which is already taken.
  take(piece(701, 90, false), "f", "f");
  take(piece(703, 92, false), "f", "f");
  expect(seen).toEqual([
    [10, 5],
    [11, 6],
    [12, 7],
    [13, 8],
  ]);
});
