/*
 * Drives the theme editors in a browser page, from picking a theme and colours to a restart of the
 * host and a reset. Each test opens an app through a helper, reaches Custom Themes by way of the
 * settings and acts through roles and test ids. It then checks what can be seen (computed styles,
 * notices, picture sizes), what the window's own state and secure store hold, or which files lie
 * in the program's folder. A press returns before its result is drawn or stored, so such results
 * are polled or waited for, not read once.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, inChat, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { png } from "#test/pictures.ts";
import { gone, launched, showIn } from "#test/window.ts";

/**
 * Four minutes for a whole test, in place of Vitest's default of a few seconds: one test walks
 * through many pages and may start the host twice.
 */
const slow = { timeout: 240_000 };
/**
 * Calls `read` again and again until the matcher holds or 30 seconds are over. A `read` that does
 * something on the page must therefore leave it as it found it.
 */
const eventually = <T>(read: () => Promise<T>) => expect.poll(read, { timeout: 30_000 });

const goToThemes = (page: Page) => goToSettings(page, "Experience", "Appearance", "Custom Themes");
/**
 * Where several Back buttons are in the document, the last one is pressed, which belongs to the
 * page opened latest.
 */
const goBack = (page: Page) => page.getByRole("button", { name: "Back", exact: true }).last().click();
const goHome = (page: Page) => inWindow(page, ({ pages }) => pages.closeAll());
const notice = (page: Page, text: string) => page.getByTestId("notice-panel").getByText(text).waitFor();

/**
 * Goes through getPropertyValue because that also reads custom properties. The two kinds come back
 * in different forms: `--brand` as the text it was written in, "#2f6fa3", but a real colour
 * property as "rgb(58, 123, 213)".
 */
function styleOf(element: Locator, name: string): Promise<string> {
  return element.evaluate((element, name) => getComputedStyle(element).getPropertyValue(name), name);
}

/**
 * The wait for the file chooser starts before the click; the other way round, the event could fire
 * with nobody listening. The type is given as image/png whatever the bytes are, so a text file
 * sent through here can be told from a picture by its content alone.
 */
async function chooseFromGallery(page: Page, name: string, bytes: Uint8Array): Promise<void> {
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByTestId("wallpaper-gallery").click(),
  ]);
  await chooser.setFiles({ name, mimeType: "image/png", buffer: Buffer.from(bytes) });
}

/**
 * The listing goes into subfolders, and each entry's parentPath is the folder it lies in, so the
 * joined paths can be opened as they are.
 */
async function filesIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  return entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name));
}

test(
  "chats and menus take on the user's look, keep it over a restart, and lose it at the reset",
  slow,
  async () => {
    const { page, velmura, friend } = await inChat({ width: 1280, height: 800 });
    await page.getByRole("textbox", { name: "Message" }).fill("Do you like it?");
    await page.keyboard.press("Enter");
    const bubble = page.locator("[data-testid^=bubble-] [data-kind]");
    const picture = page.getByTestId("chat-picture");
    // Can be polled: it opens the account menu to read its border, then closes it and waits until
    // it is gone, so the next round starts from the same chat. The chat has to be on screen with
    // one matching bubble, because Playwright refuses to evaluate a locator that matches several
    // elements.
    async function look() {
      await page.getByRole("button", { name: "Account and settings" }).first().click();
      const menuBorder = await styleOf(page.getByRole("menu"), "border-top-color");
      await page.keyboard.press("Escape");
      await gone(page.getByRole("menu"));
      return {
        brand: await styleOf(bubble, "--brand"),
        bubble: await styleOf(bubble, "background-color"),
        pictures: await picture.evaluateAll((all: HTMLImageElement[]) =>
          all.map((one) => [one.naturalWidth, one.naturalHeight]),
        ),
        menuBorder,
      };
    }
    const before = await look();

    await goToThemes(page);
    await page.getByRole("button", { name: "Ocean" }).click();
    await page.getByTestId("theme-menu-menus").click();
    await page.getByRole("switch", { name: "Border" }).click();
    await goBack(page);
    // No menu colour was chosen. The border being switched off is enough for the group to count as
    // the user's own.
    await page.getByText("Background, text and border · your colours").waitFor();
    await page.getByTestId("theme-menu-chat").click();
    await page.getByTestId("bubble-row-sent").click();
    await page.getByTestId("swatch-Bubble").click();
    await page.getByRole("textbox", { name: "Hex code" }).fill("3a7bd5");
    await page.getByRole("button", { name: "Use #3A7BD5" }).click();
    await page.getByTestId("bubble-editor-done").click();
    await settingsRow(page, "Wallpaper").click();
    await chooseFromGallery(page, "sea.png", png(4096, 1024));
    await page.getByText("Your picture", { exact: true }).waitFor();
    await goHome(page);
    // Each value follows from a step above: 3a, 7b and d5 are 58, 123 and 213; the picture of 4096
    // by 1024 is shown at half size with its 4:1 shape kept; the border that was switched off is
    // fully transparent.
    const own = {
      brand: "#2f6fa3",
      bubble: "rgb(58, 123, 213)",
      pictures: [[2048, 512]],
      menuBorder: "rgba(0, 0, 0, 0)",
    };
    await eventually(look).toEqual(own);

    const wallpaperFiles = async () =>
      (await filesIn(velmura.folder)).filter((path) => path.includes("wallpaper-"));
    expect(await wallpaperFiles()).toHaveLength(1);
    // The chosen picture must not lie on the disk in a readable form, neither as the PNG that was
    // picked nor as WebP. Latin-1 turns each byte into one character, so \x89 in the pattern
    // matches that very byte. A file that is gone by the time it is read counts as empty.
    for (const path of await filesIn(velmura.folder))
      expect(await readFile(path, "latin1").catch(() => ""), path).not.toMatch(/WEBPVP8|\x89PNG\r\n/);

    await velmura.signal("SIGTERM");
    await velmura.startHost();
    // Leaving for a blank page drops the old document with all it held in memory, so the look
    // found afterwards has to be loaded anew.
    await page.goto("about:blank");
    await page.goto(velmura.address);
    await launched(page);
    await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
    await page.getByTestId(`chat-${friend.chatId}`).click();
    await eventually(look).toEqual(own);

    await goToThemes(page);
    await page.getByTestId("skin-reset").click();
    await page.getByRole("button", { name: "Reset", exact: true }).click();
    await eventually(() => inWindow(page, ({ appearance }) => appearance.isDefault)).toBe(true);
    await goHome(page);
    await eventually(look).toEqual(before);
    // Read once, without polling: when the old look is back, the wallpaper's file must already be
    // deleted.
    expect(await wallpaperFiles()).toEqual([]);
    await goToThemes(page);
    // With everything at the default there is no question to confirm, just the notice.
    await page.getByTestId("skin-reset").click();
    await notice(page, "This is already the Velmura default theme.");
  },
);

test("what is no picture, no colour or can't be stored is refused, and nothing changes", slow, async () => {
  const { page, velmura } = await atHome();
  await goToThemes(page);
  velmura.disk.fill();
  await page.getByRole("button", { name: "Ocean" }).click();
  await notice(page, "The disk is full");
  await page.getByRole("button", { name: "Velmura", exact: true, pressed: true }).waitFor();
  // Space is given back before the pictures are tried, so that each of them is refused for its own
  // fault and not for the full disk.
  velmura.disk.free();

  await page.getByTestId("theme-menu-chat").click();
  await settingsRow(page, "Wallpaper").click();
  // One case for each way to fail: text under a picture's name, a picture of 196 million pixels,
  // and a PNG that stops after 40 bytes. Those 40 cover the signature (8) and the header chunk
  // (25), so its size can be read though its pixels can't.
  const refused: [name: string, bytes: Uint8Array, why: string][] = [
    ["notes.png", new TextEncoder().encode("a list of errands"), "isn't a picture"],
    ["huge.png", png(14_000, 14_000), "too large"],
    ["cut-off.png", png(64, 64).slice(0, 40), "isn't a picture"],
  ];
  for (const [name, bytes, why] of refused) {
    await chooseFromGallery(page, name, bytes);
    await notice(page, why);
  }
  await page.getByRole("button", { name: "Theme's own wallpaper", pressed: true }).waitFor();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("dialog"));

  await settingsRow(page, "Buttons").click();
  // All four are valid hex digits, but four don't make a colour. The button goes on offering a
  // full code instead of the unfinished one.
  await page.getByRole("textbox", { name: "Hex code" }).fill("abcd");
  await page.getByRole("alert").getByText("Six letters or numbers").waitFor();
  await page.getByRole("button", { name: "Use #96BE37" }).waitFor();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("dialog"));
  expect(await inWindow(page, ({ appearance }) => appearance.isDefault)).toBe(true);
});

test(
  "the bars keep the hue through grey and store nothing, and a pick keeps what changed meanwhile",
  slow,
  async () => {
    const { page } = await atHome();
    await goToThemes(page);
    await page.getByTestId("theme-menu-chat").click();
    await settingsRow(page, "Chat background").click();
    const hex = page.getByRole("textbox", { name: "Hex code" });
    // Characters that are no hex digits are dropped while the # stays: 0, 0 and f are left, the
    // short form of the blue 0000FF.
    await hex.fill("#0xyz0f");
    expect(await hex.inputValue()).toBe("#00f");
    // The order matters, as each move starts from the result of the one before. White and black
    // have no hue, so Strength can bring back 0000FF only if the hue is kept apart from the hex
    // code. The far end of Colour is red again, and one step back from it mixes in a little blue.
    const moves = [
      ["Strength", "Home", "FFFFFF"],
      ["Brightness", "Home", "000000"],
      ["Brightness", "End", "FFFFFF"],
      ["Strength", "End", "0000FF"],
      ["Colour", "End", "FF0000"],
      ["Colour", "ArrowLeft", "FF0010"],
    ] as const;
    for (const [name, key, shown] of moves) {
      await page.getByRole("slider", { name }).press(key);
      await expect.poll(() => hex.inputValue(), { message: `${name} ${key}` }).toBe(shown);
    }
    expect(await inWindow(page, ({ secureStore }) => secureStore.chatSkin.read())).toBeUndefined();

    // Changes the button colour behind the open picker. A pick worked out from the skin as it was
    // when the picker opened would lose this 7; the stored text must hold it beside the picked
    // colour.
    await inWindow(page, ({ appearance }) => appearance.setChatSkin({ ...appearance.chatSkin, button: 7 }));
    await page.getByRole("button", { name: "Navy" }).click();
    const stored = () => inWindow(page, ({ secureStore }) => secureStore.chatSkin.read());
    await eventually(stored).toBe('{"p":"custom","b":6,"k":7}');
  },
);

test(
  "a bubble's part that is hard to read is kept with a warning, until its colours are automatic again",
  slow,
  async () => {
    const { page } = await atHome();
    await goToThemes(page);
    await page.getByTestId("theme-menu-chat").click();
    await page.getByTestId("bubble-row-received").click();
    for (const [part, colour] of [
      ["Bubble", "White"],
      ["Message text", "Light grey"],
      ["Reply bar", "White"],
    ] as const) {
      await page.getByTestId(`swatch-${part}`).click();
      await page.getByRole("button", { name: colour, exact: true }).click();
    }
    await page.getByRole("switch", { name: "Bubble shadow" }).click();
    await page.getByText("Your choice · off").waitFor();
    // The whole list is compared, so exactly one of the three painted parts may carry a warning.
    await expect
      .poll(() => page.getByText("Hard to read").allInnerTexts())
      .toEqual(["Hard to read on this bubble (1.1:1)"]);

    await page.getByTestId("bubble-editor-auto").click();
    await page.getByText("The theme's own · on").waitFor();
    // Of three colours and a shadow setting, a single number is still stored once the rest is
    // automatic.
    const stored = () => inWindow(page, ({ secureStore }) => secureStore.chatSkin.read());
    await eventually(stored).toBe('{"p":"custom","r":23}');
  },
);

test.for([360, 1280])("everyone can use the editors at %i wide, light and dark", slow, async (width) => {
  const { page } = await atHome({ width, height: 1300 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  // The checks are soft, so a fault in one look is recorded and the other looks are still
  // examined. The name passed along tells which screenshot belongs to it.
  async function check(screen: string, drawn: string): Promise<void> {
    await page.getByTestId(drawn).last().waitFor();
    for (const colorScheme of ["light", "dark"] as const) {
      await showIn(page, colorScheme);
      const name = `themes-${screen}-${width}-${colorScheme}.png`;
      await page.screenshot({ path: join(programFolder, "test-results", name), animations: "disabled" });
      expect.soft(await accessibilityFaults(page), name).toEqual([]);
    }
  }
  // Calls nest through `within`: an inner editor is opened, checked and closed while the outer one
  // is still there, since its opener lies on the outer one. Waiting until the closed editor has
  // left the document keeps it from covering the next opener.
  async function visit(opener: string, drawn: string, within?: () => Promise<void>): Promise<void> {
    await page.getByTestId(opener).click();
    await check(opener, drawn);
    await within?.();
    await page.keyboard.press("Escape");
    await page.getByTestId(drawn).waitFor({ state: "detached" });
  }

  await goToThemes(page);
  await check("first", "theme-grid");
  await visit("theme-menu-chat", "chat-skin-reset", async () => {
    await visit("bubble-row-sent", "bubble-preview-sent", () => visit("swatch-Bubble", "colour-picker"));
    await visit("swatch-Wallpaper", "wallpaper-gallery");
  });
  for (const group of ["menus", "popups", "settings", "notices", "search"])
    await visit(`theme-menu-${group}`, `surface-preview-${group}`);
  await visit("theme-menu-data-cards", "data-cards-preview");
});
