import { expect, test } from "vitest";
import { callCardOf } from "#records/calls/call-card.ts";
import type { CallRecording } from "#records/calls/call-recording.ts";
import { inCall } from "#test/calls/calls.ts";
import { seconds } from "#test/clock.ts";
import { chatOf, storedAt } from "#test/friends.ts";
import type { Phone } from "#test/phone.ts";
import { phones } from "#test/phone.ts";
import { callAttachContentType } from "./attach-types.ts";

const sendFile = (from: Phone, to: Phone, name: string) =>
  from.app.media.sending.sendFile(chatOf(from, to), new Uint8Array(9), "application/pdf", name);

const filedAt = ({ app }: Phone) =>
  [...app.calls.attachments.all.values()].map((all) => all.map(({ name }) => name).sort());

async function countOnCard(phone: Phone, other: Phone): Promise<(number | undefined)[]> {
  const cards = (await storedAt(phone, other)).filter(({ mediaKind }) => mediaKind === "callLog");
  return cards.map((card) => callCardOf(card)?.attachments);
}

test("what is sent during a call and just after it is filed on both sides, and loses its name with its message", async () => {
  const { a, b } = await inCall();
  await a.clock.skip(seconds(10));
  const during = await sendFile(a, b, "during.pdf");
  await a.clock.skip(seconds(10));
  await a.app.calls.engine.hangUp();
  await a.clock.skip(seconds(5));
  await sendFile(b, a, "after.pdf");
  await a.clock.skip(seconds(6));
  await sendFile(a, b, "late.pdf");
  await a.clock.skip(seconds(1));
  for (const phone of [a, b]) expect(filedAt(phone)).toEqual([["after.pdf", "during.pdf"]]);
  expect([await countOnCard(a, b), await countOnCard(b, a)]).toEqual([[2], [2]]);

  if (during) await a.app.messages.unsend(chatOf(a, b), during);
  await a.clock.skip(seconds(1));
  await b.restart();
  for (const phone of [a, b]) expect(filedAt(phone)).toEqual([["after.pdf", undefined]]);
});

test("a note that was written during a call goes to the first recording of it, and outlives that", async () => {
  const [phone] = await phones(1, { registered: true });
  const { notes, recordings } = phone.app.calls;
  const recording: CallRecording = { key: "k", ts: 1, ms: 1, video: false, call: "c1", noExport: false };
  const id = await notes.addCallNote({ title: " ", body: " keep ", call: "c1" });
  expect(notes.get(id)).toMatchObject({ title: "Call note", body: " keep " });
  expect(notes.orphanCallNotes).toHaveLength(1);
  for (const name of ["first", "second"]) await recordings.add(name, recording);
  expect(["first", "second"].map((name) => notes.linkTo(name, "c1"))).toEqual([1, 0]);
  expect([notes.notesForRecording("second").length, notes.orphanCallNotes.length]).toEqual([1, 0]);
  for (const name of ["first", "second"]) await recordings.delete(name);
  await phone.restart();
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
