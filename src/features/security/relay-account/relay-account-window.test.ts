/*
 * Plays two journeys in a window against test relays: an account that its relay has lost, and a
 * linked window that follows its account to another relay. The tests bring about each situation
 * through inWindow and then press the cards as a user would, so they check the cards together with
 * what these set going.
 */
import { expect, test } from "vitest";
import { parseLinkQr } from "#features/devices/link/link-request.ts";
import { atHome, friendOf, inWindow, somebody } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { startRelay } from "#test/relay.ts";
import { comes, startWindow } from "#test/window.ts";

test("whose account the relay has lost begins anew or erases it, as they choose", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 390, height: 800 });
  const { page, relay } = home;
  await friendOf(home);
  const card = page.getByTestId("unknown-account");
  // Looks inside the card unless told otherwise. The dialog has a "Begin anew" button too, so it
  // has to be passed in.
  const click = (name: string, within = card) => within.getByRole("button", { name, exact: true }).click();
  // Deletes the account at the relay alone and then connects again, so that the app finds out by
  // itself. It waits for a joined channel first, as the second round has to lose the new account.
  const loseAccount = async () => {
    await comes(page, () => window.velmura?.app.connection.channelJoined);
    await inWindow(page, async ({ connection, relay }) => {
      await relay.deleteAccount();
      connection.disconnect();
      await connection.connectChannel();
    });
    await card.waitFor();
  };
  await loseAccount();
  await click("Try again");
  await page.getByText("Velmura keeps asking").waitFor();
  await click("Begin anew");
  await click("Begin anew", page.getByRole("dialog"));
  const news = page.getByTestId("new-account");
  await news.waitFor();
  expect(await card.count()).toBe(0);
  await click("Dismiss", news);
  await news.waitFor({ state: "detached" });

  await loseAccount();
  // From here on /api/me answers that the account is gone, with a made-up proof. Erasing has to
  // get through all the same.
  relay.test.answer("/api/me", 401, { error: "account_gone", proof: "made up" });
  await click("Erase it here");
  await click("Delete from this device", page.getByRole("dialog"));
  await page.getByText("and all its data were erased from this device.").waitFor();
  expect(await inWindow(page, ({ onboarding }) => onboarding.onboarded)).toBe(false);
});

test("a window without the words is led to a code at the other relay, and is there once that was scanned", {
  timeout: 120_000,
}, async () => {
  const relay = await startRelay({ folder: await emptyFolder() });
  const other = await startRelay({ folder: await emptyFolder() });
  const holder = await somebody(relay);
  const scan = async (code: string) => {
    const request = parseLinkQr(code) ?? expect.fail("no code");
    // With wordsMayGo false the window gets the account without its twelve words, so it will need
    // a code at the other relay.
    const refusal = await holder.linking.holder.provisionScannedDevice(request, { wordsMayGo: false });
    expect(refusal).toBeUndefined();
  };
  const { page } = await startWindow(relay);
  await comes(page, () => window.velmura?.app.storeBoot.dataReady);
  await scan(await inWindow(page, ({ linking }) => linking.newDevice.beginDeviceLink()));
  await inWindow(page, async ({ accountPin, linking, onboarding }) => {
    await linking.newDevice.pollDeviceLink();
    await onboarding.markTourSeen();
    accountPin.deferPinSetup();
  });
  await comes(page, () => window.velmura?.app.connection.channelJoined);

  // Both were started with the other relay.
  const named = { relay: other.url, isRelayHere: false, relayNamedAt: Date.now() };
  Object.assign(holder.program.build, named);
  // The holder has to move first: the account must be at the other relay before the window can be
  // linked to it there.
  expect(await holder.connection.goAlong()).toBeUndefined();
  await holder.until(() => holder.connection.channelJoined);
  await inWindow(
    page,
    (app, named) => {
      // The call to changed after the plain assignment lets the window look at build again and
      // show the card.
      Object.assign(app.program.build, named);
      app.changed();
    },
    named,
  );
  await page.getByTestId("other-relay").getByRole("button", { name: "Move" }).click();
  await page.getByTestId("link-qr").waitFor();
  await scan(await inWindow(page, ({ linking }) => linking.newDevice.beginDeviceLink({ along: true })));
  await page.getByTestId("link-qr").waitFor({ state: "detached" });
  await comes(page, () => window.velmura?.app.connection.channelJoined);
  // The holder's own ID shows that the window joined that account and didn't get a new one.
  expect(await inWindow(page, ({ relayAccountId }) => relayAccountId)).toBe(holder.relayAccountId);
});
