/*
 * Plays the loss of a computer: an old app backs up and is cut off, then a fresh window at the
 * same relay gets the account back with the words and restores from what the old one left. For the
 * first test, small functions open one kind of storage each and return it in the same shape, so a
 * single run of steps covers them all. That shape keeps what the old computer knew apart from what
 * the user must type again. The other tests look at a full server and at an organisation's restore
 * codes, and share the last steps through restoreFound.
 */
import { cp, readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { describe, expect, test } from "vitest";
import type { AppState } from "#core/hall.ts";
import { orgSeal } from "#crypto/organisations/organisation-seal.ts";
import type { OrgAct } from "#features/orgs/records/act.ts";
import type { OrgMembership } from "#features/orgs/records/membership.ts";
import type { OrgPerson } from "#features/orgs/records/person.ts";
import { machineClock } from "#platform/node/machine-clock.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { comeBack, inWindow, somebody } from "#test/at-home.ts";
import { hours } from "#test/clock.ts";
import { emptyFolder } from "#test/folder.ts";
import { PortalVisit } from "#test/org-member.ts";
import { startRelay } from "#test/relay.ts";
import type { TestRelay } from "#test/relay-switches.ts";
import { ftpServer, sshServer } from "#test/servers/backup-servers.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";
import { hasServers } from "#test/servers/debian-servers.ts";
import { before } from "#test/servers/front.ts";
import { serve } from "#test/servers/server.ts";
import { webDavServer } from "#test/servers/webdav-server.ts";
import { UserHome } from "#test/user-home.ts";
import { openWindowAt } from "#test/window.ts";
import { BackupChain } from "../chains/backup-chain.ts";
import { SftpDestination } from "../places/destinations/sftp-destination.ts";

/**
 * 7 × 24 + 1 is 169 hours: an hour more than a week, so that a weekly backup is surely due.
 */
const aWeek = hours(7 * 24 + 1);

const shown = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/coming-${name}.png`), animations: "disabled" });

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/** A place with the backups of a computer that broke. */
interface Place {
  /** As that computer knew it. */
  readonly s: Record<string, string>;
  /**
   * Given to addBackupPlace next to s. The folder and the cloud have none.
   */
  readonly secret?: string;
  /** What the user enters for it under "Another place". */
  readonly fields?: Record<string, string>;
  /** Of all that lies there. */
  readonly names: () => Promise<string[]>;
  /** Takes it along to the new computer. */
  readonly plugIn?: (home: UserHome) => Promise<void>;
}

/**
 * The old computer's folder is copied, not shared, so the new computer has a disk of its own. The
 * names are read from wherever the disk is at that moment.
 */
async function disk(_: TestRelay, { program }: AppState): Promise<Place> {
  const { pass, path } = await program.platform.backupFolders.passFor("downloads");
  let at = path;
  // Moves "at" to the copy. From then on names() looks there, where both the old backups and those
  // of the new computer lie.
  const plugIn = async (home: UserHome) => {
    await home.picks("Disk");
    at = join(home.home, "Disk");
    await cp(path, at, { recursive: true });
  };
  // The record holds strings alone, so a pass that isn't there becomes an empty one.
  return { s: { path, pass: pass ?? "" }, plugIn, names: () => readdir(at) };
}

/**
 * The old computer already knows the server's host key. It isn't among the fields, so the new one
 * meets the key for the first time and the user has to agree to it.
 */
async function ssh(): Promise<Place> {
  const { fingerprint, key, names, port } = await sshServer();
  const s = { host: "127.0.0.1", port: `${port}`, user: "root" };
  const login = { key, pass: "phrase" };
  const hostkey = SftpDestination.fingerprintOf("ssh-ed25519", fingerprint);
  // The folder isn't among the fields either: the new computer has to find "Velmura Backups"
  // without being told.
  return {
    s: { ...s, dir: "Velmura Backups", hostkey },
    secret: JSON.stringify(login),
    fields: { ...s, ...login },
    names: () => names("Velmura Backups"),
  };
}

/**
 * Runs without TLS. The old place says so with tls "0", and the same value later tells the test to
 * click the switch in the form.
 */
async function ftp(): Promise<Place> {
  const { names, port } = await ftpServer({ tls: false });
  const s = { host: "127.0.0.1", port: `${port}`, user: "ftp", dir: "in" };
  return {
    s: { ...s, tls: "0" },
    secret: "pw",
    fields: { ...s, pw: "pw" },
    names: () => names("in"),
  };
}

/**
 * The names are read from the folder behind the server, not through WebDAV, so they show what has
 * really been stored.
 */
async function webDav(): Promise<Place> {
  const { folder, url } = await webDavServer();
  const s = { url: `${url}/backups`, user: "u" };
  return { s, secret: "pw", fields: { ...s, pw: "pw" }, names: () => readdir(join(folder, "backups")) };
}

async function s3(): Promise<Place> {
  const { objects, url } = await bucket();
  const { access, secret } = bucketKey;
  const s = { endpoint: url, bucket: "backups", access };
  // Cuts the prefix from each key, so that chainOf gets bare file names as from the other places.
  // Just the first "velmura/" is replaced.
  const names = async () => Array.from(objects.keys(), (key) => key.replace("velmura/", ""));
  return { s, secret, fields: { ...s, pw: secret }, names };
}

/** Velmura's own cloud is found by itself. */
async function cloud({ cloud: { store } }: TestRelay): Promise<Place> {
  // Reads the relay's own table, where these names aren't told apart by account. That does here,
  // because a single account backs up to it.
  const names = async () => store.all<{ name: string }>("SELECT name FROM backups").map(({ name }) => name);
  return { s: { region: "eu" }, names };
}

describe.skipIf(!hasServers)("whoever comes back from", () => {
  // test.for hands each row over as one argument, which is why the test takes it apart in
  // brackets.
  test.for<[string, (relay: TestRelay, old: AppState) => Promise<Place>]>([
    ["cloud", cloud],
    ["folder", disk],
    ["sftp", ssh],
    ["ftp", ftp],
    ["webdav", webDav],
    ["s3", s3],
  ])(
    "a place of the kind %s has a backup of the new computer a week later",
    { timeout: 120_000 },
    async ([kind, open]) => {
      // How far the clock is put forward. now() reads it on every call, so setting it later moves
      // the relay's time without a restart.
      let passed = 0;
      const now = () => Date.now() + passed;
      // Replaces now alone and keeps the rest of the machine's clock. An error reported to that
      // clock fails the test.
      const clock = Object.assign(
        machineClock((error) => expect.fail(String(error))),
        { now },
      );
      const relay = await startRelay({ folder: await emptyFolder(), clock });
      const old = await somebody(relay);
      const place = await open(relay, old);
      await old.backups.places.addBackupPlace(kind, place.s, place.secret);
      expect(await old.backups.run.backupNow()).toBe(true);
      // The old computer is gone from here on, so whatever is restored has to come from the place.
      old.connection.disconnect();

      const { page, velmura } = await openWindowAt(relay);
      // The disk is plugged in before the user is asked for a folder, since this also sets what
      // the chooser will yield.
      await place.plugIn?.(new UserHome(velmura));
      await comeBack(page, old.onboarding.recoveryPhrase);
      // The cloud's backups are listed without any of this; every other kind has to be entered as
      // a place first.
      if (kind !== "cloud") {
        await page.getByTestId("restore-own").click();
        await page.getByTestId(`add-${kind}`).click();
        if (place.plugIn) {
          await page.getByTestId("place-pick-folder").click();
          await page.getByText(/Disk$/).waitFor();
        }
        for (const [key, text] of Object.entries(place.fields ?? {}))
          await page.getByTestId(`place-field-${key}`).fill(text);
        // The form starts out with TLS, so a server without it needs the switch turned.
        if (place.s.tls === "0") await page.getByRole("switch").click();
        await page.getByTestId("place-add").click();
        // Shown after the form is sent, and just for the kind with a host key. The place isn't
        // opened until the user agrees.
        if (place.s.hostkey) await button(page, "Trust it").click();
      }
      // The first backup may have been made by itself.
      await page
        .getByTestId(/^restore-found-.*\.(velmura|vlmb)$/)
        .first()
        .click();
      await button(page, "Restore").click();
      await page.getByTestId("restore-done").waitFor();
      await shown(page, `${kind}-done`);
      await page.getByText("No new backup of this computer has reached").waitFor();
      await page.getByTestId("restore-continue").click();

      // The relay's clock jumps at once. The window has a clock of its own, which the next lines
      // move by the same amount.
      passed = aWeek;
      // The script runs inside the page, where this test's variables don't exist, so the amount is
      // passed along. It takes effect at the next load, hence the reload. The true now is kept
      // aside first, or the new one would call itself without end.
      await page.addInitScript((passed) => {
        const { now } = Date;
        Date.now = () => now() + passed;
      }, passed);
      await page.reload();
      const lastBackup = () => inWindow(page, ({ backups }) => backups.places.lastBackupOkAt);
      // A backup from before the jump is about 169 hours old by now, so a time within the last
      // hour proves that one was made after it.
      await expect.poll(lastBackup, { timeout: 30_000 }).toBeGreaterThan(now() - hours(1));
      // One chain of the old computer and one of the new. A single chain would mean that the new
      // one had carried on or replaced the old backups.
      const chains = new Set((await place.names()).map(BackupChain.chainOf));
      expect(chains.size).toBe(2);
    },
  );
});

test.skipIf(!hasServers)(
  "whoever comes back restores from a server that is full to the last byte",
  { timeout: 120_000 },
  async () => {
    const relay = await startRelay({ folder: await emptyFolder() });
    const old = await somebody(relay);
    // Off at first, because the old computer still has to store its backup.
    let isFull = false;
    const server = await webDavServer();
    // Stands in front of the real server. Once it is full, each PUT is answered with 507, the
    // status for insufficient storage; undefined lets a request through, so reading goes on.
    const { url } = await serve(
      before(server.url, ({ method }) => (isFull && method === "PUT" ? 507 : undefined)),
    );
    await old.backups.places.addBackupPlace("webdav", { url, user: "u" }, "pw");
    expect(await old.backups.run.backupNow()).toBe(true);
    old.connection.disconnect();
    isFull = true;

    const { page } = await openWindowAt(relay);
    await comeBack(page, old.onboarding.recoveryPhrase);
    await page.getByTestId("restore-own").click();
    await page.getByTestId("add-webdav").click();
    for (const [key, text] of Object.entries({ url, user: "u", pw: "pw" }))
      await page.getByTestId(`place-field-${key}`).fill(text);
    // Adding the place has to succeed although nothing can be written there, or the backups in it
    // could not be reached.
    await page.getByTestId("place-add").click();
    await restoreFound(page);
    await page.getByTestId("restore-done").waitFor();
  },
);

// Runs once with backups in the cloud and once in a bucket of the organisation. The two differ in
// when the code is asked for: after a backup is picked, or before any can be listed.
test.for(["the cloud", "storage of its own"])(
  "a colleague comes back with a restore code where their organisation keeps backups in %s",
  { timeout: 120_000 },
  async (where) => {
    const relay = await startRelay({ folder: await emptyFolder() });
    const admin = await somebody(relay);
    const old = await somebody(relay);
    const { directory, joining } = admin.orgs;
    expect(await joining.create("Acme", "ngo")).toBeUndefined();
    // The portal shows a code, and the admin looks it up and approves it. Only then can the portal
    // propose changes and give out join codes.
    const portal = await new PortalVisit(relay.url, relay.url).open();
    const page = await admin.orgs.admin.portalLookup(portal.code);
    if ("error" in page) throw new Error(page.error);
    expect(await admin.orgs.admin.portalApprove(page.ask)).toBeUndefined();
    if (where !== "the cloud") {
      // The bucket with its keys is sealed with the organisation's directory key, so the portal
      // passes it on in sealed form.
      const target = JSON.stringify({ endpoint: (await bucket()).url, bucket: "backups", ...bucketKey });
      const { dirKey, id } = admin.orgs.membership as OrgMembership;
      await portal.propose({ backup: "own", bt: orgSeal.seal(dirKey, id, "backup", target) });
      // The proposal reaches the admin's app with a refresh. Without it there would be no act to
      // answer, and nothing would change until the admin agrees.
      await directory.refresh();
      expect(await admin.orgs.admin.answerAct(directory.acts[0] as OrgAct, true)).toBeUndefined();
    }
    const code = await portal.joinCode();
    const found = await old.orgs.joining.lookup(code);
    if ("error" in found) throw new Error(found.error);
    expect(await old.orgs.joining.join(code, found.info)).toBeUndefined();
    // Lets the colleague's app learn what holds in the organisation before it backs up.
    await old.orgs.directory.refresh();
    // The first one may have begun by itself.
    await old.backups.run.underWay;
    // Waits above for a run that may already be going, so that this one is made after joining and
    // its result is its own.
    expect(await old.backups.run.backupNow()).toBe(true);
    old.connection.disconnect();
    // The admin has to know the new colleague before looking them up by their mark and making a
    // code for them.
    await directory.refresh();
    const person = directory.personFor(old.orgs.myMark64 ?? "") as OrgPerson;
    const made = await admin.orgs.admin.makeRestoreCode(person);
    if ("error" in made) throw new Error(made.error);

    const { page: fresh } = await openWindowAt(relay);
    await fresh.setViewportSize({ width: 400, height: 800 });
    await comeBack(fresh, old.onboarding.recoveryPhrase);
    // In the cloud the backup is visible but can't be opened, so picking it leads to the request
    // for a code. With storage of its own, the code comes first.
    if (where === "the cloud") {
      await restoreFound(fresh);
      await fresh.getByText("Ask its admin for a restore code").waitFor();
      await shown(fresh, "colleague-400");
      await fresh.setViewportSize({ width: 1200, height: 800 });
      await shown(fresh, "colleague-1200");
      await button(fresh, "Enter a restore code").click();
    } else await fresh.getByTestId("restore-org").click();
    await fresh.getByRole("dialog").getByRole("textbox").fill(made.code);
    await fresh.keyboard.press("Enter");
    await fresh.getByText("Your work backups can be opened on this computer now.").waitFor();
    // In the cloud case this is the second try at the same list, now with the code entered.
    await restoreFound(fresh);
    await fresh.getByTestId("restore-done").waitFor();
    // Others still find them by it.
    await directory.refresh();
    // The admin's directory must still lead from the same mark to the same handle after the
    // colleague has come back.
    expect(directory.personFor(person.mark)?.handle).toBe(old.handles.myHandle);
  },
);

async function restoreFound(page: Page): Promise<void> {
  // The first backup may have been made by itself.
  await page
    .getByTestId(/^restore-found-.*\.(velmura|vlmb)$/)
    .first()
    .click();
  // Ends with the click and doesn't wait for the outcome, since one caller expects a request for a
  // code and the others a finished restore.
  await button(page, "Restore").click();
}
