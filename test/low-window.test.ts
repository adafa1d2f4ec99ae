/*
 * Checks in very small windows, as a high zoom leaves them, that what a user needs is in sight and
 * not merely in the page. The tests walk through a chat, the list, the lock, a question and the
 * making of a group, and look at each stop.
 */
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { inChat, inWindow } from "./at-home.ts";
import { isInSight } from "./window.ts";

/**
 * Asks about all of them again until they are in sight in the same round. With two of which the
 * second is hidden, [true, false] is held against [true, true], so a failure shows by its place
 * which one is missing.
 */
function allInSight(...all: Locator[]): Promise<void> {
  return expect.poll(() => Promise.all(all.map(isInSight))).toEqual(all.map(() => true));
}

test("at 300 %, a chat says whom it is with and leads back, several chats are in sight, and so is what is wrong with a PIN", {
  timeout: 120_000,
}, async () => {
  // At 300 %, 455 by 256 fills 1365 by 768 pixels of a screen. The 683 by 384 of the other test
  // fill 1366 by 768 at 200 %.
  const { friend, page } = await inChat({ width: 455, height: 256 });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  friend.say("The boat leaves at six");
  await allInSight(
    page.getByTestId("chat-header-name"),
    button("Back"),
    button("Voice call"),
    page.getByTestId("message-list").getByText("The boat leaves at six"),
    page.getByRole("textbox", { name: "Message" }),
  );

  await button("Back").click();
  const rows = page.getByTestId("chats-list").locator("[data-chat]");
  await allInSight(rows.nth(0), rows.nth(1));

  // The PIN is set before the lock is switched on, and `lockNow` comes last, to bring up the PIN
  // field that is awaited next.
  await inWindow(page, async ({ accountPin, appLock }) => {
    await accountPin.setVelmuraPin("314159");
    await appLock.setAppLockEnabled(true);
    appLock.lockNow();
  });
  // Typed keys go to whatever has the focus, so the field must have it first.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  // A wrong PIN as long as the right one, typed without any key to confirm it.
  await page.keyboard.type("271828");
  await allInSight(page.getByText("That PIN doesn’t match."), button("1"), button("0"));

  // Beside a chat, the list is narrow, and with a PIN the bar has a button more.
  await page.keyboard.type("314159");
  await page.setViewportSize({ width: 768, height: 300 });
  const search = page.getByRole("searchbox", { name: "Search anything" });
  // Polled, as the layout may still be changing after the unlocking and the new size.
  await expect.poll(() => search.evaluate(({ clientWidth }) => clientWidth)).toBeGreaterThan(80);
});

test("at 200 %, a question shows its answers, and at 300 % whoever makes a group sees whom they can tick", {
  timeout: 120_000,
}, async () => {
  const { page } = await inChat({ width: 683, height: 384 });
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await page.getByRole("textbox", { name: "Message" }).fill("The boat leaves at six");
  await page.keyboard.press("Enter");
  await button("Message menu").click();
  await button("Delete to Both").click();
  await allInSight(
    page.getByRole("heading", { name: "Delete to Both?" }),
    button("Delete"),
    button("Cancel"),
  );
  // The question has to be gone before the buttons behind it can be tapped.
  await button("Cancel").click();

  await page.setViewportSize({ width: 455, height: 256 });
  await button("Back").click();
  await button("New chat").click();
  await page.getByText("Create ::New group").click();
  await allInSight(page.getByRole("checkbox", { name: ":Bea" }));
});
