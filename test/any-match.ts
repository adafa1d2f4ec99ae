import type { Locator, Page } from "playwright-core";

/**
 * Lets `locator.waitFor` wait for any match to come, or for all of them to go.
 *
 * As it comes, it fails at once when it happens to look while two elements match, as when one sheet follows another
 * or an album fills up. Whether it does depends on the machine's speed. A test that cares how many there are polls
 * `count()`; clicks and keys still demand a single element.
 */
export function waitForAnyMatch(page: Page): void {
  const locators: Locator & { waitForOne?: Locator["waitFor"] } = Object.getPrototypeOf(page.locator("*"));
  if (locators.waitForOne) return;
  const waitForOne = locators.waitFor;
  locators.waitForOne = waitForOne;
  locators.waitFor = function (this: Locator, options = {}) {
    const { state = "visible" } = options;
    const matches = state === "visible" || state === "hidden" ? this.filter({ visible: true }) : this;
    return waitForOne.call(matches.first(), options);
  };
}
