/*
 * Checks in a window 360 pixels wide that the letters which tell two people of one name apart stay
 * in full view.
 */
import { expect, test, vi } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";

vi.setConfig({ testTimeout: 120_000 });

test("a narrow window cuts off a long name, and not what tells its owner from a friend of that name", async () => {
  const home = await atHome({ width: 360, height: 740 });
  const friend = await friendOf(home, "");
  // A contact of the same name comes first, so that the friend's chat needs the letters.
  await inWindow(home.page, ({ contacts }) =>
    contacts.addContact("Margaret_Smith", "", "00000000-0000-4000-8000-000000000000"),
  );
  expect(await friend.app.handles.setHandle("Margaret_Smith")).toBeUndefined();
  friend.say("I lost my purse");
  await home.page.getByTestId(`chat-${friend.chatId}`).click();
  const account = friend.app.relayAccountId ?? "";
  const letters = home.page.getByTestId("chat-header-name").getByText(`(${account.slice(0, 6)})`);
  await letters.waitFor();
  const isWhole = await letters.evaluate((one) => {
    const line = one.getBoundingClientRect();
    const all = one.closest("button")?.getBoundingClientRect();
    // The text must neither overflow its own box nor reach past the right edge of the button
    // around it.
    return one.scrollWidth <= one.clientWidth && line.right <= (all?.right ?? 0);
  });
  expect(isWhole).toBe(true);
});
