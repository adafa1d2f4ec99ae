import { setTimeout } from "node:timers/promises";
import type { Locator, Page } from "playwright-core";

const patience = 10_000;
const made = new WeakSet<object>();

/**
 * As they come, locators fail at once when they happen to look while two elements match: a sheet that is fading out and
 * its successor, or the tiles of an album that fills up. Whether they do depends on the machine's speed. From now on:
 *
 * - `waitFor` waits for any match to come, or for all of them to go. A test that cares how many there are polls `count()`.
 * - Whatever needs a single element waits until there is only one, and fails when two stay.
 * - `press` and `fill` wait, as a click does, until nothing covers their element. Before that, what is typed would go to the
 *   cover.
 * - `click` looks for its element anew when it can't be clicked. Otherwise it would keep to the one that it found first, as
 *   on a page that the next one then covers.
 * - After `click` and `dblclick`, the hand has left the place. The next click comes sooner than anybody's, and would else pass for the
 *   second half of a double click.
 */
export function makeLocatorsPatient(page: Page): void {
  const locators = Object.getPrototypeOf(page.locator("*"));
  if (made.has(locators)) return;
  made.add(locators);

  const waitFor: Locator["waitFor"] = locators.waitFor;
  locators.waitFor = function (this: Locator, options: Parameters<Locator["waitFor"]>[0] = {}) {
    const { state = "visible" } = options;
    const matches = state === "visible" || state === "hidden" ? this.filter({ visible: true }) : this;
    return waitFor.call(matches.first(), options);
  };

  for (const name of ["press", "fill"] as const) {
    const type: Locator[typeof name] = locators[name];
    locators[name] = async function (this: Locator, ...given: Parameters<typeof type>) {
      await type.apply(this.and(this.page().locator(":not([inert], [inert] *)")), given);
    };
  }

  const click: Locator["click"] = locators.click;
  locators.click = async function (this: Locator, options: Parameters<Locator["click"]>[0] = {}) {
    const until = performance.now() + (options.timeout ?? 30_000);
    for (;;) {
      const left = until - performance.now();
      try {
        return await click.call(this, { ...options, timeout: Math.min(left, 5_000) });
      } catch (error) {
        const outcome = outcomeOf(error);
        if (outcome === "sent") return;
        if (left <= 5_000 || outcome === "failed") throw error;
      }
    }
  };

  for (const name of ["click", "dblclick"] as const) {
    const press: Locator[typeof name] = locators[name];
    locators[name] = async function (this: Locator, ...given: Parameters<typeof press>) {
      await press.apply(this, given);
      // The page may have gone with it.
      this.page()
        .evaluate(() => window.dispatchEvent(new MouseEvent("mouseup", { clientX: -100 })))
        .catch(() => {});
    };
  }

  for (const name of Object.getOwnPropertyNames(locators)) {
    const action = locators[name];
    if (action[Symbol.toStringTag] !== "AsyncFunction") continue;
    locators[name] = function (this: Locator, ...given: unknown[]) {
      return onceUnambiguous(() => action.apply(this, given));
    };
  }
}

/** An ambiguous locator is refused before anything is done, so it is safe to try again. */
async function onceUnambiguous(action: () => Promise<unknown>): Promise<unknown> {
  const until = performance.now() + patience;
  for (;;) {
    try {
      return await action();
    } catch (error) {
      if (!String(error).includes("strict mode violation") || performance.now() > until) throw error;
      await setTimeout(50);
    }
  }
}

/**
 * What had come of a click when its time was over, by the log of the last attempt. One that was sent reaches the element as soon
 * as a busy page takes its events, and must not be sent again. One that hit a cover, or nothing yet, is free to try anew.
 */
function outcomeOf(error: unknown): "failed" | "sent" | "too soon" {
  const log = String(error);
  if (!/Timeout/.test(log)) return "failed";
  const lastAttempt = log.split(/(?:attempting|retrying) click action/).at(-1) ?? "";
  const isSent =
    /performing click action/.test(lastAttempt) && !/intercepts pointer events/.test(lastAttempt);
  return isSent ? "sent" : "too soon";
}
