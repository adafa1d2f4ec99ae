import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { minutes } from "#test/clock.ts";
import { serveNobody } from "#test/servers/server.ts";
import { UserHome } from "#test/user-home.ts";

test("behind a locked window a due backup is made, and whoever comes back doesn't wait for its end", {
  timeout: 120_000,
}, async () => {
  const { page, relay, velmura } = await atHome();
  const { chatId } = await friendOf({ page, relay, velmura });
  const home = new UserHome(velmura);
  const server = await serveNobody();
  server.hangs = false;
  await inWindow(
    page,
    async ({ appLock, backups, conversations, outgoing, program }, { chatId, url }) => {
      const { places, run, schedule } = backups;
      const folder = await program.platform.backupFolders.passFor("downloads");
      await places.addBackupPlace("folder", { ...folder });
      await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
      await schedule.setBackupPlan({ ...schedule.backupPlan, freq: "weekly" });
      await program.app.until(() => !run.backupRunning);
      await run.backupNow();
      const chat = conversations.byId(chatId);
      if (chat) await outgoing.sendMessage(chat, "new since then");
      await appLock.setAppPin("314159");
      await appLock.setAppLockEnabled(true);
    },
    { chatId, url: server.url },
  );
  expect(await home.saved()).toHaveLength(1);

  server.hangs = true;
  await inWindow(
    page,
    async ({ appLock, backups: { schedule }, program, slot }, away) => {
      await appLock.lockNow();
      await schedule.noteRun(Date.now() - 8 * 24 * 3_600_000);
      const now = Date.now.bind(Date);
      Date.now = () => now() + away;
      await program.platform.tasks.schedule({ name: "app.velmura.backup", slot, at: 0 });
    },
    minutes(10),
  );
  await expect.poll(() => home.saved(), { timeout: 30_000 }).toHaveLength(2);
  await page.getByText("Velmura is locked").waitFor();
  const resting = () => inWindow(page, ({ ended, program }) => [program.isResting, ended.aborted]);
  expect(await resting()).toEqual([true, true]);

  await page.keyboard.type("314159");
  await page.getByTestId("home-screen").waitFor();
  server.hangs = false;
  const isMadeUpFor = () =>
    inWindow(page, ({ backups: { schedule } }) => (schedule.lastBackupAt ?? 0) > Date.now() - 3_600_000);
  await expect.poll(isMadeUpFor, { timeout: 30_000 }).toBe(true);
});
