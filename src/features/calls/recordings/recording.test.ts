/*
 * Runs two or three simulated phones through recording a call and checks what is left behind: the
 * rows of the list, the sealed files, the plain files in the temporary directory and what the user
 * is told. A test first gets a call going with `inCall` or `trioInCall`, then `record` or the
 * local `agree` has the other side consent. `a.rtc` plays the recorder, with `tapes` as the
 * recordings it began, and `a.disk` can be filled to make writes fail. Stopping only begins the
 * sealing, and awaiting `finished` lets it come to its end.
 */
import { expect, test, vi } from "vitest";
import { type HandedFile, PlatformError } from "#platform/platform.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";
import { callOf, engineOf, inCall, pickUp, ring } from "#test/calls/calls.ts";
import { groupEngineOf, trioInCall, untilHeard } from "#test/calls/group-calls.ts";
import { minutes } from "#test/clock.ts";
import type { Phone } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";
import { recordingsFor, titleOf } from "./recording-texts.ts";
import { exportRecords } from "./records-export.ts";

const recorderOf = ({ app }: Phone) => app.calls.recorder;
/**
 * Keeps the order of `names`, so index 0 is the recording made last. One that is marked as going
 * is left out.
 */
const recordingsOf = ({ app: { calls } }: Phone) =>
  calls.recordings.names.map((name) => calls.recordings.get(name));
/**
 * Unsealed files lie here while they are worked with, so an empty list shows that none was left
 * behind.
 */
const plainFilesOf = async ({ app, platform }: Phone) =>
  (await platform.files.list(app.storage.dirFor("tmp"))).map(({ name }) => name);

/** Asks, has the other side agree, and waits until it runs. */
async function record(a: Phone, b: Phone, how?: { noExport: boolean }): Promise<void> {
  // The clock settles after the request so that it has reached the other phone before that one
  // answers. What `how` says travels with the consent and ends up on the row of the phone that
  // records.
  recorderOf(a).requestRecording();
  await a.clock.settle();
  engineOf(b).live?.consent.respondRecording(true, how);
  await a.clock.settle();
}

test("a recording is listed, plays and can be shared as the other side has agreed, and goes when it is deleted", async () => {
  const { a, b } = await inCall();
  await record(a, b, { noExport: true });
  expect([callOf(a).recording, callOf(b).peerRecording, recorderOf(a).isBusy]).toEqual([true, true, true]);
  recorderOf(a).stopCallRecording();
  // The next may begin while this one is being sealed.
  await record(a, b);
  // Hanging up ends the second recording, without a call of `stopCallRecording`.
  await engineOf(a).hangUp();
  await recorderOf(a).finished();

  const { recordings } = a.app.calls;
  // The newest comes first, so the recording that may not be shared is at the second position. The
  // defaults only satisfy the type.
  const [second = "", first = ""] = recordings.names;
  const call = { peer: b.app.relayAccountId, incoming: false, video: false, ms: 3000 };
  expect(recordingsOf(a)).toMatchObject([
    { ...call, noExport: false },
    { ...call, noExport: true },
  ]);
  // With `toShare` the copy is refused before a file is written, while the same recording can
  // still be copied for playing. That copy belongs to whoever asked, so the test has to dispose of
  // it before it expects an empty directory.
  expect(await recordings.plainCopy(first, { toShare: true })).toBeUndefined();
  const copy = (await recordings.plainCopy(first)) ?? "";
  expect(await a.platform.files.read(copy)).toEqual(a.rtc.recorded.sound);
  await a.app.storage.disposeTmp(copy);
  expect(await plainFilesOf(a)).toEqual([]);

  // The label is trimmed, and the restart shows that it was saved and not just held in memory.
  await recordings.rename(second, "  Plans ");
  await a.restart();
  expect(recordingsOf(a)).toMatchObject([{ label: "Plans" }, { label: undefined }]);
  await a.app.calls.recordings.delete(first);
  // The directory itself is read, since a file that has lost its row wouldn't show in `names`.
  const files = await a.platform.files.list(a.app.storage.dirFor("recordings"));
  expect(files.map(({ name }) => name)).toEqual([second]);
});

test("a recording can be deleted to make room on a full disk", async () => {
  const { a, b } = await inCall();
  await record(a, b);
  recorderOf(a).stopCallRecording();
  await recorderOf(a).finished();
  // Deleting first marks the row, and a full disk refuses to save that. The file has to go all the
  // same, as nothing else would make room.
  a.disk.fill();
  await a.app.calls.recordings.delete(a.app.calls.recordings.names[0] ?? "");
  expect(await a.platform.files.list(a.app.storage.dirFor("recordings"))).toEqual([]);
});

test("a recording that breaks while it is being finished doesn't end the next one", async () => {
  const { a, b } = await inCall();
  await record(a, b);
  recorderOf(a).stopCallRecording();
  await record(a, b);
  // The first tape reports its loss only now, when the second is running. `Taping` passes a loss
  // on only while it isn't over, so the first is over, the second is not, and the call still
  // counts as recorded.
  a.rtc.tapes[0]?.lost();
  expect([callOf(a).recording, a.rtc.tapes.map(({ isOver }) => isOver)]).toEqual([true, [true, false]]);
});

/**
 * `stage` runs once the recording is under way and before it is stopped, so each of these failures
 * hits a recording that had started well.
 */
const failures: [what: string, stage: (phone: Phone) => void, told: string][] = [
  [
    "the disk fills up while it is written",
    ({ rtc }) => {
      // The error is set before `lost`, so that it is already there when the loss makes the
      // recording end.
      rtc.recorded = { ...rtc.recorded, fails: new PlatformError("full", "ENOSPC") };
      rtc.tapes.at(-1)?.lost();
    },
    "The disk is full, so the recording of this call is lost.",
  ],
  [
    "the disk is full when it is sealed",
    ({ disk }) => disk.fill(),
    "The disk is full, so the recording of this call is lost.",
  ],
  [
    "the recorder breaks",
    ({ rtc }) => {
      // A `failed` error leads to the general notice, while `full` above leads to the one about
      // the disk.
      rtc.recorded = { ...rtc.recorded, fails: new PlatformError("failed", "no sound") };
    },
    "The recording of this call could not be saved.",
  ],
];

test.for(failures)("when %s, the user is told and no plain file stays", async ([, stage, told]) => {
  const { a, b } = await inCall();
  await record(a, b);
  stage(a);
  recorderOf(a).stopCallRecording();
  await recorderOf(a).finished();
  // Room is made before the check, so that a row which was only waiting to be written would turn
  // up now.
  a.disk.free();
  await a.clock.settle();
  expect([a.app.calls.screen.callNotice, recordingsOf(a).length]).toEqual([told, 0]);
  expect(await plainFilesOf(a)).toEqual([]);
});

test("nothing is recorded for somebody who withdraws while it starts, and both hear when it can't start", async () => {
  const { a, b } = await inCall();
  // Holds the start of the tape back until `allow` is called. The consent is withdrawn in between,
  // so `announce` refuses when the tape comes, and that tape is stopped without being kept.
  const allow = a.rtc.ask();
  await record(a, b);
  engineOf(b).live?.consent.withdrawRecordingConsent();
  await a.clock.settle();
  allow();
  await a.clock.settle();
  expect([callOf(a).recording, a.rtc.tapes.map(({ isOver }) => isOver), recorderOf(a).isBusy]).toEqual([
    false,
    [true],
    false,
  ]);

  // This time the start itself fails. The other side gets a note about it, and the recorder must
  // be free for another try.
  a.rtc.devices.microphone = "missing";
  await record(a, b);
  expect([callOf(b).recordingNote, recorderOf(a).isBusy]).toEqual([
    "Recording could not start on their device",
    false,
  ]);
  expect([await plainFilesOf(a), recordingsOf(a)]).toEqual([[], []]);
});

// The stages add up on one phone: the recording under the lock makes one, the one across the
// change of account makes two, and the one that is killed adds nothing.
test("a recording outlasts the lock and a change of the account, but not a wipe or a kill", async () => {
  const { a, b } = await inCall();
  await a.app.appLock.setAppPin("830571");
  await a.app.appLock.setAppLockEnabled(true);
  await record(a, b);
  await a.app.appLock.lockNow();
  // The sealing comes to its end while the app is locked. The list is looked at after `unlock`.
  await recorderOf(a).finished();
  await a.app.appLock.unlock();
  expect(recordingsOf(a)).toHaveLength(1);

  await a.clock.skip(minutes(1));
  await ring(a, b);
  await pickUp(b);
  await record(a, b);
  // The slot is noted before `addAccount`, so that the phone can be brought back to the account
  // that made the recording.
  const { slot } = a.app;
  await a.app.accounts.addAccount();
  await a.app.accounts.switchToAccount(slot);
  await a.clock.settle();
  await a.app.appLock.unlock();
  expect(recordingsOf(a)).toHaveLength(2);

  await a.clock.skip(minutes(1));
  await ring(a, b);
  await pickUp(b);
  await record(a, b);
  // A kill leaves no turn for sealing, so this recording is lost. After the next start its plain
  // file must be gone too.
  await a.kill();
  await a.start();
  expect([await plainFilesOf(a), recordingsOf(a).length]).toEqual([[], 2]);
});

test("whoever joins a group's call ends the part, and each consent begins a series of its own", async () => {
  const { a, b, c, gid } = await trioInCall();
  // Lets the question arrive, has the given phones agree and lets their answers arrive. The
  // request is left to the caller, because after a join the newcomer is asked without a new one.
  const agree = async (...phones: Phone[]) => {
    await a.clock.settle();
    for (const phone of phones) groupEngineOf(phone).live?.recording.respondGroupRecording(true);
    await a.clock.settle();
  };
  await groupEngineOf(c).leave();
  await untilHeard(a);
  recorderOf(a).requestGroupRecording();
  await agree(b);
  expect(groupEngineOf(a).current?.recording).toBe(true);

  await groupEngineOf(c).join(gid);
  await untilHeard(a);
  // Before the newcomer has answered, nothing runs.
  expect(a.rtc.tapes.map(({ isOver }) => isOver)).toEqual([true]);
  // The consent of `b` still stands, so the answer of `c` is enough for the recording to go on
  // with part 2.
  await agree(c);
  recorderOf(a).stopGroupCallRecording();
  await recorderOf(a).finished();
  const { cid } = groupEngineOf(a);
  const series = { call: `g:${gid}:${cid}` };
  // Both parts carry the same `cid` and differ by their number. Part 1 also says why it ended,
  // which part 2 doesn't need, as it was stopped by hand.
  expect(recordingsOf(a)).toMatchObject([
    { ...series, group: { gid, cid, part: 2 } },
    { ...series, group: { gid, cid, part: 1, pausedReason: "new_joiner" } },
  ]);

  recorderOf(a).requestGroupRecording();
  await agree(b, c);
  // Leaving and joining again makes `c` a newcomer once more, which pauses the recording.
  await groupEngineOf(c).leave();
  await groupEngineOf(c).join(gid);
  await untilHeard(a);
  // The call ends during the pause.
  for (const phone of [a, b, c]) await groupEngineOf(phone).leave();
  await a.clock.skip(minutes(2));
  await groupEngineOf(a).start(gid);
  await a.clock.settle();
  await groupEngineOf(b).join(gid);
  await untilHeard(a);
  recorderOf(a).requestGroupRecording();
  await agree(b);
  await groupEngineOf(a).leave();
  await recorderOf(a).finished();
  // Another call of the same group counts from 1 again under a `cid` of its own. Had the paused
  // series gone on, a higher part with the old `cid` would stand here.
  expect(recordingsOf(a)[0]?.group).toMatchObject({ part: 1 });
  expect(recordingsOf(a)[0]?.group?.cid).not.toBe(cid);
  // They are found by the name that they show.
  const [latest] = recordingsOf(a);
  const search = latest ? titleOf(a.app, latest, a.app.program.lang) : "";
  expect(recordingsFor(a.app, { search })).toEqual(a.app.calls.recordings.names);
});

test("the export has a table of all recordings that match, and the files of those that may leave Velmura", async () => {
  const { a, b } = await inCall();
  const { app, platform } = a;
  const here = new Place(app);
  // The hand-over is replaced, so that what it was given can be read from the recorded call.
  const handOver = vi.spyOn(platform.desk, "handOver").mockResolvedValue("shared");
  vi.spyOn(platform.files, "addressOf").mockResolvedValue("/shown");
  expect(await exportRecords(here, "")).toBe(false);
  // The second one must stay in Velmura. As the newest comes first, it makes the first line below
  // the header.
  for (const noExport of [false, true]) {
    await record(a, b, { noExport });
    recorderOf(a).stopCallRecording();
    await recorderOf(a).finished();
  }
  for (const rec of app.calls.recordings.names)
    app.rows.transcripts.set(`text of ${rec}`, { rec, summary: "Friday" });
  expect(await exportRecords(here, "")).toBe(true);
  // The table comes first and the copies follow. The empty export before never got as far as
  // handing over, so call 0 is this one.
  const [table, ...files] = handOver.mock.calls[0]?.[0] ?? [];
  const lines = new TextDecoder().decode((table as HandedFile).bytes).split("\n");
  const who = `"${titleOf(app, recordingsOf(a)[0] as CallRecording, app.program.lang)}"`;
  // The 12 characters fit a time with milliseconds, such as `09:30:15.250`, with no zone after it.
  const time = expect.stringMatching(/^\d{4}-\d\d-\d\dT[\d:.]{12}$/);
  // Splitting at commas also cuts the quoted `record only, kept in Velmura` in two, so that line
  // has six cells instead of five. Its summary is empty although a transcript was stored for both.
  // The last cell comes from the line break that ends the table.
  expect(lines.map((line) => line.split(","))).toEqual([
    ["file", "handle", "recorded_at", "duration_seconds", "summary"],
    ['"record only', ' kept in Velmura"', who, time, "3", '""'],
    [`"${files[0]?.name}"`, who, time, "3", '"Friday"'],
    [""],
  ]);
  expect(files.map(({ name, type }) => [name, type])).toEqual([
    [expect.stringMatching(/_call\.m4a$/), "audio/mp4"],
  ]);
  expect(await plainFilesOf(a)).toEqual([]);
  expect(await exportRecords(here, "nobody")).toBe(false);
});
