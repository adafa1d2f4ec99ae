/*
 * Drives the picking of chat rows in a real browser page, with a friend who sends the messages.
 * The first test goes through mouse, keyboard and touch and checks copying, deleting and sharing
 * by what reaches the clipboard and the message store. The second looks at the files that are
 * downloaded where nothing can be shared.
 */
import type { Locator } from "playwright-core";
import { expect, test, vi } from "vitest";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { png } from "#test/pictures.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";

vi.setConfig({ testTimeout: 120_000 });

test("rows are picked by pointer, keyboard and finger, copied in their order, shared, and deleted for good", async () => {
  const { friend, page } = await inChat();
  await page.context().grantPermissions(["clipboard-read", "clipboard-write"]);
  await holdTimers(page, snackLasts);
  const row = (text: string) => page.getByTestId(/^select-row-/).filter({ hasText: text });
  const counted = (count: number) => page.getByText(`${count} selected`).waitFor();
  const bar = page.getByTestId("chat-selection-bar");
  for (const text of ["one", "two", "three"]) {
    friend.say(text);
    await row(text).waitFor();
  }

  // Letting go of a long press is no tap, neither the one that begins it all nor a later one.
  for (const [index, text] of ["three", "one"].entries()) {
    // The first press starts on the text itself. After it, the bubbles are inert and take no
    // pointer, so the second press aims at the row.
    await (index === 0 ? row(text).getByText(text) : row(text)).hover();
    await page.mouse.down();
    await counted(index + 1);
    await page.mouse.up();
  }
  // With "three" and "one" picked, the click adds "two" and makes 3. The right click takes it out
  // again, which leaves 2.
  await row("two").click();
  await counted(3);
  await row("two").click({ button: "right" });
  await counted(2);
  // Measured beforehand, because the bar goes away once the copy is made. The double click then
  // uses bare coordinates, so its second click hits the same spot whatever lies there by then.
  const { x = 0, y = 0 } = (await page.getByTestId("select-copy").boundingBox()) ?? {};
  await page.mouse.dblclick(x + 9, y + 9, { delay: 50 });
  await page.getByText("Copied 2 messages").waitFor();
  // "three" was picked before "one", yet the copy follows the order of the list.
  expect(await page.evaluate(() => navigator.clipboard.readText())).toBe("one\n\nthree");
  await bar.waitFor({ state: "detached" });
  // The buttons for calls lie where it was.
  expect(await inWindow(page, ({ calls }) => calls.live !== undefined)).toBe(false);

  await page.getByRole("article", { name: /^Bea, one, / }).press("Space");
  await counted(1);
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Space");
  await counted(2);
  await page.getByTestId("select-delete").press("Enter");
  await page.getByRole("heading", { name: "Delete 2 messages for me?" }).waitFor();
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByText("2 deleted for you").waitFor();
  await bar.waitFor({ state: "detached" });
  const stored = await inWindow(page, (app, id) => app.messageStore.loadAllMessages(id), friend.chatId);
  // Read from the store and not from the screen, to show that the two messages are really deleted.
  expect(stored).toMatchObject([{ text: "three" }]);

  // The page is told that it can share, and `navigator.share` is replaced by a function that
  // writes to the clipboard, where the test can read the text.
  await inWindow(page, ({ program: { platform } }) => {
    Object.assign(platform.can, { share: true });
    navigator.share = ({ text = "" } = {}) => navigator.clipboard.writeText(`shared: ${text}`);
  });
  const tools = await page.context().newCDPSession(page);
  await tools.send("Emulation.setTouchEmulationEnabled", { enabled: true });
  await row("three").getByText("three").hover();
  const at = (await row("three").getByText("three").boundingBox()) ?? { x: 0, y: 0 };
  const touchPoints = [{ x: at.x + 9, y: at.y + 9 }];
  await tools.send("Input.dispatchTouchEvent", { type: "touchStart", touchPoints });
  // The finger stays down until the row counts as picked. Only then does the touch end.
  await counted(1);
  await tools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  await page.getByTestId("select-share").click();
  await bar.waitFor({ state: "detached" });
  // Polled, since the bar may be gone before the clipboard has been written.
  await expect.poll(() => page.evaluate(() => navigator.clipboard.readText())).toBe("shared: three");
});

test("a photo and a text are shared together, and saved where no sharing sheet takes them, as are many files", async () => {
  const { friend, page } = await inChat();
  await friend.app.media.sending.sendImage(friend.chat, png(40, 30), "image/png", "dawn.png");
  friend.say("At the harbour");
  // Finds a row by what it contains, as the photo has no text to filter by.
  const row = (inside: Locator) => page.getByTestId(/^select-row-/).filter({ has: inside });
  for (const inside of [page.getByRole("button", { name: "Open photo" }), page.getByText("At the harbour")])
    await row(inside).getByRole("checkbox").press("Space");
  await page.getByText("2 selected").waitFor();
  const saved: string[] = [];
  page.on("download", (file) => saved.push(file.suggestedFilename()));
  // All 12 files have the same name, and each must still arrive as a download of its own.
  await inWindow(page, ({ program }) => {
    const file = { name: "call.wav", type: "audio/wav", bytes: new Uint8Array(1) };
    return program.platform.desk.handOver(Array.from({ length: 12 }, () => file));
  });
  await expect.poll(() => saved.length).toBe(12);
  // Emptied so that the next check sees just the files of the share button.
  saved.length = 0;
  await page.getByTestId("select-share").click();
  // Downloads may finish in either order, hence the sorting. Capitals sort before small letters,
  // so "Messages.txt" comes first.
  await expect.poll(() => saved.sort()).toEqual(["Messages.txt", "dawn.png"]);
});
