/*
 * Walks through the ticket page and the review page in a real browser page, against a test relay.
 * It checks what only the screens can show: that drafts and codes outlive a closed page, that a
 * page stays open while sending, and that stars work from the keyboard. The ticket part must come
 * first, because the review part starts from the settings that it leaves open.
 */
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { boardAt } from "#test/board.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { gone } from "#test/window.ts";

const patiently = { timeout: 30_000 };

test("a ticket's code can't be lost to Escape, and stars are given by keys", {
  timeout: 120_000,
}, async () => {
  const { page, relay } = await atHome();
  const press = (name: string) => page.getByRole("button", { name, exact: true }).click();
  // Filing needs this channel for its code, and the `channel_joined` line must be in the log
  // before the preview is read.
  await expect.poll(() => inWindow(page, (app) => app.connection.channelJoined), patiently).toBe(true);
  await goToSettings(page, "About Velmura", "Contact support");
  await page.getByText("Filed on the local board").waitFor();
  await page.getByRole("textbox", { name: "What happened" }).fill("All of it");
  // Closes all pages from inside the app and comes back, so whatever shows afterwards was kept
  // outside the page.
  const reopen = async () => {
    await inWindow(page, ({ pages }) => pages.closeAll());
    await goToSettings(page, "About Velmura", "Contact support");
  };
  await reopen();
  await press("Send to support");
  await page.getByText("A title and a description are both needed.").waitFor();
  await page.getByRole("textbox", { name: "Title" }).fill("Lost");
  await expect.poll(() => accessibilityFaults(page), patiently).toEqual([]);
  await press("See what's in it");
  // One line of the preview is remembered and later looked for on the board, which shows that the
  // attached log has what the user was shown.
  const previewed = (await page.getByTestId("attached-log").textContent())?.match(/.*channel_joined.*/)?.[0];
  await page.keyboard.press("Escape");
  await gone(page.getByTestId("attached-log"));

  // No code comes for this gate until the test sends one, so the form stays at "Sending…".
  relay.test.answer("/api/board/gate/start", 200, { gate: "staged" }, { times: 1 });
  await press("Send to support");
  await page.getByRole("button", { name: "Sending…" }).waitFor();
  // Escape must do nothing while the ticket is being sent.
  for (let times = 0; times < 2; times++) await page.keyboard.press("Escape");
  const account = (await inWindow(page, (app) => app.relayAccountId)) ?? "";
  // The board never opened the gate "staged", so it rejects the code as expired and the form
  // becomes usable again.
  relay.online.emit(account, "verify:code", { purpose: "app", gate: "staged", otp: "123456" });
  await page.getByText("The support board could not confirm this ticket (expired).").waitFor();

  await page.getByRole("button", { name: "Send to support" }).press("Enter");
  const code = await page.getByTestId("ticket-code").textContent();
  // The code has to survive this too, since it stays until Done is pressed.
  await reopen();
  expect(await page.getByTestId("ticket-code").textContent()).toBe(code);
  await expect.poll(() => boardAt(relay), patiently).toContain(previewed);
  expect(boardAt(relay)).toMatch(/Ticket .*\| Lost.*\| All of it/s);
  const opened = page.context().waitForEvent("page");
  await page.getByRole("button", { name: "Read replies at" }).click();
  const supportPage = await opened;
  await supportPage.getByLabel("The code of your ticket").fill(code ?? "");
  await supportPage.keyboard.press("Enter");
  await supportPage.getByText("Nobody has replied yet.").waitFor();
  await press("Done");

  await settingsRow(page, "Reviews & feedback").click();
  await press("Submit");
  await page.getByText("Pick a star rating first.").waitFor();
  // Space picks 2 stars and the arrow key moves on to 3, hence "Review 3/5" below.
  await page.getByRole("radio", { name: "2 stars" }).press("Space");
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => accessibilityFaults(page), patiently).toEqual([]);
  await press("Submit");
  await page.getByText("Thank you.").waitFor();
  expect(boardAt(relay)).toContain("Review 3/5");
});
