/*
 * Drives the kit's exhibits in a real page, by mouse, keyboard and finger, and checks what a user
 * or a screen reader would find. All steps share that page, so each one starts from what the
 * former left: the slider, once at 100, has to stay there through the two gestures that follow.
 * The change to the dark theme comes last, and the QR code is read under it.
 */
import { expect, test } from "vitest";
import { holdTimers } from "#test/at-home.ts";
import { fingerOn } from "#test/finger.ts";
import { readQr } from "#test/qr.ts";
import { openWindow } from "#test/window.ts";

/**
 * Expected twice: from the clipboard after a click on the account card, and from the QR code.
 */
const accountId = "velmura:7f3a9c51d2e84b60a1c7d93e5f208b46";

test("the elements do what they say, by hand and with the keyboard alone", { timeout: 120_000 }, async () => {
  const { page } = await openWindow("/kit?only=elements/,app-bar,footer,avatars.kit,settings-rows,theme/");
  const exhibit = (name: string) => page.getByRole("region", { name, exact: true });
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);

  // A busy button keeps the focus.
  const slow = exhibit("Buttons").getByRole("button", { name: "Busy when tapped" });
  // The press goes to the focused button, whose handler makes it busy at once.
  await slow.press("Enter");
  expect(await slow.getAttribute("aria-busy")).toBe("true");
  // A button that was disabled while busy would fail here, as it could lose the focus to the body.
  expect(await slow.evaluate((button) => button === document.activeElement)).toBe(true);

  const settings = exhibit("SettingsGroups");
  // Arrow keys move the choice within a radio group, so one press both leaves Weekly and checks
  // Daily.
  await settings.getByRole("radio", { name: "Weekly" }).press("ArrowDown");
  expect(await settings.getByRole("radio", { name: "Daily" }).isChecked()).toBe(true);
  expect(await settings.getByText("Another day of the week").count()).toBe(0);
  await settings.getByTestId("toggle-edit").press("Space");
  expect(await settings.getByRole("switch", { name: "Edit", checked: true }).count()).toBe(1);

  // Footers take what the last line leaves free, or a line of their own.
  const lines = () =>
    exhibit("InlineFooters")
      .getByText("21:05")
      .evaluateAll((times) =>
        times.map((time) => {
          const text = time.closest("div") as HTMLElement;
          // The number of lines a text takes: 40 px of height at a line height of 20 px make 2.
          return Math.round(text.offsetHeight / Number.parseFloat(getComputedStyle(text).lineHeight));
        }),
      );
  // Their font may still be on its way.
  await expect.poll(lines).toEqual([1, 1, 2, 3]);

  const select = exhibit("Selects").getByRole("button").first();
  await select.press("Enter");
  // The menu has to open with the focus on the present choice. Only then does one ArrowDown lead
  // from "A week" to "A month".
  await page
    .getByRole("menuitemradio", { name: "A week", checked: true })
    .and(page.locator(":focus"))
    .waitFor();
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  await exhibit("Selects").getByRole("button", { name: "How long: A month" }).waitFor();

  const strength = exhibit("SpectrumBars").getByRole("slider", { name: "Strength" });
  const bar = await strength.boundingBox();
  // A click at three quarters of the width should give 75.
  await strength.click({ position: { x: (bar?.width ?? 0) * 0.75, y: 10 } });
  expect(await strength.getAttribute("aria-valuenow")).toBe("75");
  await strength.press("End");
  expect(await strength.getAttribute("aria-valuenow")).toBe("100");
  const { x = 0, y = 0 } = (await strength.boundingBox()) ?? {};
  // A mouse that was pressed beside it, as to select a text, changes nothing.
  await page.mouse.move(x - 5, y + 15);
  await page.mouse.down();
  await page.mouse.move(x + 50, y + 15, { steps: 3 });
  await page.mouse.up();
  expect(await strength.getAttribute("aria-valuenow")).toBe("100");
  const finger = await fingerOn(page);
  // The finger lands 50 px into the bar and moves straight up by 115 px, with no way along the bar
  // that could count as sliding.
  await finger([x + 50, y + 15], [x + 50, y - 20], [x + 50, y - 60], [x + 50, y - 100]);
  await expect
    .poll(() => strength.getAttribute("aria-valuenow"), { message: "the finger has only scrolled" })
    .toBe("100");

  await holdTimers(page, 1600);
  await exhibit("Cards").getByTestId("account-id-card").click();
  await page.getByText("Account ID copied").click();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe(accountId);

  await exhibit("AppBars").getByRole("button", { name: "New chat" }).hover();
  await page.getByText("New chat").waitFor();

  // The way home leads past all pages; the first one has none.
  expect(await page.getByTestId("home-mark").count()).toBe(0);
  await page.getByRole("button", { name: "Open a page" }).click();
  await page.getByRole("button", { name: "Open another" }).click();
  await page.getByRole("heading", { name: "Page 2" }).waitFor();
  // Several pages may each have their mark, so the last in the document is taken, that of the page
  // opened last.
  await page.getByTestId("home-mark").last().click();
  // Page 1 lay beneath Page 2. That it goes as well shows that home is more than one step back.
  await page.getByRole("heading", { name: "Page 1" }).waitFor({ state: "detached" });

  await page.getByRole("radio", { name: "dark", exact: true }).check();
  // The colours fade over.
  const read = async () => readQr(page, await exhibit("QrCodes").screenshot()).catch(() => undefined);
  // A picture taken midway through the fade may be unreadable. Such a failure counts as undefined,
  // and the poll tries again.
  await expect.poll(read).toBe(accountId);
});
