import type { Locator, Page } from "playwright-core";

/** What Velmura asks before it shows the words, or whatever else only the owner may have. */
export function ownerQuestion(page: Page): Locator {
  return page.getByRole("dialog", { name: "Confirm it’s you" });
}

export async function typeOwnPin(page: Page, pin: string): Promise<void> {
  const sheet = page.getByRole("dialog", { name: "Your Velmura PIN", exact: true });
  await sheet.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type(pin);
}

export async function proveOwner(page: Page, pin: string): Promise<void> {
  await ownerQuestion(page).getByRole("button", { name: "Velmura PIN" }).click();
  await typeOwnPin(page, pin);
}
