/*
 * Runs attachments and notes of calls on simulated phones whose clock is moved by hand. The tests
 * cover which messages are filed under a call, what happens to chosen files when the call ends
 * first, how a note outlives its recordings, which type a name gives, and the rule of an
 * organisation against forwarding. Since work runs on in the background, clocks are skipped or
 * settled before results are read.
 */
import { expect, test, vi } from "vitest";
import { chosenFile } from "#platform/chosen-file.ts";
import type { ChosenFile, Desk } from "#platform/platform.ts";
import { callCardOf } from "#records/calls/call-card.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";
import { pickUp, ring } from "#test/calls/calls.ts";
import { minutes, seconds } from "#test/clock.ts";
import { chatOf, friends, storedAt } from "#test/friends.ts";
import { putUnderRules } from "#test/orgs.ts";
import type { Phone } from "#test/phone.ts";
import { phones } from "#test/phone.ts";
import { Place } from "#ui/over/place.ts";
import { attachInCallTap } from "./attach-in-call.ts";
import { callAttachContentType } from "./attach-types.ts";

const sendFile = (from: Phone, to: Phone, name: string) =>
  from.app.media.sending.sendFile(chatOf(from, to), new Uint8Array(9), "application/pdf", name);

/**
 * One list of names for each call, sorted because the order of filing isn't what is tested.
 */
const filedAt = ({ app }: Phone) =>
  [...app.calls.attachments.all.values()].map((all) => all.map(({ name }) => name).sort());

async function countOnCard(phone: Phone, other: Phone): Promise<(number | undefined)[]> {
  const cards = (await storedAt(phone, other)).filter(({ mediaKind }) => mediaKind === "callLog");
  return cards.map((card) => callCardOf(card)?.attachments);
}

test.each([0, -1, 1])(
  "what is sent during a call and just after it is filed on both sides, and loses its name with its message (a clock %i minutes ahead)",
  async (lead) => {
    const { a, b } = await friends();
    // A card has its times by the phone's own clock, while messages are dated by the relay's. A
    // minute is far more than the margins of a call, so the files would be missed if the
    // difference weren't taken into account.
    b.clockLead = minutes(lead);
    await b.restart();
    await ring(a, b);
    await pickUp(b);
    await a.clock.skip(seconds(10));
    const during = await sendFile(a, b, "during.pdf");
    await a.clock.skip(seconds(10));
    await a.app.calls.engine.hangUp();
    await a.clock.skip(seconds(5));
    await sendFile(b, a, "after.pdf");
    // The margin after a call is ten seconds. "after.pdf" goes 5 seconds after hanging up and is
    // filed, "late.pdf" goes at 5 + 6 = 11 seconds and isn't.
    await a.clock.skip(seconds(6));
    await sendFile(a, b, "late.pdf");
    await a.clock.skip(seconds(1));
    for (const phone of [a, b]) expect(filedAt(phone)).toEqual([["after.pdf", "during.pdf"]]);
    expect([await countOnCard(a, b), await countOnCard(b, a)]).toEqual([[2], [2]]);

    // Taking the message back must drop its name on both phones but leave its entry. Sorting puts
    // undefined last, so it follows "after.pdf".
    if (during) await a.app.messages.unsend(chatOf(a, b), during);
    await a.clock.skip(seconds(1));
    // Shows that the dropped name was saved and not just changed in memory.
    await b.restart();
    for (const phone of [a, b]) expect(filedAt(phone)).toEqual([["after.pdf", undefined]]);
  },
);

test("what was chosen for a call that has ended meanwhile isn't sent", async () => {
  // Replaced when the chooser opens, so that the test decides when the files are chosen.
  let choose = (_: ChosenFile[]): void => {};
  const chooseFiles = () => new Promise<ChosenFile[]>((resolve) => (choose = resolve));
  const { a, b } = await friends({ parts: { desk: { chooseFiles } as Partial<Desk> as Desk } });
  // The call can end at two moments: before the source is picked, or while the chooser is open.
  // The result counts the files that the other side has stored so far, over earlier rounds too.
  const attach = async (end: () => Promise<void>, endEarly = async () => {}) => {
    await ring(a, b);
    await pickUp(b);
    const attaching = attachInCallTap(new Place(a.app), chatOf(a, b));
    const source = await vi.waitUntil(() => a.app.pages.stack.at(-1));
    await endEarly();
    await a.clock.settle();
    source.close("device");
    await a.clock.settle();
    await end();
    await a.clock.settle();
    // One that can't be read any more doesn't keep the next one back.
    const moved = {
      ...chosenFile(new File(["x"], "moved.pdf")),
      read: () => Promise.reject(new Error("gone")),
    };
    choose([moved, chosenFile(new File(["x"], "plan.pdf"))]);
    await attaching;
    await a.clock.settle();
    return (await storedAt(b, a)).filter(({ mediaKind }) => mediaKind === "file").length;
  };
  // Of two files the unreadable one fails and the other arrives. The later rounds end their call
  // too early, so the count stays at 1.
  expect(await attach(async () => {})).toBe(1);
  await a.app.calls.engine.hangUp();
  await a.clock.skip(minutes(1));
  const end = () => b.app.calls.engine.hangUp();
  expect(await attach(end)).toBe(1);
  await a.clock.skip(minutes(1));
  expect(await attach(async () => {}, end)).toBe(1);
});

test("a note that was written during a call goes to the first recording of it, and outlives that", async () => {
  const [phone] = await phones(1, { registered: true });
  const { notes, recordings } = phone.app.calls;
  const recording: CallRecording = { key: "k", ts: 1, ms: 1, video: false, call: "c1", noExport: false };
  // A blank title is replaced by the usual one, while the spaces around the text are kept.
  const id = await notes.addCallNote({ title: " ", body: " keep ", call: "c1" });
  expect(notes.get(id)).toMatchObject({ title: "Call note", body: " keep " });
  expect(notes.orphanCallNotes).toHaveLength(1);
  for (const name of ["first", "second"]) await recordings.add(name, recording);
  // The numbers are how many notes were linked: the first recording takes the note, and nothing is
  // left for the second.
  expect(["first", "second"].map((name) => notes.linkTo(name, "c1"))).toEqual([1, 0]);
  // The note is also found from the second recording, though it is linked to the first.
  expect([notes.notesForRecording("second").length, notes.orphanCallNotes.length]).toEqual([1, 0]);
  for (const name of ["first", "second"]) await recordings.delete(name);
  await phone.restart();
  // With both recordings deleted the note stands alone again, still naming the one it was linked
  // to, and that survives a restart.
  expect(phone.app.calls.notes.orphanCallNotes).toMatchObject([[id, { rec: "first" }]]);
});

test.each([
  ["REPORT.PDF", "application/pdf"],
  ["clip.mov", "video/quicktime"],
  ["memo.opus", "audio/ogg"],
  ["archive.tar.gz", "application/octet-stream"],
  ["notes.", "application/octet-stream"],
  [".json", "application/octet-stream"],
])("%s goes as %s", (name, type) => {
  expect(callAttachContentType(name)).toBe(type);
});

test("an organisation that forbids forwarding out also keeps Data from outsiders in a call", async () => {
  const { a, b } = await friends();
  await putUnderRules(a, { forward_out: false });
  const attaching = attachInCallTap(new Place(a.app), chatOf(a, b));
  (await vi.waitUntil(() => a.app.pages.stack.at(-1))).close("data");
  // This waits only for the source to be picked. The refusal comes from work that runs on, hence
  // the settling after it.
  await attaching;
  await a.clock.settle();
  // An empty stack shows that the picker didn't open at all.
  expect([a.app.pages.stack, a.app.snacks.shown?.message]).toEqual([
    [],
    "No forwarding outside the organisation",
  ]);
});
