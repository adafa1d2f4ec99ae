/*
 * Takes backups through a whole round in real windows: one device sets up a WebDAV server and the
 * cloud, backs up, and a second window restores with the same words. The steps build on each
 * other, so the order matters: the handle and the message must exist before the backup, and the
 * backup must have finished before the second window looks for it. Screenshots and accessibility
 * checks are taken along the way. It is skipped where the test servers aren't available.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, onTestFinished, test, vi } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import { securely } from "#test/servers/front.ts";
import { webDavServer } from "#test/servers/webdav-server.ts";
import { gone, openWindowAt, showIn } from "#test/window.ts";

const shown = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/servers-${name}.png`), animations: "disabled" });

/**
 * The exact match matters: "Restore" would otherwise also match "Restore my account" or "Restore
 * another backup".
 */
const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

test.skipIf(!hasServers)(
  "backups go to a server and to the cloud, and both are found with the words",
  {
    timeout: 240_000,
  },
  async () => {
    const server = await webDavServer();
    // One server under two addresses: its plain one, and one behind TLS. The plain one is used for
    // the refused attempt, the secured one for those that must work.
    const secured = await securely(server.url);
    // Its user has installed the certificate in the system.
    vi.stubEnv("SSL_CERT_FILE", secured.certificate);
    // The variable belongs to the whole process, so it is put back even if the test fails.
    onTestFinished(() => void vi.unstubAllEnvs());
    const home = await atHome({ width: 400, height: 800 });
    const { page: old, relay } = home;
    const friend = await friendOf(home);
    // Read from the first device now and typed into the second one later, as the only thing
    // carried over by hand.
    const words = await inWindow(old, ({ onboarding }) => onboarding.recoveryPhrase);
    await inWindow(old, ({ handles }) => handles.setHandle("Lighthouse"));
    await old.getByTestId(`chat-${friend.chatId}`).click();
    await old.getByRole("textbox", { name: "Message" }).fill("Meet me at the lighthouse");
    await old.keyboard.press("Enter");
    await old.getByText("Meet me at the lighthouse").waitFor();
    await button(old, "Back").click();

    // Only fills in the form and sends it. It waits for no result, because one call below is meant
    // to be refused and another to succeed.
    const addServer = async (page: Page, { url }: { url: string }, password: string) => {
      await page.getByTestId("add-webdav").click();
      await page.getByTestId("place-field-url").fill(`${url}/backups`);
      await page.getByTestId("place-field-user").fill("u");
      await page.getByTestId("place-field-pw").fill(password);
      await page.getByTestId("place-add").click();
    };
    await goToSettings(old, "Back-Up & Storage", "Back-up & Restore");
    await old.getByTestId("backup-add-place").click();
    await old.getByTestId("add-cloud").waitFor();
    await shown(old, "1-kinds");
    expect(await accessibilityFaults(old)).toEqual([]);
    // Wrong on purpose, and over the plain address, so that the refusal and the warning about TLS
    // are both shown.
    await addServer(old, server, "wrong");
    await old.getByText("Your server did not accept the user name or password.").waitFor();
    await old.getByText("Without TLS the password travels in the clear").waitFor();
    await shown(old, "2-refused");
    expect(await accessibilityFaults(old)).toEqual([]);
    // The cursor is still in the password.
    await old.keyboard.press("Control+A");
    // Nothing clicks the field first: the keys reach the password only if the focus stayed there
    // after the refusal.
    await old.keyboard.type("pw");
    // The form is still open, so just the address changes to the secured one before it is sent
    // again.
    await old.getByTestId("place-field-url").fill(`${secured.url}/backups`);
    await old.getByTestId("place-add").click();
    await old.getByText("backups go there every week").waitFor();

    await old.getByTestId("backup-add-place").click();
    await old.getByTestId("add-cloud").click();
    await old.getByText("what happens to the").waitFor();
    await old.setViewportSize({ width: 1200, height: 800 });
    await showIn(old, "dark");
    await shown(old, "3-cloud-wide");
    await old.getByTestId("place-add").click();
    // The page that adds it has its name as well.
    await gone(old.getByTestId("place-add"));
    await old.getByText("Velmura Cloud · Europe", { exact: true }).waitFor();
    await inWindow(old, async ({ backups, handles }) => {
      // Gives the profile a change, then uploads its snapshot before the second device starts,
      // since that one asks only once.
      await handles.setMyStatus("at sea");
      // The next device asks for it once.
      await backups.snapshot.maybeUploadProfileSnapshot();
    });
    // A backup may already be running after a place was added. The tap comes only when none is, so
    // that "Backed up ✓" follows from it.
    await expect.poll(() => inWindow(old, ({ backups }) => backups.run.backupRunning)).toBe(false);
    await old.getByTestId("backup-now").click();
    await old.getByText("Backed up ✓").waitFor();
    await shown(old, "4-places-wide");

    // A new window on the same relay, which knows nothing of the first device but the words typed
    // below.
    const { page } = await openWindowAt(relay);
    await page.setViewportSize({ width: 400, height: 800 });
    await button(page, "I already use Velmura").click();
    await page.getByRole("button", { name: "Restore my account" }).click();
    // The fields count from 1 and the entries from 0, so entry 0 goes into "Word 1".
    for (const [index, word] of words.entries())
      await page.getByRole("textbox", { name: `Word ${index + 1}`, exact: true }).fill(word);
    await page.getByTestId("restore").click();
    // The cloud backup turns up without any place being added here.
    await page.getByTestId(/^restore-found-Velmura Cloud · Europe-/).waitFor();
    const handle = () => inWindow(page, ({ handles }) => handles.myHandle);
    // The handle arrives apart from the chats: no backup has been restored yet at this point.
    await expect.poll(handle, { timeout: 30_000 }).toBe("Lighthouse");
    await page.getByTestId("restore-own").click();
    await addServer(page, secured, "pw");
    // The label holds the host and its port, which differs from run to run, hence the pattern.
    const found = page.getByTestId(/^restore-found-127\.0\.0\.1:\d+ · WebDAV-/);
    await found.waitFor();
    await shown(page, "5-found");
    await found.click();
    await button(page, "Restore").click();
    await page.getByTestId("restore-done").waitFor();
    await page.getByTestId("restore-continue").click();
    // Puts off the PIN and marks the tour as seen, so that neither stands in front of the chats.
    await inWindow(page, ({ accountPin, onboarding }) => {
      accountPin.deferPinSetup();
      return onboarding.markTourSeen();
    });
    await page
      .getByTestId(/^chat-/)
      .filter({ hasText: "Bea" })
      .click();
    // The proof of the round: the message typed on the first device can be read on the second.
    await page.getByText("Meet me at the lighthouse").waitFor();
  },
);
