/*
 * Drives the whole window through Playwright: first the recording, saving and use of a tap
 * pattern, then the tabs, search and settings of a quiet session. A collector inside the page
 * gathers the HTML that is drawn while that session is active, so the tests can look for leaks at
 * the end and not at single moments. It has to be started before the switch. Taps are pointer
 * events at fixed places, which the touch layer turns into cells of the window.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, holdTimers, inWindow, somebody } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { plantMarkers } from "#test/quiet.ts";
import { mediaFrom } from "#test/show-media.ts";
import { gone } from "#test/window.ts";

const timeout = 180_000;
/**
 * The tap places below count on this size. With 4 columns and 7 rows, a tap at 30, 560 is in
 * column floor(30 / 1280 * 4) = 0 and row floor(560 / 800 * 7) = 4.
 */
const size = { width: 1280, height: 800 };

/** Three taps on the empty part of the rail, in one go: a busy machine would make long presses of them. */
function tapPattern(page: Page): Promise<void> {
  return page.evaluate(() => {
    const at = { bubbles: true, clientX: 30, clientY: 560 };
    const events = [1, 2, 3].flatMap(() => [
      new PointerEvent("pointerdown", at),
      new PointerEvent("pointerup", at),
    ]);
    for (const event of events) document.elementFromPoint(at.clientX, at.clientY)?.dispatchEvent(event);
  });
}

/** A drag, a click beside the pill and one with the middle button. */
async function noTaps({ mouse }: Page): Promise<void> {
  // Thirty pixels are more than the 18 that a tap may move. The place is in row 3, so if it
  // counted, the pill would show a second spot.
  await mouse.move(30, 400);
  await mouse.down();
  await mouse.move(30, 430);
  await mouse.up();
  // A release less than 96 pixels from the top isn't counted during a recording, so that Done can
  // be pressed.
  await mouse.click(1100, 50);
  await mouse.click(30, 400, { button: "middle" });
}

/** A short pattern only counts after a pause of six seconds, which the window's clock is made to believe. */
async function switchByTaps(page: Page): Promise<void> {
  const openings = await inWindow(page, ({ clock, program }) => {
    // Bound before it is replaced, or the new function would call itself. The shift is constant:
    // only the gap before the first tap grows beyond 6000, and the three taps stay close together.
    const now = clock.now.bind(clock);
    clock.now = () => now() + 7000;
    return program.openings;
  });
  await tapPattern(page);
  await page.waitForFunction((before) => window.velmura?.openings !== before, openings);
}

/** Gives a function that tells all that the window has shown since the switch. */
async function watchScreen(page: Page): Promise<() => Promise<string>> {
  const seen = await page.evaluateHandle(() => {
    const all = new Set<string>();
    new MutationObserver(() => {
      const { quiet } = window.velmura?.app ?? {};
      // Without this condition the account's own screen would be collected too, and names such as
      // Max would be found.
      if (quiet?.decoyActive && !quiet.switching) all.add(document.body.innerHTML);
    }).observe(document.body, { childList: true, subtree: true, characterData: true });
    return all;
  });
  return () => seen.evaluate((all) => [...all].join());
}

test("a pattern that was recorded twice opens the chosen chat alone, and brings back draft, pane and photo", {
  timeout,
}, async () => {
  const home = await atHome(size);
  const { page } = home;
  const [bea, max] = await Promise.all([friendOf(home), friendOf(home, "Max")]);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const field = page.getByRole("textbox", { name: "Message" });
  const openScreen = () => goToSettings(page, "Security", "Quiet switch");
  const leaveScreen = () => inWindow(page, ({ navigation }) => navigation.goHome());

  await openScreen();
  home.velmura.disk.fill();
  await page.getByRole("switch", { name: "Bea" }).click();
  await page.getByText("The disk is full. Make some room and try again.").waitFor();
  home.velmura.disk.free();
  // The same click once more: the failed one has to leave the switch off, or this would turn it
  // off again.
  await page.getByRole("switch", { name: "Bea" }).click();
  await page.getByRole("button", { name: "Who is told: Nobody" }).click();
  await page.getByTestId(`dropdown-option-${bea.chatId}`).click();
  await gone(page.getByRole("menu"));
  expect(await accessibilityFaults(page)).toEqual([]);
  // The pattern is taken twice, both times on the home screen, as a spot includes the surface it
  // is on. The exact text of the pill also proves that nothing from noTaps was counted.
  for (const start of ["Record pattern", "Repeat to confirm"]) {
    await button(start).click();
    await leaveScreen();
    await noTaps(page);
    await tapPattern(page);
    await page.getByText("3 taps on 1 spot", { exact: true }).waitFor();
    await button("Done").click();
    await openScreen();
  }
  await button("Save").click();
  await page.getByText("Saved.").waitFor();
  await leaveScreen();
  const log = await inWindow(page, ({ program }) => program.platform.eventLog.export());
  // Shows that the log does name screens, so that finding no line about the quiet switch below
  // means something.
  expect(log).toContain("SettingsRoot");
  expect(log.split("\n").filter((line) => /duress|quiet/i.test(line))).toEqual([]);

  await mediaFrom(bea).photo();
  const photo = () =>
    inWindow(
      page,
      async ({ messageStore, storage }, chat) => {
        const kept = (await messageStore.loadAllMessages(chat)).find(
          ({ mediaKind }) => mediaKind === "image",
        );
        return storage.hasSealed(kept?.mediaPath);
      },
      bea.chatId,
    );
  await expect.poll(photo).toBe(true);
  await page.getByTestId(`chat-${max.chatId}`).click();
  await field.fill("Half a thought");
  const shown = await watchScreen(page);
  // The alert has all the time that it needs.
  await holdTimers(page, 4000);

  await switchByTaps(page);
  await page.getByTestId(`chat-${bea.chatId}`).click();
  await field.fill("Typed under duress");
  // The alert reaches Bea as an ordinary message, and what was typed in the quiet session doesn't
  // come after it.
  await expect.poll(() => bea.chat.messages.at(-1)?.text).toBe("Running late, will call you later.");
  await inWindow(page, ({ conversations }) =>
    Promise.all(conversations.all.map((chat) => conversations.clearChat(chat))),
  );
  expect(await photo()).toBe(false);
  // Max is looked for as a whole word with a capital, so max-width in a style isn't taken for the
  // name.
  expect(await shown()).not.toMatch(/\bMax\b|Half a thought|Running late|data-testid="launch"/);

  await switchByTaps(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
  await page.getByTestId(`pane-${max.chatId}`).waitFor();
  expect(await field.inputValue()).toBe("Half a thought");
  expect(await photo()).toBe(true);
  const kept = await inWindow(
    page,
    ({ messageStore }, chat) => messageStore.loadAllMessages(chat),
    bea.chatId,
  );
  expect(kept.map(({ text }) => text)).toContain("Running late, will call you later.");
});

test("no tab, search or page of the settings shows in the quiet session what the account keeps", {
  timeout,
}, async () => {
  const { page, relay } = await atHome(size);
  const markers = await inWindow(page, plantMarkers, (await somebody(relay)).relayAccountId ?? "");
  const shown = await watchScreen(page);
  await inWindow(page, ({ quiet }) => quiet.switchDuress());

  for (const tab of [1, 2, 3, 0]) {
    await page.getByTestId(`rail-tab-${tab}`).click();
    // A tab that isn't current yet may not have been drawn, and the collector would miss it.
    await page.locator(`[data-testid=rail-tab-${tab}][aria-current]`).waitFor();
  }
  await goToSettings(page);
  for (const title of [
    "Account",
    "Experience",
    "Notifications",
    "Back-Up & Storage",
    "Privacy",
    "Security",
    "About Velmura",
  ]) {
    await settingsRow(page, title).click();
    await page.getByRole("heading", { name: title, exact: true }).waitFor();
    await page.keyboard.press("Escape");
    await gone(page.getByRole("heading", { name: title, exact: true }));
  }
  const found = await inWindow(page, ({ chatHistory }) => chatHistory.searchAllChats("Marker"));
  const all = await shown();
  // This title must have been seen, or an empty collection would pass the next check.
  expect(all).toContain("Quiet switch");
  expect([...found, ...markers.filter((marker) => all.includes(marker))]).toEqual([]);
});
