import { expect, test } from "vitest";
import { fingerOn } from "#test/finger.ts";
import { gone, openWindow } from "#test/window.ts";

test("a pull of 56 closes a sheet, but for one that has to be answered", { timeout: 90_000 }, async () => {
  const { page } = await openWindow("/kit?only=over/");
  // A finger finds the sheet where it will be.
  await page.emulateMedia({ reducedMotion: "reduce" });
  const finger = await fingerOn(page);
  const sheet = page.getByRole("dialog");
  const open = async (name: string) => {
    await page
      .getByRole("region", { name: "Sheets", exact: true })
      .getByRole("button", { name, exact: true })
      .click();
    await sheet.waitFor();
  };
  await open("A long sheet");
  // A file has the last word over what it composes.
  const surface = page.getByTestId("floating-sheet");
  expect(await surface.evaluate((sheet) => getComputedStyle(sheet).borderRadius)).toBe("22px");
  await finger([200, 300], [200, 330]);
  await finger([200, 300], [200, 330]);
  await finger([200, 300], [300, 310], [400, 400]);
  // Once it is scrolled, a pull only scrolls it back.
  await sheet.getByText("nobody else").evaluate((text) => {
    const scroller = text.parentElement?.parentElement;
    if (scroller) scroller.scrollTop = 200;
  });
  await finger([200, 300], [200, 400]);
  expect(await sheet.count()).toBe(1);
  await page.keyboard.press("Escape");
  await gone(sheet);

  await open("A long sheet");
  await finger([200, 300], [200, 330], [200, 360]);
  await gone(sheet);

  await open("A sheet that has to be answered");
  await finger([200, 560], [200, 630]);
  await page.mouse.click(20, 200);
  expect(await sheet.count()).toBe(1);
  await sheet.getByRole("button", { name: "Two" }).click();
  await gone(sheet);
});

test("where sheets are popups, one that is opened from another covers it", { timeout: 90_000 }, async () => {
  const { page } = await openWindow("/kit?only=over/");
  await page.setViewportSize({ width: 1000, height: 600 });
  await page.emulateMedia({ reducedMotion: "reduce" });
  const popups = page.getByTestId("desktop-sheet");
  await page
    .getByRole("region", { name: "SheetsAsPopups" })
    .getByRole("button", { name: "A sheet", exact: true })
    .click();
  const size = (width: number, height?: number) =>
    expect.poll(() => popups.last().boundingBox()).toMatchObject({ width, ...(height && { height }) });
  // Measured each time, since the kit's head above the page may change its height when its font comes.
  const freeHeight = () =>
    popups.last().evaluate((sheet) => {
      const heightOf = (element: Element | null) => element?.getBoundingClientRect().height ?? 0;
      return Math.round(heightOf(sheet.closest("[data-over]")) - heightOf(sheet));
    });
  await size(720);
  await popups.getByRole("button", { name: "Another sheet" }).click();
  await expect.poll(freeHeight).toBe(48);
  await size(720);
  await page.setViewportSize({ width: 1000, height: 1000 });
  await size(720, 640);
});
