/*
 * Checks in a real window that locking takes the feed off the page and that unlocking restores it
 * without a press. A friend's app posts, and the window's own app is locked and unlocked from
 * within through inWindow. The last test makes the message store fail to open, and follows the
 * "Try again" button until the feed is back.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("behind the lock the feed is gone, and comes back with it", async () => {
  const { friend, page } = await atZidure();
  const { posting, profile } = friend.app.zidure;
  expect(await posting.postPublic(profile.myVoiceId ?? "", "The sea", { form: "clip" })).toBeUndefined();
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  // Waits until the page has really been taken down, so that the text found after unlocking must
  // have been drawn anew.
  await page.getByTestId("v4-header").first().waitFor({ state: "detached" });
  expect(await inWindow(page, ({ appLock }) => appLock.tryUnlockWithPin("482917"))).toBe(true);
  await page.getByText("The sea").waitFor();
});

test("a wide window shows each tab after the lock as it was, and nothing has to be pressed", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 1400, height: 900 } });
  const { posting, profile } = friend.app.zidure;
  const long = `# The harbour\n\n${"It was quiet. ".repeat(40)}`;
  expect(await posting.postPublic(profile.myVoiceId ?? "", long, { form: "chapter" })).toBeUndefined();
  await inWindow(page, async ({ appLock, zidure }) => {
    await zidure.posting.postPublic(zidure.profile.myVoiceId ?? "", "My own words", { form: "clip" });
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
  });
  // The lock and its lifting could show a wrong page for a moment only, which a look at the end
  // would miss. The observer checks after each change of the page's nodes and leaves a mark on the
  // body, which stays when the text is gone.
  await page.evaluate(() => {
    const look = () => {
      const found = /Zidure is not open|Welcome to Zidure/.exec(document.body.textContent ?? "");
      if (found) document.body.dataset.turnedAway = found[0];
    };
    new MutationObserver(look).observe(document.body, { subtree: true, childList: true });
  });
  // The keys are the numbers of the tabs. Object.entries gives them as text, "1", "4" and "5",
  // which is why front.tab is made into text before it is compared.
  const shows = { 1: "The harbour", 4: "My own words", 5: "Your communities" };
  for (const [tab, words] of Object.entries(shows)) {
    await page.getByTestId(`v4-rail-${tab}`).click();
    // Looks only within what is marked as shown, so the same words elsewhere in the page don't
    // count.
    const shown = page.locator("[data-shown=true]").getByText(words).first();
    await shown.waitFor();
    // Each further round locks what the unlocking before it has restored, so a state that survives
    // only one lock is noticed.
    for (let time = 0; time < 3; time++) {
      await inWindow(page, ({ appLock }) => appLock.lockNow());
      await shown.waitFor({ state: "detached" });
      expect(await inWindow(page, ({ appLock }) => appLock.tryUnlockWithPin("482917"))).toBe(true);
      await shown.waitFor();
      expect(await inWindow(page, ({ zidure }) => `${zidure.front.tab}`)).toBe(tab);
    }
  }
  expect(await page.evaluate(() => document.body.dataset.turnedAway)).toBeUndefined();
});

test("a history that can't be read says so, also when it still can't, and brings the feed back once it can", async () => {
  const { friend, page } = await atZidure();
  const { posting, profile } = friend.app.zidure;
  expect(await posting.postPublic(profile.myVoiceId ?? "", "The sea", { form: "clip" })).toBeUndefined();
  await inWindow(page, async ({ messageStore, storeBoot }) => {
    // Bound, because the method is called later without its object and would lose its this.
    const open = messageStore.open.bind(messageStore);
    const opening = { open: false, path: "", existed: true, reset: false };
    // The mark on the body is read at each call, so the test can mend the store from outside
    // without replacing the function again.
    messageStore.open = async (...given) => (document.body.dataset.mended ? open(...given) : opening);
    await storeBoot.reopen();
  });
  const again = page.getByRole("button", { name: "Try again" });
  // Pressed while the store still can't open: the failure has to be told, and the button has to
  // remain for the next try.
  await again.click();
  await page.getByText("Something went wrong. Try again.").waitFor();
  await page.evaluate(() => {
    document.body.dataset.mended = "yes";
  });
  await again.click();
  await page.getByText("The sea").waitFor();
});
