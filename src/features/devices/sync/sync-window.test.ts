/*
 * Drives the sync of two windows of one user through its buttons, twice. The first round starts in
 * the settings of one window and is accepted in the other, which lacks 30 messages. The second
 * pairs them by a code, after both were given a pretended network. The rounds must keep this
 * order, as the second expects nothing left to copy.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { goToSettings } from "#test/in-settings.ts";
import { openWindowAt, showIn } from "#test/window.ts";

const shown = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/sync-${name}.png`), animations: "disabled" });

const countAt = (page: Page) =>
  inWindow(page, async ({ conversations, messageStore }) => {
    // Loads each conversation from the store, so messages that the page doesn't show count too.
    const lists = conversations.all.map(({ contact }) => messageStore.loadAllMessages(contact.id));
    return (await Promise.all(lists)).flat().length;
  });

/** Two windows of one user, each with messages that the other one lacks. */
async function twoDevices() {
  const old = await atHome({ width: 400, height: 800 });
  const friend = await friendOf(old);
  const words = await inWindow(old.page, async (app) => {
    const { conversations, onboarding, outbox, outgoing } = app;
    const [chat] = conversations.all;
    for (let count = 0; count < 30 && chat; count++) await outgoing.sendMessage(chat, `Message ${count}`);
    // What leaves once the other device is there is copied to it, and isn't missing any more.
    await app.until(() => !outbox.hasWaiting(chat?.contact.id ?? "", chat?.contact.accountId ?? ""));
    return onboarding.recoveryPhrase;
  });
  const fresh = await openWindowAt(old.relay);
  await fresh.page.setViewportSize({ width: 1200, height: 800 });
  await inWindow(
    fresh.page,
    async (app, phrase) => {
      // The phrase of the first window makes this one the same user. The test goes on only once
      // its channel is joined.
      await app.recovery.restoreFromPhrase(phrase);
      app.accountPin.deferPinSetup();
      app.onboarding.completeOnboarding();
      await app.onboarding.markTourSeen();
      await app.until(() => app.connection.channelJoined);
    },
    words.join(" "),
  );
  return { friend, fresh: fresh.page, old: old.page };
}

test("two windows of one user give each other their chats, over a channel and over their own network", {
  timeout: 240_000,
}, async () => {
  const { fresh, old } = await twoDevices();
  await goToSettings(old, "Back-Up & Storage", "Sync my devices");
  await old.getByText("Sync now").waitFor();
  await old.getByRole("button", { name: "It was me" }).click();
  await shown(old, "1-choose");
  expect(await accessibilityFaults(old)).toEqual([]);
  await old.getByText("Sync now").click();
  await fresh.getByTestId("sync-accept").waitFor();
  await shown(fresh, "2-invite");
  await fresh.getByTestId("sync-accept").click();
  // The two ends mirror each other: twoDevices sent 30 messages, counted from 0 to 29, so this
  // side says 30 and 0, and the other 0 and 30.
  await fresh.getByText(/^Done — 30 new messages here, 0 on/).waitFor();
  await old.getByText(/^Done — 0 new messages here, 30 on/).waitFor();
  await showIn(fresh, "dark");
  await shown(fresh, "3-done");
  expect(await countAt(fresh)).toBe(await countAt(old));
  for (const page of [fresh, old]) await page.getByTestId("sync-done").click();

  for (const page of [fresh, old])
    await inWindow(page, ({ program: { platform } }) => {
      // Taken out before it is replaced, or the replacement would call itself without end. The
      // spread keeps the rest of the target; only the address changes, because the reported one is
      // made up and both windows are reached on this machine.
      const { connect } = platform.net;
      platform.net.interfaces = async () => [{ name: "wlan0", addresses: ["192.168.7.7"] }];
      platform.net.connect = (to) => connect({ ...to, address: "127.0.0.1" });
    });
  await fresh.getByTestId("sync-show-code").click();
  await fresh.getByTestId("sync-code").waitFor();
  await shown(fresh, "4-code");
  expect(await accessibilityFaults(fresh)).toEqual([]);
  await fresh.getByRole("button", { name: "Copy code" }).click();
  await fresh.getByText("Copied. Paste it on your other device.").waitFor();
  // Read only after the page has said that it copied, or an older content could come back.
  const code = await fresh.evaluate(() => navigator.clipboard.readText());
  await old.evaluate((text) => navigator.clipboard.writeText(text), code);
  await old.getByTestId("sync-scan-code").click();
  await old.getByRole("button", { name: "Paste instead" }).click();
  // Since the first round both hold the same messages, so neither side counts a new one.
  for (const page of [fresh, old])
    await page.getByText("Done — both devices already had everything.").waitFor();
});
