/*
 * Runs the message list in a real browser, where layout, scrolling and focus are what is tested.
 * The first test fills a long history and checks that the reader's row stays put while messages
 * arrive, grow, go or are loaded, then searches and pages through it. The second uses the keyboard
 * and accessible names alone, and the third measures the floating date against the first message.
 * Within a test the steps depend on each other, above all in the counts of loaded messages.
 */
import type { Locator, Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { atHome, friendOf, inChat, inWindow } from "#test/at-home.ts";
import { heard } from "#test/history.ts";
import { gone } from "#test/window.ts";

vi.setConfig({ testTimeout: 180_000 });

/**
 * For single waits that can take long, such as those for scrolling or for pages from the store.
 */
const soon = { timeout: 30_000 };

/** Puts these texts into a chat's history, a minute after each other, and leaves the newest page of them loaded. */
function fill(page: Page, chatId: string, texts: string[]): Promise<void> {
  // The last text is then a minute old, so whatever is said during the test comes after it.
  const first = Date.now() - texts.length * 60_000;
  // Supplies the fields that a stored message needs and `own` doesn't set.
  const model = heard("", 0);
  return inWindow(
    page,
    async ({ chatHistory, conversations, messageStore }, { chatId, first, model, texts }) => {
      const stored = texts.map((text, index) => {
        const ts = first + index * 60_000;
        const own = { id: `old${index}`, wireId: `w${index}`, mine: index % 3 === 0, text, ts, sentAt: ts };
        // A spread copies references, so without a new map and new sets all messages would share
        // the model's.
        return messageStore.insertMessage(chatId, {
          ...model,
          ...own,
          reactionsBy: new Map(),
          readBy: new Set(),
          deliveredBy: new Set(),
        });
      });
      await Promise.all(stored);
      // Forgets how far the chat was read, so that the newest page is loaded from what has just
      // been stored.
      const chat = conversations.byId(chatId);
      if (chat)
        await chatHistory.loadWindow(Object.assign(chat, { historyComplete: false, pagedTo: undefined }));
    },
    { chatId, first, model, texts },
  );
}

test("a long chat keeps the reader's place, draws little of itself, and is searched to its far end", async () => {
  const home = await atHome({ width: 390, height: 700 });
  const { page } = home;
  const friend = await friendOf(home);
  // Three of five texts are about apples, 300 in all. Their lengths differ in a cycle of seven, so
  // the height of one row says little about the next.
  const texts = Array.from({ length: 500 }, (_, index) => {
    const word = index % 5 < 3 ? "apple" : "pear";
    return `${word} no.${index}.${" And so on and so forth.".repeat(index % 7)}`;
  });
  // These two become `old500` and `old501`. The second is there to be found wrongly, should a
  // search take the percent sign for a wildcard.
  await fill(page, friend.chatId, [...texts, "50%", "500"]);
  await page.getByTestId(`chat-${friend.chatId}`).click();

  const list = page.getByTestId("message-list");
  const row = (index: number) => page.getByTestId(`select-row-old${index}`);
  // Offsets are negative above the newest end; one pixel is left for rounding.
  const isAtEnd = () => list.evaluate((box) => box.scrollTop >= -1);
  const loaded = () =>
    inWindow(page, (app, id) => app.conversations.byId(id)?.messages.length, friend.chatId);
  const scrollTo = (offset: number) => list.evaluate((box, top) => box.scrollTo({ top }), -offset);
  /** From 0 at the lower edge to 1 at the upper. */
  const alignmentOf = async (index: number) => {
    // In a view 600 high, a row of 100 that stands 325 below the upper edge gives 1 - 325 / 500 =
    // 0.35.
    const box = await row(index).boundingBox();
    const around = await list.boundingBox();
    return box && around && 1 - (box.y - around.y) / (around.height - box.height);
  };
  /** The row in the middle of the view, and where it stands once it has come in and nothing scrolls any more. */
  const readerAt = () =>
    list.evaluate(async (box) => {
      // `NaN` equals nothing, so at least one round runs. The loop ends once the offset has stayed
      // the same for two frames.
      for (let before = Number.NaN; before !== box.scrollTop; ) {
        before = box.scrollTop;
        for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame);
      }
      // Endless animations never finish and would block the wait, so only those that run once
      // count. `allSettled`, because a cancelled animation rejects.
      const entering = box
        .getAnimations({ subtree: true })
        .filter(({ effect }) => effect?.getTiming().iterations === 1);
      await Promise.allSettled(entering.map(({ finished }) => finished));
      const middle = box.getBoundingClientRect().top + box.clientHeight / 2;
      const rows = [...box.querySelectorAll<HTMLElement>("[data-testid^=select-row-]")];
      // The first row whose lower edge is below the middle; this relies on the rows standing
      // oldest first in the page.
      const row = rows.find((one) => one.getBoundingClientRect().bottom > middle);
      return {
        index: Number(row?.dataset.testid?.replace(/\D/g, "")),
        top: row?.getBoundingClientRect().top ?? 0,
      };
    });
  const expectReaderAt = async ({ index, top }: { index: number; top: number }) => {
    const now = await readerAt();
    expect([now.index, Math.abs(now.top - top) <= 1]).toEqual([index, true]);
  };

  // At the newest end it stays there.
  await row(501).waitFor();
  await friend.app.controls.sendControl(friend.chat, { op: "typing", on: true }, { late: 0 });
  await page.getByTestId("typing-bubble").waitFor();
  friend.say("Are you there?");
  await list.getByText("Are you there?").waitFor();
  // The 80 of the first page and the one just said.
  expect([await isAtEnd(), await loaded()]).toEqual([true, 81]);

  // Elsewhere nothing moves: neither by what arrives, nor by rows that grow or go.
  await list.getByRole("article").last().focus();
  await scrollTo(1500);
  await row(501).waitFor({ state: "detached" });
  // The browser drops the focus to the body when a focused row is removed; the list has to take
  // it, or keys would no longer reach it.
  expect(await list.evaluate((box) => box === document.activeElement)).toBe(true);
  // The history goes back more than eight hours, so the hour at which the test runs decides
  // between the two.
  await page
    .getByTestId("floating-date")
    .getByText(/Today|Yesterday/)
    .waitFor();
  const reading = await readerAt();
  for (let count = 0; count < 5; count++) friend.say("One more,\nin two lines");
  await expect.poll(loaded, soon).toBe(86);
  await inWindow(
    page,
    (app, [id, index]) => {
      const chat = app.conversations.byId(id);
      // Negative steps are older rows, above the reader. One row on each side grows by two lines,
      // and one further down goes.
      const near = (step: number) => chat?.messages.find((one) => one.id === `old${index + step}`);
      for (const message of [near(-2), near(2)]) {
        if (message) message.text += "\ngrown\ngrown";
        app.changed(message);
      }
      if (chat) app.conversations.takeOut(chat, (one) => one === near(4));
      app.changed(chat);
    },
    [friend.chatId, reading.index] as const,
  );
  await row(reading.index + 4).waitFor({ state: "detached" });
  await expectReaderAt(reading);

  // Nor by an older page.
  await inWindow(page, ({ chatHistory }) => {
    // Holds each older page back until the `gate` event, so that the reader's place can be
    // measured before the page comes in.
    const load = chatHistory.loadOlderMessages;
    const gate = new Promise((open) => addEventListener("gate", open));
    chatHistory.loadOlderMessages = (chat) => gate.then(() => load.call(chatHistory, chat));
  });
  // Of 502 stored messages the newest 80 begin at `old422`. It scrolls again on each try, as the
  // offset for the upper end changes while rows are drawn and measured.
  await expect.poll(() => scrollTo(1e6).then(() => row(422).count()), soon).toBe(1);
  const waiting = await readerAt();
  await page.evaluate(() => dispatchEvent(new Event("gate")));
  await row(421).waitFor({ state: "attached" });
  await expectReaderAt(waiting);
  // 86, less the one taken out, and 80 from the older page.
  expect(await loaded()).toBe(165);

  await page.getByTestId("jump-to-bottom").click();
  await page.getByTestId("jump-to-bottom").waitFor({ state: "detached" });
  await expect.poll(isAtEnd, soon).toBe(true);
  // What was seen before doesn't come in again.
  expect(await row(501).evaluate((one) => getComputedStyle(one.parentElement ?? one).animationName)).toBe(
    "none",
  );

  const search = async (query: string) => {
    await page.getByRole("button", { name: "Chat menu" }).click();
    await page.getByRole("menuitem", { name: "Search" }).click();
    await page.getByTestId("search-go").click();
    // The search is first sent off empty, which has to give this hint and leave the dialog open.
    await page.getByText("Type what to look for first.").waitFor();
    await page.getByTestId("search-text-field").fill(query);
    await page.keyboard.press("Enter");
    await gone(page.getByRole("dialog"));
  };
  const previous = page.getByTestId("search-hits-prev");
  const next = page.getByTestId("search-hits-next");
  const steps = async () => [await previous.isEnabled(), await next.isEnabled()];
  await search("50%");
  // A single hit leaves nowhere to step; had "500" matched as well, there would be a second.
  expect(await steps()).toEqual([false, false]);
  await search("apple");
  expect(await steps()).toEqual([true, false]);
  // Of 300 the newest 200, while the user scrolls as well.
  await list.hover();
  // The newest 200 hits end at `old166`: 198 of them from `old170` on, then `old167` and `old166`.
  // From the newest it takes 199 steps, 198 here without a pause and one more below.
  await Promise.all([
    page.mouse.wheel(0, -3000),
    previous.evaluate((button: HTMLElement) => {
      for (let step = 0; step < 198; step++) button.click();
    }),
  ]);
  await previous.click();
  // A precision of 1.5 allows about 0.016 either way.
  await expect.poll(() => alignmentOf(166), soon).toBeCloseTo(0.35, 1.5);
  await row(166).locator("[data-highlighted=true]").waitFor();
  expect(await steps()).toEqual([false, true]);
  // Hundreds of messages are loaded by now, but only those around the view may be in the page.
  expect(await list.locator("[data-testid^=select-row-]").count()).toBeLessThan(50);

  // Through rows that were never drawn, no scrolling is cut short, and the way down ends at the newest.
  await page.keyboard.press("Escape");
  await page.getByTestId("search-hits-bar").waitFor({ state: "detached" });
  await scrollTo(10_000);
  for (const [key, way] of [
    ["PageDown", -1],
    ["PageDown", -1],
    ["PageUp", 1],
    ["PageUp", 1],
    ["PageUp", 1],
  ] as const) {
    const { index, top } = await readerAt();
    // The browser call would wait for a bare promise; inside an array it is handed back at once,
    // so the listener is in place before the key is pressed.
    const ended = await list.evaluateHandle((box) => [
      new Promise((end) => box.addEventListener("scrollend", end)),
    ]);
    await list.press(key);
    await ended.evaluate(([end]) => end?.then(() => {}));
    // Paging down moves the rows up, so `way` makes the distance positive for both keys. 350
    // pixels are half of the window's height.
    const moved = async () => way * (((await row(index).boundingBox())?.y ?? top) - top);
    await expect.poll(moved, soon).toBeGreaterThan(350);
  }
  await list.press("End");
  await expect.poll(isAtEnd, soon).toBe(true);
  const last = await list.getByText("One more").last().boundingBox();
  const around = await list.boundingBox();
  // An offset of 0 alone doesn't prove that the right rows are drawn there, so the newest message
  // has to stand at the lower edge.
  expect((around?.y ?? 0) + (around?.height ?? 0) - (last?.y ?? 0)).toBeLessThan(120);
});

// Follows the focus from the message field into the list, through a message's menu and back out.
test("without a pointer or a screen, one follows a conversation and answers it", async () => {
  const { friend, page } = await inChat();
  const field = page.getByRole("textbox", { name: "Message" });
  const row = (name: RegExp) =>
    page.getByRole("list", { name: "Conversation" }).getByRole("article", { name });
  const spoken = page.getByTestId("spoken");
  const hasCursor = (element: Locator) =>
    expect.poll(() => element.evaluate((one) => one === document.activeElement), soon).toBe(true);

  // New messages have to be read out even with notifications turned off.
  await inWindow(page, ({ settings }) => settings.set("notifyPolicy", "off"));
  friend.say("Look: https://example.org");
  await spoken.getByText("Bea: Look: https://example.org").waitFor();
  await field.fill("On my way");
  await field.press("Enter");
  // Matches the whole accessible name: who, what, when and how far it got.
  await row(/^You, On my way, \d+:\d\d [AP]M, Delivered$/).waitFor();
  const answer = friend.chat.messages.find(({ text }) => text === "On my way");
  if (answer) await friend.app.messages.react(friend.chat, answer, "👍");
  const own = row(/^You, On my way, 👍, /);
  await own.waitFor();
  friend.say("You moron");
  await spoken.getByText("Bea: New message").waitFor();
  // Words that the list hides behind a warning mustn't be spoken either.
  expect(await spoken.getByText("moron").count()).toBe(0);

  // Going back from the field leads to the newest row; the arrow keys go on from there.
  await field.press("Shift+Tab");
  await row(/^Bea, May contain abusive content, /).waitFor();
  await page.keyboard.press("ArrowUp");
  await hasCursor(own);
  await page.keyboard.press("Enter");
  const menu = page.getByRole("dialog", { name: "Message menu" });
  // The menu takes the focus itself, and its buttons come with Tab. Escape gives the focus back to
  // the row it came from.
  await menu.and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Tab");
  await hasCursor(menu.getByRole("button", { name: "👍" }));
  await page.keyboard.press("Escape");
  await gone(page.getByTestId("message-menu"));
  await hasCursor(own);
  await page.keyboard.press("ArrowUp");
  await hasCursor(row(/^Bea, Look: /));
  // Tab goes from a row to the link inside it, and then out of the list instead of to the next
  // row.
  await page.keyboard.press("Tab");
  await hasCursor(page.getByRole("link", { name: "https://example.org" }));
  await page.keyboard.press("Tab");
  expect(
    await page.getByTestId("message-list").evaluate((list) => list.contains(document.activeElement)),
  ).toBe(false);

  // What has no words yet is there before them, or they wouldn't be read out.
  const found = page.getByTestId("search-hit-said");
  expect(await found.textContent()).toBe("");
  await page.getByRole("button", { name: "Chat menu" }).click();
  await page.getByRole("menuitem", { name: "Search" }).click();
  await page.getByTestId("search-text-field").fill("look");
  await page.keyboard.press("Enter");
  await found.getByText("Bea, Look: https://example.org").waitFor({ state: "attached" });
  for (const key of ["Tab", "Tab"]) await page.keyboard.press(key);
  await hasCursor(row(/^Bea, Look: /));
  const look = friend.chat.messages.find(({ text }) => text.startsWith("Look"));
  if (look) await friend.app.messages.unsend(friend.chat, look);
  // A message that is taken back must also vanish from what was said about the hit.
  await expect.poll(() => found.textContent(), soon).not.toContain("example.org");

  // The row of the chat that is open leads into it.
  await page.getByTestId(`chat-${friend.chatId}`).getByRole("button").press("Enter");
  await hasCursor(field);
});

test("at the beginning of a long chat, the date covers no message", async () => {
  const { friend, page } = await inChat({ width: 390, height: 700 });
  for (let count = 0; count < 20; count++) friend.say(`Number ${count}.`);
  const list = page.getByTestId("message-list");
  await list.getByText("Number 19.").waitFor();
  // Far more than there is; the browser stops at the oldest message.
  await list.evaluate((box) => box.scrollTo({ top: -1e6 }));
  const date = page.getByTestId("floating-date");
  await date.waitFor();
  const { height = 0, y = 0 } = (await date.boundingBox()) ?? {};
  const first = list.getByRole("article").first();
  // The first message has to begin below the lower edge of the date, which is its top plus its
  // height.
  await expect.poll(async () => (await first.boundingBox())?.y, soon).toBeGreaterThan(y + height);
});
