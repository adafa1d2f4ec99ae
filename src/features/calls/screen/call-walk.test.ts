/*
 * Walks through calls between two browser windows, using the clicks and keys a person would use
 * and reaching into the app only for setup and a few shortcuts. Sound is checked by whether one
 * window hears the other's pitch, pictures by whether their frame count grows. Much of it guards
 * the moments when a call's screen comes or goes under somebody's hands: stray clicks,
 * half-written text and a lone Enter. The steps of each test build on those before, so their order
 * matters.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { holdTimers, inWindow } from "#test/at-home.ts";
import { hears, liveTracks } from "#test/calls/call-probe.ts";
import { reaches, soon, twoWindows } from "#test/calls/call-windows.ts";
import { gone } from "#test/window.ts";

const screen = (page: Page) => page.getByTestId("call-screen");
const tap = (page: Page, name: string) => screen(page).getByRole("button", { name, exact: true }).click();
const sees = (page: Page, text: string) => screen(page).getByText(text, { exact: true }).waitFor();

async function openChat(page: Page, account: string): Promise<void> {
  const id = await inWindow(
    page,
    ({ conversations }, peer) => conversations.byAccount(peer)?.contact.id,
    account,
  );
  await page.getByTestId(`chat-${id}`).click();
}

/**
 * Takes a first count and waits for at least two more frames: from 10, it passes at 12. A still
 * picture never gets there.
 */
async function picturesMove(page: Page, testId: string): Promise<void> {
  const frames = () =>
    page
      .getByTestId(testId)
      .evaluate((video: HTMLVideoElement) => video.getVideoPlaybackQuality().totalVideoFrames);
  const before = await frames();
  await soon(frames).toBeGreaterThan(before + 1);
}

/** Gives what tells whether the button, which has yet to come, can be clicked in the moment in which it does. */
async function watchFor(page: Page, testId: string): Promise<() => Promise<boolean>> {
  // The promise is wrapped in an object because evaluateHandle would wait for a bare one, and the
  // caller could then never go on to make the button appear.
  const watch = await page.evaluateHandle((testId) => {
    const { promise: takesClick, resolve } = Promise.withResolvers<boolean>();
    const look = new MutationObserver(() => {
      const button = document.querySelector(`[data-testid=${testId}]`);
      if (!button) return;
      look.disconnect();
      const { height, width, x, y } = button.getBoundingClientRect();
      // Looks at what lies on top at the button's middle: for x 100 and width 60, that is 130. An
      // icon inside the button counts as the button.
      resolve(button.contains(document.elementFromPoint(x + width / 2, y + height / 2)));
    });
    // The callback runs right after the change to the page, before it is painted, so the answer is
    // for the button's first moment. Start the watch before the step that brings the button.
    look.observe(document.body, { childList: true, subtree: true });
    return { takesClick };
  }, testId);
  return () => watch.evaluate(({ takesClick }) => takesClick);
}

test("two people talk, turn to video, share a screen and write meanwhile, by clicks and keys", {
  timeout: 180_000,
}, async () => {
  const { ada, bea } = await twoWindows({ width: 900, height: 720 });
  await openChat(ada.page, bea.account);
  await openChat(bea.page, ada.account);
  await bea.page.keyboard.type("See you");
  // The button must not take a click in its first moment, or one meant for the page below would
  // answer the call.
  const strayClickAnswers = await watchFor(bea.page, "call-accept-btn");
  await ada.page.getByRole("button", { name: "Voice call" }).click();
  expect(await strayClickAnswers()).toBe(false);
  await sees(ada.page, "Ringing");
  await sees(bea.page, "Incoming call");
  await sees(bea.page, ":Ada");
  // She hasn't looked up yet.
  await bea.page.keyboard.type(" at the harbour");
  // Pressing down again without letting go repeats the key, so the field gets three marks from one
  // long press.
  for (let count = 0; count < 3; count++) await bea.page.keyboard.down("!");
  await bea.page.keyboard.up("!");
  // Nothing is sent by this: the whole text is still in the field when the call is over.
  await bea.page.keyboard.press("Enter");
  await bea.page.keyboard.press("Tab");
  await bea.page.keyboard.press("Tab");
  // The same guard for the button that ends the call, so that a second tap after accepting doesn't
  // hang up.
  const secondTapEnds = await watchFor(bea.page, "call-end");
  await bea.page.keyboard.press("Enter");
  expect(await secondTapEnds()).toBe(false);
  await screen(bea.page).and(bea.page.locator(":focus")).waitFor();
  await soon(() => hears(ada.page, bea.pitch)).toBe(true);
  await soon(() => hears(bea.page, ada.pitch)).toBe(true);
  await screen(ada.page).getByRole("timer").waitFor();
  expect(await accessibilityFaults(ada.page)).toEqual([]);

  await tap(ada.page, "Camera");
  await sees(bea.page, "Switch to video?");
  await tap(bea.page, "Accept");
  await picturesMove(ada.page, "call-remote-video");
  await picturesMove(bea.page, "call-remote-video");

  await tap(ada.page, "Share");
  await tap(bea.page, "Expand");
  await picturesMove(bea.page, "call-shared-screen");
  await tap(ada.page, "Stop share");
  // The end of the share also ends the full view, in which Expand had collapsed the controls, so
  // this button is back without a tap.
  await screen(bea.page).getByRole("button", { name: "End call" }).waitFor();

  // During an active call Escape minimises it, and the chat below can be used while the sound goes
  // on.
  await ada.page.keyboard.press("Escape");
  await gone(screen(ada.page));
  await ada.page.getByRole("textbox", { name: "Message" }).fill("Still here");
  await ada.page.keyboard.press("Enter");
  const lastAtBea = () =>
    inWindow(
      bea.page,
      ({ conversations }, peer) => conversations.byAccount(peer)?.messages.at(-1)?.text,
      ada.account,
    );
  await soon(lastAtBea).toBe("Still here");
  await soon(() => hears(ada.page, bea.pitch), "while docked").toBe(true);
  await tap(bea.page, "Record");
  await ada.page.getByTestId("docked-call-banner").getByText("They want to record this video call").waitFor();
  await inWindow(ada.page, (app) => app.calls.engine.live?.consent.respondRecording(true));
  await ada.page.getByRole("img", { name: "Recording" }).waitFor();
  await ada.page.getByRole("button", { name: "Mute", exact: true }).click();
  // Muting from the bar must really silence the sound at the other end, not just change the
  // button.
  await soon(() => hears(bea.page, ada.pitch)).toBe(false);
  await ada.page.getByRole("button", { name: "Return" }).click();
  await sees(ada.page, "Mic off");
  await tap(ada.page, "Mic off");
  await ada.page.locator("[aria-live=polite]").getByText("Mic", { exact: true }).waitFor();

  await tap(ada.page, "End call");
  await Promise.all([ada, bea].map(({ page }) => reaches(page, "idle")));
  await ada.page.getByRole("button", { name: /^Video call, / }).waitFor();
  const field = bea.page.getByRole("textbox", { name: "Message" });
  // The text typed before and during the ringing has outlived the call in one piece.
  await expect.poll(() => field.inputValue()).toBe("See you at the harbour!!!");
  // Neither window may keep a microphone, camera or screen track running after the call.
  await soon(() => Promise.all([ada, bea].map(({ page }) => liveTracks(page)))).toEqual([0, 0]);
});

test("a call is answered on the card above the lock, and a refused microphone leaves nobody ringing", {
  timeout: 180_000,
}, async () => {
  const { ada, bea } = await twoWindows();
  await inWindow(bea.page, async (app) => {
    await app.appLock.setAppPin("830571");
    await app.appLock.setAppLockEnabled(true);
    await app.notices.wake.registerWithRelay();
    await app.appLock.lockNow();
  });
  await openChat(ada.page, bea.account);
  await ada.page.getByRole("button", { name: "Voice call" }).click();
  const card = bea.page.getByTestId("locked-ring-card");
  const declinesAt = () => card.getByRole("button", { name: "Decline" }).boundingBox();
  const place = await declinesAt();
  await card.getByRole("button", { name: "Accept" }).click();
  await card.getByText("Unlock to answer").waitFor();
  // Whoever taps twice on "Accept" doesn't decline.
  expect(await declinesAt()).toEqual(place);
  // The PIN is typed without clicking a field first, and unlocking completes the answer that was
  // already given.
  await bea.page.keyboard.type("830571");
  await soon(() => hears(ada.page, bea.pitch)).toBe(true);
  // It ends beside somebody who writes, and keeps the cursor.
  await ada.page.keyboard.press("Escape");
  const written = ada.page.getByRole("searchbox", { name: "Search anything" });
  await written.fill("har");
  // The end brings the docked call back to the whole window, while typing still goes to the search
  // field: "har" and "bour" end up together.
  await tap(bea.page, "End call");
  await screen(ada.page).waitFor();
  await ada.page.keyboard.type("bour");
  expect(await written.inputValue()).toBe("harbour");
  await written.fill("");
  await Promise.all([ada, bea].map(({ page }) => reaches(page, "idle")));

  // The end screens stay.
  await Promise.all([holdTimers(ada.page, 2200), holdTimers(bea.page, 7000)]);
  // Stands for a user who refuses the microphone: browsers reject with this error name.
  await bea.page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException("", "NotAllowedError"));
  });
  const field = ada.page.getByRole("textbox", { name: "Message" });
  // Left unsent on purpose, for the check of a lone Enter below.
  await field.fill("One moment");
  const search = bea.page.getByRole("searchbox", { name: "Search anything" });
  await search.fill("har");
  await ada.page.getByRole("button", { name: "Video call", exact: true }).click();
  await sees(bea.page, "Incoming video call");
  await bea.page.keyboard.type("bour");
  expect(await search.inputValue()).toBe("harbour");
  await tap(bea.page, "Accept");
  await sees(
    bea.page,
    "The microphone is off for Velmura. Allow it in the browser’s site settings, then call again",
  );
  await bea.page.getByRole("button", { name: "Open Settings" }).waitFor();
  await sees(ada.page, "Couldn't connect");
  // The field has the cursor again, but nobody sees it yet.
  await field.and(ada.page.locator(":focus")).waitFor();
  // CallOverlay drops an Enter aimed below while the ended call is still on screen, so the waiting
  // text stays.
  await ada.page.keyboard.press("Enter");
  expect(await field.inputValue()).toBe("One moment");
  // Typing lifts that block, so the next Enter sends the message and empties the field.
  await ada.page.keyboard.type("!");
  await ada.page.keyboard.press("Enter");
  await expect.poll(() => field.inputValue()).toBe("");
});

test("a camera that is still being turned on can be turned off again", { timeout: 180_000 }, async () => {
  const { ada, bea } = await twoWindows();
  await inWindow(ada.page, (app, peer) => app.calls.engine.startCall(peer, true), bea.account);
  await reaches(bea.page, "incoming");
  await inWindow(bea.page, (app) => app.calls.engine.accept({ camera: false }));
  await reaches(bea.page, "active");
  // A request that never settles keeps the camera in the state of being turned on. It is put in
  // place only once the call is active, so that answering isn't held up by it.
  await bea.page.evaluate(() => {
    navigator.mediaDevices.getUserMedia = () => new Promise(() => {});
  });
  // The label tells the present state, not what a tap will do: this turns the camera on, and the
  // next tap turns it off.
  await tap(bea.page, "Cam off");
  await tap(bea.page, "Camera");
  await screen(bea.page).getByRole("button", { name: "Cam off", exact: true }).waitFor();
});
