import { VideoQuality } from "@livekit/protocol";
import { expect, test } from "vitest";
import { RtcpReceiverInfo, RtpHeader, RtpPacket } from "werift";
import { SenderLine } from "./sender-line.ts";
import { Deliveries, ViewerLine } from "./viewer-line.ts";

test("a sender whose packets get lost is told to send less than what arrives, and then slowly more again", () => {
  const line = new SenderLine();
  const voice = line.follow("audio");
  const camera = line.follow("video");
  /** Two seconds in which one of so many pieces of the picture is lost, across the point where their numbers begin anew. */
  let number = 65_500;
  const send = (pieces: number, lostEach: number) => {
    for (let i = 1; i <= pieces; i++) {
      number = (number + 1) & 0xffff;
      const packet = new RtpPacket(new RtpHeader({ sequenceNumber: number }), Buffer.alloc(1000));
      if (i % lostEach !== 0) camera(packet);
      voice(new RtpPacket(new RtpHeader({ sequenceNumber: number }), Buffer.alloc(80)));
    }
    line.judge(2);
    return Math.round(line.rate / 1000);
  };
  expect(send(100, 20)).toBe(4000);
  // Half of 100 pieces has come: 200 kbit/s.
  expect(send(100, 2)).toBe(160);
  expect([send(40, 20), send(40, 20)]).toEqual([184, 212]);
});

test("a viewer whose packets get lost sees less, and more again once nothing was lost for a while", () => {
  const line = new ViewerLine();
  const { HIGH, LOW, MEDIUM, OFF } = VideoQuality;
  let now = 0;
  /** What may be seen after each of so many seconds, in which this share is lost. */
  const after = (seconds: number, lost: number) => {
    for (const end = now + seconds; now < end; ) {
      now++;
      line.hear({ sent: 100, lost: lost * 100 });
      line.judge(now * 1000, now * 1000);
    }
    return line.most;
  };
  expect(after(20, 0.1)).toBe(HIGH);
  expect([after(1, 0.9), after(5, 0)], "a computer that was busy for a moment").toEqual([HIGH, HIGH]);
  expect(after(2, 0.25)).toBe(MEDIUM);
  expect(after(4, 0.5)).toBe(OFF);
  expect([after(12, 0), after(4, 0)]).toEqual([OFF, LOW]);
  // That was too much, so the next time takes longer.
  expect([after(4, 0.3), after(25, 0), after(5, 0)]).toEqual([OFF, OFF, LOW]);
  expect([after(30, 0), after(30, 0)]).toEqual([MEDIUM, HIGH]);
  expect(after(4, 0.9)).toBe(OFF);
  // Nobody speaks, so nothing comes by which the line could be judged.
  for (let second = 0; second <= 30; second += 2) line.judge((now + second) * 1000, now * 1000);
  expect(line.most).toBe(LOW);
});

test("what never came from its sender doesn't count as lost on a viewer's line", () => {
  const deliveries = new Deliveries();
  const report = (highestSequence: number, packetsLost: number) =>
    deliveries.read(new RtcpReceiverInfo({ highestSequence, packetsLost }), 0);
  for (let number = 1; number <= 100; number++) deliveries.sent(number);
  report(100, 0);
  // Every second packet is missing already here, and ten more are lost on the way.
  for (let number = 102; number <= 200; number += 2) deliveries.sent(number);
  expect(report(200, 60)).toEqual({ sent: 50, lost: 10 });
  // One of them arrived after all, as it was sent again.
  for (let number = 201; number <= 210; number++) deliveries.sent(number);
  expect(report(210, 59)).toEqual({ sent: 10, lost: -1 });
});

test("a line that was dead for seconds isn't taken for a narrow one", () => {
  const line = new ViewerLine();
  const deliveries = new Deliveries();
  let packetsLost = 0;
  let heardAt = 0;
  for (let second = 1; second <= 20; second++) {
    const isCut = second > 5 && second <= 8;
    for (let i = 1; i <= 100; i++) deliveries.sent(second * 100 + i);
    if (isCut) packetsLost += 100;
    else {
      heardAt = second * 1000;
      const report = new RtcpReceiverInfo({ highestSequence: second * 100 + 100, packetsLost });
      line.hear(deliveries.read(report, line.cuts));
    }
    line.judge(second * 1000, heardAt);
    expect(line.most).toBe(VideoQuality.HIGH);
  }
});
