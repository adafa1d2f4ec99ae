/*
 * Drives the user's own profile pages in a real browser page, with a relay whose answers the tests
 * can fail or hold back. Where a second user is at hand, that friend looks the profile up to show
 * what has reached the service, apart from what the page claims. The first test is one long
 * journey whose steps build on each other: the saved profile, the seeded drafts and the open menu
 * are all used further down. The other two cover a save interrupted by the app lock and a save
 * without a handle.
 */
import { expect, test, vi } from "vitest";
import { undoLasts } from "#features/messaging/messages/messages.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { holdTimers, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

// Four minutes for each test, given in milliseconds.
vi.setConfig({ testTimeout: 240_000 });

test("the user edits their profile, keeps what they typed when nobody answers, and unmutes and deletes", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana", size: { width: 390, height: 800 } });
  // The copied draft is read back from the clipboard below, and the browser asks for leave to do
  // so.
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await page.getByTestId("v4-tab-4").click();
  const menu = page.getByTestId("v4-profile-menu");
  await menu.click();
  await page.getByTestId("v4-menu-edit").click();
  const editor = page.getByTestId("voice-edit-page");
  await editor.getByRole("textbox", { name: "Display name" }).fill("Ana of the Sea");
  await editor.getByTestId("voice-avatar-pick").click();
  await page.getByTestId("voice-avatar-mark").click();
  await page.getByTestId("pack-search").fill("sea");
  await page.getByTestId("pack-tone-3").click();
  expect(await accessibilityFaults(page, "[data-testid=pack-picker]")).toEqual([]);
  await page.getByTestId("pack-anchor").click();
  expect(await accessibilityFaults(page, "[data-testid=voice-edit-page]")).toEqual([]);

  // The relay's path contains the id, which the friend finds by the handle.
  const { id = "" } = (await friend.app.zidure.profile.voiceByHandle("ana")).voice ?? {};
  // Fails once only: the first save meets the 500, and the second, with the same input, goes
  // through.
  relay.test.answer(`POST /api/echo/${id}/profile`, 500, {}, { times: 1 });
  await page.getByTestId("voice-save").click();
  // Runs inside the page, so innerHeight is that of the window under test: the alert's lower edge
  // may be at 800 at most.
  const isInSight = (alert: Element) => alert.getBoundingClientRect().bottom <= innerHeight;
  await expect.poll(() => editor.getByRole("alert").evaluate(isInSight)).toBe(true);
  expect(await page.getByTestId("voice-name").inputValue()).toBe("Ana of the Sea");
  await page.getByTestId("voice-save").click();
  await page.getByText("Your profile is saved").waitFor();
  await page.getByTestId("v4-profile-name").getByText("Ana of the Sea").waitFor();
  const { voice } = await friend.app.zidure.profile.voiceByHandle("ana");
  // The tone with number 3 and the anchor picked above come together as "anchor:3".
  expect([voice?.title, voice?.pav]).toEqual(["Ana of the Sea", "anchor:3"]);
  const { follows } = friend.app.zidure;
  // A missing voice would give undefined here too, but the title checked above has already shown
  // that there is one.
  expect(voice && (await follows.attunePublic(voice))).toBeUndefined();
  expect(await follows.sendFollow(id)).toBe(true);
  await page.getByRole("button", { name: "Refresh" }).last().click();
  await page.getByTestId("v4-follow-count-followers").getByText("1", { exact: true }).waitFor();

  // Seeds one case for each branch: a muted id that no follow gives a name to, a draft for a
  // community the user isn't in, and a public draft.
  await inWindow(page, ({ zidure: { drafts, v4 } }) => {
    v4.toggleMuteHandle("echo-of-somebody");
    drafts.putDraft({ id: "d1", title: "Tides", text: "And the moon", target: "c:left", at: 1 });
    drafts.putDraft({ id: "d2", title: "Winds", text: "And sails", target: "public", at: 2 });
  });
  await menu.click();
  await page.getByTestId("v4-menu-muted").click();
  await page.getByRole("button", { name: "Unmute" }).click();
  await gone(page.getByText("echo-of-somebody"));
  await page.keyboard.press("Escape");
  await menu.click();
  await page.getByTestId("v4-menu-drafts").click();
  await page.getByRole("button", { name: "Tides" }).click();
  await page.getByText("Open the composer and paste it there.").waitFor();
  // The title and the text are copied together, with an empty line between them.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("Tides\n\nAnd the moon");
  // This is how long the page shows its Undo notice, and Undo is pressed further down.
  await holdTimers(page, undoLasts);
  await page.getByRole("button", { name: "Winds" }).focus();
  // A second "down" without an "up" is a key that is held.
  await page.keyboard.down("Delete");
  await gone(page.getByRole("button", { name: "Winds" }));
  // The focus has moved on to the next row while the key is still down, so a repeat of it lands on
  // "Tides".
  await page.getByRole("button", { name: "Tides" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.down("Delete");
  await page.keyboard.up("Delete");
  // The held key must not delete a second draft. Only the fresh press after the release does.
  await page.getByRole("button", { name: "Tides" }).waitFor();
  await page.keyboard.press("Delete");
  await page.getByText("No drafts").waitFor();
  // Brings back the draft deleted last, which is "Tides".
  await page.getByRole("button", { name: "Undo" }).click();
  await page.getByRole("button", { name: "Tides" }).waitFor();
  await page.keyboard.press("Escape");

  await menu.click();
  await page.getByTestId("v4-menu-delete").click();
  // A wide window has no such menu. What was asked from there is still answered.
  await page.setViewportSize({ width: 1400, height: 800 });
  // The card shows that the wide layout has taken over before the question is answered.
  await page.getByTestId("v4-profile-card").waitFor();
  // Without the exact match, the card's "Delete Account" would fit the name as well.
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByText("Your Zidure account is deleted").waitFor();
  expect((await friend.app.zidure.profile.voiceByHandle("ana")).voice).toBeUndefined();
});

test("whoever comes back to a profile that the lock has kept from being saved reads that it isn't", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana" });
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("284951");
    await appLock.setAppLockEnabled(true);
  });
  const { id = "" } = (await friend.app.zidure.profile.voiceByHandle("ana")).voice ?? {};
  await page.getByTestId("v4-tab-4").click();
  await page.getByTestId("v4-profile-menu").click();
  await page.getByTestId("v4-menu-edit").click();
  await page.getByTestId("voice-name").fill("Ana of the Sea");
  const path = `/api/echo/${id}/profile`;
  // Forgets earlier requests, so that the poll below can only see the one made by this save.
  relay.test.asked.clear();
  // Has to come before the click, or the answer could arrive before the lock.
  const release = relay.test.holdRequests(path);
  await page.getByTestId("voice-save").click();
  // Locking waits until the request is out. The answer is then released under the lock, and only
  // afterwards is the app unlocked.
  await expect.poll(() => relay.test.asked.has(path)).toBe(true);
  await inWindow(page, ({ appLock }) => appLock.lockNow());
  release();
  await inWindow(page, ({ appLock }) => appLock.tryUnlockWithPin("284951"));
  await page.getByText("Could not reach the relay — try again.").waitFor();
});

test("whoever has no @handle saves their topics alone, unless they have written who they are", async () => {
  const { page } = await atZidure();
  await page.getByTestId("v4-tab-4").click();
  await page.getByTestId("v4-profile-menu").click();
  await page.getByTestId("v4-menu-edit").click();
  // Nothing is changed by that, and nothing asked.
  for (let count = 1; count <= 2; count++) await page.getByTestId("v4-edit-topic-tech").click();
  await page.keyboard.press("Escape");
  await gone(page.getByTestId("voice-edit-page"));
  await page.getByTestId("v4-profile-menu").click();
  await page.getByTestId("v4-menu-edit").click();
  const name = page.getByTestId("voice-name");
  await name.fill("Ana");
  await page.getByTestId("voice-save").click();
  // A name can't be saved without a handle. The alert says so, and the typed text stays.
  await page.getByTestId("voice-edit-page").getByRole("alert").waitFor();
  expect(await name.inputValue()).toBe("Ana");
  // With the name empty again, only the topics are left to save, and that works without a handle.
  await name.fill("");
  await page.getByTestId("voice-save").click();
  await page.getByText("Your topics are saved").waitFor();
});
