/*
 * Changes several settings through the interface, reloads the page, and checks what comes back.
 * The follow lists are asked of the service anew, with the first answer made to fail, while post
 * defaults and search history are read from what the window itself has kept. A friend's separate
 * application confirms what others can see.
 */
import { expect, test, vi } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

vi.setConfig({ testTimeout: 180_000 });

test("lists that were closed are shown as closed after a restart, and only once the service has said so", async () => {
  const { friend, page, relay } = await atZidure({ handle: "ana", size: { width: 390, height: 900 } });
  const id = (await inWindow(page, ({ zidure }) => zidure.profile.myVoice?.id)) ?? "";
  const known = () => friend.app.zidure.profile.voiceByHandle("ana");
  await page.getByTestId("v4-tab-4").click();
  await page.getByTestId("v4-profile-menu").click();
  await page.getByTestId("v4-menu-settings").click();
  const lists = page.getByRole("switch", { name: "Show my followers and following" });
  await lists.click();
  await page.getByText("Only the counts show.").waitFor();
  await page.getByRole("switch", { name: "Take message requests" }).click();
  await page.getByText("People who find @ana can ask to talk.").waitFor();
  expect((await known()).voice?.dm).toBe(true);
  await page.getByRole("switch", { name: "Allow screenshots of my posts" }).click();
  await inWindow(page, ({ zidure }) => zidure.search.rememberSearch("boats"));
  await page.getByText("1 search, kept on this computer only").click();
  await page.getByText("Nothing to clear.").waitFor();
  await page.getByTestId("echoes-set-flashbacks").waitFor();
  // A page that is left takes along what it hasn't written yet.
  await inWindow(page, ({ zidure }) => zidure.v4Document.saved());

  await page.reload();
  await page.waitForFunction(() => window.velmura?.app.start.bootstrapped);
  await inWindow(page, async (app) => {
    app.accountPin.deferPinSetup();
    // Before that nobody can be asked, and the failure would still be to come.
    await app.until(() => app.connection.channelJoined && app.zidure.access.publicEchoesAvailable);
  });
  // Fails a single request, so the settings open on the row that asks again and the tap on it gets
  // a real answer. It has to be set before the settings are opened.
  relay.test.answer(`/api/echo/${id}/follows`, 500, {}, { times: 1 });
  await goToSettings(page);
  await settingsRow(page, "Zidure").click();
  await page.getByText("Could not reach the relay — try again.").click();
  // Matches only a switch that is off, so the click waits until the closed state is shown.
  // Clicking any switch of that name could pass with the wrong value on screen.
  await lists.and(page.getByRole("switch", { checked: false })).click();
  await lists.and(page.getByRole("switch", { checked: true })).waitFor();
  expect((await friend.app.zidure.followLists.followCounts(id))?.public).toBe(true);
  const kept = await inWindow(page, ({ zidure }) => [zidure.v4.postDefaults, zidure.search.history.size]);
  // `shots` was switched once before the reload and `saves` never touched; the one search,
  // "boats", was cleared, hence a size of 0.
  expect(kept).toEqual([{ shots: false, saves: true }, 0]);
});
