import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import { atHome, friendOf, holdTimers, inChat, inWindow, somebody } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

/** Chats "c0", "c1" and so on, in this order, below all that are there. */
function addChats(page: Page, count: number): Promise<void> {
  return inWindow(
    page,
    (app, count) => {
      const [like] = app.conversations.all;
      for (let n = 0; like && n < count; n++) {
        const contact = {
          id: `c${n}`,
          nickname: `Friend ${n}`,
          handle: "",
          online: false,
          accountId: `a${n}`,
        };
        app.conversations.list({ ...like, contact, messages: [], unread: 0, sortTs: count - n });
      }
      app.changed();
    },
    count,
  );
}

/** In one go: on a busy machine a pointer that is moved from outside would rest long enough for a long press. */
async function swipe(row: Locator, from: number, to: number): Promise<void> {
  await row.hover();
  await row.getByRole("button").evaluate(
    (button, steps) => {
      for (const [type, clientX] of Object.entries(steps)) {
        // The release goes to the body, as it does when a new message has moved the row from under the pointer.
        const under = type === "pointerup" ? document.body : button;
        under.dispatchEvent(new PointerEvent(type, { bubbles: true, buttons: 1, clientX, pointerId: 1 }));
      }
    },
    { pointerdown: from, pointermove: to, pointerup: to },
  );
}

const phone = { width: 390, height: 800 };
const patiently = { timeout: 20_000 };

test("a newcomer finds the way to a friend, and keeps their chats in order", {
  timeout: 120_000,
}, async () => {
  const { page } = await atHome(phone);
  const dialog = page.getByRole("dialog");
  const rowIn = (list: string, id: string) =>
    page.getByRole("list", { name: list }).getByTestId(`chat-${id}`);

  await page.getByRole("button", { name: "Add your first :Handle" }).click();
  await page.getByTestId("my-qr").waitFor();
  await page.keyboard.press("Escape");
  await page.getByTestId("my-qr").waitFor({ state: "detached" });
  await page.getByTestId("chats-compose-fab").click();
  await dialog.getByRole("button", { name: "Add :Handle" }).click();
  await page.getByTestId("my-qr").waitFor();
  await page.keyboard.press("Escape");

  await inWindow(page, ({ requests }) => ["a0", "a1"].map((stranger) => requests.quarantine(stranger)));
  await addChats(page, 3);
  const request = (n: number) => page.getByRole("listitem").filter({ hasText: `Friend ${n}` });
  await request(0).getByRole("button", { name: "Accept" }).click();
  await rowIn("All :Handles", "c0").waitFor();
  await request(1).getByRole("button", { name: "Block" }).click();
  await rowIn("Blocked :Handles", "c1").waitFor();
  expect(await page.getByText("No conversations yet").count()).toBe(0);
  const answered = (permission: string) =>
    inWindow(
      page,
      ({ lifecycle }, value) => {
        Object.defineProperty(Notification, "permission", { value, configurable: true });
        lifecycle.onAppResumed();
      },
      permission,
    );
  await answered("default");
  await page.evaluate(() => {
    Notification.requestPermission = async () => {
      Object.defineProperty(Notification, "permission", { value: "granted", configurable: true });
      return "granted";
    };
  });
  await page.getByRole("button", { name: "Turn on" }).click();
  await page.getByText("Notifications are off on this computer").waitFor({ state: "detached" });
  await answered("denied");
  await page.getByText("site settings for this window, turn on notifications").waitFor();
  expect(await page.getByRole("button", { name: "Turn on" }).count()).toBe(0);
  // As in the application's own window, which has no address bar.
  await page.evaluate(() => {
    const { matchMedia } = window;
    window.matchMedia = (query) => matchMedia(query.includes("display-mode") ? "not all" : query);
  });
  const [settings] = await Promise.all([
    page.waitForEvent("popup"),
    page.getByRole("button", { name: "Open Settings" }).click(),
  ]);
  await settings.getByText("Click the icon to the left of the address").waitFor();
  // From there the user can go anywhere, and nobody may come in that way.
  await settings.goto(new URL("/", page.url()).href);
  await settings.getByText("This window can't come in").waitFor();
  await settings.close();

  await page.getByTestId("chat-c0").click();
  await page.getByRole("textbox", { name: "Message" }).press("Escape");

  await swipe(page.getByTestId("chat-c0"), 40, 300);
  await dialog.getByText("Archive :Friend 0?").waitFor();
  await dialog.getByRole("button", { name: "Archive" }).click();
  await rowIn("Archived :Handles", "c0").waitFor();
  await swipe(page.getByTestId("chat-c2"), 300, 40);
  await dialog.getByRole("button", { name: "Delete" }).click();
  await page.getByTestId("chat-c2").waitFor({ state: "detached" });

  await page.getByRole("button", { name: "View", exact: true }).click();
  await page.getByRole("menuitemradio", { name: "Unread :Handles 1" }).click();
  await page.getByTestId("chat-c0").waitFor({ state: "detached" });
  await page.getByTestId("mark-all-read").click();
  await page.getByText("One chat marked read").waitFor();
  await page.getByTestId("chats-filter-reset").dispatchEvent("click");
  await page.getByTestId("chat-c0").waitFor();

  await inWindow(page, ({ settings }) => settings.set("testingTools", true));
  await page.getByRole("button", { name: "Delete Identity" }).click();
  await dialog.getByRole("button", { name: "Delete" }).click();
  await page.getByText("Identity deleted.").waitFor();
});

test("no chat moves below a pointer that may aim at one, and a hand that trembles elsewhere keeps none away", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 1366, height: 768 });
  const { page } = home;
  // No handle that a stranger is given has such a name in it.
  const ann = await friendOf(home, "Ann Lee");
  const bea = await friendOf(home, "Bea Lee");
  const first = page.getByRole("list", { name: "All :Handles" }).locator('[aria-posinset="1"]');
  await first.getByText(":Bea").waitFor();
  const { x = 0, y = 0 } = (await first.boundingBox()) ?? {};
  ann.say("Good morning");
  let side = 0;
  const tremble = async () => {
    side = 6 - side;
    await page.mouse.move(900 + side, 500);
    return first.innerText();
  };
  await expect.poll(tremble, { interval: 100, timeout: 20_000 }).toContain(":Ann");

  // Whoever closes its menu opens the chat at once, while that fades.
  await first.click({ button: "right" });
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Escape");
  await page.locator('[data-over="true"]:not([data-leaving])').waitFor({ state: "detached" });
  await first.click({ force: true });
  await page.getByTestId("chat-header-name").getByText(":Ann").waitFor();

  // Below a pointer that rests on the chats, they wait for 5 s, or until something else is pressed.
  await holdTimers(page, 5000);
  await page.mouse.move(x + 150, y + 20);
  bea.say("Good morning");
  await page.getByTestId(`chat-${bea.chatId}`).getByText("1 unread").waitFor();
  await page.waitForTimeout(1500);
  expect(await first.innerText()).toContain(":Ann");
  await page.getByRole("searchbox", { name: "Search anything" }).click();
  await first.getByText(":Bea").waitFor();

  // Whoever searches clicks at once on what comes, and writes on. What was above it makes room.
  const stranger = await somebody(home.relay);
  const account = await inWindow(page, ({ relayAccountId = "" }) => relayAccountId);
  await stranger.contacts.addContact("", "", account);
  const chat = stranger.conversations.byAccount(account);
  if (chat) stranger.outgoing.sendMessage(chat, "Hello", { perms: "armed" });
  const requests = page.getByRole("list", { name: "MESSAGE REQUESTS" });
  await requests.waitFor();
  await first.getByText(":Bea").click();
  await page.getByTestId("chat-header-name").getByText(":Bea").waitFor();
  const search = page.getByRole("searchbox", { name: "Search anything" });
  for (const name of ["Ann Lee", "Bea Lee"]) {
    await search.selectText();
    await search.pressSequentially(name);
    await gone(requests);
    await first.getByText(`:${name}`).waitFor();
    // By force, since it would else wait until the row takes the click.
    await first.click({ force: true });
    await page.getByTestId("chat-header-name").getByText(`:${name}`).waitFor();
  }
});

test("of 5,000 chats few are drawn, and the keyboard reaches all", { timeout: 120_000 }, async () => {
  const { page } = await atHome(phone);
  await addChats(page, 5000);
  const scroller = page.getByTestId("chats-list");
  const expectCursor = (text: string) =>
    expect.poll(() => page.evaluate(() => document.activeElement?.textContent), patiently).toContain(text);

  await page.getByTestId("chat-c0").getByRole("button").focus();
  await page.keyboard.press("End");
  await page.keyboard.press("ArrowUp");
  await expectCursor(":Friend 4998");
  await page.getByTestId("chat-c4995").waitFor();
  expect(await scroller.getByRole("listitem").count()).toBeLessThan(40);
  const item = scroller.getByRole("listitem").filter({ hasText: "Friend 4998" });
  expect([await item.getAttribute("aria-posinset"), await item.getAttribute("aria-setsize")]).toEqual([
    "5000",
    "5001",
  ]);

  // An on-screen keyboard that closes moves no other row below the finger.
  await page.setViewportSize({ ...phone, height: 480 });
  const beside = await item.boundingBox();
  await page.setViewportSize(phone);
  expect((await item.boundingBox())?.y).toBe(beside?.y);

  // The same rows are there after another tab and another layout.
  const scrolled = await scroller.evaluate(({ scrollTop }) => scrollTop);
  await page.getByTestId("home-tab-1").click();
  await scroller.waitFor({ state: "hidden" });
  await page.setViewportSize({ ...phone, width: 1000 });
  await inWindow(page, ({ home }) => home.show(0));
  await page.getByTestId("desktop-master").getByTestId("chat-c4995").waitFor();
  expect(await scroller.evaluate(({ scrollTop }) => scrollTop)).toBeGreaterThan(scrolled - 200);
  await item.getByRole("button").focus();

  // The cursor stays with its chat, wherever that goes and whatever is looked at.
  await inWindow(page, (app) => {
    const chat = app.conversations.byId("c4998");
    if (chat) chat.sortTs = 4999.5;
    app.changed(chat);
  });
  await page.locator("[aria-posinset='3']").getByTestId("chat-c4998").waitFor();
  await expectCursor(":Friend 4998");
  await page.keyboard.press("ArrowDown");
  await expectCursor(":Friend 1Say");

  // When that goes, its neighbour takes over.
  await page.keyboard.press("Shift+F10");
  await page.getByRole("dialog").getByRole("button", { name: "Delete chat" }).press("Enter");
  await page.getByRole("dialog").getByRole("button", { name: "Delete", exact: true }).press("Enter");
  await page.getByTestId("chat-c1").waitFor({ state: "detached" });
  await expectCursor(":Friend 2Say");

  // It comes back from a chat whose row was scrolled away meanwhile.
  await page.keyboard.press("Enter");
  await page.getByRole("textbox", { name: "Message" }).and(page.locator(":focus")).waitFor();
  await scroller.evaluate((list) => list.scrollTo(0, list.scrollHeight));
  await page.keyboard.press("Escape");
  await expectCursor(":Friend 2Say");
});

test("a search leads to the message, above the chats by keys alone, and in a chat by Ctrl+F", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat({ width: 1366, height: 768 });
  for (let line = 101; line <= 160; line++) friend.say(`Line ${line}`);
  const list = page.getByTestId("message-list");
  await list.getByText("Line 160").waitFor();
  const { keyboard } = page;
  const search = page.getByPlaceholder("Search anything");
  const found = (line: number) => list.locator("[data-hit=true]").getByText(`Line ${line}`).waitFor();
  const isAt = (line: number) => page.getByTestId("search-hit-said").getByText(`Line ${line}`).waitFor();

  // A text that waits in the field isn't sent by whoever goes on to the next result.
  await keyboard.type("not yet");
  await keyboard.press("Control+f");
  await page.getByTestId("search-text-field").waitFor();
  await keyboard.type("Line 10");
  await keyboard.press("Enter");
  await isAt(109);
  await page.getByTestId("search-hits-bar").and(page.locator(":focus")).waitFor();
  await keyboard.press("Enter");
  await isAt(108);
  await found(108);
  await page.getByTestId("search-hits-prev").click();
  await isAt(107);
  // Page keys lead through what stands around it.
  const top = () => list.evaluate(({ scrollTop }) => scrollTop);
  const before = await top();
  await keyboard.press("PageDown");
  await expect.poll(top).toBeGreaterThan(before + 200);

  // The first ends the search, the second leaves the chat.
  for (const _ of [1, 2]) await keyboard.press("Escape");
  await gone(list);
  await search.click();
  for (const line of [105, 107]) {
    await search.fill(`line ${line}`);
    // Before anything is found.
    await keyboard.press("Enter");
    await found(line);
    await keyboard.type("!");
  }
  expect(await page.getByRole("textbox", { name: "Message", exact: true }).inputValue()).toBe("not yet!!");
  const match = page.getByTestId(`match-${friend.chatId}`);
  await search.fill("line 12");
  await match.getByText("Line 129").click();
  await isAt(129);
  await page.getByTestId("search-hits-prev").click();
  await isAt(128);
  await search.fill("line 111");
  await match.getByText("Line 111").waitFor();
  await search.press("ArrowDown");
  await keyboard.press("Enter");
  await found(111);
});
