import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 90_000 });

test("behind the lock the feed is gone, and comes back with it", async () => {
  const { friend, page } = await atZidure();
  const { posting, profile } = friend.app.zidure;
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
