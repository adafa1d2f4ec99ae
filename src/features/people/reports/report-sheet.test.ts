/*
 * Walks the report sheet twice in one chat through the page. The first pass picks one message and
 * turns the switch off, so the friend must be blocked while the board still holds 0 reports. The
 * second starts from the chat's header and leaves the switch on, so all three of the friend's
 * texts must arrive verified.
 */
import { expect, test } from "vitest";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { boardAt } from "#test/board.ts";
import { gone } from "#test/window.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";
import { reportNoticeLasts } from "./show-report-sheet.ts";

test("a report blocks in any case, and sends only what its sheet says", { timeout: 120_000 }, async () => {
  const { friend, page, relay } = await inChat();
  await holdTimers(page, snackLasts, reportNoticeLasts);
  await friend.app.abuseKeys.ensureAbuseKey();
  const row = (text: string) => page.getByTestId(/^select-row-/).filter({ hasText: text });
  for (const text of ["one", "two", "three"]) {
    friend.say(text);
    await row(text).waitFor();
  }

  await row("two").getByText("two").hover();
  // The button stays down until the selection bar shows, since it is the long press that picks the
  // message.
  await page.mouse.down();
  await page.getByText("1 selected").waitFor();
  await page.mouse.up();
  await page.getByTestId("select-report").click();
  await page.getByRole("switch", { name: "Send the selected message to Velmura" }).click();
  await page.getByText("The report stays on your device.").waitFor();
  await page.getByTestId("report-Impersonation").click();
  await page.getByText("Reported and blocked.", { exact: true }).waitFor();
  await gone(page.getByTestId("report-send"));
  const account = friend.app.relayAccountId ?? "";
  expect(await inWindow(page, ({ blocks }, id) => blocks.isBlocked(id), account)).toBe(true);
  expect(boardAt(relay)).toContain("0 reports");

  // The notice crosses the header as it leaves.
  await inWindow(page, ({ snacks }) => snacks.shown && snacks.dismiss(snacks.shown));
  await gone(page.getByText("Reported and blocked.", { exact: true }));
  // The friend is already blocked here, and a report must still go out. The sheet opens with its
  // switch on again, because that state lives only as long as one sheet.
  await page.getByTestId("chat-header-name").click();
  await page.getByRole("button", { name: "Report", exact: true }).click();
  await page.getByTestId("report-Spam or scam").click();
  await page.getByText("Reported and blocked. Velmura received 3 verified messages.").waitFor();
});
