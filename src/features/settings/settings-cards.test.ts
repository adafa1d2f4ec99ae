/*
 * Works the cards on the kit page as a user would, then compares what they show with what the
 * app's settings hold.
 */
import { expect, test } from "vitest";
import { openWindow } from "#test/window.ts";

test("the cards change what they show", { timeout: 120_000 }, async () => {
  const { page } = await openWindow("/kit");
  const cards = page.getByRole("region", { name: "SettingsCards", exact: true });
  // The exact name matters, as a loose match could also catch a switch whose name merely contains
  // the word.
  const turn = (name: string) => cards.getByRole("switch", { name, exact: true }).click();
  await cards.getByText("Only when app is closed").click();
  await turn("Message previews");
  // Each tap goes by what the window shows.
  for (const [count, action] of ["React", "Reply", "Forward", "React"].entries()) {
    // Three actions go on one by one, giving 1, 2 and 3 checked switches. The second tap on React
    // takes it out again, which leaves 2.
    await turn(action);
    await expect
      .poll(() =>
        cards
          .getByTestId(/toggle/)
          .and(page.getByRole("switch", { checked: true }))
          .count(),
      )
      .toBe([1, 2, 3, 2][count]);
  }
  await cards.getByRole("button", { name: "Double-tap a message" }).click();
  await page.getByRole("menuitemradio", { name: "Copy" }).click();
  await cards.getByRole("button", { name: "Double-tap a message: Copy" }).waitFor();

  expect(await cards.getByRole("radio", { name: "Only when app is closed" }).isChecked()).toBe(true);
  // Reads the settings inside the page. The quick actions are spread into a list, so that they can
  // be compared in order.
  const chosen = await page.evaluate(() => {
    const { notifyPolicy, quickActions, showMessagePreviews } = window.velmura?.app.settings ?? {};
    return [notifyPolicy, showMessagePreviews, ...(quickActions ?? [])];
  });
  // "bg" is the value behind "Only when app is closed", and React is missing because it was turned
  // off last.
  expect(chosen).toEqual(["bg", false, "reply", "forward"]);
});
