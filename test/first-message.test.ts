import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";
import { holdTimers } from "./at-home.ts";
import { openWindow, openWindowAt } from "./window.ts";

/** Somebody before a window, with nothing but a mouse and a keyboard. What they see stays in test-results. */
function newcomer(page: Page, name: string) {
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const picture = (step: string) =>
    page.screenshot({
      path: join(programFolder, `test-results/first-message-${name}-${step}.png`),
      animations: "disabled",
    });
  const sees = (name: string) => page.getByRole("heading", { name, exact: true }).waitFor();
  return {
    page,
    picture,
    sees,
    tap: (name: string) => button(name).click(),
    async choosePin(): Promise<void> {
      await sees("Choose your Velmura PIN");
      await picture("3-pin");
      // The keys reach the pad also after a click beside it.
      await page.mouse.click(5, 5);
      await page.keyboard.type("314159");
      await sees("Enter it again");
      await page.keyboard.type("314159");
      await page.getByText("Saved.", { exact: true }).click();
      await sees("Velmura");
    },
    async openInvites(): Promise<void> {
      await page.getByTestId("chats-compose-fab").click();
      await page.getByRole("button", { name: "Add :Handle" }).click();
      await sees("Connect with a :Handle");
    },
    async write(text: string): Promise<void> {
      await page.getByRole("textbox", { name: "Message" }).and(page.locator(":focus")).waitFor();
      await page.keyboard.type(text);
      await page.keyboard.press("Enter");
    },
  };
}

test("two newcomers get from the terms to a message that arrives", { timeout: 180_000 }, async () => {
  const first = await openWindow();
  const second = await openWindowAt(first.relay);
  const [ann, ben] = [newcomer(first.page, "ann"), newcomer(second.page, "ben")];
  await ann.page.setViewportSize({ width: 1200, height: 800 });
  await ben.page.setViewportSize({ width: 390, height: 760 });
  await ben.page.emulateMedia({ colorScheme: "dark" });
  // A notice stays until it is tapped away, however busy the machine is.
  await Promise.all([ann, ben].map(({ page }) => holdTimers(page, snackLasts)));

  const [, bensHandle] = await Promise.all([
    (async () => {
      await ann.picture("1-terms");
      await ann.tap("Accept & Continue");
      await ann.sees("You are in");
      await ann.picture("2-tour");
      for (const slide of ["Save your 12 words", "Your recovery code", "Notifications"]) {
        await ann.page.keyboard.press("Enter");
        await ann.sees(slide);
      }
      await ann.page.context().grantPermissions(["notifications"]);
      await ann.picture("2-tour-end");
      await ann.tap("Allow notifications");
      await ann.choosePin();
    })(),
    (async () => {
      await ben.picture("1-terms");
      await ben.tap("Accept & Continue");
      const told = await ben.page.getByText("Your :Handle is").textContent();
      await ben.picture("2-tour");
      await ben.tap("Skip");
      await ben.choosePin();
      return /is (:\w+)/.exec(told ?? "")?.[1] ?? "";
    })(),
  ]);
  await Promise.all([ann.picture("4-home"), ben.picture("4-home")]);

  await ben.openInvites();
  await ben.tap("Share invite");
  await ben.page.getByText("Link copied").waitFor();
  await ben.picture("5-invite");
  await ben.page.getByText("Link copied").click();
  await ben.page.keyboard.press("Escape");

  await ann.openInvites();
  await ann.page.getByPlaceholder("Paste their Account ID").click();
  await ann.page.keyboard.insertText(await ben.page.evaluate(() => navigator.clipboard.readText()));
  await ann.picture("5-invite");
  await ann.page.keyboard.press("Enter");
  await ann.page.getByTestId("chats-list").getByText(bensHandle.slice(1)).click();
  await ann.write("Good morning");
  await ann.page.getByRole("img", { name: "Delivered", exact: true }).first().waitFor();
  await ann.picture("6-delivered");

  // The row says "Online" in place of the last message as soon as Ben knows that she is.
  const arrived = ben.page.getByTestId("chats-list").getByText(/^(Good morning|Online)$/);
  await arrived.waitFor();
  expect(await ben.page.getByText("MESSAGE REQUESTS").count()).toBe(0);
  await ben.picture("6-arrived");
  await arrived.click();
  await ben.page
    .getByText(/^Good morning/)
    .last()
    .waitFor();
  await ben.write("Morning!");
  await ann.page.getByRole("img", { name: "Seen", exact: true }).first().waitFor();
  await ann.page
    .getByText(/^Morning!/)
    .last()
    .waitFor();
  await Promise.all([ann.picture("7-answered"), ben.picture("7-answered")]);
});
