import type { Locator, Page } from "playwright-core";

/** The row of the page on top that has this title. */
export function settingsRow(page: Page, title: string): Locator {
  const rows = page.getByRole("main").getByRole("button").or(page.getByRole("switch"));
  return rows.filter({ has: page.getByText(title, { exact: true }) });
}

/** From the home: opens the settings by the avatar, and taps these rows one after the other. */
export async function goToSettings(page: Page, ...titles: string[]): Promise<void> {
  await page.getByRole("button", { name: "Account and settings" }).first().click();
  await page.getByTestId("header-menu-settings").click();
  await page.getByTestId("settings-footer").waitFor();
  for (const title of titles) await settingsRow(page, title).click();
}
