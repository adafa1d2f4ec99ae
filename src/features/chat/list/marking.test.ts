/*
 * Follows marked text through a real browser: by double click, by dragging, by Shift and a click
 * far away, and into the clipboard by menu and by keyboard. It is one long test whose steps build
 * on each other, as the marking that one step leaves is where the next begins. Marked rows have to
 * stay in the page while the list scrolls away from them, since the browser can only mark and copy
 * what is there.
 */
import { expect, test } from "vitest";
import { inChat, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

test("text is marked, kept and copied as in any program", { timeout: 120_000 }, async () => {
  const { friend, page } = await inChat({ width: 1366, height: 768 });
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  const list = page.getByTestId("message-list");
  const open = page.getByRole("dialog");
  // `getByText` also finds parts of a text; with three digits in each, no line's text is contained
  // in another's.
  for (let line = 101; line < 200; line++) friend.say(`Line ${line}`);
  friend.say("Line 200\nis the last");
  await list.getByText("Line 200").waitFor();
  // A blank line stands between two messages, so this gives one entry for each. With nothing
  // marked it gives one empty entry, not an empty list.
  const marked = () => page.evaluate(() => getSelection()?.toString().trim().split("\n\n") ?? []);
  // Two pixels in is still the first half of the first letter, so the browser puts the cursor
  // before it.
  const startOf = async (line: number) => {
    const { x = 0, y = 0 } = (await list.getByText(`Line ${line}`).boundingBox()) ?? {};
    return [x + 2, y + 10] as const;
  };
  // The newest message is at 0, and older ones lie at negative offsets.
  const scrollTo = (top: number) => list.evaluate((box, top) => box.scrollTo({ top }), top);

  const [x, y] = await startOf(200);
  await page.mouse.dblclick(x, y);
  // A double click on text marks a word and opens no menu.
  expect([await marked(), await open.count()]).toEqual([["Line"], 0]);
  await page.mouse.click(x, y, { button: "right" });
  await open.getByText("Copy", { exact: true }).click();
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("Line");
  await gone(open);
  expect(await marked()).toEqual(["Line"]);
  // On the last half of a letter, the browser marks the space behind it. The other place is between two lines.
  const [end, foot] = await page.evaluate(() => {
    const { right = 0, bottom = 0 } = getSelection()?.getRangeAt(0).getBoundingClientRect() ?? {};
    return [right, bottom] as const;
  });
  // Asks for the raw text, since `marked` would trim a lone space to nothing.
  for (const near of [[end - 1, y] as const, [x, foot + 1] as const]) {
    await page.mouse.dblclick(...near);
    expect(await page.evaluate(() => getSelection()?.toString())).not.toBe("");
  }
  // Left of the text, the same double click opens the message's menu and marks nothing.
  await page.mouse.dblclick(x - 8, y);
  await open.getByText("Forward to :Handles").waitFor();
  expect(await marked()).toEqual([""]);
  await page.keyboard.press("Escape");
  await gone(open);

  // From the lower end of the chat to a place that was never drawn together with it.
  await page.mouse.move(...(await startOf(198)));
  await page.mouse.down();
  await page.mouse.move(...(await startOf(199)));
  await page.mouse.up();
  // As by its scroll bar.
  const { width = 0, x: left = 0 } = (await list.boundingBox()) ?? {};
  // A press on the scroll bar mustn't take the marking away.
  await page.mouse.click(left + width - 2, y);
  await scrollTo(-2500);
  await page.getByTestId("jump-to-bottom").click();
  await expect.poll(() => list.evaluate((box) => box.scrollTop)).toBe(0);
  const isThere = async () => {
    // The last frame of the way down may still come, and undo it.
    await scrollTo(-2500);
    return list.getByText("Line 140").isVisible();
  };
  await expect.poll(isThere).toBe(true);
  expect(await marked()).toEqual(["Line 198"]);
  await page.keyboard.down("Shift");
  await page.mouse.click(...(await startOf(140)));
  await page.keyboard.up("Shift");
  await expect.poll(async () => (await marked()).length).toBe(58);
  await page.keyboard.press("Control+c");
  const copied = await page.evaluate(async () => {
    const [item] = await Clipboard.prototype.read.call(navigator.clipboard);
    return [item?.types, await (await (await item?.getType("text/plain"))?.text())?.trim()];
  });
  // Only plain text is copied, with the same blank lines between messages.
  expect(copied).toEqual([["text/plain"], (await marked()).join("\n\n")]);

  // What is deleted isn't kept for that.
  await inWindow(
    page,
    async ({ conversations }, id) => {
      const chat = conversations.byId(id);
      const last = chat?.messages.filter(({ text }) => /Line 1[5-9]/.test(text));
      if (chat && last) await conversations.deleteMessages(chat, last);
    },
    friend.chatId,
  );
  await expect.poll(async () => (await marked()).length).toBe(10);
  const [beside, level] = await startOf(141);
  // A click on the empty space beside a message ends the marking.
  await page.mouse.click(beside + 400, level);
  expect(await marked()).toEqual([""]);

  // As a Mac does at a right click.
  await page.evaluate(() =>
    window.addEventListener("mousedown", ({ button, clientX, clientY }) => {
      // Marks the word from the pointer on during the press itself, before the menu opens.
      const spot = document.caretPositionFromPoint(clientX, clientY);
      if (button !== 2 || !spot) return;
      getSelection()?.collapse(spot.offsetNode, spot.offset);
      getSelection()?.modify("extend", "forward", "word");
    }),
  );
  await page.mouse.click(beside, level, { button: "right" });
  await open.getByText("Copy", { exact: true }).click();
  // The word marked by that same press doesn't count as the user's choice: the whole message is
  // copied, and no marking stays behind.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("Line 141");
  await gone(open);
  expect(await marked()).toEqual([""]);

  // With a row focused but nothing marked, the shortcut has to leave the clipboard as it was.
  await list.locator("article[tabindex='0']").focus();
  await page.evaluate(() => Clipboard.prototype.writeText.call(navigator.clipboard, "copied before"));
  await page.keyboard.press("Control+c");
  expect(await page.evaluate(() => Clipboard.prototype.readText.call(navigator.clipboard))).toBe(
    "copied before",
  );
});
