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
  await page.getByTestId("ping-save").click();
  await page.getByText("Give the Ping a name or an action.").waitFor();
  await page.getByTestId("ping-name").fill("Rent");
  await page.getByTestId("ping-action").fill("Pay it online");
  await press("Tomorrow 9 AM");
  await page.getByTestId("ping-ampm").click();
  await press("PM");
  await gone(page.getByRole("dialog", { name: "AM / PM" }));
  expect(await accessibilityFaults(page, '[role="dialog"]')).toEqual([]);
  await page.getByTestId("ping-save").click();
  await page
    .getByText(/^Ping set · .*, 9:00 PM$/)
    .first()
    .waitFor();

  await inWindow(page, async ({ clock, notices, pings }) => {
    for (const ping of pings.pings) await notices.scheduled.schedulePing({ ...ping, at: clock.now() });
  });
  const reminder = () =>
    page.evaluate(() => [...window.shownNotices.values()].find(({ title }) => title.endsWith("Rent")));
  await expect.poll(reminder, { timeout: 30_000 }).toMatchObject({ body: "Pay it online" });
  await tapInWindow(page, (await reminder())?.data);
  const card = page.getByTestId(/^ping-card-/);
  await card.waitFor();
  await card.click();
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
