import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { comes } from "#test/window.ts";

test("whose account the relay has lost begins anew or erases it, as they choose", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 390, height: 800 });
  const { page, relay } = home;
  await friendOf(home);
  const card = page.getByTestId("unknown-account");
  const click = (name: string, within = card) => within.getByRole("button", { name, exact: true }).click();
  const loseAccount = async () => {
    await comes(page, () => window.velmura?.app.connection.channelJoined);
    await inWindow(page, async ({ connection, relay }) => {
      await relay.deleteAccount();
      connection.disconnect();
      await connection.connectChannel();
    });
    await card.waitFor();
  };
  await loseAccount();
  await click("Try again");
  await page.getByText("Velmura keeps asking").waitFor();
  await click("Begin anew");
  await click("Begin anew", page.getByRole("dialog"));
  const news = page.getByTestId("new-account");
  await news.waitFor();
  expect(await card.count()).toBe(0);
  await click("Dismiss", news);
  await news.waitFor({ state: "detached" });

  await loseAccount();
  relay.test.answer("/api/me", 401, { error: "account_gone", proof: "made up" });
  await click("Erase it here");
  await click("Delete from this device", page.getByRole("dialog"));
  await page.getByText("and all its data were erased from this device.").waitFor();
  expect(await inWindow(page, ({ onboarding }) => onboarding.onboarded)).toBe(false);
});
