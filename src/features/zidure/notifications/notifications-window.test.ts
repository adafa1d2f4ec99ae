/*
 * Drives the notification list in a browser window. The user ana is operated through the page,
 * while a friend, bea, acts in code through her own app instance, so what ana sees has to travel
 * from one to the other. The first test sets up a post, a repost and an answer, then follows the
 * entries to their pages, through the filters, deletion and a second visit. The second test lets
 * ana ask to join two communities and has bea decide. The steps build on each other: what an
 * earlier step opens, filters or deletes is what the next one starts from.
 */
import { expect, test, vi } from "vitest";
import { toBase64 } from "#crypto/primitives/encoding.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { communityOf, granted } from "#test/zidure/communities.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("notifications lead to what they are about, are filtered and deleted, and are new only once", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const photo = toBase64(sample("photo.jpg"));
  const home = await inWindow(
    page,
    async ({ zidure: { posting, profile, uploads } }, photo) => {
      const home = profile.myVoice?.id ?? "";
      // The photo is handed over as base64 text. atob gives one letter for each byte, so its char
      // code is the byte.
      const bytes = Uint8Array.from(atob(photo), (letter) => letter.charCodeAt(0));
      const uploaded = await uploads.uploadPublicMedia(home, bytes);
      if ("err" in uploaded) throw new Error(uploaded.err);
      const post = { form: "clip", media: [uploaded.id] } as const;
      // postPublic answers with a refusal, or with nothing when the post went through. Throwing
      // here ends the test at its cause instead of at a later wait.
      const refusal = await posting.postPublic(home, "A post of mine", post);
      if (refusal) throw new Error(refusal);
      return home;
    },
    photo,
  );
  const { feeds, posting, reposts } = friend.app.zidure;
  const [card] = (await feeds.wavesFeed("clip")).cards;
  if (!card) throw new Error("there is no post");
  granted(await reposts.resoundPublic(card));
  granted(await posting.postPublic(home, "An answer for @ana", { parent: card.post.id, asVoice: true }));

  await page.getByTestId("v4-tab-3").click();
  await page.getByTestId("v4-notif-filter").waitFor();
  await page.getByRole("button", { name: "Refresh" }).last().click();
  const list = page.getByTestId("notif-list");
  // A locator is looked up again each time it is used, so this one still serves after pages were
  // opened over the list and after the tab was changed.
  const reply = list.getByRole("button", { name: "bea replied to your post" });
  await reply.waitFor();
  // The answer has no picture, so its entry falls back on the one in ana's post.
  await list
    .getByTestId(/^notif-thumb-reply-/)
    .locator("img")
    .waitFor();
  // What the service keeps for the user comes by itself, and may be the last.
  await expect.poll(() => list.getByTestId(/-new-dot$/).count()).toBe(3);
  // All the entries were made just now, so they share a single heading.
  expect(await list.getByTestId("notif-when-today").count()).toBe(1);
  expect(await accessibilityFaults(page, "[data-testid=notif-list]")).toEqual([]);

  // The row is opened by keyboard here and by a click further down, so both ways are covered.
  await reply.focus();
  await page.keyboard.press("Enter");
  await page.getByTestId("thread-page-title").waitFor();
  await page.getByText("A post of mine").last().waitFor();
  await page.getByRole("link", { name: "@ana" }).click();
  await page.getByTestId("v4-profile-back").click();
  await page.keyboard.press("Escape");
  // Opening pages over the list doesn't end the visit, so the mark is still there.
  await list.getByTestId("reply-new-dot").waitFor();

  // Where they were named, the reply stands alone.
  await list.getByRole("button", { name: "bea mentioned you" }).click();
  await page.getByTestId("thread-page-list").getByRole("button", { name: "Replying to @ana" }).click();
  await page.getByText("A post of mine").last().waitFor();
  // One Escape is for the answer opened from the mention, the other for the post it replies to.
  for (let pages = 0; pages < 2; pages++) await page.keyboard.press("Escape");

  await page.getByTestId("v4-notif-filter").click();
  await page.getByTestId("v4-notif-filter-reposts").click();
  await gone(reply);
  await page.getByTestId("v4-notif-delete").click();
  // This deletes under the reposts filter only. The mention and the reply are still needed under
  // "all" further down.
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
  // Going to another tab and back is what ends the visit. The reply then loses its dot, but its
  // entry stays.
  await page.getByTestId("v4-tab-2").click();
  await page.getByTestId("v4-search-header").waitFor();
  await page.getByTestId("v4-tab-3").click();
  await gone(list.getByTestId("reply-new-dot"));
  await reply.waitFor();
});

test("whoever waits before a community reads here, and on the list of theirs, how it was decided", async () => {
  const { friend, page } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  const { reading, staff } = friend.app.zidure.communities;
  // The requests are read from what was last fetched, so the community is fetched anew first.
  // Taking the first request is enough, as only ana asks in each community.
  const decide = async (id: string, decision: "approve" | "decline") => {
    granted(await reading.refreshCommunity(id, { anew: true }));
    const [request] = staff.requestsOf(id);
    granted(await staff.decide(id, request?.member ?? "", decision, request?.box));
  };
  // Without a handle given, the community is the sea_people of the loop below.
  const sea = await communityOf(friend, [], { hidden: false });
  const garden = await communityOf(friend, [], { hidden: false, handle: "gardeners" });
  for (const handle of ["sea_people", "gardeners"]) {
    await page.getByTestId("v4-tab-2").click();
    await page.getByTestId("v4-search").fill(`:::${handle}`);
    await page.getByRole("button", { name: "Join", exact: true }).click();
    // Join is pressed twice: on the community that was found, then in the dialog that opens from
    // it.
    await page.getByRole("dialog").getByRole("button", { name: "Join" }).click();
    await page.getByText("Requested — the Conductor will look at it.").waitFor();
  }
  await page.getByTestId("v4-tab-3").click();
  const list = page.getByTestId("notif-list");
  await list.getByText("Asked to join :::gardeners").waitFor();
  await decide(garden, "decline");
  await page.getByRole("button", { name: "Refresh" }).last().click();
  await list.getByText(":::gardeners did not let you in").waitFor();

  // No Refresh is pressed after this decision: opening the list of communities has to be enough to
  // show it.
  await decide(sea, "approve");
  await page.getByTestId("v4-tab-0").click();
  await page.getByRole("button", { name: "Communities", exact: true }).click();
  await page.getByTestId("v4-joined").getByText(":::sea_people").waitFor();
});
