/*
 * Drives the backup and restore screens in real windows through Playwright, and reaches into the
 * running app with inWindow where a state can't be clicked into being. The user's disk is part of
 * the stage: a UserHome answers the folder chooser, tells which files were saved, and lets a test
 * move, copy or block folders behind the app's back. Within a test the steps build on one another:
 * a place must exist before a backup can reach it, and a run must be over before its files or its
 * lock are touched. The screenshots taken on the way are written out, not compared here.
 */
import { cp, mkdir, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { Rotations } from "#relay/accounts/rotations.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, comeBack, friendOf, inWindow, somebody } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { UserHome } from "#test/user-home.ts";
import { openWindowAt, showIn } from "#test/window.ts";

/**
 * Animations are off so that a picture doesn't depend on the moment it is taken. The name becomes
 * the file name, so two pictures of one name would overwrite each other.
 */
const shown = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/backup-${name}.png`), animations: "disabled" });

/**
 * Without exact, Playwright matches any part of a name, and "Back" would also find "Back up now"
 * or "Back up this computer".
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

test("chats go into a folder, and come back on a new computer with the words", {
  timeout: 240_000,
}, async () => {
  // The old computer. Its window stays in use until its backups are made; the new computer joins
  // the same relay further down.
  const old = await atHome({ width: 400, height: 800 });
  const friend = await friendOf(old);
  // Read out now, because the new computer has to type these words one by one to get the account
  // back.
  const words = await inWindow(old.page, ({ onboarding }) => onboarding.recoveryPhrase);
  await old.page.getByTestId(`chat-${friend.chatId}`).click();
  await old.page.getByRole("textbox", { name: "Message" }).fill("Meet me at the lighthouse");
  await old.page.keyboard.press("Enter");
  await old.page.getByText("Meet me at the lighthouse").waitFor();
  await button(old.page, "Back").click();

  // Stands for the disk beneath this window. What picks() is given is the folder the next click on
  // the chooser yields, as the path shown after it proves.
  const home = new UserHome(old.velmura);
  await home.picks("Safe");
  await goToSettings(old.page, "Back-Up & Storage", "Back-up & Restore");
  await old.page.getByText("Add a place below to keep a backup.").waitFor();
  await old.page.getByTestId("backup-add-place").click();
  await old.page.getByTestId("add-folder").click();
  // Pressed too early on purpose: the form has to stay open and name what it lacks, since the next
  // click uses the same form.
  await old.page.getByTestId("place-add").click();
  await old.page.getByText("Choose a folder first.").waitFor();
  await old.page.getByTestId("place-pick-folder").click();
  await old.page.getByText(join(home.home, "Safe")).waitFor();
  await shown(old.page, "1-setup");
  await old.page.getByTestId("place-add").click();
  await old.page.getByText("backups go there every week").waitFor();
  // Adding the first place makes a backup due, and this one follows.
  const isDone = () =>
    inWindow(old.page, ({ backups: { places, run } }) => {
      // Both halves are needed. That nothing runs is also true before the first backup has begun,
      // and a lastOk shows that one place has really been reached.
      return (
        !run.backupRunning && [...places.placeStatus.values()].some(({ lastOk }) => lastOk !== undefined)
      );
    });
  await expect.poll(isDone, { timeout: 30_000 }).toBe(true);
  // Pressed after the poll above, so that the backup due from adding the place is over and this
  // click asks for another one.
  await old.page.getByTestId("backup-now").click();
  await old.page.getByText("Backed up ✓").waitFor();
  await shown(old.page, "2-narrow");
  // Checked while the page is narrow and a place with a finished backup is listed, so those parts
  // are covered as well.
  expect(await accessibilityFaults(old.page)).toEqual([]);

  await old.page.getByTestId("backup-day-time").click();
  // One step forward lands on Monday, so the plan stood at Sunday: day 7 wraps to 1, whose name is
  // the first in the list.
  await old.page.getByTestId("backup-day-next").click();
  await old.page.getByTestId("backup-day-name").getByText("Monday").waitFor();
  await old.page.getByTestId("backup-minute").click();
  // Minutes are labelled with two digits, so 7 is found as "07". The hour is left alone, which is
  // why the row must then read 2:07 AM.
  await button(old.page, "07").click();
  await shown(old.page, "3-time");
  await old.page.getByTestId("backup-time-ok").click();
  await old.page.getByText("Monday at 2:07 AM").waitFor();

  await settingsRow(old.page, "Safe · This device").click();
  await button(old.page, "Delete").waitFor();
  // From here on the old window is wide and dark, so the pictures 4 and 5 show the other layout
  // and the other colours.
  await old.page.setViewportSize({ width: 1200, height: 800 });
  await showIn(old.page, "dark");
  await shown(old.page, "4-place-wide");
  await button(old.page, "Back").click();
  await old.page.getByTestId("backup-status").waitFor();
  await shown(old.page, "5-wide");

  // Changes the chooser's answer, so that the single file lands apart from the backups that
  // already lie in Safe.
  await home.picks("Files");
  await old.page.getByTestId("backup-save-file").click();
  await old.page.getByText("Backup saved as").waitFor();
  // The paths are relative to the home folder. Those in Safe are dropped here, which leaves the
  // file just saved.
  const [file = ""] = (await home.saved()).filter((path) => path.startsWith("Files/"));
  await old.page.getByTestId("backup-restore").click();
  // Playwright doesn't replay events, so the wait must begin before the click that opens the
  // chooser. It is awaited two lines later, not here, or the click would never come.
  const chooser = old.page.waitForEvent("filechooser");
  await old.page.getByTestId("restore-file").click();
  await (await chooser).setFiles(join(home.home, file));
  // The file holds what this computer already has, so the restore has to end well and say that it
  // brought nothing.
  await old.page.getByText("Nothing in it was missing here.").waitFor();

  // The new computer: another window with a home of its own, at the same relay, where the account
  // is already known.
  const fresh = await openWindowAt(old.relay);
  const { page } = fresh;
  await page.setViewportSize({ width: 400, height: 800 });
  const copied = new UserHome(fresh.velmura);
  await copied.picks("Copied");
  // Carries the whole backup folder over, as a drive would. It happens before the app is shown the
  // folder, so the files are there when it looks.
  await cp(join(home.home, "Safe"), join(copied.home, "Copied"), { recursive: true });
  // That of another computer, and a newer one of somebody else.
  const [another, foreign] = ["20260105093000-0a1b2c3d", "20990105093000-4e5f6071"].map((name) =>
    join(copied.home, `Copied/velmura-backup-${name}.velmura`),
  ) as [string, string];
  // A real backup of this account under the name of another chain, so it can be opened and has to
  // be offered beside the first.
  await cp(join(home.home, file), another);
  // Nothing this account can open: plain text of 23 characters, nine times, 207 bytes. Its name
  // carries the year 2099, so sorting by date alone would put it on top.
  await writeFile(foreign, "sealed by somebody else".repeat(9));
  await button(page, "I already use Velmura").click();
  await page.getByRole("button", { name: "Restore my account" }).click();
  // The fields count from 1 and the entries from 0. With exact, "Word 1" doesn't also match "Word
  // 10" and those after it.
  for (const [index, word] of words.entries())
    await page.getByRole("textbox", { name: `Word ${index + 1}`, exact: true }).fill(word);
  await page.getByTestId("restore").click();

  await page.getByRole("heading", { name: "Bring your chats back" }).waitFor();
  await page.getByTestId("restore-none").waitFor();
  // Escape must not leave this offer: the picture, the accessibility check and the next click all
  // need it still open.
  await page.keyboard.press("Escape");
  await shown(page, "6-offer");
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByTestId("restore-own").click();
  // Goes in, back out and in again, to show that a place which was begun and left leaves no trace.
  // The count of "Unknown backup place" below depends on this detour.
  await button(page, "Back").click();
  await page.getByTestId("restore-own").click();
  await page.getByTestId("add-folder").click();
  await page.getByTestId("place-pick-folder").click();
  await page.getByText(join(copied.home, "Copied")).waitFor();
  await page.getByTestId("place-add").click();
  // The test id is made of the place's label and the file's name. The pattern is anchored at the
  // start, so it takes the files of this one place.
  const found = page.getByTestId(/^restore-found-Copied · This device-/);
  // count() answers at once, without waiting, so the list has to be there first.
  await found.first().waitFor();
  expect(await found.filter({ hasText: "Another account’s" }).count()).toBe(1);
  // Although its name is the newest, the file of somebody else comes last, and the first row is
  // one the user can restore.
  await found.last().getByText("Another account’s").waitFor();
  // Whoever goes back has added no place, and none is looked in.
  expect(await page.getByText("Unknown backup place").count()).toBe(0);
  await shown(page, "7-found");
  await found.first().click();
  await button(page, "Restore").click();
  await page.getByTestId("restore-done").waitFor();
  await shown(page, "8-done");
  // After one restore the others stay within reach: the file of the chain 0a1b2c3d must still be
  // listed when the user asks for another.
  await page.getByTestId("restore-another").click();
  await page.getByTestId(/^restore-found-Copied · This device-.*0a1b2c3d/).waitFor();
  await button(page, "Back").click();
  await page.getByTestId("restore-continue").click();
  // Puts off the PIN and marks the tour as seen, so that the steps below meet the chats
  // themselves.
  await inWindow(page, ({ accountPin, onboarding }) => {
    accountPin.deferPinSetup();
    return onboarding.markTourSeen();
  });
  await shown(page, "8-home");
  // The chat is found by its friend's name, since the test id is matched by its beginning alone.
  // The message typed on the old computer must be in it.
  await page
    .getByTestId(/^chat-/)
    .filter({ hasText: "Bea" })
    .click();
  await page.getByText("Meet me at the lighthouse").waitFor();
  await shown(page, "9-chat");
});

// Here the history comes straight from the other device, not from a backup. Both windows stay open
// throughout, because the old one has to accept the request and then send.
test("whoever still has the old computer gets the chats from there, has the new one backed up, and goes on to them", {
  timeout: 240_000,
}, async () => {
  const old = await atHome({ width: 400, height: 800 });
  const friend = await friendOf(old);
  // Sends the message through the app, without the screens. If the chat weren't found, nothing
  // would be sent, and the count of one restored message further down would fail.
  const words = await inWindow(
    old.page,
    async ({ conversations, onboarding, outgoing }, id) => {
      const chat = conversations.byId(id);
      if (chat) await outgoing.sendMessage(chat, "Meet me at the lighthouse");
      return onboarding.recoveryPhrase;
    },
    friend.chatId,
  );
  const { page } = await openWindowAt(old.relay);
  await comeBack(page, words);
  await page.getByTestId("restore-old-phone").click();
  await page.getByText("Ask that device to send everything here").click();
  // The request made in the new window is answered in the old one. Until then nothing is sent, so
  // "Done" can't be reached.
  await button(old.page, "Accept").click();
  // On a busy machine, two windows need a while to find each other.
  await button(page, "Done").click({ timeout: 120_000 });
  await page.getByText("Restored ✓ 1 messages are back.").waitFor();
  // The narrow width comes last, so the steps after the loop run in the narrow layout.
  for (const width of [1200, 400]) {
    await page.setViewportSize({ width, height: 800 });
    await shown(page, `not-yet-${width}`);
  }
  await button(page, "Back up this computer").click();
  await page.getByTestId("add-cloud").click();
  await page.getByTestId("place-add").click();
  // It is made once the user goes on.
  await page.getByText("No new backup of this computer has reached Velmura Cloud · Europe yet.").waitFor();
  // Going on is what starts the backup to the cloud; until this click the page has to say that
  // none has arrived.
  await page.getByTestId("restore-continue").click();
  await page
    .getByTestId(/^chat-/)
    .filter({ hasText: "Bea" })
    .click();
  await page.getByText("Meet me at the lighthouse").waitFor();
});

// Goes through the reasons in turn, in one window. Each obstacle is cleared before the next one is
// set up, except the last, which stays until the end.
test("the user is told why a backup hasn't begun, and that several may come from different devices", {
  timeout: 120_000,
}, async () => {
  const { page, velmura } = await atHome({ width: 390, height: 800 });
  const home = new UserHome(velmura);
  await mkdir(join(home.home, "Downloads"), { recursive: true });
  await goToSettings(page, "Back-Up & Storage", "Back-up & Restore");
  // Adds the place without its form, and brings back the app's own folder, where the lock file is
  // put later.
  const root = await inWindow(page, async ({ backups, program, storage }) => {
    const folder = await program.platform.backupFolders.passFor("downloads");
    await backups.places.addBackupPlace("folder", { ...folder });
    return storage.root;
  });
  // Adding a place sets off a backup by itself. It has to be over first, or the clicks below would
  // meet that run and not the obstacle meant for them.
  await expect.poll(() => inWindow(page, ({ backups }) => backups.run.backupRunning)).toBe(false);

  // As while another one is being deleted.
  await writeFile(join(root, "backup.lock"), "");
  // The empty lock file is enough to have the backup turned down with this message. It is removed
  // afterwards, since the next backup has to get as far as sending.
  await page.getByTestId("backup-now").click();
  await page.getByText("Your backups are in use right now. Try again in a moment.").waitFor();
  await rm(join(root, "backup.lock"));

  // The user's other device changes the PIN meanwhile.
  await inWindow(page, (app) => {
    // Must listen before the backup is started. It lets every change pass until the stage begins
    // with "Sending", which is when the backup is already made but not yet finished.
    const end = app.listen(() => {
      if (!app.backups.run.backupStage?.startsWith("Sending")) return;
      // Stops listening before the share is saved, so that the change this causes can't bring it
      // here a second time.
      end();
      // The name is padded to 32 characters, which become 44 in base64. It differs from the share
      // the backup was made with, and so the run has to end as outdated.
      void app.secureStore.savePinShare(btoa("another".padEnd(32)));
    });
  });
  await page.getByTestId("backup-now").click();
  await page.getByText("Your PIN or your words changed while this backup was made.").waitFor();
  await shown(page, "outdated");

  // Two computers have a chain each in one place.
  const [own = ""] = await home.saved();
  // The same file under a second chain's name is enough for the notice: the page tells devices
  // apart by names, as both files have the same content.
  await cp(join(home.home, own), join(home.home, "Downloads/velmura-backup-20260105093000-0a1b2c3d.velmura"));
  await page.getByTestId("backup-restore").click();
  await page.getByText("These may come from different devices. Restore each, the newest first.").waitFor();
  await shown(page, "several-narrow");
  await page.setViewportSize({ width: 1280, height: 800 });
  await shown(page, "several-wide");
  await button(page, "Back").click();

  // As while another device gives its history.
  await inWindow(page, ({ backups }) => {
    // The download's promise never settles, so the restore stays under way for the rest of the
    // test. Only the members needed to get that far are given, hence the cast.
    const ask = { canList: false, kind: "folder", download: () => new Promise(() => {}) };
    // Not awaited, as it would never return. Nothing that needs a finished restore may come after
    // this.
    void backups.restore.restoreFrom(ask as never, { name: "velmura-backup.velmura", size: 0 });
  });
  await page.getByTestId("backup-now").click();
  await page.getByText("Chats are coming in on this device right now.").waitFor();
  await shown(page, "busy");
});

// One place goes through two troubles. First its folder has moved for good and must be chosen
// again; then the folder is away for a while and comes back under the same path.
test("whoever has renamed their login chooses the folder of their backups again, and whoever plugs in their drive backs up from its page", async () => {
  const { page, velmura } = await atHome({ width: 390, height: 800 });
  const home = new UserHome(velmura);
  await home.picks("ana/Safe");
  await goToSettings(page, "Back-Up & Storage", "Back-up & Restore");
  await page.getByTestId("backup-add-place").click();
  await page.getByTestId("add-folder").click();
  await page.getByTestId("place-pick-folder").click();
  await page.getByText(join(home.home, "ana/Safe")).waitFor();
  await page.getByTestId("place-add").click();
  // Polled, since the backup begins by itself. Exactly one file may be there, and in the chosen
  // folder.
  await expect.poll(() => home.saved()).toEqual([expect.stringMatching(/^ana\/Safe\/velmura-backup/)]);
  // The file may already lie there while the run is still busy, and the folder must not be moved
  // beneath it.
  await expect.poll(() => inWindow(page, ({ backups }) => backups.run.backupRunning)).toBe(false);
  await rename(join(home.home, "ana"), join(home.home, "anna"));
  // Nobody may make a folder there.
  await writeFile(join(home.home, "ana"), "");
  // The folder with its backup is now here. It is what the chooser yields when the user clicks
  // "Choose a folder" below.
  await home.picks("anna/Safe");

  await settingsRow(page, "Safe · This device").click();
  await page.getByRole("alert").getByText("Choose it again.").waitFor();
  await shown(page, "gone-narrow");
  await page.setViewportSize({ width: 1280, height: 800 });
  await shown(page, "gone-wide");
  await button(page, "Choose a folder").click();
  // Waits for the mended page before counting, since count() doesn't wait and could still see the
  // old button.
  await button(page, "Delete").waitFor();
  expect(await button(page, "Choose a folder").count()).toBe(0);
  await page.getByText(join(home.home, "anna/Safe")).waitFor();
  expect(await inWindow(page, ({ backups }) => backups.run.backupNow())).toBe(true);
  // Choosing again has to change the place that was there. A second one beside it would make this
  // 2.
  expect(await inWindow(page, ({ backups }) => backups.places.backupPlaces.length)).toBe(1);

  // A drive that is plugged in for a moment has its backup at once.
  await rename(join(home.home, "anna"), join(home.home, "unplugged"));
  // A plain file takes the folder's name again, so the app can't simply make the path anew, and
  // the backup must fail.
  await writeFile(join(home.home, "anna"), "");
  expect(await inWindow(page, ({ backups }) => backups.run.backupNow())).toBe(false);
  // Looking again while the drive is still away has to leave the alert standing.
  await button(page, "Look again").click();
  await page.getByRole("alert").waitFor();
  await page.setViewportSize({ width: 390, height: 800 });
  await shown(page, "unplugged");
  // The file has to go first, because a folder can't be renamed onto a file.
  await rm(join(home.home, "anna"));
  await rename(join(home.home, "unplugged"), join(home.home, "anna"));
  await button(page, "Back up now").click();
  await page.getByText("Last backup just now").waitFor();
  // With the backup made, the page no longer offers one.
  expect(await button(page, "Back up now").count()).toBe(0);
});

test("whoever has given their server another address enters it at the place, which stays the only one", async () => {
  const { url } = await bucket();
  const { page } = await atHome({ width: 390, height: 800 });
  // What the place knew before the move: the right bucket and access key at an address that isn't
  // the bucket's, so that the page has to show an alert.
  const s = {
    endpoint: "http://127.0.0.1:9",
    bucket: "backups",
    prefix: "velmura/",
    access: bucketKey.access,
  };
  // The form is left out, since the place has to exist with the old address. The last argument is
  // handed to the function as its own s.
  await inWindow(page, ({ backups }, s) => backups.places.addBackupPlace("s3", s, "secret"), s);
  await goToSettings(page, "Back-Up & Storage", "Back-up & Restore");
  await settingsRow(page, "backups · S3").click();
  await page.getByRole("alert").waitFor();
  await shown(page, "moved-narrow");
  await button(page, "Edit").click();
  // The address and the secret are entered; the other fields keep what the place already had.
  await page.getByTestId("place-field-endpoint").fill(url);
  await page.getByTestId("place-field-pw").fill(bucketKey.secret);
  await page.getByTestId("place-add").click();
  await page.getByText("backups go there every week").waitFor();
  await page.getByTestId("backup-now").waitFor();
  await shown(page, "moved-after");
  const endpoints = () =>
    inWindow(page, ({ backups }) => backups.places.backupPlaces.map((place) => place.s.endpoint));
  // The whole list is compared, so this fails both if the old address stays and if the new one is
  // added as a second place.
  await expect.poll(endpoints).toEqual([url]);
});

// Another device moves the account to new words while this window still holds the old ones. The
// window then has to say so, and its place must still be removable.
test("a window whose words went with a move says that nothing is backed up, and lets its place be removed", {
  timeout: 240_000,
}, async () => {
  const pin = "314159";
  const { page, relay } = await atHome({ width: 390, height: 800 });
  // Sets the PIN and a cloud place while the old words still hold, so there is a backup for the
  // move to cut off. The words are joined by spaces, as restoreFromPhrase is given them.
  const words = await inWindow(
    page,
    async ({ accountPin, backups, onboarding }, pin) => {
      await accountPin.setVelmuraPin(pin);
      await backups.places.addBackupPlace("cloud", { region: "eu" });
      return onboarding.recoveryPhrase.join(" ");
    },
    pin,
  );
  // A second device of the same account. It has no screen to ask on, so pinAsker answers with the
  // PIN, and must be set before the restore that may ask for it.
  const mover = await somebody(relay, async ({ accountPin, devices, onboarding, recovery }) => {
    accountPin.pinAsker = async () => ({ pin });
    await recovery.restoreFromPhrase(words);
    onboarding.completeOnboarding();
    await devices.refreshDevices();
  });
  const { newWords } = mover;
  // Undefined means that there was no error; the move is now pending at the relay.
  expect(await newWords.requestRotation(newWords.newWordsForRotation(), pin)).toBeUndefined();
  // Puts the time at which the move takes effect far into the past, so that nobody has to wait for
  // it.
  relay.store.run("UPDATE pending_rotations SET commit_at = 0");
  // It looks at the clock when it begins, and so completes the move.
  new Rotations(relay);
  // The window learns of the move by itself. The PIN is asked for after that, so typing sooner
  // would go nowhere.
  await page.waitForFunction(() => window.velmura?.app.newWords.news?.arrived);
  await page.getByText("Enter your Velmura PIN").waitFor();
  await page.keyboard.type(pin);

  // Two alerts are open, one for the restore and one for the move. Each is answered before the
  // settings are opened.
  for (const alert of ["A device was added", "A device asked to move"]) {
    await page.getByTestId("security-alert").getByText(alert).waitFor();
    await page.getByTestId("security-alert").getByRole("button", { name: "It was me" }).click();
  }
  await goToSettings(page);
  // A locator looks anew each time it is used, so this one serves both widths and may be made
  // before the page shows the card.
  const card = page.getByText("The chats on this device are no longer backed up");
  for (const width of [1280, 390]) {
    await page.setViewportSize({ width, height: 800 });
    await card.waitFor();
    await shown(page, `moved-card-${width}`);
  }
  await settingsRow(page, "Back-Up & Storage").click();
  await shown(page, "moved-row");
  await settingsRow(page, "Back-up & Restore").click();
  for (const width of [1280, 390]) {
    await page.setViewportSize({ width, height: 800 });
    await button(page, "Sync my devices").waitFor();
    await shown(page, `moved-${width}`);
  }
  expect(await accessibilityFaults(page)).toEqual([]);
  // The place is still listed although nothing goes there any more. It is removed through its own
  // page and a dialog that asks once more.
  await settingsRow(page, "Velmura Cloud · Europe").click();
  await shown(page, "moved-place");
  await page.getByTestId("place-remove").click();
  await page.getByRole("dialog").getByRole("button", { name: "Remove" }).click();
  await page.getByTestId("backup-status").waitFor();
  // The row may outlast the dialog for a moment, so its count is polled until it is gone.
  await expect.poll(() => settingsRow(page, "Velmura Cloud · Europe").count()).toBe(0);
});
