/*
 * Takes one private Varo from invite to unfollowing, between a friend's app that plants it and a
 * browser window that joins. The steps build on each other in a single test, so a failure early on
 * stops the rest. What the friend's app records as members confirms both the joining and the
 * leaving.
 */
import { expect, test, vi } from "vitest";
import { EchoKey } from "#records/zidure/echo-key.ts";
import { inWindow } from "#test/at-home.ts";
import { plantVaro } from "#test/zidure/varos.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

// Two minutes, as the test drives a browser page and a second app through many waits.
vi.setConfig({ testTimeout: 120_000 });

test("a private Varo is followed by its link, read, answered and left again", async () => {
  const { friend, page } = await atZidure({ size: { width: 390, height: 760 } });
  const { privateVaros } = friend.app.zidure;
  const gid = await plantVaro(friend.app);
  const varo = friend.app.groups.groupConvo(gid) ?? expect.fail("there is no Varo");
  const key = privateVaros.echoKeyFor(varo) ?? expect.fail("there is no key");
  await inWindow(page, ({ deepLinks }, link) => deepLinks.handleUri(link), EchoKey.toUri(key));
  await page.getByText("Following :::sea_club — it appears in Zidure").waitFor();
  // The friend posts only after their own record shows the newcomer as second member.
  await expect.poll(() => varo.group?.members.length).toBe(2);
  await privateVaros.sendResonance(varo, "High tide at six");
  await inWindow(
    page,
    (app, chat) => app.until(() => app.conversations.byId(chat) !== undefined),
    `g:${gid}`,
  );
  // No list of chats shows it, so the public side has to.
  await page.getByTestId("v4-communities").click();
  await page.getByTestId(`varo-g:${gid}`).click();

  await page.getByText("High tide at six").waitFor();
  // What comes while the user is elsewhere waits for them, though the Varo is still open in its tab.
  const unread = () => inWindow(page, (app, chat) => app.conversations.byId(chat)?.unread, `g:${gid}`);
  // Zero has to be reached first, so that the 1 further down can only come from the post sent
  // while another tab is shown.
  await expect.poll(unread).toBe(0);
  await inWindow(page, ({ home }) => home.show(0));
  // A busy window leaves it a moment later.
  await page.getByTestId("varo-field").waitFor({ state: "hidden" });
  await privateVaros.sendResonance(varo, "Low tide at noon");
  await expect.poll(unread).toBe(1);
  await inWindow(page, ({ home }) => home.show(2));
  await expect.poll(unread).toBe(0);
  // The draft has to outlast leaving the Varo: "See you" is typed, the Varo is left and opened
  // again, and " there" completes the post to "See you there".
  await page.getByTestId("varo-field").fill("See you");
  await page.getByRole("button", { name: "Back", exact: true }).last().click();
  await page.getByTestId(`varo-g:${gid}`).click();
  // End puts the caret behind the restored draft, where the typing has to go on.
  await page.getByTestId("varo-field").press("End");
  await page.keyboard.type(" there");
  await page.keyboard.press("Enter");
  await page.getByText("See you there").waitFor();
  await page.getByText("High tide at six").click();
  await page.getByTestId("thread-field").fill("I'll bring the boat");
  await page.keyboard.press("Enter");
  await page.getByTestId("thread-page-title").getByText(":::sea_club · 1 reply").waitFor();
  await page.getByTestId("thread-page-back").click();
  await page.getByText("I'll bring the boat").waitFor();
  // The Varo stays open while the window grows from 390 to 1280 pixels, and the rest runs in the
  // wide layout with its rail.
  await page.setViewportSize({ width: 1280, height: 800 });
  // A notice opens it in the column of the tab, and covers none of the others.
  await inWindow(page, ({ navigation }, chat) => navigation.openChatAt(chat), `g:${gid}`);
  await page.getByTestId("v4-rail-1").click();
  await page.getByTestId("v4-rail-0").click();
  await page.getByTestId("varo-menu").click();
  await page.getByText("Unfollow").click();
  // The click before chose the menu entry; this button is the confirmation in the dialog.
  await page.getByRole("button", { name: "Unfollow" }).click();
  await expect.poll(() => varo.group?.members.length).toBe(1);
});
