/*
 * Drives the chat screen in a real browser window, with a friend's application at the other end.
 * Actions go through the page or the friend, and results are polled, since messages, read receipts
 * and browser history all settle later. Between them the tests cover the order in which the way
 * back closes things, when a chat counts as read, and the layout in very wide and very small
 * windows.
 */
import type { Locator } from "playwright-core";
import { expect, test, vi } from "vitest";
import { friendOf, inChat, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

// A single wait may last the 30 seconds of `soon`, and one test has several of them in a row.
vi.setConfig({ testTimeout: 120_000 });

const soon = { timeout: 30_000 };

test("two people write to each other, and the way back ends a selection before it leaves the pane", async () => {
  const { friend, page } = await inChat({ width: 1200, height: 700 });
  // Nothing is clicked before typing, so the message field must have taken the focus by itself.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName), soon).toBe("TEXTAREA");
  await page.keyboard.type("Good morning");
  await page.keyboard.press("Enter");
  await expect.poll(() => friend.chat.messages.map(({ text }) => text), soon).toEqual(["Good morning"]);
  friend.say("And to you");
  await page.getByTestId("message-list").getByText("And to you").waitFor();
  // "read" and not just "delivered": the chat is in sight in the page, so the friend gets the
  // receipt.
  await expect.poll(() => friend.chat.messages.at(-1)?.status, soon).toBe("read");

  const bar = page.getByTestId("chat-selection-bar");
  const unsend = () =>
    Promise.all(friend.chat.messages.map((one) => friend.app.messages.unsend(friend.chat, one)));
  // Three ways to end a selection: the Escape key, the browser's way back, and the friend
  // unsending messages, among them the selected "And to you". Unsending comes last because it
  // removes what the other rounds select.
  for (const end of [() => page.keyboard.press("Escape"), () => page.goBack(), unsend]) {
    await page.getByRole("checkbox", { name: "Select message" }).last().press("Space");
    await bar.waitFor();
    // A selection adds one step to the browser history. Each ending must take it away again, or a
    // later way back would be spent on a selection that is gone.
    await page.waitForFunction(() => history.state?.depth === 2);
    await end();
    await bar.waitFor({ state: "detached" });
    await page.waitForFunction(() => history.state?.depth === 1);
    expect(await inWindow(page, ({ navigation }) => navigation.openChatId)).toBe(friend.chatId);
  }
  // With no selection left, the same key now closes the chat, and the placeholder takes its place.
  await page.keyboard.press("Escape");
  await page.getByTestId("detail-placeholder").waitFor();
});

test("a chat under another one isn't read, and one that is deleted or locked away closes", async () => {
  const home = await inChat({ width: 390, height: 700 });
  const { friend, page } = home;
  const other = await friendOf(home, "Cem");
  // The open chat and the unread count of the first friend's chat, read together. The id is passed
  // in, since code that runs in the page can't see variables of the test.
  const state = () =>
    inWindow(
      page,
      (app, id) => [app.navigation.openChatId, app.conversations.byId(id)?.unread],
      friend.chatId,
    );
  await inWindow(
    page,
    ({ conversations, home }, id) => {
      const chat = conversations.byId(id);
      if (chat) home.openAbove(chat);
    },
    other.chatId,
  );
  await expect.poll(state, soon).toEqual([other.chatId, 0]);
  friend.say("Anybody?");
  // The message has arrived, but the friend's chat lies under Cem's, so it must stay at
  // "delivered" and count as one unread.
  await expect.poll(() => friend.chat.messages.at(-1)?.status, soon).toBe("delivered");
  expect(await state()).toEqual([other.chatId, 1]);

  await inWindow(
    page,
    async ({ conversations }, id) => {
      const chat = conversations.byId(id);
      if (chat) await conversations.deleteConversation(chat);
    },
    other.chatId,
  );
  // Deleting the upper chat brings the lower one back into sight, which reads the waiting message:
  // unread falls from 1 to 0.
  await expect.poll(state, soon).toEqual([friend.chatId, 0]);
  await expect.poll(() => page.getByTestId("chat-screen").count(), soon).toBe(1);

  await page.getByRole("checkbox", { name: "Select message" }).press("Space");
  await page.waitForFunction(() => history.state?.depth === 2);
  // The first way back ends only the selection, and the chat stays open. The second one, below,
  // leaves the chat.
  await page.goBack();
  await page.getByTestId("chat-selection-bar").waitFor({ state: "detached" });
  await page.waitForFunction(() => history.state?.depth === 1);
  expect(await state()).toEqual([friend.chatId, 0]);
  await page.goBack();
  await expect.poll(state, soon).toEqual([undefined, 0]);
  await gone(page.getByTestId("chat-screen"));

  await page.getByTestId(`chat-${friend.chatId}`).click();
  await page.getByRole("checkbox", { name: "Select message" }).press("Space");
  await page.waitForFunction(() => history.state?.depth === 2);
  // Locks while a selection is open, so both the chat and the history step of the selection have
  // to go.
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  await gone(page.getByTestId("chat-screen"));
  await page.waitForFunction(() => !history.state?.depth);
  // The second value is undefined and not 0, because a locked application no longer finds the
  // conversation by its id.
  expect(await state()).toEqual([undefined, undefined]);
});

test("in a very wide window, a question, its answer and the field stand in one column", async () => {
  const { friend, page } = await inChat({ width: 2560, height: 900 });
  // Long enough to fill a bubble to its greatest width, which the limit of 800 then measures.
  friend.say("Where are you? ".repeat(60));
  await page.getByTestId("message-list").getByText("Where are you?").waitFor();
  await page.keyboard.type("Here");
  await page.keyboard.press("Enter");
  const bubble = (text: string) => page.locator("[data-selectable]", { hasText: text }).last();
  await bubble("Here").waitFor();
  const edges = async (element: Locator) => {
    const { x = 0, width = 0 } = (await element.boundingBox()) ?? {};
    return { left: x, right: x + width };
  };
  const question = await edges(bubble("Where"));
  const answer = await edges(bubble("Here"));
  const field = await edges(page.getByRole("textbox", { name: "Message", exact: true }));
  expect(question.right - question.left).toBeLessThan(800);
  // From the left edge of the question to the right edge of the answer is the width of the column.
  // Without a limit the answer would stand near the far side of the 2560 pixels.
  expect(answer.right - question.left).toBeLessThan(1100);
  expect(Math.abs(field.left - question.left)).toBeLessThan(30);
});

test("in a window that is zoomed in fourfold, messages can be read and answered", async () => {
  // A window of 1280 by 720 at fourfold zoom leaves 320 by 180 to lay out.
  const { friend, page } = await inChat({ width: 320, height: 180 });
  const field = await page.getByRole("textbox", { name: "Message" }).boundingBox();
  expect(field?.y, "it opens at its end").toBeLessThan(180);
  friend.say("Are you there?");
  // A click fails where nothing of them is in sight.
  await page.getByTestId("message-list").getByText("Are you there?").click();
  await page.getByRole("textbox", { name: "Message" }).click();
  await page.keyboard.type("I am");
  await page.keyboard.press("Enter");
  await expect.poll(() => friend.chat.messages.at(-1)?.text, soon).toBe("I am");

  // Very large letters make a window low that isn't: then nothing scrolls, and the chat fills it.
  const browser = await page.context().newCDPSession(page);
  await browser.send("Page.setFontSizes", { fontSizes: { standard: 32 } });
  await page.setViewportSize({ width: 390, height: 700 });
  // The header at 0 shows that the page itself hasn't scrolled, although the letters are twice the
  // browser's usual 16.
  await expect.poll(async () => (await page.getByTestId("chat-header").boundingBox())?.y, soon).toBe(0);
});
