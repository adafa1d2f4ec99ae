/*
 * Tests the voice note of a visit from microphone to the other side's chat, with a fake microphone
 * and a clock moved by hand. The cases follow the life of a recording: start, slip, limit of two
 * minutes, pause by a call or an unplugged device, failed send, and the ends that drop it. Most
 * look at two things together, how many microphones are open and which notes arrived, since a
 * right answer in one can hide a wrong one in the other.
 */
import { expect, test, vi } from "vitest";
import type { Microphone } from "#platform/platform.ts";
import type { Message } from "#records/message.ts";
import { pickUp, ring } from "#test/calls/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, say } from "#test/friends.ts";
import { idOf } from "#test/letters.ts";
import type { Phone } from "#test/phone.ts";
import { sample } from "#test/samples.ts";
import { Visit } from "../../visit.ts";

/**
 * Sets up two friends, an app lock with a PIN for the tests that lock, and a visit whose
 * microphone is counted in mic.open.
 */
async function user() {
  const mic = { open: 0, converted: Promise.resolve(), unplug() {} };
  // Keeps the callback for a lost microphone as mic.unplug, so that a test can pull the plug at
  // will.
  const record = vi.fn<Microphone["record"]>(async (_, onLost) => {
    mic.unplug = onLost;
    mic.open++;
    let isOpen = true;
    const pause = () => {
      if (isOpen) mic.open--;
      isOpen = false;
    };
    // Works after a pause too, since isOpen keeps the count from falling twice. The sound is given
    // only once mic.converted settles, which lets a test put something in between.
    const stop = () => {
      pause();
      return mic.converted.then(() => sample("note.m4a"));
    };
    // A level of -25 is halfway up a scale that begins at -50, so each sample is 0.5.
    return { level: -25, cancel: pause, pause, stop };
  });
  const { a, atA, b } = await friends({ parts: { microphone: { record } } });
  await a.app.appLock.setAppPin("482917");
  await a.app.appLock.setAppLockEnabled(true);
  const visit = new Visit(a.app, atA);
  // Looks at the receiver's chat, so a note counts only when it has arrived.
  const notes = async () => {
    await a.clock.settle();
    return chatOf(b, a).messages.filter(({ mediaKind }) => mediaKind === "voice");
  };
  return { a, b, mic, notes, record, visit, voice: visit.voice };
}

test("one recording gives one note, however often the buttons are tapped; a slip or Cancel gives none", async () => {
  const { a, b, mic, notes, visit, voice } = await user();
  await say(b, a, "Well?");
  visit.draft.oneShot.arm({ replyTo: visit.conversation.messages[0] as Message, viewOnce: true });
  await voice.startRecording();
  await a.clock.skip(900);
  // Nine samples have been smoothed by now: 0.5 × (1 − 0.55⁹) is about 0.498.
  expect(voice.recLevel).toBeCloseTo(0.5);
  // After 900 milliseconds recSeconds is still 0, so this sends nothing and cancels.
  await voice.stopAndSendRecording();
  await voice.startRecording();
  await a.clock.skip(seconds(3));
  voice.cancelRecording();
  expect([await notes(), mic.open]).toEqual([[], 0]);

  // The second call finds the first still starting and returns, so only one microphone opens.
  await Promise.all([voice.startRecording(), voice.startRecording()]);
  await a.clock.skip(2600);
  expect([voice.recSeconds, mic.open]).toEqual([2, 1]);
  // The first call takes the recording, and the second finds none left to send.
  await Promise.all([voice.stopAndSendRecording(), voice.stopAndSendRecording()]);
  expect(await notes()).toMatchObject([{ replyToText: "Well?", viewOnce: false, contentType: "audio/mp4" }]);
  // The note has used up the reply, but view-once is still armed for a later photo or video.
  expect([mic.open, visit.draft.oneShot.armed.viewOnce]).toEqual([0, true]);
});

test("after two minutes the note goes by itself", async () => {
  const { a, notes, voice } = await user();
  await voice.startRecording();
  await a.clock.skip(seconds(119));
  // At 119 ticks it still records; the tick that makes it 120 sends it.
  expect(voice.recording).toBe(true);
  await a.clock.skip(seconds(1));
  expect([voice.recording, (await notes()).length]).toEqual([false, 1]);
});

test("an accepted call pauses the note for good, and what was said before it goes only by a tap", async () => {
  const { a, b, mic, notes, voice } = await user();
  await voice.startRecording();
  await a.clock.skip(seconds(2));
  await ring(b, a);
  await a.clock.skip(seconds(1));
  // Ringing alone doesn't pause: the third second is still counted.
  expect([mic.open, voice.recSeconds]).toEqual([1, 3]);
  await pickUp(a);
  await a.clock.skip(minutes(3));
  await a.app.calls.engine.hangUp();
  await a.clock.skip(seconds(9));
  // Three minutes of call and nine seconds after it add nothing. The note is still held, with the
  // microphone closed.
  expect([mic.open, voice.recording, voice.recSeconds, (await notes()).length]).toEqual([0, true, 3, 0]);
  await voice.stopAndSendRecording();
  expect((await notes()).length).toBe(1);
});

test("a note whose microphone was unplugged doesn't seem to go on, and what was said before can be sent", async () => {
  const { a, mic, notes, voice } = await user();
  await voice.startRecording();
  await a.clock.skip(seconds(2));
  mic.unplug();
  await a.clock.skip(seconds(9));
  // The pause stops the timers as well, so the count stays at 2.
  expect([voice.isPaused, voice.recSeconds]).toEqual([true, 2]);
  await voice.stopAndSendRecording();
  expect(await notes()).toHaveLength(1);
});

test("a note for which the disk has no room waits for another try, with what it answers", async () => {
  const { a, b, notes, visit, voice } = await user();
  await say(b, a, "Well?");
  visit.draft.armReply(visit.conversation.messages[0] as Message);
  await voice.startRecording();
  await a.clock.skip(seconds(2));
  a.disk.fill();
  await voice.stopAndSendRecording();
  // The failed send has put the sound back as a paused note with its old length, not as one that
  // starts from 0.
  expect([voice.recording, voice.isPaused, voice.recSeconds]).toEqual([true, true, 2]);
  a.disk.free();
  await voice.stopAndSendRecording();
  expect([await notes(), voice.recording]).toMatchObject([[{ replyToText: "Well?" }], false]);
});

test("a microphone that opens only after a call was accepted records nothing of it", async () => {
  const { a, b, mic, record, voice } = await user();
  // Kept so that the delayed version below can still open the usual fake microphone.
  const open = record.getMockImplementation() as Microphone["record"];
  let allow = () => {};
  const asked = new Promise<void>((resolve) => {
    allow = resolve;
  });
  record.mockImplementationOnce((...how) => asked.then(() => open(...how)));
  // Not awaited, since it can't end before allow is called. The call is accepted in that gap.
  const started = voice.startRecording();
  await ring(b, a);
  await pickUp(a);
  allow();
  await started;
  expect([mic.open, voice.recording]).toEqual([0, false]);
});

/**
 * Each entry is a name for the test title and an act that must end the recording.
 */
const ends: [string, (a: Phone, b: Phone, visit: Visit) => unknown][] = [
  ["the user leaves the chat", (_a, _b, visit) => visit.leave()],
  ["the lock comes", (a) => a.app.appLock.lockNow()],
  ["the chat is deleted", (a, b) => a.app.conversations.deleteConversation(chatOf(a, b))],
  ["the person is blocked", (a, b) => a.app.blocks.setBlocked(idOf(b), true)],
  ["the account ends", (a) => a.program.restart()],
];

test.each(ends)("the microphone closes at once, and nothing is sent, when %s", async (_, end) => {
  const { a, b, mic, notes, visit, voice } = await user();
  await voice.startRecording();
  await a.clock.skip(seconds(2));
  await end(a, b, visit);
  // Checked before any further step, so the end itself must have closed the microphone.
  expect(mic.open).toBe(0);
  // As when the browser's question is answered only now.
  await voice.startRecording();
  // Must find nothing to send, whatever the late start did.
  await voice.stopAndSendRecording();
  expect([mic.open, await notes()]).toEqual([0, []]);
});

test("a note that was sent arrives, although the user leaves and locks while it is converted", async () => {
  const { a, mic, notes, visit, voice } = await user();
  await voice.startRecording();
  await a.clock.skip(seconds(2));
  // Locks the app as soon as the pending work gets its turn, while stop is still waiting for the
  // converted sound.
  mic.converted = Promise.resolve().then(() => a.app.appLock.lockNow());
  const sending = voice.stopAndSendRecording();
  // By now the recording has been taken from the voice note, so leaving has nothing to cancel.
  visit.leave();
  await mic.converted;
  await a.app.appLock.unlock();
  await sending;
  expect((await notes()).length).toBe(1);
});

test("a microphone that is refused or missing is told, and can be tried again", async () => {
  const { a, record, voice } = await user();
  // Gives true when a recording runs, and otherwise the message the user was shown.
  const tried = async () => voice.startRecording().then(() => voice.recording || a.app.snacks.shown?.message);
  // These answer the first two tries only; the third falls back to the working microphone. It also
  // shows that a failed start doesn't block the next.
  record.mockResolvedValueOnce(undefined).mockRejectedValueOnce(new Error("no device"));
  expect([await tried(), await tried(), await tried()]).toEqual([
    "Microphone permission is needed for voice notes",
    "Could not start recording",
    true,
  ]);
});
