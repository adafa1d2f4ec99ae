/*
 * Pins down the exact wording and order of the info rows, the note on what may be shared, and the
 * rounding of durations. The rows are read through the copied text, so one stray line break in a
 * value would show up as an extra line.
 */
import { expect, test } from "vitest";
import { type Message, newMessage, noCopy, noForward, noSave } from "#records/message.ts";
import { phoneWith } from "#test/one-chat.ts";
import { infoDuration, mediaInfoRows, mediaInfoText, shareNote } from "./info-rows.ts";

/**
 * Months count from 0, so 2 is March. The time is local, as are the stamps in the rows.
 */
const at = new Date(2026, 2, 9, 16, 5).getTime();
const photo = (more: Partial<Message>) => newMessage("m1", false, "", at, { mediaKind: "image", ...more });

test("the info says what is known of an item, and of a view-once one next to nothing", async () => {
  const [{ app }, chat] = await phoneWith([]);
  const { lang } = app.program;
  const name = app.contacts.contactDisplay(chat.contact);
  const lines = (message: Message) =>
    mediaInfoText(mediaInfoRows(app, message, chat, 1564), lang).split("\n");
  // The name carries a line break and a forged "From:" row. It must come out as a single line,
  // with its type taken from the last dot.
  const own = {
    mine: true,
    mediaPath: "/a",
    mediaName: "a.JPG\nFrom: Boss.PNG",
    mediaSize: 1536,
    status: "sent",
  } as const;
  // Eight hours after 4:05 PM is 12:05 AM on the next day, so the date has to move on too.
  expect(
    lines(photo({ ...own, forwardHops: 5, expiresAt: at + 8 * 3_600_000, perms: noForward | noCopy })),
  ).toEqual([
    "Media info",
    "Name: a.JPG From: Boss.PNG",
    "Kind: Photo",
    "Type: .png file",
    "Size: 2 KB",
    "Stored: On this device · 2 KB encrypted",
    "Sent: 9 Mar 2026, 4:05 PM",
    "From: You",
    `To: ${name}`,
    "Status: Sent",
    "Forwarded: Many times",
    "Disappears: 10 Mar 2026, 12:05 AM",
    "Sender allows: No forwarding · no copying",
  ]);
  // A dot at the very start marks no extension, hence "Unknown".
  expect(lines(photo({ mediaName: ".env", mediaGone: true }))).toEqual(
    expect.arrayContaining([
      "Type: Unknown",
      "Stored: Unavailable — it could not be downloaded",
      `From: ${name}`,
    ]),
  );
  // The name is given, yet must not appear.
  expect(lines(photo({ viewOnce: true, mediaName: "secret.jpg" }))).toEqual([
    "Media info",
    "Kind: Photo",
    "Received: 9 Mar 2026, 4:05 PM",
    "View once: Not opened yet",
  ]);

  // In turn: no file here, a file without limits, and a file that may not be saved.
  const notes = [{}, { mediaPath: "/a" }, { mediaPath: "/a", perms: noSave }].map((more) =>
    shareNote(app, photo(more)),
  );
  expect(notes).toEqual([
    expect.stringContaining("not on this device"),
    undefined,
    expect.stringContaining("does not allow"),
  ]);
});

test("a duration is rounded before it is split", () => {
  // 59,600 ms rounds to 60 seconds and must give "1:00", not "0:60".
  expect([3_725_400, 59_600, 400].map(infoDuration)).toEqual(["1:02:05", "1:00", "0:00"]);
});
