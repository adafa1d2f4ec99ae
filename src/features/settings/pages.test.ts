/*
 * Tests the settings in a real window, from the outside. The first test walks the tables from the
 * root page and looks at what it opens, at two widths and in both colour schemes. The others
 * follow a user: changes that must outlive a reload, changes that a full disk refuses, and a
 * layout that must not shift. They act through the page and look into the running app with
 * `inWindow` where the page alone can't tell.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { gone, showIn } from "#test/window.ts";
import type { SettingsPage } from "#ui/settings/frame/rows.ts";
import { rootPage } from "./root/root-page.ts";

/**
 * Long, because a single test opens many pages one after another.
 */
const timeout = 300_000;

/** The rows that open a sheet of the settings' own. */
const sheets = ["Veze", "Storage on this device", "Post-quantum protection"];

/** The rows that open a screen that is no table, and a heading that is there once that has loaded. */
const screens: Partial<Record<string, string>> = {
  Diagnostics: "Diagnostics",
  "Privacy policy": "Privacy Policy",
  "Open-source licenses": "Open-source licenses",
  Zidure: "YOUR FEEDS",
  "Avatar & Vazad": "Avatar & Vazad",
};

// 360 stands for a phone, 1280 for a wide window.
test.for([360, 1280])(
  "every page can be read and used at %i wide, light and dark",
  { timeout },
  async (width) => {
    // High enough for the longest page, since only what is in the window is checked.
    const { page } = await atHome({ width, height: width < 700 ? 1300 : 1000 });
    await page.emulateMedia({ reducedMotion: "reduce" });
    // The walk needs the rows that only show with the testing tools, such as Diagnostics.
    await inWindow(page, ({ settings }) => settings.set("testingTools", true));

    // Looks at the page that is open: waits for its heading and for loading to end, then takes a
    // picture and checks accessibility in both colour schemes, and last that nothing sticks out
    // sideways. `part` is the selector of what is checked, which for a sheet is the dialog alone.
    async function look(title: string, part: string): Promise<void> {
      await page.getByRole("heading", { name: title, exact: true }).waitFor();
      await gone(page.getByRole("progressbar"));
      for (const colorScheme of ["light", "dark"] as const) {
        await showIn(page, colorScheme);
        // Runs of other characters become one dash, so "Media & Data" at 360 gives
        // settings-Media-Data-360-light.png.
        const name = `settings-${title.replace(/\W+/g, "-")}-${width}-${colorScheme}.png`;
        await page.screenshot({ path: join(programFolder, "test-results", name), animations: "disabled" });
        // Soft, so that one fault doesn't end the walk and a single run reports them all.
        expect.soft(await accessibilityFaults(page, part), name).toEqual([]);
      }
      // The last `main` is that of the page opened most recently.
      const overflow = await page
        .getByRole("main")
        .last()
        .evaluate((main) => main.scrollWidth - main.clientWidth);
      expect.soft(overflow, title).toBe(0);
    }

    // It follows the tables, so a new page is checked without a line here.
    async function walk({ title, rows }: SettingsPage): Promise<void> {
      await look(title, "html");
      for (const row of rows) {
        // Components and "gap" are no objects, and there is nothing to open behind them here.
        if (typeof row !== "object") continue;
        const name = "page" in row ? row.page.title : String(row.title);
        // Switches and other rows that lead nowhere the test knows are passed over. A new sheet or
        // screen therefore has to be entered in the lists above, while a new table is found by
        // itself.
        if (!("page" in row) && !sheets.includes(name) && !screens[name]) continue;
        await settingsRow(page, name).click();
        await ("page" in row
          ? walk(row.page)
          : look(screens[name] ?? name, screens[name] ? "html" : "[role=dialog]"));
        // Each row that was opened is closed again, so the loop goes on from the page it began on.
        await page.keyboard.press("Escape");
        // Without this wait the next click could meet the page that is still closing.
        await page
          .getByRole("heading", { name: screens[name] ?? name, exact: true })
          .waitFor({ state: "detached" });
      }
    }

    await goToSettings(page);
    await walk(rootPage);
  },
);

// Changes one setting after another through the page, reloads, and compares what the app has read
// back. The settings are of different kinds on purpose: a choice, switches, a timer typed by hand,
// and sets of which only one member changes.
test("switches and choices change their own setting, and outlive a restart", { timeout }, async () => {
  const { page } = await atHome();
  // `checked` is the state after the click, and waiting for it keeps the next step from running
  // ahead.
  const turn = async (name: string, checked: boolean) => {
    await page.getByRole("switch", { name, exact: true }).click();
    await page.getByRole("switch", { name, exact: true, checked }).waitFor();
  };
  const leaveFor = async (title: string) => {
    await page.keyboard.press("Escape");
    await settingsRow(page, title).click();
  };
  await goToSettings(page, "Notifications");
  await page.getByText("Only when app is closed").click();
  await turn("Message previews", false);

  await leaveFor("Privacy");
  await page.getByText("Custom timer").click();
  await page.getByTestId("view-once-sec").fill("60");
  await page.keyboard.press("Enter");
  // Sixty seconds are not taken in the field for seconds, so there is no button to set them, and
  // Enter has left the setting at 0.
  expect(await page.getByTestId("view-once-set").count()).toBe(0);
  expect(await inWindow(page, ({ settings }) => settings.viewOnceRevealSec)).toBe(0);
  // The "x" is dropped, which leaves one minute.
  await page.getByTestId("view-once-min").fill("1x");
  await page.getByTestId("view-once-sec").fill("0");
  // With the cursor before the 0, "x3" makes it 30, so the timer comes to 60 + 30 = 90 seconds.
  await page.getByTestId("view-once-sec").press("Home");
  // What isn't taken leaves the cursor where it is.
  await page.keyboard.type("x3");
  await page.getByTestId("view-once-set").click();
  await page.getByTestId("view-once-set").waitFor({ state: "detached" });

  await leaveFor("Experience");
  await settingsRow(page, "Chat").click();
  await turn("Swipe left to delete", false);
  await leaveFor("Voice & transcripts");
  await turn("Share", false);
  await leaveFor("Message actions");
  const quick = page.getByRole("group", { name: "Quick actions" });
  // Turned on in another order than they are drawn, with React taken out again, so the end shows
  // both that the others stay and in which order they are kept.
  for (const [name, checked] of [
    ["React", true],
    ["Forward", true],
    ["Reply", true],
    ["React", false],
  ] as const) {
    await quick.getByRole("switch", { name }).click();
    await quick.getByRole("switch", { name, checked }).waitFor();
  }
  await page.getByRole("button", { name: "Double-tap a message" }).click();
  await page.getByRole("menuitemradio", { name: "Copy" }).click();
  // Looks into the store itself, since a reload before the value is written would lose it.
  await expect
    .poll(() => inWindow(page, ({ secureStore }) => secureStore.doubleTapAction.read()))
    .toBe("copy");

  // The browser calls off a reload that begins while it goes back from the menu's entry. Nobody else is that quick.
  await page.waitForFunction(() => history.state?.depth === window.velmura?.app.pages.depth);
  await page.reload();
  // The settings can be compared only once the app has started again.
  await page.waitForFunction(() => window.velmura?.app.start.bootstrapped);
  const kept = await inWindow(page, ({ cardPrefs, settings }) => [
    settings.notifyPolicy,
    settings.showMessagePreviews,
    settings.viewOnceRevealSec,
    [...settings.chatSwipe],
    [cardPrefs.shows("share"), cardPrefs.shows("rename")],
    [...settings.quickActions],
  ]);
  // In the order asked for above. The neighbours count as much as what was changed: "archive" and
  // "rename" have to be on still.
  expect(kept).toEqual(["bg", false, 90, ["archive"], [false, true], ["forward", "reply"]]);
});

// Fills the disk and changes settings of several kinds. Each change must be told as failed and be
// undone, on the page as well as in the app, and work again once there is room.
test("with a full disk a change goes back, and the user is told why", { timeout }, async () => {
  const { page, velmura } = await atHome();
  // The PIN is set while there is still room to write it.
  await inWindow(page, ({ accountPin }) => accountPin.setVelmuraPin("314159"));
  await goToSettings(page, "Security");
  const told = page.getByText("The disk is full. Make some room and try again.");
  // Also clears the message away and waits until it is gone, or the next change could pass on the
  // message of the one before.
  async function refused(): Promise<void> {
    await told.waitFor();
    await inWindow(page, ({ snacks }) => snacks.shown && snacks.dismiss(snacks.shown));
    await told.waitFor({ state: "detached" });
  }

  velmura.disk.fill();
  // `checked` is the state before the click, to which the switch has to return.
  for (const [name, checked] of [
    ["Ask to confirm before delete", true],
    ["Screenshot protection", false],
    ["Require unlock", false],
  ] as const) {
    await page.getByRole("switch", { name }).click();
    await refused();
    await page.getByRole("switch", { name, checked }).waitFor();
  }
  await page.keyboard.press("Escape");
  await page.getByTestId("veze-edit").click();
  await page.getByRole("button", { name: "Free to talk" }).click();
  await page.getByRole("button", { name: "Save", exact: true }).click();
  await refused();
  // A switch that looks right isn't enough: the app itself must not hold the refused values
  // either.
  expect(await inWindow(page, ({ appLock, handles }) => [appLock.appLockEnabled, handles.myStatus])).toEqual([
    false,
    undefined,
  ]);

  // The same switch that was refused now takes, which shows that the failure left nothing stuck.
  velmura.disk.free();
  await settingsRow(page, "Security").click();
  await settingsRow(page, "Require unlock").click();
  await settingsRow(page, "Lock now").waitFor();
});

test("the column of settings stays where it is, whether a page scrolls or not", { timeout }, async () => {
  // So low that the first page has to scroll while Experience fits, which the last line checks as
  // well.
  const { page } = await atHome({ width: 1280, height: 600 });
  const main = page.getByRole("main").last();
  // The locator is resolved anew at each call, so after the click this measures the page that has
  // opened.
  const place = () =>
    main.evaluate((page) => ({
      scrolls: page.scrollHeight > page.clientHeight,
      left: page.firstElementChild?.getBoundingClientRect().left,
    }));
  await goToSettings(page);
  const { left, scrolls } = await place();
  await settingsRow(page, "Experience").click();
  await page.getByRole("heading", { name: "Experience", exact: true }).waitFor();
  // A scrollbar that took its width from one page only would move the column, and `left` would
  // differ.
  expect([scrolls, await place()]).toEqual([true, { scrolls: false, left }]);
});
