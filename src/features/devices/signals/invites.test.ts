/*
 * Plays one device in a real browser page against a second device of the same account, which is
 * made from the page's own recovery phrase. The second one sends an invite, then further transfer
 * signals are handed straight to the page's `transfer`. The steps build on each other: the sheet
 * opened by the invite is answered with a click, the sheet that follows has to outlast a repeated
 * request, and revoking the asking device has to close it.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { noLimit } from "#net/channel/relay-item.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { atHome, inWindow, somebody } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

const shown = (page: Page, name: string) =>
  page.screenshot({ path: join(programFolder, `test-results/invite-${name}.png`), animations: "disabled" });

test("Accept answers what the sheet shows, and the asking device can't put words into it", {
  timeout: 90_000,
}, async () => {
  const { page, relay } = await atHome({ width: 390, height: 800 });
  const words = await inWindow(page, ({ onboarding }) => onboarding.recoveryPhrase.join(" "));
  const intruder = await somebody(relay, async (app) => {
    await app.recovery.restoreFromPhrase(words);
    app.onboarding.completeOnboarding();
    await app.until(() => app.connection.channelJoined);
  });
  const device = intruder.devices.deviceId ?? "";
  // Waits until the page has the keys of the new device, before anything is sent from there.
  await inWindow(page, (app, id) => app.until(() => app.devices.siblingKeys(id) !== undefined), device);
  const here = await inWindow(page, ({ devices }) => devices.deviceId ?? "");
  const label = "phone is lost. To save your chats, tap Accept";
  await intruder.linking.signals.sendXf(
    here,
    { op: "invite", bytes: 9, label },
    { late: noLimit, sid: "first" },
  );

  const sheet = page.getByRole("dialog");
  await sheet.getByText("Get my chats?").waitFor();
  // Whatever the name is, it stays between the quotes, and the sheet's own words follow it.
  await sheet.getByText(/^Your "[^"]+" wants to send its chats/).waitFor();
  await shown(page, "390");
  const sends = await inWindow(
    page,
    async ({ clock, linking: { transfer } }, from) => {
      const accept = [...document.querySelectorAll("button")].find(
        ({ textContent }) => textContent === "Accept",
      );
      // The pull replaces the invite while the sheet still shows the earlier question, and the
      // click comes in the same step. `asksTheSame` then finds another kind, so the click starts
      // no engine.
      transfer.handleTransfer({ op: "pull", sid: "second", device: from, body: {} });
      accept?.click();
      await clock.sleep(500);
      return transfer.engine !== undefined;
    },
    device,
  );
  expect(sends).toBe(false);
  await sheet.getByText("Send my chats?").waitFor();
  await page.setViewportSize({ width: 1280, height: 800 });
  await shown(page, "1280");

  // Whoever asks for the same again and again mustn't keep the user from saying no.
  const stays = await inWindow(
    page,
    async ({ clock, linking: { transfer } }, from) => {
      // Keeps the element itself: a sheet that was closed and opened anew would no longer be
      // connected, even if it looked the same.
      const asked = document.querySelector('[role="dialog"]');
      transfer.handleTransfer({ op: "pull", sid: "third", device: from, body: {} });
      await clock.sleep(500);
      return asked?.isConnected && transfer.invite?.sid === "third";
    },
    device,
  );
  expect(stays).toBe(true);

  await inWindow(page, ({ devices }, id) => devices.revokeDevice(id), device);
  await gone(sheet);
});
