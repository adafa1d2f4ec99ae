import { expect, test, vi } from "vitest";
import { EchoPost } from "#records/zidure/public-post.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow, somebody } from "#test/at-home.ts";
import { sample } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { atZidure, publicSideOf } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("the user follows an author, sees who else does and shows it, and blocks somebody whom they have muted", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana" });
  const bea = friend.app.zidure.profile.myVoiceId ?? "";
  const cyn = await somebody(relay);
  await publicSideOf(cyn, "cyn");
  const { followLists, follows, profile } = cyn.zidure;
  const { voice } = await profile.voiceByHandle("bea");
  expect(voice && (await follows.attunePublic(voice))).toBeUndefined();
  expect(await follows.sendFollow(bea)).toBe(true);
  expect(await followLists.setFollowListsPublic(false)).toBeUndefined();
  const { posting, uploads } = friend.app.zidure;
  const photo = await uploads.uploadPublicMedia(bea, sample("photo.jpg"));
  const media = "id" in photo ? [photo.id] : expect.fail(photo.err);
  expect(await posting.postPublic(bea, "The sea", { form: "clip", media })).toBeUndefined();
  const pictures = `GET /api/echo/${bea}/media`;
  // The pictures fail from before the profile is opened, so the first thing to wait for there is
  // the svg that stands in the picture's place.
  relay.test.answer(pictures, 503);

  await inWindow(page, ({ zidure }) => zidure.home.feed("clip").reload());
  const { store } = relay.zidure;
  const columns = store.all<{ name: string }>("SELECT name FROM pragma_table_info('posts')");
  // All columns but these five are copied from the original post, whatever they are called. Of the
  // five, `n` isn't in the insert at all, and the other four get values of their own.
  const copied = columns.map(({ name }) => name).filter((name) => !/^(n|id|body|created|media)$/.test(name));
  // Makes 50 older copies of "The sea". Copy 1 is "Day 50", created 1 before the original, and
  // copy 50 is "Day 1", created 50 before it. "Day 1" is therefore the oldest, and seeing it means
  // that the earlier posts were loaded to their end.
  store.run(
    `WITH RECURSIVE many (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM many WHERE i < 50)
      INSERT INTO posts (id, body, created, media, ${copied})
        SELECT 'earlier' || i, 'Day ' || (51 - i), created - i, '', ${copied} FROM posts, many WHERE body = 'The sea'`,
  );
  await page
    .getByTestId(/^v4-author-/)
    .first()
    .click();
  const followers = page.getByTestId("v4-follow-count-followers");
  await followers.getByText("1", { exact: true }).waitFor();
  expect(await accessibilityFaults(page, "[data-testid=v4-visitor]")).toEqual([]);
  const profilePage = page.getByTestId("v4-visitor");
  await profilePage.getByTestId("media-picture-0").locator("svg").waitFor();
  // From here the pictures fail only once more, so a single refresh may not be enough. The poll
  // presses Refresh on every try until an img is there.
  relay.test.answer(pictures, 503, {}, { times: 1 });
  await expect
    .poll(async () => {
      await page.getByRole("button", { name: "Refresh" }).last().click();
      return profilePage.getByTestId("media-picture-0").locator("img").count();
    })
    .toBe(1);
  const older = profilePage.getByTestId("v4-visitor-older");
  // The first press on the button for older posts fails and must show an alert. The second must
  // still work, which needs the place in the list to outlast the failure.
  relay.test.answer("/api/echo/voice/bea", 503, {}, { times: 1 });
  await older.click();
  await profilePage.getByRole("alert").waitFor();
  await older.click();
  await profilePage.getByText("Day 1", { exact: true }).waitFor();
  await page.getByTestId("v4-visitor-follow").click();
  await page.getByTestId("v4-visitor-following").waitFor();
  await followers.getByText("2", { exact: true }).waitFor();

  // One list is on its way for as long as the user looks at the other.
  const answer = relay.test.holdRequests(`/api/echo/${bea}/followers`);
  // A second press opens no second page.
  await followers.dblclick();
  await page.getByTestId("v4-follows-tab-following").click();
  await page.getByText("Not following anyone yet").waitFor();
  await page.getByTestId("v4-follows-tab-followers").click();
  // The held answer is let go only now, when the user is back at the followers, and the list must
  // still fill in.
  answer();
  await page.getByTestId("v4-follows-others").getByText("+ 1 more, who is not named").waitFor();
  await page.getByRole("button", { name: "@ana" }).click();

  await page.getByTestId("v4-profile-follows").getByTestId("v4-follow-count-followers").click();
  await page.getByTestId("v4-follows-public").click();
  await page.getByTestId("v4-follows-private").waitFor();
  // Three pages lie above bea's profile by now: bea's follow lists, the user's own profile and the
  // user's own follow lists. Each Escape closes one of them.
  for (let pages = 0; pages < 3; pages++) await page.keyboard.press("Escape");

  // Muting comes first, so that the checks below can tell the two apart: the mute is still there
  // while bea is blocked, and unblocking ends it as well.
  for (const deed of ["Mute @bea", "Block @bea"]) {
    await page.getByTestId("v4-visitor-more").click();
    await page.getByRole("menuitem", { name: deed }).click();
  }
  await page.getByText("Blocked @bea").waitFor();
  const isMuted = () => inWindow(page, ({ zidure }, id) => zidure.v4.mutedHandles.has(id), bea);
  expect(await isMuted()).toBe(true);
  const blocked = page.getByTestId("v4-visitor-blocked");
  await blocked.getByRole("button", { name: "Unblock" }).click();
  await gone(blocked);
  expect(await isMuted()).toBe(false);
});

test("a visitor reads whom somebody has answered, whether that thread is at hand or not", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana" });
  const bea = friend.app.zidure.profile.myVoiceId ?? "";
  const ben = await somebody(relay);
  const cleo = await somebody(relay);
  const mark = await somebody(relay);
  await publicSideOf(ben, "ben");
  await publicSideOf(cleo, "cleo");
  await publicSideOf(mark);
  // Posts and then looks the post up by its body, as posting returns no id here. Bodies must
  // therefore differ within an echo, or `find` could give an earlier post; cleo's replies carry
  // the id they answer for that reason. Whoever has no voice, as mark here, posts without one.
  const write = async ({ zidure }: typeof ben, body: string, parent?: string, echo = bea) => {
    const asVoice = zidure.profile.myVoice !== undefined;
    expect(await zidure.posting.postPublic(echo, body, { form: "clip", parent, asVoice })).toBeUndefined();
    return zidure.posts.of(echo).find((post) => post.body === body) ?? expect.fail("it isn't there");
  };
  const { id } = await write(friend.app, "Where is my boat?");
  const byBen = await write(ben, "I sail it", id);
  const byMark = await write(mark, "I sell it", id);
  for (const one of [id, byMark.id, byBen.id]) await write(cleo, `Thief! ${one}`, one);
  const own = await write(cleo, "Boats to let", undefined, cleo.zidure.profile.myVoiceId);

  await page.getByRole("button", { name: "Refresh" }).first().click();
  await page.getByTestId(`v4-author-${own.id}`).click();
  await page.getByTestId("v4-visitor-tab-1").click();
  const lines = page.getByTestId("v4-visitor").getByTestId(/^v4-replying-/);
  // The replies were written to bea, mark and ben in that order, and the newest stands on top, so
  // the names come in reverse. Mark has no handle and is named by the letters of the post.
  const all = ["@ben", EchoPost.letters(byMark), "@bea"].map((name) => `Replying to ${name}`);
  await expect.poll(() => lines.allInnerTexts()).toEqual(all);
  await lines.first().click();
  await page.getByTestId("thread-page-list").getByText("I sail it").waitFor();
  await page.getByTestId("thread-page-back").click();
  // Now the thread is at hand in the window, and the lines must read just as they did without it.
  await inWindow(page, ({ zidure }, bea) => zidure.posts.readPublicThread(bea), bea);
  expect(await lines.allInnerTexts()).toEqual(all);
});

test("whoever has answered the user's request has a chat with them, to which their profile leads", async () => {
  const { page, relay } = await atZidure({ handle: "ana" });
  const cyn = await somebody(relay);
  await publicSideOf(cyn, "cyn");
  const { inbox, posting, profile, requests } = cyn.zidure;
  expect(await profile.updateVoice(true)).toBeUndefined();
  expect(await posting.postPublic(profile.myVoiceId ?? "", "The sea", { form: "clip" })).toBeUndefined();
  await page.getByRole("button", { name: "Refresh" }).first().click();
  await page.getByTestId(/^v4-author-/).click();
  const message = page.getByTestId("v4-visitor-message");
  await message.click();
  await page.getByTestId("voice-message-note").fill("Shall we sail?");
  await page.getByTestId("voice-message-send").click();
  // The message button has given way to "Requested", as they were asked today and there is no chat
  // yet.
  await page.getByTestId("v4-visitor-requested").waitFor();

  await inbox.fetchVoiceRequests({ force: true });
  const [request = expect.fail("no request")] = requests.voiceRequests;
  // The defaults run only where the value is undefined, so a missing request or chat fails the
  // test right here.
  const { chat = expect.fail("no chat") } = await requests.acceptVoiceRequest(request);
  await cyn.outgoing.sendMessage(chat, "Tomorrow!");
  // The same locator finds the button again: once a chat exists, its test id changes back from
  // "v4-visitor-requested", and a press opens that chat instead of asking anew.
  await message.click();
  await page.getByText(/^You wrote to .@cyn. in a message request: .Shall we sail\?.$/).waitFor();
});
