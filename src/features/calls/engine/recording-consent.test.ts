/*
 * Checks that a recording runs only while the recorded side agrees, and that both sides end up
 * with the same picture of it even when the relay was away. A small fake recorder is handed to the
 * consent part of the engine, which starts and stops it; the tests then compare its flag with the
 * call state on both phones. Cutting and mending a phone's wire separates what a side has decided
 * from what the other has heard.
 */
import { expect, test } from "vitest";
import { callOf, engineOf, forge, inCall, pickUp, ring } from "#test/calls/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";

/**
 * start() runs only if setLocalRecording(true) allows it, and without a live call it counts as
 * refused. stop() reports back, so the engine learns of an end that the recorder chose itself.
 */
function recorderOf(phone: Phone) {
  const recorder = {
    runs: false,
    start() {
      recorder.runs = engineOf(phone).live?.consent.setLocalRecording(true) ?? false;
    },
    stop() {
      recorder.runs = false;
      engineOf(phone).live?.consent.setLocalRecording(false);
    },
  };
  return recorder;
}

async function answer(asked: Phone, allow: boolean, how?: { noExport: boolean }): Promise<void> {
  await asked.clock.settle();
  engineOf(asked).live?.consent.respondRecording(allow, how);
  await asked.clock.settle();
}

test("a recorder runs only from a consent until its withdrawal or the call's end", async () => {
  const { a, b } = await inCall();
  const recorder = recorderOf(a);
  // An "rec_ok" that answers no request gives no right to record.
  await forge(b, a, { kind: "rec_ok" });
  expect(engineOf(a).live?.consent.setLocalRecording(true)).toBe(false);

  engineOf(a).live?.consent.requestRecording(recorder);
  await answer(b, true, { noExport: true });
  expect([recorder.runs, callOf(a).recordingNoExport, callOf(b).peerRecording]).toEqual([true, true, true]);
  engineOf(b).live?.consent.withdrawRecordingConsent();
  await a.clock.settle();
  expect([recorder.runs, callOf(b).peerRecording, engineOf(a).live?.consent.setLocalRecording(true)]).toEqual(
    [false, false, false],
  );

  engineOf(a).live?.consent.requestRecording(recorder);
  await answer(b, true);
  // The ban on export belonged to the first consent. The new one was given without it, so the flag
  // falls back to false.
  expect([recorder.runs, callOf(a).recordingNoExport]).toEqual([true, false]);
  await engineOf(b).hangUp();
  await a.clock.settle();
  expect(recorder.runs).toBe(false);
});

test.each<[string, (phone: Phone) => unknown]>([
  ["says stop", (phone) => engineOf(phone).live?.consent.withdrawRecordingConsent()],
  ["forbids recordings", (phone) => phone.app.settings.set("blockCallRecording", true)],
])("whoever %s without a way to the relay is recorded no longer than that", async (_, stop) => {
  const { a, b } = await inCall();
  const recorder = recorderOf(a);
  engineOf(a).live?.consent.requestRecording(recorder);
  await answer(b, true);
  b.wire.cut();
  await stop(b);
  await a.clock.skip(minutes(2));
  // With its wire cut, b can't reach the recorder, which runs on. stopAsked stays true as the sign
  // of a wish not yet met, and clears once the line is back and the recording has ended.
  expect([recorder.runs, callOf(b).stopAsked]).toEqual([true, true]);
  b.wire.mend();
  await a.clock.skip(minutes(1));
  expect([recorder.runs, callOf(b).stopAsked]).toEqual([false, false]);
});

test("who has agreed hears that they are recorded, also when the recorder's relay was away as it began", async () => {
  const { a, b } = await inCall();
  const recorder = recorderOf(a);
  const start = () => {
    a.wire.cut();
    recorder.start();
  };
  // The copy replaces only start(), so that the wire is cut just as the consent takes effect. Both
  // functions still change the original recorder, which is why its flag is the one read below.
  engineOf(a).live?.consent.requestRecording({ ...recorder, start });
  await answer(b, true);
  await a.clock.skip(seconds(70));
  a.wire.mend();
  await a.clock.skip(seconds(60));
  expect([recorder.runs, callOf(b).peerRecording]).toEqual([true, true]);
});

test("whoever says stop hears that a recording has long stopped", async () => {
  const { a, b } = await inCall();
  const recorder = recorderOf(a);
  engineOf(a).live?.consent.requestRecording(recorder);
  await answer(b, true);
  a.wire.cut();
  recorder.stop();
  await a.clock.skip(minutes(2));
  a.wire.mend();
  await a.clock.skip(minutes(1));
  // The word of the stop was lost with the line, so b still believes that it is recorded. Its
  // withdrawal is what brings the true state back.
  expect(callOf(b).peerRecording).toBe(true);
  engineOf(b).live?.consent.withdrawRecordingConsent();
  await a.clock.skip(seconds(1));
  expect(callOf(b)).toMatchObject({ peerRecording: false, stopAsked: false });
});

test("a refusal holds for the rest of the call", async () => {
  const { a, b } = await inCall();
  engineOf(a).live?.consent.requestRecording(recorderOf(a));
  await answer(b, false);
  expect([callOf(a).recordingDeclined, engineOf(a).live?.consent.requestRecording(recorderOf(a))]).toEqual([
    true,
    false,
  ]);
});

test("a user who forbids recordings is never asked, and the peer learns of each change", async () => {
  const { a, b } = await friends();
  await b.app.settings.set("blockCallRecording", true);
  await ring(a, b);
  await pickUp(b);
  // Forged because a's own engine turns the request down, as the next check shows. b must hold to
  // its setting whatever arrives.
  await forge(a, b, { kind: "rec_req" });
  expect([callOf(b).peerAsksRecording, engineOf(a).live?.consent.requestRecording(recorderOf(a))]).toEqual([
    false,
    false,
  ]);
  await b.app.settings.set("blockCallRecording", false);
  await a.clock.settle();
  expect(engineOf(a).live?.consent.requestRecording(recorderOf(a))).toBe(true);
});

test("a request that comes while this side still connects is kept, and a recording that never starts is told", async () => {
  const { a, b } = await friends();
  // Without a path b stays short of "active", so the request reaches it while it is still
  // connecting.
  b.rtc.hasPath = false;
  await ring(a, b);
  await pickUp(b);
  // This recorder never calls setLocalRecording, so b's consent is followed by no word of a start.
  // Within 20 seconds the waiting ends in a note.
  const idle = { start() {}, stop() {} };
  engineOf(a).live?.consent.requestRecording(idle);
  await answer(b, true);
  await a.clock.skip(seconds(20));
  expect(callOf(b)).toMatchObject({
    consentWaiting: false,
    recordingNote: "Recording did not start on their side",
  });
  engineOf(a).live?.consent.reportRecordingFailed("no_storage");
  await a.clock.settle();
  expect(callOf(b).recordingNote).toBe("Recording could not start on their device");
});
