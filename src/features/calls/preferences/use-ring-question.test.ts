/*
 * Checks in a real window that the question about call notifications waits for the browser's own
 * question and for an unsent message. Each attempt leaves the window and returns to it, which is
 * what starts the hook's timer. An attempt that is held back isn't marked as asked, so it doesn't
 * use up the week and the last return can still succeed.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { launched, setInFront } from "#test/window.ts";

/** Runs in the page: the browser asks about notices, and the user leaves that open until the test answers. */
function askAboutNotices(): void {
  // Configurable, because the answer below defines the property a second time, which would
  // otherwise throw.
  Object.defineProperty(Notification, "permission", { value: "default", configurable: true });
  Notification.requestPermission = () =>
    new Promise((resolve) => {
      window.addEventListener("answer", () => {
        Object.defineProperty(Notification, "permission", { value: "denied" });
        resolve("denied");
      });
    });
}

test("nobody is asked about calls while the browser asks about notices, or while they write", async () => {
  // Without prompts the hook returns before it sets any timer.
  const home = await atHome(undefined, undefined, { prompts: true });
  const { page } = home;
  await page.getByRole("button", { name: "Not now" }).click();
  const friend = await friendOf(home);
  // An init script runs only in pages loaded after it, hence the reload.
  await page.addInitScript(askAboutNotices);
  await page.reload();
  await launched(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
  await page.getByTestId(`chat-${friend.chatId}`).click();
  const question = page.getByRole("heading", { name: "Turn on notifications for calls" });
  const comeBack = async () => {
    await setInFront(page, false);
    await setInFront(page, true);
  };
  const isAsked = async () => {
    await comeBack();
    // Longer than the 2000 ms that the hook waits after a return, so a question that was due would
    // be visible by now.
    await page.waitForTimeout(3000);
    return question.isVisible();
  };

  expect(await isAsked()).toBe(false);
  await page.evaluate(() => window.dispatchEvent(new Event("answer")));
  await page.keyboard.type("See you at eight");
  expect(await isAsked()).toBe(false);
  await page.keyboard.press("Enter");
  // Once the friend has the message, it is no longer being written and the next return may ask.
  await expect.poll(() => friend.chat.messages.at(-1)?.text).toBe("See you at eight");
  await comeBack();
  await question.waitFor();
});
