import { expect, test, vi } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { granted } from "#test/communities.ts";
import { sample } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { atZidure } from "#test/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("notifications lead to what they are about, are filtered and deleted, and are new only once", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const home = await inWindow(page, async ({ zidure: { posting, profile } }) => {
    const home = profile.myVoice?.id ?? "";
    const refusal = await posting.postPublic(home, "A post of mine", { form: "clip" });
    if (refusal) throw new Error(refusal);
    return home;
  });
  const { feeds, posting, reposts, uploads } = friend.app.zidure;
  const [card] = (await feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  granted(await reposts.resoundPublic(card));
  const uploaded = await uploads.uploadPublicMedia(home, sample("photo.jpg"));
  const media = "id" in uploaded ? [uploaded.id] : expect.fail(uploaded.err);
  granted(
    await posting.postPublic(home, "An answer for @ana", { parent: card.post.id, media, asVoice: true }),
  );

  await page.getByTestId("v4-tab-3").click();
  await page.getByRole("button", { name: "Refresh" }).last().click();
  const list = page.getByTestId("notif-list");
  const reply = list.getByRole("button", { name: "bea replied to your post" });
  await reply.waitFor();
  await list
    .getByTestId(/^notif-thumb-reply-/)
    .locator("img")
    .waitFor();
  expect(await list.getByTestId("notif-when-today").count()).toBe(1);
  expect(await list.getByTestId(/-new-dot$/).count()).toBe(3);
  expect(await accessibilityFaults(page, "[data-testid=notif-list]")).toEqual([]);

  await reply.focus();
  await page.keyboard.press("Enter");
  await page.getByTestId("thread-page-title").waitFor();
  await page.getByText("A post of mine").last().waitFor();
  await page.keyboard.press("Escape");
  await list.getByTestId("reply-new-dot").waitFor();

  await page.getByTestId("v4-notif-filter").click();
  await page.getByTestId("v4-notif-filter-reposts").click();
  await gone(reply);
  await page.getByTestId("v4-notif-delete").click();
  await page.getByTestId("v4-notif-del-all").click();
  await page.getByTestId("v4-notif-del-go").click();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByTestId("notif-empty").getByText("When someone reposts").waitFor();
  await page.getByTestId("v4-notif-filter").click();
  await page.getByTestId("v4-notif-filter-requests").click();
  await page.getByTestId("notif-empty").getByText("Message requests are switched off").waitFor();
  await page.getByTestId("v4-notif-filter").click();
  await page.getByTestId("v4-notif-filter-all").click();

  await list.getByTestId(/^mention-dismiss-/).click();
  await gone(list.getByTestId("mention-new-dot"));
  await page.getByTestId("v4-tab-2").click();
  await page.getByTestId("v4-tab-3").click();
  await gone(list.getByTestId("reply-new-dot"));
  await reply.waitFor();
});
