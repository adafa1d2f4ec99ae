/*
 * Receives three documents from a friend in one chat and follows what a tap on each offers. A PDF
 * is opened, saved, and opened with a chosen program; a disguised .desktop file can only be saved;
 * a PDF whose sender forbids saving leaves every action disabled. The steps share one list of
 * opened files, so their order matters.
 */
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { holdTimers, inChat } from "#test/at-home.ts";
import { digestOf, noise } from "#test/media.ts";
import { UserHome } from "#test/user-home.ts";
import { gone } from "#test/window.ts";

test("a tap opens or saves a document, but never runs a program", { timeout: 180_000 }, async () => {
  const { friend, page, velmura } = await inChat({ width: 360, height: 700 });
  const desktop = new UserHome(velmura);
  const bytes = noise(3000);
  await Promise.all([desktop.installOpener(), desktop.picks("Work"), holdTimers(page, 4000)]);
  const receive = async (name: string) => {
    const { sending } = friend.app.media;
    await sending.sendFile(friend.chat, bytes, "application/pdf", name, { perms: "armed" });
    // Four letters find the card, and for the second file they stop just before the override
    // character, which the page doesn't show as sent.
    await page.getByRole("button", { name: new RegExp(`^${name.slice(0, 4)}`) }).press("Enter");
  };

  await receive("Report.pdf");
  await page.getByTestId("doc-open-default").press("Enter");
  await expect
    .poll(() => desktop.opened(), { timeout: 30_000 })
    .toEqual([expect.stringMatching(/_Report\.pdf$/)]);
  await page.getByRole("button", { name: /^Report/ }).click();
  await page.getByTestId("doc-download").waitFor();
  // Without the program that lists the others, there is nothing to choose.
  expect(await page.getByTestId("doc-open").count()).toBe(0);
  await page.getByTestId("doc-download").click();
  await page.getByText("Saved Report.pdf").waitFor();
  expect(digestOf(await desktop.read("Work/Report.pdf"))).toBe(digestOf(bytes));

  await desktop.installPrograms();
  await page.getByRole("button", { name: /^Report/ }).click();
  await page.getByTestId("doc-open").click();
  await page.getByRole("button", { name: "Reader" }).waitFor();
  await page.screenshot({ path: "test-results/open-with.png", animations: "disabled" });
  await page.getByRole("button", { name: "Reader" }).click();
  // The list keeps the earlier opening, so the entry with the chosen program comes second.
  await expect
    .poll(() => desktop.opened(), { timeout: 30_000 })
    .toEqual([expect.anything(), expect.stringMatching(/_Report\.pdf with reader\.desktop$/)]);

  // U+202E reverses the text after it, so the raw name would look as if it ended in ".pdf".
  await receive("Bill\u202Efdp.desktop");
  await page.getByRole("heading", { name: "Bill_fdp.desktop" }).waitFor();
  expect(await page.getByTestId("message-list").textContent()).not.toContain("\u202E");
  await page.getByTestId("doc-open").click();
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await page.getByText("Saved Bill_fdp.desktop").waitFor();
  // Still the two openings of the report: "Open with…" led to the offer to save instead.
  expect(await desktop.opened()).toHaveLength(2);

  friend.app.outgoing.armNoSave = true;
  await receive("Secret.pdf");
  await page.getByText("The sender turned off saving for this").waitFor();
  // Three, because the programs installed above added "Open with…" to the sheet.
  await expect.poll(() => page.locator("[data-testid^=doc-]:disabled").count()).toBe(3);
  expect(await accessibilityFaults(page)).toEqual([]);

  // The sheet has its name as the title.
  await friend.app.messages.unsend(friend.chat, friend.chat.messages.at(-1) as Message);
  await gone(page.getByText("Secret.pdf"));
});
