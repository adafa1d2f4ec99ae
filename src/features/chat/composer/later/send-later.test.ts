/*
 * Drives `sendLater` through a cancelled choice, a failed save and a success, then restarts the
 * app and moves the clock past the due time. The steps share one draft, so each relies on the
 * earlier ones having left it whole.
 */
import { expect, test, vi } from "vitest";
import { hours, minutes } from "#test/clock.ts";
import { friends } from "#test/friends.ts";
import { heard } from "#test/history.ts";
import { Place } from "#ui/over/place.ts";
import { Visit } from "../../visit.ts";
import { beginningOf, sendLater } from "./send-later.ts";

test("a text for later leaves the field with its quote, and goes once at its time, also after a start", async () => {
  const { a, atA, atB } = await friends();
  // Ten minutes before midnight on the next day, so that a delay of 1800 seconds ends on another
  // date, at 00:20.
  await a.clock.jump(new Date(a.clock.now() + hours(24)).setHours(23, 50) - a.clock.now());
  const visit = new Visit(a.app, atA);
  const { draft } = visit;
  const { outgoing } = a.app;
  draft.type(" Happy birthday");
  const answered = heard("in1", a.clock.now(), { text: "Tomorrow!", wireId: "w1" });
  await a.app.conversations.add(atA, answered);
  draft.oneShot.arm({ replyTo: answered, msgTtlSec: 30 });
  outgoing.armNoSave = true;
  await sendLater(new Place(a.app), visit, async () => undefined);
  // Fails one save only; the next call stores normally.
  vi.spyOn(a.app.secureStore.scheduledSends, "save").mockRejectedValueOnce(new Error("the disk is full"));
  await expect(sendLater(new Place(a.app), visit, async () => 60)).rejects.toThrow("full");
  expect([draft.text, a.app.scheduled.scheduledSends, outgoing.armNoSave]).toEqual([
    " Happy birthday",
    [],
    true,
  ]);

  // Typed after the text was captured, so "And" must survive when the scheduled part is cut off
  // the front.
  await sendLater(new Place(a.app), visit, async () => {
    draft.type(`${draft.text}And`);
    return 1800;
  });
  expect(a.app.snacks.shown?.message).toBe("Scheduled for 00:20 — sends when the app is open.");
  expect([draft.text, draft.oneShot.armed]).toEqual(["And", { viewOnce: false, msgTtlSec: 30 }]);
  expect(outgoing.armNoSave).toBe(false);

  await a.restart();
  // One minute short of the delay; the three minutes after it cross the due time.
  await a.clock.jump(minutes(29));
  expect(atB.messages).toEqual([]);
  await a.clock.skip(minutes(3));
  expect(atB.messages).toMatchObject([
    { text: "Happy birthday", replyToText: "Tomorrow!", replyToWire: "w1", expiresAt: 0, perms: 7 },
  ]);
  expect(a.app.scheduled.scheduledFor(atA.contact.id)).toEqual([]);
});

test("a long text is known by its beginning, and no sign is cut in two", () => {
  // The newline and 59 emoji make 60 code points but 119 UTF-16 units, so counting units would
  // shorten it too early.
  const sixty = `\n${"🎂".repeat(59)}`;
  expect([sixty, `${sixty}!`].map(beginningOf)).toEqual([sixty, `${sixty}…`]);
});
