/*
 * Drives the `Reads` exhibit in a real page and records each text its status shows, so that a late
 * answer to an old question would be caught.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("a view keeps what it shows until the answer that was wanted last is there", async () => {
  const { page } = await openWindow("/kit?only=use-read");
  const exhibit = page.getByRole("region", { name: "Reads", exact: true });
  // A capsule and the status can carry the same text. The capsules come first in the page, so
  // `first()` is the one to click.
  const ask = (answer: string) => exhibit.getByText(answer, { exact: true }).first().click();
  /** All that it shows until it has shown `last`. */
  const shownUntil = (last: string) =>
    exhibit.getByRole("status").evaluate(
      (status, last) =>
        new Promise<string[]>((resolve) => {
          const shown = [status.textContent];
          new MutationObserver(() => {
            shown.push(status.textContent);
            if (status.textContent === last) resolve(shown);
          }).observe(status, { characterData: true, childList: true, subtree: true });
        }),
      last,
    );
  await exhibit.getByText("At once", { exact: true }).last().waitFor();

  // Not awaited yet, so that the watching is asked for before the clicks. The 300 ms answer then
  // overtakes the 1200 ms one.
  const shown = shownUntil("A moment");
  await ask("A while");
  await ask("A moment");
  expect(await shown).toEqual(["At once", "At once …", "A moment"]);
  const afterwards = shownUntil("Nothing");
  // By then, the slow answer has come too.
  await page.waitForTimeout(1500);
  await ask("Never");
  expect(await afterwards).toEqual(["A moment", "A moment …", "Nothing"]);
});
