import { createSocket } from "node:dgram";
import { AddTrackRequest, SessionDescription, TrackType } from "@livekit/protocol";
import { expect, onTestFinished, test } from "vitest";
import { MediaStream, RtpHeader, RtpPacket } from "werift";
import { openCall, openConnection } from "#test/calls/call-guests.ts";

/** A way to the call server on which `lost` decides what becomes of each packet that comes back. */
function badWay(lost: () => boolean) {
  return async (sdp: string): Promise<string> => {
    const port = Number(/^a=candidate:\S+ 1 udp \d+ \S+ (\d+) typ host/m.exec(sdp)?.[1]);
    const [near, far] = [createSocket("udp4"), createSocket("udp4")];
    onTestFinished(() => void [near.close(), far.close()]);
    near.on("message", (packet, { port: guest }) => {
      far
        .removeAllListeners("message")
        .on("message", (answer) => lost() || near.send(answer, guest, "127.0.0.1"));
      far.send(packet, port, "127.0.0.1");
    });
    await new Promise<void>((resolve) => near.bind(0, "127.0.0.1", resolve));
    return sdp.replaceAll(` ${port} `, ` ${near.address().port} `);
  };
}

test("pictures make way for voices on a bad line, and nobody else sees less", async () => {
  const comeIn = await openCall();
  let isBad = false;
  const watch = async (from: string, way?: ReturnType<typeof badWay>) => {
    const { connection } = await comeIn(from, undefined, way);
    const came = { audio: 0, video: 0 };
    connection.onTrack.subscribe((track) =>
      track.onReceiveRtp.subscribe(() => void came[track.kind as "audio"]++),
    );
    return came;
  };
  const good = await watch("192.0.2.1");
  const bad = await watch(
    "192.0.2.2",
    badWay(() => isBad && Math.random() < 0.7),
  );

  const speaker = await comeIn();
  const publisher = openConnection();
  const lanes = (["audio", "video"] as const).map((kind) =>
    publisher.addTransceiver(kind, { direction: "sendonly", streams: [new MediaStream({ id: "speaker" })] }),
  );
  for (const { kind, sender } of lanes) {
    const type = kind === "audio" ? TrackType.AUDIO : TrackType.VIDEO;
    speaker.say({ case: "addTrack", value: new AddTrackRequest({ cid: sender.trackId, type }) });
  }
  await publisher.setLocalDescription(await publisher.createOffer());
  const { sdp = "" } = publisher.localDescription ?? {};
  speaker.say({ case: "offer", value: new SessionDescription({ type: "offer", sdp, id: 1 }) });
  const answer = () => speaker.heard.find((message) => message.case === "answer")?.value;
  await expect.poll(answer).toBeDefined();
  await publisher.setRemoteDescription({ type: "answer", sdp: answer()?.sdp ?? "" });

  let number = 0;
  const sending = setInterval(() => {
    number++;
    const [voice, camera] = lanes;
    const header = { sequenceNumber: number, timestamp: number * 1000 };
    // Each picture is a key frame in one piece.
    const picture = Buffer.from([0x90, 0x80, number & 0x7f, 0, 7]);
    void voice?.sender.sendRtp(new RtpPacket(new RtpHeader(header), Buffer.alloc(80)));
    void camera?.sender.sendRtp(new RtpPacket(new RtpHeader({ ...header, marker: true }), picture));
  }, 20);
  onTestFinished(() => clearInterval(sending));

  await expect.poll(() => [good, bad].every(({ audio, video }) => audio > 20 && video > 20)).toBe(true);
  isBad = true;
  /** What comes within a second. */
  const coming = async (viewer: typeof good) => {
    const before = { ...viewer };
    await new Promise((resolve) => setTimeout(resolve, 1000));
    return { audio: viewer.audio > before.audio, video: viewer.video > before.video };
  };
  await expect.poll(() => coming(bad)).toEqual({ audio: true, video: false });
  expect(await coming(good)).toEqual({ audio: true, video: true });
});
