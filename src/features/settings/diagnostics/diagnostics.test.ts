/*
 * Tests diagnostics at three depths. The texts are checked as plain functions, `watchLog` runs
 * against the real event log of one phone with its answers slowed, and the last test drives the
 * page in a browser, with a relay that it stops on the way. That last test is one long path: the
 * log is overfilled first, then read, copied, shared and cleared, and later steps count on what
 * the earlier ones left.
 */
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import type { DiagEvent } from "#storage/event-log.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { phones } from "#test/phone.ts";
import { fieldsText, probeText } from "./diagnostics-texts.ts";
import { watchLog } from "./watch-log.ts";

// The values stand on both sides of each bound, so a `<` that became `<=` would fail here.
test.each([
  [149, "good"],
  [150, "fair"],
  [399, "fair"],
  [400, "poor"],
])("a warm round trip of %i ms is %s", (warm, verdict) => {
  expect(probeText({ cold: 900, warm, spread: 3 })).toContain(
    `warm ${warm} ms · jitter 3 ms — ${verdict} — `,
  );
});

test("fields within fields are written out", () => {
  expect(fieldsText({ at: ["a.ts:1", null], of: { n: 0 }, left: undefined })).toBe(
    "{at: [a.ts:1, null], of: {n: 0}}",
  );
});

test("what is logged while the log is being read is neither missed nor shown twice", async () => {
  const [phone] = await phones(1);
  const { eventLog, log } = phone.app.program.platform;
  // As over the bridge, where the question and the answer each take their time.
  const slow = {
    follow: eventLog.follow.bind(eventLog),
    // Every read logs one event before it asks and one after it was answered, so events arrive
    // just where they could be lost or doubled.
    async events(most?: number) {
      log("test", "asked");
      const events = await eventLog.events(most);
      log("test", "answered");
      return events;
    },
  };
  let shown: readonly DiagEvent[] = [];
  const end = new AbortController();
  log("test", "before");
  // More than the 50 events of the first read, so "before" can only come with the second.
  for (let n = 0; n < 100; n++) log("msg", "sent");
  // Nothing counts as shown until the whole log has been read, so the poll below waits for both
  // reads.
  const watching = watchLog(slow, (seen) => (shown = seen.whole ? seen.events : []), end.signal);
  await expect.poll(() => shown.length).toBeGreaterThan(0);
  log("test", "after");
  const ours = shown.filter(({ cat }) => cat === "test").map(({ action }) => action);
  // Newest first. The first "answered" comes by `follow` and again with the second read, yet
  // stands here once. The second is logged after its read was filled, so it comes by `follow`
  // alone.
  expect(ours).toEqual(["after", "answered", "asked", "answered", "asked", "before"]);
  // `watchLog` also waits for `follow`, so the signal has to end before the promise is awaited.
  end.abort();
  await watching;
});

test("a full log can be read, handed out and cleared, and the network be measured", {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await atHome();
  await inWindow(page, async ({ log, settings }) => {
    await settings.set("testingTools", true);
    // A hundred more than the 3000 that are shown. The text runs from nothing to 19 repeats, so
    // the rows differ in length.
    for (let n = 0; n < 3100; n++) log("msg", `old_${n}`, { why: "some words ".repeat(n % 20) });
  });
  const tap = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const rows = page.getByRole("list", { name: "Events" }).getByRole("listitem");
  await tap("Diagnostics");
  await page.getByText("3000 events").waitFor();
  // Halfway down some 3000 events that end at old_3099 lie those numbered around 1600, which the
  // pattern below accepts.
  await page.getByRole("main").evaluate((main) => main.scrollTo(0, main.scrollHeight / 2));
  await rows
    .getByText(/^old_1\d{3}$/)
    .first()
    .waitFor();
  // Only the rows near the window may be in the page, however long the log is.
  expect(await rows.count()).toBeLessThan(30);

  await tap("Measure this network");
  await page.getByText(/^Relay round trip: cold \d+ ms/).waitFor();

  await tap("Copy");
  await page.getByText("Diagnostics copied to clipboard").waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toContain("[net] quality");
  // The wait for the download begins before the tap, or a quick download could be missed.
  const [file] = await Promise.all([page.waitForEvent("download"), tap("Share")]);
  expect(file.suggestedFilename()).toMatch(/^Velmura diagnostics \(\d+_\d+\)\.txt$/);
  expect(await text(await file.createReadStream())).toContain("[msg] old_3099");

  await tap("Clear");
  await page.getByText("Diagnostics cleared").waitFor();
  await relay.stop();
  await tap("Measure this network");
  await page.getByText("Relay unreachable from here").waitFor();
  // The log fills again after it was cleared, so the count is small but not zero.
  await page.getByText(/^[1-9]\d? events$/).waitFor();
  expect(await rows.getByText(/^old_|^quality$/).count()).toBe(0);
});
