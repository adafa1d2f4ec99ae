/*
 * Plays through the picker in a chat with a friend: a reaction is found by search, taken back by
 * way of the recent emoji, and then an emoji is put into a message. The parts depend on their
 * order, as the recent list has to hold exactly what the first part picked.
 */
import { expect, test } from "vitest";
import { inChat } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

test("any emoji is found by its name, in the chosen skin, and remembered", { timeout: 120_000 }, async () => {
  const { friend, page } = await inChat();
  // Where several buttons have the name, the last in the page is pressed, with a key instead of
  // the mouse.
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().press("Enter");
  const openPicker = async () => {
    await press("Message menu");
    await press("More reactions");
  };
  friend.say("We won!");
  await openPicker();
  await page.getByRole("button", { name: "grinning face", exact: true }).waitFor();
  await press("Skin tone");
  // Chosen before the search, so the plain name "thumbs up" has to arrive as 👍🏽.
  await page.getByRole("menuitemradio", { name: "Medium skin", exact: true }).press("Enter");
  await press("People");
  await page.getByRole("button", { name: "waving hand", exact: true }).waitFor();
  await press("Search every emoji");
  await page.keyboard.type("thumbs up");
  await page.getByRole("button", { name: "thumbs up", exact: true }).waitFor();
  await page.keyboard.press("Enter");
  await gone(page.getByRole("dialog"));
  await expect.poll(() => friend.chat.messages.at(-1)?.reaction).toBe("👍🏽");

  await openPicker();
  const recent = page.getByRole("list", { name: "Recently used" }).getByRole("button");
  await recent.waitFor();
  expect(await recent.allInnerTexts()).toEqual(["👍🏽"]);
  // The same one again takes the reaction away.
  await recent.press("Enter");
  await expect.poll(() => friend.chat.messages.at(-1)?.reaction).toBe(undefined);

  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("You there");
  // Marks "there", which the emoji has to replace. The "!" typed at the end shows that the cursor
  // is back behind it.
  await field.press("Control+Shift+ArrowLeft");
  await press("Stickers");
  await press("Emoji");
  await recent.waitFor();
  // Nobody opens the search here: typing in the picker does.
  await page.keyboard.type("rocket");
  await page.getByRole("button", { name: "rocket", exact: true }).waitFor();
  await page.keyboard.press("Enter");
  await gone(page.getByRole("dialog"));
  await page.keyboard.type("!");
  expect(await field.inputValue()).toBe("You 🚀!");
});
