/*
 * Plays group calls of three or four phones and checks when a recording may start, pause, go on
 * and end. `recorderOf` stands in for a real recorder, and its `parts` list keeps, in order, what
 * it was told and whether it was allowed to run. Requests and answers go through each phone's own
 * engine, so the clock has to settle before their effect is read on another phone.
 */
import { expect, test } from "vitest";
import { groupEngineOf, heardBy, trioInCall, untilHeard } from "#test/calls/group-calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { groupChat, makeGroup } from "#test/groups.ts";
import { idOf } from "#test/letters.ts";
import { type Phone, phones } from "#test/phone.ts";

const recordingOf = (phone: Phone) => groupEngineOf(phone).live?.recording;

/** A recorder that starts at once, unless it is told to take its time. */
function recorderOf(phone: Phone) {
  const tape = {
    parts: [] as string[],
    isSlow: false,
    start() {
      if (tape.isSlow) tape.parts.push("starting");
      else tape.run();
    },
    // Uses `tape` rather than `this`, so a test can pass `tape.run` on as a bare function.
    // `setGroupRecording(true)` gives false while somebody who can be heard lacks a yes, and that
    // is noted as "refused".
    run: () => void tape.parts.push(recordingOf(phone)?.setGroupRecording(true) ? "runs" : "refused"),
    stop: ({ reason }: { reason: string }) => void tape.parts.push(reason),
  };
  return tape;
}

/**
 * Does nothing when no question is pending on this phone, so the request must have settled first.
 * Settling afterwards lets the answer reach the phone that records.
 */
const answer = async (phone: Phone, allow: boolean, how?: { noExport: boolean }) => {
  recordingOf(phone)?.respondGroupRecording(allow, how);
  await phone.clock.settle();
};

const stateOf = (phone: Phone) => {
  const { paused, pauseWhy, recordError, recording, roundOpen } = groupEngineOf(phone).current ?? {};
  return { paused, pauseWhy, recordError, recording, roundOpen };
};

// The first two reach a as messages from b, while the recorder's own withdrawal goes straight to
// `#withdrawn`. Forbidding recordings also withdraws, because `followPolicy` does so once consent
// has been given.
test.each<[string, (a: Phone, b: Phone) => unknown]>([
  ["one of them withdraws", (_, b) => recordingOf(b)?.withdrawGroupRecordingConsent()],
  ["one of them forbids recordings", (_, b) => b.app.settings.set("blockCallRecording", true)],
  ["the recorder withdraws", (a) => recordingOf(a)?.withdrawGroupRecordingConsent()],
])("a call is recorded once all have agreed, until %s", async (_, withdraw) => {
  const { a, b, c } = await trioInCall();
  const tape = recorderOf(a);
  expect(recordingOf(a)?.requestGroupRecording(tape)).toBe(true);
  await a.clock.settle();
  await answer(b, true, { noExport: true });
  // One yes of two leaves c's entry undefined, so the verdict is still "waiting".
  expect(tape.parts).toEqual([]);
  await answer(c, true);
  expect(tape.parts).toEqual(["runs"]);
  expect([a, b, c].map((phone) => groupEngineOf(phone).current?.recorder)).toEqual([a, a, a].map(idOf));
  expect(groupEngineOf(a).current?.noExportAsked).toBe(true);
  expect(recordingOf(b)?.requestGroupRecording(recorderOf(b))).toBe(false);

  await withdraw(a, b);
  await a.clock.settle();
  expect([tape.parts, recordingOf(c)?.peerRecording]).toEqual([["runs", "withdrawn"], false]);
});

test("whoever says stop without a way to the relay while a recording is paused isn't recorded when it goes on", async () => {
  const { a, b, c, gid } = await trioInCall();
  const tape = recorderOf(a);
  await groupEngineOf(c).leave();
  await untilHeard(a);
  recordingOf(a)?.requestGroupRecording(tape);
  await a.clock.settle();
  await answer(b, true);
  await groupEngineOf(c).join(gid);
  await untilHeard(a);
  b.wire.cut();
  // The interruption has cleared `recorder` on b, so the repeat timer of `#sayWithdrawn` finds no
  // peer recording and gives up. `stopAsked` stays set, and the next `grec_on` that b hears makes
  // it say the withdrawal again.
  recordingOf(b)?.withdrawGroupRecordingConsent();
  await a.clock.settle();
  await answer(c, true);
  await a.clock.skip(minutes(2));
  // a still holds b's earlier yes, so c's answer is enough to start the second part.
  expect(tape.parts).toEqual(["runs", "new_joiner", "runs"]);
  b.wire.mend();
  await a.clock.skip(seconds(30));
  expect(tape.parts).toEqual(["runs", "new_joiner", "runs", "withdrawn"]);
});

test("all learn that a recording has begun or ended, also when its relay was away for over a minute just then", async () => {
  const { a, b, c } = await trioInCall();
  const tape = recorderOf(a);
  // A slow tape stays at "starting", so the loop can begin the part itself while the wire is cut.
  tape.isSlow = true;
  recordingOf(a)?.requestGroupRecording(tape);
  await a.clock.settle();
  for (const phone of [b, c]) await answer(phone, true);
  for (const change of [tape.run, () => recordingOf(a)?.setGroupRecording(false)]) {
    a.wire.cut();
    change();
    await a.clock.skip(seconds(70));
    a.wire.mend();
    await a.clock.skip(seconds(30));
    const { recording } = groupEngineOf(a).current ?? {};
    // The first pass expects true on both phones and the second false, as a itself has it.
    expect([b, c].map((phone) => recordingOf(phone)?.peerRecording)).toEqual([recording, recording]);
  }
});

test.each([
  ["says no", "Someone said no — recording cannot start", (phone: Phone) => answer(phone, false)],
  [
    "stays silent",
    "Did not hear back from everyone in time",
    (phone: Phone) => phone.clock.skip(seconds(31)),
  ],
  [
    "forbids recordings",
    "Someone said no — recording cannot start",
    async (phone: Phone) => {
      // The setting answers the open question too: a counts `grec_policy` as a no, and the prompt
      // on this phone goes away.
      await phone.app.settings.set("blockCallRecording", true);
      await phone.clock.settle();
      expect(groupEngineOf(phone).current?.askPending).toBe(false);
    },
  ],
])("nothing is recorded when somebody %s", async (_, text, refuse) => {
  const { a, b, c } = await trioInCall();
  const tape = recorderOf(a);
  recordingOf(a)?.requestGroupRecording(tape);
  await a.clock.settle();
  await answer(b, true);
  await refuse(c);
  expect([tape.parts, stateOf(a)]).toMatchObject([[], { recordError: text, roundOpen: false }]);
});

test("nobody is recorded unasked: newcomers interrupt a recording, also while it is paused or just starting", async () => {
  const [a, b, c, d] = await phones(4, { registered: true });
  const gid = await makeGroup(a, [b, c, d]);
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  const join = async (phone: Phone) => {
    await groupEngineOf(phone).join(gid);
    await untilHeard(phone);
  };
  await join(b);
  const tape = recorderOf(a);
  tape.isSlow = true;
  recordingOf(a)?.requestGroupRecording(tape);
  await a.clock.settle();
  await answer(b, true);
  // c arrives after all have agreed but before the tape runs. `reached` treats that like a running
  // part: it stops the recorder and asks c, so the late `run` is refused.
  await join(c);
  tape.run();
  expect(tape.parts).toEqual(["starting", "new_joiner", "refused"]);
  tape.isSlow = false;

  await answer(c, false);
  expect(stateOf(a)).toMatchObject({ paused: true, pauseWhy: "declined", roundOpen: false });
  await join(d);
  // d's yes completes the answers, but c's no still stands in `consents`, so the verdict is
  // "declined" again and no fourth part is added.
  await answer(d, true);
  expect([tape.parts.length, stateOf(a).paused]).toEqual([3, true]);
  expect([b, d].map((phone) => recordingOf(phone)?.recordingHeldByOther)).toEqual([true, true]);

  // Only c is asked, since b and d already count as agreed.
  expect(recordingOf(a)?.resumeGroupRecording()).toBe(true);
  await a.clock.settle();
  await answer(c, true);
  expect([tape.parts.slice(3), stateOf(a)]).toMatchObject([["runs"], { recording: true, paused: false }]);

  // Whoever comes back is asked again, and the pause ends for all when its owner leaves.
  await groupEngineOf(d).leave();
  // `left` has deleted d's yes, so this return interrupts the running part as a first arrival
  // would.
  await join(d);
  expect(heardBy(a, b, c, d)).toEqual(["123", "023", "013", "012"]);
  expect([tape.parts.slice(4), stateOf(a).paused, stateOf(b).paused]).toEqual([["new_joiner"], true, true]);
  await groupEngineOf(a).leave();
  await a.clock.settle();
  expect([b, c, d].map((phone) => recordingOf(phone)?.recordingHeldByOther)).toEqual([false, false, false]);
});

test("newcomers interrupt a recording also when another member says that it is theirs", async () => {
  const { a, b, c, gid } = await trioInCall();
  const tape = recorderOf(a);
  recordingOf(a)?.requestGroupRecording(tape);
  await a.clock.settle();
  for (const phone of [b, c]) await answer(phone, true);
  // a must ignore both words while it records. Had it taken `grec_on`, b would stand as the
  // recorder, and `reached` would return before asking c.
  for (const kind of ["grec_on", "grec_paused"]) {
    const ctl = { op: "gcall", cid: groupEngineOf(b).cid, gid, kind };
    await b.app.controls.sendControl(groupChat(b, gid), ctl, { late: 0 });
  }
  await groupEngineOf(c).leave();
  await groupEngineOf(c).join(gid);
  await untilHeard(c);
  expect(tape.parts).toEqual(["runs", "new_joiner"]);
});

test("a recording that a newcomer has interrupted has stopped once they leave, and its maker reads so", async () => {
  const { a, b, c, gid } = await trioInCall();
  await groupEngineOf(c).leave();
  await a.clock.settle();
  const tape = recorderOf(a);
  recordingOf(a)?.requestGroupRecording(tape);
  await a.clock.settle();
  await answer(b, true);
  // c never answers, and once c leaves nobody is lacking any more. `left` then ends the pause
  // without starting another part.
  await groupEngineOf(c).join(gid);
  await untilHeard(c);
  await groupEngineOf(c).leave();
  await a.clock.settle();
  const recordError = "Recording has stopped. Tap Record to ask again.";
  expect(stateOf(a)).toMatchObject({ paused: false, recording: false, recordError });
  // A new request clears `consents`, so b has to agree again although its earlier yes was never
  // withdrawn.
  expect(recordingOf(a)?.requestGroupRecording(tape)).toBe(true);
  await a.clock.settle();
  await answer(b, true);
  expect([tape.parts, stateOf(a).recordError]).toEqual([["runs", "new_joiner", "runs"], undefined]);
});
