/*
 * Walks through pings in a real browser page, from setting one to being reminded and coming back
 * to its message. The first test taps a shown notification; the second denies notifications and
 * expects a notice within the window. Both end up at the ping's card, found by its test id.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { tapInWindow } from "#test/notices.ts";
import { gone } from "#test/window.ts";

test("a ping is set on a message, and its reminder leads to its card and on to the message", {
  timeout: 180_000,
}, async () => {
  const { friend, page } = await inChat({ width: 360, height: 740 });
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  const message = page.getByTestId("message-list").getByText("The rent is due").first();
  friend.say("The rent is due");
  await message.click({ button: "right" });
  await press("Ping");
  // Saved with both fields empty, to see the refusal before anything is filled in.
  await page.getByTestId("ping-save").click();
  await page.getByText("Give the Ping a name or an action.").waitFor();
  await page.getByTestId("ping-name").fill("Rent");
  await page.getByTestId("ping-action").fill("Pay it online");
  // The quick choice sets 9 AM and the box then turns it to PM, hence the 9:00 PM expected once it
  // is saved.
  await press("Tomorrow 9 AM");
  await page.getByTestId("ping-ampm").click();
  await press("PM");
  // The chooser has to be gone first, or the check would take in a dialog that is still closing.
  await gone(page.getByRole("dialog", { name: "AM / PM" }));
  expect(await accessibilityFaults(page, '[role="dialog"]')).toEqual([]);
  // The reminder is tapped while the sheet still fades.
  const devTools = await page.context().newCDPSession(page);
  // A hundredth of the speed, so a fade of 300 ms lasts 30 seconds and is still running at the
  // tap.
  await devTools.send("Animation.setPlaybackRate", { playbackRate: 0.01 });
  await page.getByTestId("ping-save").click();
  await page
    .getByText(/^Ping set · .*, 9:00 PM$/)
    .first()
    .waitFor();

  await inWindow(page, async ({ clock, notices, pings }) => {
    // Schedules a copy that is due now. The stored ping keeps its moment tomorrow, so its card
    // still stands under Upcoming.
    for (const ping of pings.pings) await notices.scheduled.schedulePing({ ...ping, at: clock.now() });
  });
  const reminder = () =>
    page.evaluate(() => [...window.shownNotices.values()].find(({ title }) => title.endsWith("Rent")));
  await expect.poll(reminder, { timeout: 30_000 }).toMatchObject({ body: "Pay it online" });
  await tapInWindow(page, (await reminder())?.data);
  // A locator searches anew at each use, so it also finds the card after the filter has changed.
  const card = page.getByTestId(/^ping-card-/);
  await card.waitFor();
  await devTools.send("Animation.setPlaybackRate", { playbackRate: 1 });
  await card.click();
  // A done ping leaves the Upcoming list, which empties it; "All Pings" brings the card back.
  await page.getByTestId("ping-done").click();
  await page.getByText("No Pings here.").waitFor();
  await page.getByTestId("ping-filter").click();
  await page.getByTestId("ping-filter-all").click();
  await card.click();
  await page.getByTestId("ping-open-message").click();
  await message.waitFor();

  // What is covered in its bubble isn't read above the fields either.
  friend.say("w0rthless");
  await page.getByTestId("flagged-card").click({ button: "right" });
  await press("Ping");
  await page.getByText("On: May contain abusive content").waitFor();
});

test("where notifications are refused, the window reminds of a ping and leads to its card", {
  timeout: 120_000,
}, async () => {
  const { page } = await inChat({ width: 1280, height: 800 });
  await inWindow(page, async ({ clock, conversations, pings }) => {
    Object.defineProperty(Notification, "permission", { value: "denied", configurable: true });
    const [chat] = conversations.all;
    // Two seconds ahead, because a moment that has already passed would get no reminder planned.
    const at = clock.now() + 2000;
    if (chat) await pings.addPing(chat, undefined, { name: "Rent", action: "Pay it online", at });
  });
  const reminder = page.getByTestId("due-notice");
  await reminder.getByText("Pinging you to act · Rent: Pay it online").waitFor();
  expect(await accessibilityFaults(page, '[data-testid="due-notice"]')).toEqual([]);
  await reminder.getByRole("button", { name: "Open" }).click();
  await page.getByTestId(/^ping-card-/).waitFor();
  await gone(reminder);
});
