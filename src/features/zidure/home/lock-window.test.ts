/*
 * Locks and unlocks the app in an open window, and checks that the content leaves the page and
 * returns without a click. `page` looks at what is drawn, while `inWindow` runs code against the
 * app inside that window.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 90_000 });

test("behind the lock the feed is gone, and comes back with it", async () => {
  const { friend, page } = await atZidure();
  const { posting, profile } = friend.app.zidure;
  // A refusal would be returned, so undefined means that the post went out.
  expect(await posting.postPublic(profile.myVoiceId ?? "", "The sea", { form: "clip" })).toBeUndefined();
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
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
  // The keys are values of `publicTabs`. `Object.entries` gives them as strings, which is why
  // `front.tab` is made a string before the two are compared.
  const shows = { 1: "The harbour", 4: "My own words", 5: "Your communities" };
  for (const [tab, words] of Object.entries(shows)) {
    await page.getByTestId(`v4-rail-${tab}`).click();
    const shown = page.locator("[data-shown=true]").getByText(words).first();
    await shown.waitFor();
    // Three rounds, so that something which survives the first lock but not a later one is noticed
    // too.
    for (let time = 0; time < 3; time++) {
      await inWindow(page, ({ appLock }) => appLock.lockNow());
      // Without this wait, the next one could be met by the words that were there before the lock.
      await shown.waitFor({ state: "detached" });
      expect(await inWindow(page, ({ appLock }) => appLock.tryUnlockWithPin("482917"))).toBe(true);
      await shown.waitFor();
      expect(await inWindow(page, ({ zidure }) => `${zidure.front.tab}`)).toBe(tab);
    }
  }
});
