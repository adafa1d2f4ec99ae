/*
 * A real browser window is driven here through a scheduled backup that falls due behind the app's
 * lock, when the window rests and leaves the work to the host. Places are set up while the server
 * still answers, and it is made to hang only just before the backup falls due, so that the run is
 * still going when the window is wanted again. From then on the tests watch the window from
 * outside: whether it rests, what brings it back, and what it still knows afterwards.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow, somebody } from "#test/at-home.ts";
import { minutes } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { tapInWindow } from "#test/notices.ts";
import { startRelay } from "#test/relay.ts";
import { serveNobody } from "#test/servers/server.ts";
import { UserHome } from "#test/user-home.ts";
import { comes, launched, startWindow } from "#test/window.ts";

/** The lock closes, and the planned hour passes while nobody uses the window. */
function fallsDue(page: Page): Promise<void> {
  return inWindow(
    page,
    async ({ appLock, backups: { schedule }, program, slot }, away) => {
      // The lock has to come first, since an open window would make the backup itself instead of
      // leaving it to the host.
      await appLock.lockNow();
      await schedule.setBackupRetry(undefined);
      // Eight days are more than the seven between weekly runs, so the plan has a run due at once.
      await schedule.noteRun(Date.now() - 8 * 24 * 3_600_000);
      // The true clock is kept before it is replaced, or the new function would call itself
      // without end.
      const now = Date.now.bind(Date);
      Date.now = () => now() + away;
      // Time 0 has long passed, so the task needn't wait. The name is that of `backupTask`, under
      // which the schedule arms its own wake-ups.
      await program.platform.tasks.schedule({ name: "app.velmura.backup", slot, at: 0 });
    },
    minutes(10),
  );
}

/** Its only place for backups doesn't answer, so a run takes long. */
async function backsUpToNobody(page: Page): Promise<{ hangs: boolean }> {
  const server = await serveNobody();
  // The run that a new place begins must be over, and no other may follow before the lock closes.
  server.hangs = false;
  await inWindow(
    page,
    async ({ appLock, backups: { places, run, schedule }, program }, url) => {
      await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
      await schedule.setBackupPlan({ ...schedule.backupPlan, freq: "weekly" });
      // One hour is the longest hold that `nextBackupAt` heeds: a retry time further ahead than
      // that is taken for a leftover of a wrong clock.
      await schedule.setBackupRetry(3_600_000);
      await program.app.until(() => !run.backupRunning);
      await appLock.setAppPin("314159");
      await appLock.setAppLockEnabled(true);
    },
    server.url,
  );
  // Only runs from here on are left without an answer, as the setup is over.
  server.hangs = true;
  return server;
}

const isResting = (page: Page) => inWindow(page, ({ program }) => program.isResting);

/** It has begun anew. As after each start, the account's PIN is asked for, which would cover the chats. */
async function restIsOver(page: Page): Promise<void> {
  await expect.poll(() => isResting(page)).toBe(false);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
}

test("behind a locked window a due backup is made, and whoever comes back doesn't wait for its end", {
  timeout: 120_000,
}, async () => {
  const { page, relay, velmura } = await atHome();
  const { chatId } = await friendOf({ page, relay, velmura });
  const home = new UserHome(velmura);
  const server = await serveNobody();
  server.hangs = false;
  // Two places, so that one run can both finish and hang: the folder takes its file while the
  // server keeps the run from ending. The message gives that run something new to save. The draft
  // and `armNoSave` are there to be found again after the rest.
  await inWindow(
    page,
    async ({ appLock, backups, conversations, home, outgoing, program }, { chatId, url }) => {
      const { places, run, schedule } = backups;
      const folder = await program.platform.backupFolders.passFor("downloads");
      await places.addBackupPlace("folder", { ...folder });
      await places.addBackupPlace("webdav", { url, user: "u" }, "pw");
      await schedule.setBackupPlan({ ...schedule.backupPlan, freq: "weekly" });
      await program.app.until(() => !run.backupRunning);
      await run.backupNow();
      const chat = conversations.byId(chatId);
      if (chat) await outgoing.sendMessage(chat, "new since then");
      home.drafts.set(chatId, { text: "half a thought" });
      outgoing.armNoSave = true;
      await appLock.setAppPin("314159");
      await appLock.setAppLockEnabled(true);
    },
    { chatId, url: server.url },
  );
  expect(await home.saved()).toHaveLength(1);

  server.hangs = true;
  // Counted before the backup falls due, so that a higher number later proves that the hosted run
  // has got as far as the hanging server.
  const { asked } = server;
  await fallsDue(page);
  await expect.poll(() => home.saved(), { timeout: 30_000 }).toHaveLength(2);
  await expect.poll(() => server.asked).toBeGreaterThan(asked);
  await page.getByText("Velmura is locked").waitFor();
  // The app in the window has ended, though its lock screen can still be read.
  expect(await inWindow(page, ({ ended, program }) => [program.isResting, ended.aborted])).toEqual([
    true,
    true,
  ]);

  // That run still waits for its answer. The one that makes up for it doesn't.
  server.hangs = false;
  await page.keyboard.type("314159");
  await restIsOver(page);
  await page.getByTestId("home-screen").waitFor();
  expect(
    await inWindow(page, ({ home, outgoing }, id) => [home.drafts.get(id)?.text, outgoing.armNoSave], chatId),
  ).toEqual(["half a thought", true]);
  // `fallsDue` set the last run eight days back, so only a newer one can bring it within the past
  // hour.
  const isMadeUpFor = () =>
    inWindow(page, ({ backups: { schedule } }) => (schedule.lastBackupAt ?? 0) > Date.now() - 3_600_000);
  await expect.poll(isMadeUpFor, { timeout: 30_000 }).toBe(true);
});

test("a window that rests comes back for a screen reader's click and for a tapped notice, which opens its chat", {
  timeout: 120_000,
}, async () => {
  const home = await atHome();
  const { page } = home;
  const { chatId } = await friendOf(home);
  const server = await backsUpToNobody(page);
  await fallsDue(page);
  await expect.poll(() => isResting(page)).toBe(true);
  server.hangs = false;
  // Without a pointer or a key.
  for (const digit of "314159")
    await page.getByRole("button", { name: digit, exact: true }).dispatchEvent("click");
  await restIsOver(page);
  await page.getByTestId("home-screen").waitFor();
  // The run that makes up for it would go on behind the lock.
  await inWindow(page, async (app) => {
    const { run, schedule } = app.backups;
    await schedule.setBackupRetry(3_600_000);
    await app.until(() => !run.backupRunning);
  });
  server.hangs = true;

  await inWindow(page, ({ appLock }) => appLock.lockNow());
  // The notice's data is fetched now, because the tap comes when the window rests and can't be
  // asked for it.
  const data = await inWindow(
    page,
    async ({ program, slot }, chat) => {
      await program.platform.notices.show({ id: "n", slot, payload: `msg:${chat}`, title: "New", body: "" });
      return window.shownNotices.get("n")?.data;
    },
    chatId,
  );
  await fallsDue(page);
  await expect.poll(() => isResting(page)).toBe(true);
  await tapInWindow(page, data);
  await restIsOver(page);
  // The tap only wakes the window. The PIN is still needed before the chat opens.
  await page.keyboard.type("314159");
  await page.getByRole("textbox", { name: "Message" }).waitFor();
  await inWindow(page, ({ program }) => program.push.cancelById("n"));
  expect(await page.evaluate(() => window.shownNotices.has("n"))).toBe(false);
});

test("a device that is reported lost during a backup doesn't wait for its end", {
  timeout: 120_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const owner = await somebody(relay);
  const { page } = await startWindow(relay);
  await comes(page, () => window.velmura?.app.storeBoot.dataReady);
  // The window joins the owner's account by its phrase, which makes it the other device that the
  // owner can report. The restore offer must be answered too, since no scheduled run begins while
  // it is open.
  await inWindow(
    page,
    async ({ accountPin, backups, connection, onboarding, program, recovery }, words) => {
      accountPin.deferPinSetup();
      await recovery.restoreFromPhrase(words);
      onboarding.completeOnboarding();
      await onboarding.markTourSeen();
      await backups.offer.answer(false);
      await program.app.until(() => connection.channelJoined);
    },
    owner.onboarding.recoveryPhrase.join(" "),
  );
  await launched(page);
  await backsUpToNobody(page);
  // Before that, the relay can't reach a device that isn't joined.
  await inWindow(page, ({ notices, program }) => program.app.until(() => notices.wake.relayWakeOk));
  await fallsDue(page);
  await expect.poll(() => isResting(page)).toBe(true);
  await owner.lost.reportOtherDevicesLost();
  // The server hangs to the very end, so this text can't come from a run that has finished.
  await page.getByText("This device was reported lost").waitFor({ timeout: 60_000 });
});
