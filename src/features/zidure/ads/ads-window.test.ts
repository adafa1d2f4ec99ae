import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { emptyPage } from "#test/browser.ts";
import { openWindow } from "#test/window.ts";
import { advertised, openAds, runsRelay } from "#test/zidure/ads.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("a business signs a browser in by its code, books there, confirms in Velmura, and signs it out", async () => {
  const { page, relay } = await openWindow("/kit?only=zidure/ads/");
  await page.getByRole("button", { name: "Zidure Ads" }).waitFor();
  for (const part of ["ads", "broadcasts"]) await runsRelay(relay, "open", part);
  await inWindow(page, ({ onboarding }) => onboarding.quickStart());
  await page.waitForFunction(() => window.velmura?.app.zidure.access.portalOpen);
  await inWindow(page, async ({ zidure: { access, posting, profile } }) => {
    await access.acceptEchoConsent();
    await profile.createVoice("shop", "The shop", "", "paw:0");
    await posting.postPublic(profile.myVoice?.id ?? "", "Fresh <b>bread</b>", { form: "clip" });
  });
  await openAds(relay, "shop", 5000);

  const web = await emptyPage();
  await web.goto(`${relay.url}/business.html`);
  await web.locator("#code").getByText("-").waitFor();
  const code = await web.locator("#code").innerText();
  await page.getByRole("button", { name: "Zidure Ads" }).click();
  await page.getByText(`Open ${new URL(relay.url).host}/business.html there`).waitFor();
  await page.getByTestId("portal-sessions-none").waitFor();
  expect(await page.getByTestId("portal-sign").isDisabled()).toBe(true);
  await page.getByTestId("portal-code").fill(code.toLowerCase());
  await page.keyboard.press("Enter");
  await page.getByText("Signed. The browser showing that code is in.").waitFor();
  await web.getByText("Signed in as The shop (@shop)").waitFor();
  await page.getByText(/^Signed in .* last used/).waitFor();

  await web.getByLabel("Shown to").selectOption("readers of a hashtag");
  await web.getByRole("textbox", { name: "Hashtag" }).fill("#Bread");
  await web.getByRole("button", { name: "Book" }).click();
  await web.locator("#bookings").getByText("Fresh <b>bread</b>").waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Zidure Ads" }).click();
  await page.getByText("Waiting for you to confirm").last().waitFor();
  await page.getByTestId("desktop-sheet").getByText("Confirm", { exact: true }).click();
  await page.getByTestId("booking-confirm-words").getByText("Fresh <b>bread</b>").waitFor();
  await page.getByRole("dialog").getByRole("button", { name: "Confirm" }).last().click();
  await page.getByText("Confirmed. It runs once Velmura has read it.").waitFor();
  const [{ id } = { id: "" }] = relay.zidure.broadcasts.bookings.of(
    (await inWindow(page, ({ zidure }) => zidure.profile.myVoice?.id)) ?? "",
    1,
  );
  expect(await runsRelay(relay, "approve", id)).toBe("The booking is approved.");
  await web.getByText("Approved").waitFor();
  await web.getByText("Your credit is good for 4000 devices.").waitFor();

  await page.getByTestId("portal-sessions-end-all").click();
  await page.getByText("Signed out of Zidure Ads everywhere.").waitFor();
  await page.getByTestId("portal-sessions-none").waitFor();
  await web.getByText("This browser was signed out.").waitFor();
  await web.locator("#code").getByText("-").waitFor();
  expect(await web.locator("#code").innerText()).not.toBe(code);
});

test("what is advertised counts once it is in sight, not below a sheet, and is gone when the reader dampens it", async () => {
  const { friend, page, relay } = await atZidure({ size: { width: 390, height: 700 } });
  const { posting, posts, profile } = friend.app.zidure;
  const home = profile.myVoice?.id ?? "";
  await posting.postPublic(home, "And the tide came in again. ".repeat(500), { form: "chapter" });
  for (let n = 1; n <= 8; n++)
    await posting.postPublic(home, `Tide ${n}\n\n${"and again\n\n".repeat(9)}`, { form: "clip" });
  await openAds(relay, "bea", 0);
  const id = await advertised(relay, home, posts.of(home)[0]?.id ?? "");
  const reach = () => relay.zidure.broadcasts.bookings.find(id)?.reach;
  const inFeed = () =>
    inWindow(page, async ({ zidure }) => {
      const feed = zidure.home.feed("clip");
      await feed.reload();
      return feed.rows.length;
    });
  await expect.poll(inFeed, { timeout: 30_000 }).toBe(8);
  await page.getByRole("button", { name: "Repost" }).first().click();
  await page.getByTestId("resound-create-voice").waitFor();
  const tile = page.getByTestId(`broadcast-${id}`);
  await tile.waitFor({ state: "attached" });
  // Whole, it would fill everybody's feed.
  await tile.getByText("Read the Chapter").waitFor();
  await tile.evaluate((element) => element.scrollIntoView({ block: "center" }));
  await inWindow(page, ({ clock }) => clock.sleep(2500));
  expect(reach()).toBe(0);
  await page.keyboard.press("Escape");
  await expect.poll(reach).toBe(1);

  await tile.getByRole("button", { name: "About this Broadcast" }).click();
  await page
    .getByTestId("broadcast-why")
    .getByText("bea paid for this post to be shown on Food & Drink")
    .waitFor();
  await page.getByTestId("broadcast-dampen").click();
  await page.getByTestId(`broadcast-dampened-${id}`).waitFor();
  await page.getByTestId(`broadcast-undampen-${id}`).click();
  await tile.waitFor();
  await inWindow(page, ({ zidure }) => zidure.broadcasts.setBroadcastTopicOff("food", true));
  await tile.waitFor({ state: "detached" });
  expect(reach()).toBe(1);
});
