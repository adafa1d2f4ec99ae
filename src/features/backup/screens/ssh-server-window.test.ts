/*
 * Adds an SSH server as a backup place, checks that the user is shown its fingerprint before
 * anything goes there, and then puts a second server in its place. That one must get nothing, and
 * the page must say that the identity changed.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { sshServer } from "#test/servers/backup-servers.ts";
import { hasServers } from "#test/servers/debian-servers.ts";

test.skipIf(!hasServers)(
  "backups go to an SSH server once the user knows its key, and to no other",
  {
    timeout: 240_000,
  },
  async () => {
    const server = await sshServer();
    // A second server of the same kind on another port, standing in for somebody else at the known
    // address.
    const other = await sshServer();
    const { page } = await atHome({ width: 400, height: 900 });
    const shown = (name: string) =>
      page.screenshot({
        path: join(programFolder, `test-results/ssh-${name}.png`),
        animations: "disabled",
        fullPage: true,
      });
    await goToSettings(page, "Back-Up & Storage", "Back-up & Restore");
    await page.getByTestId("backup-add-place").click();
    await page.getByTestId("add-sftp").waitFor();
    await shown("1-kinds");
    await page.getByTestId("add-sftp").click();
    const field = (key: string) => page.getByTestId(`place-field-${key}`);
    await field("host").fill("127.0.0.1");
    await field("port").fill(`${server.port}`);
    // Sent half empty on purpose: the message must name the fields that are still missing.
    await page.getByTestId("place-add").click();
    await page.getByText("Fill in: User name, Password or private key.").waitFor();
    await field("user").fill("root");
    await field("key").fill(server.key);
    await field("pass").fill("phrase");
    await shown("2-form");
    expect(await accessibilityFaults(page)).toEqual([]);
    await page.getByTestId("place-add").click();
    // The fingerprint on screen must be that of the server itself, before it is accepted.
    await page.getByText(server.fingerprint).waitFor();
    await shown("3-key");
    await page.getByRole("button", { name: "Trust it" }).click();
    await page.getByText("backups go there every week").waitFor();
    // Waits for the first backup to arrive, which shows that the accepted server is used, before
    // the servers are exchanged.
    await expect.poll(() => server.names("Velmura Backups"), { timeout: 60_000 }).toHaveLength(1);

    // Somebody else answers at the same address.
    await inWindow(
      page,
      async ({ backups: { places } }, port) => {
        const [place] = places.backupPlaces;
        if (!place) throw new Error("there is no place");
        const secret = "pw";
        await places.removeBackupPlace(place.id);
        await places.addBackupPlace("sftp", { ...place.s, port }, secret);
      },
      `${other.port}`,
    );
    await page.getByTestId("backup-now").click();
    // The reason is found on the page of the place itself, so its row is opened first.
    await settingsRow(page, "127.0.0.1 · SFTP").click();
    await page.getByText("identity changed since you added it").waitFor();
    await page.setViewportSize({ width: 1200, height: 800 });
    await shown("4-changed");
    // An empty list shows that the backup stopped before it wrote a file there.
    expect(await other.names("Velmura Backups")).toEqual([]);
  },
);
