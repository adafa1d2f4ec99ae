import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { sealMedia } from "#crypto/media/media.ts";
import { randomBytes, x25519Pair } from "#crypto/primitives/primitives.ts";
import { bucketPrefix } from "#features/backup/places/org-backup-rule.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { backupWith, bea, dirKey, ownStorage } from "#test/orgs.ts";
import { png } from "#test/pictures.ts";
import { bucket, bucketKey } from "#test/servers/bucket.ts";

const picture = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/archive-${name}.png`), animations: "disabled" });

/** A long chat that ends with a photo. */
async function backup(): Promise<Uint8Array> {
  const { blob, keyB64: mkey } = await sealMedia(png(400, 300));
  const sts = Date.UTC(2026, 0, 5);
  const talk = Array.from({ length: 20_000 }, (_, index) => ({
    id: `m${index}`,
    w: `w${index}`,
    mine: index % 2 === 0,
    sts: sts + index * 60_000,
    text:
      index % 3
        ? `Line ${index}`
        : `Line ${index}, which goes on a little longer than one row of a narrow window has room for`,
  }));
  const photo = {
    id: "p",
    w: "p",
    mine: true,
    sts: sts + 1e10,
    text: "The harbour",
    ct: "image/png",
    bid: "b",
    mkey,
  };
  return backupWith(
    JSON.stringify({
      contacts: [
        { id: "c1", nickname: "Ann" },
        { id: "c2", nickname: "Print shop" },
      ],
      // What the member has filed of a friend's words is as much "mine" as their own.
      messages: { c1: [...talk, { ...photo, ed: true }], c2: [{ ...talk[0], ffl: ":cy" }] },
      media: [{ c: "c1", id: "p", len: blob.length }],
    }),
    blob,
  );
}

test("an admin opens a member's archive by clicks, and of a long chat only what is in sight is drawn", {
  timeout: 240_000,
}, async () => {
  const storage = await bucket();
  const pair = x25519Pair(randomBytes(32));
  storage.objects.set(
    `${bucketPrefix("bea")}velmura-backup-20260105093000.velmura`,
    Buffer.from(await backup()),
  );
  const { page } = await atHome({ width: 1280, height: 800 });
  const rules = { ...ownStorage({ endpoint: storage.url, bucket: "backups", ...bucketKey }), archive: true };
  await inWindow(
    page,
    async ({ clock, orgs }, { dirKey, person, rules, secret, pub }) => {
      const membership = {
        id: "acme",
        name: "Acme",
        sector: "media",
        role: "admin",
        dirKey: new Uint8Array(dirKey),
      };
      const more = { state: "active", seen: clock.now(), leaseDays: 14, peers: [], escrowed: true, only: [] };
      // The relay knows nothing of this organisation.
      orgs.directory.refresh = async () => undefined;
      await orgs.keep({ ...membership, ...more, rules });
      orgs.duties.backupPair = { secret: new Uint8Array(secret), pub: new Uint8Array(pub) };
      orgs.directory.people = [person];
      orgs.orgChanged();
    },
    { dirKey: [...dirKey], person: bea("bea", pair), rules, secret: [...pair.secret], pub: [...pair.pub] },
  );
  await goToSettings(page, "Account", "Organisation");
  await page.getByTestId("org-person").click();
  await picture(page, "1-person");
  await page.getByTestId("org-person-archive").click();
  await page
    .getByTestId("org-archive-count")
    .getByText("2 chats · 20002 messages · newest backup 2026-01-05")
    .waitFor();
  await picture(page, "2-chats");
  await page.getByText("Ann", { exact: true }).click();
  await page.getByText("Line 0,").waitFor();
  expect(await page.getByTestId(/^org-archive-msg-/).count()).toBeLessThan(60);
  await picture(page, "3-chat");
  await page.setViewportSize({ width: 390, height: 760 });
  await picture(page, "4-chat-narrow");
  await page.getByRole("article").first().focus();
  await page.keyboard.press("End");
  await page.getByTestId("org-archive-photo-show").click();
  await page.getByTestId("org-archive-photo-image").waitFor();
  await picture(page, "5-photo");
  await page.keyboard.press("Escape");
  await page.getByTestId("org-archive-count").waitFor();
  await picture(page, "6-chats-narrow");
  await page.getByTestId("org-archive-chat-c2").click();
  await page.getByText(":cy", { exact: true }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByTestId("org-archive-count").waitFor();

  // Where the admin's own backups go is up to the organisation as well.
  await page.getByRole("button", { name: "Home", exact: true }).first().click();
  await goToSettings(page, "Back-Up & Storage", "Back-up & Restore");
  await page.getByTestId("backup-org-note").scrollIntoViewIfNeeded();
  expect(await page.getByTestId("backup-add-place").count()).toBe(0);
  await picture(page, "7-backups-narrow");
  await page.setViewportSize({ width: 1280, height: 800 });
  await picture(page, "8-backups");
});
