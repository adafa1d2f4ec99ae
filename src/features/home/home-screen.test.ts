/*
 * Drives the home screen in a browser page, with clicks and keys as the user and with inWindow
 * where the state of the running app has to be set or read directly. What is passed to inWindow
 * runs in the page, so a chat's id goes in as an argument and the chat is looked up there. What
 * settles only after a while is polled or waited for before the next step builds on it. The width
 * picks the layout: under 700 pixels a chat covers the list, from 700 on they stand side by side,
 * and from 880 on the list is wider.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { atHome, friendOf, inChat, inWindow } from "#test/at-home.ts";
import { fingerOn } from "#test/finger.ts";
import { allowNotices, tapInWindow } from "#test/notices.ts";
import { drawLate } from "#test/velmura.ts";
import { comes, gone } from "#test/window.ts";

// The limit covers a whole test with all its steps, and some of these reload the page, change the
// width many times or sign in to two accounts.
vi.setConfig({ testTimeout: 120_000 });

const resize = (page: Page, width: number) => page.setViewportSize({ width, height: 640 });
/**
 * A locator is looked up anew at each use, so after another chat has opened this finds the field
 * of that one.
 */
const messageField = (page: Page) => page.getByRole("textbox", { name: "Message" });
/**
 * This test id exists only in the layout with two panes, so in any other the call waits. A folded
 * list measures 0.
 */
const listWidth = (page: Page) => page.getByTestId("desktop-master").evaluate((list) => list.clientWidth);

/** Loads the page anew. The code of the chats comes only when what this gives is called. */
async function withoutChatCode(page: Page): Promise<() => void> {
  // The handler below waits for this promise, so the request neither fails nor ends until the
  // caller lets it go on.
  const arrives = Promise.withResolvers<void>();
  // This has to stand before the reload: the home asks for this code by itself as soon as it is
  // idle, and such a request would slip through.
  await page.route(/chat-detail-screen/, async (route) => {
    await arrives.promise;
    await route.continue();
  });
  // The wait begins before the reload, or an early request would be missed. A timeout of 0 means
  // none, which leaves the limit to the test.
  const isAskedFor = page.waitForRequest(/chat-detail-screen/, { timeout: 0 });
  // Without waiting for the page's "load" event, which that code may hold up.
  await page.reload({ waitUntil: "commit" });
  // The home loads the chat page ahead only once dataReady is set, so the request awaited below
  // depends on this.
  await comes(page, () => window.velmura?.app.storeBoot.dataReady);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
  await isAskedFor;
  return arrives.resolve;
}

test("what is typed before the code of the first chat is there stands in its field, and in no other", async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page } = home;
  const bea = await friendOf(home, "Bea");
  const cem = await friendOf(home, "Cem");
  const open = ({ chatId }: typeof bea) => page.getByTestId(`chat-${chatId}`).click();
  // The first letter comes before the frame that would show the chat.
  await page.addInitScript(drawLate);
  // An init script runs only in documents that load after it was added, so it takes effect with
  // the reload in here.
  const arrive = await withoutChatCode(page);
  // Bea's chat has a draft already, and what is typed has to come after it rather than replace it.
  await inWindow(page, ({ home }, id) => home.drafts.set(id, { text: "Hey, " }), bea.chatId);

  await open(bea);
  await page.keyboard.type("Cara here");
  // Some laptops have a touch screen beside their keyboard.
  const { x = 0, y = 0 } = (await page.getByTestId(`chat-${cem.chatId}`).boundingBox()) ?? {};
  await (await fingerOn(page))([x + 90, y + 20]);
  await page.keyboard.type("Are you ");
  arrive();
  // With 14 letters at 40 milliseconds each, the typing lasts about half a second, so that the
  // real field can take over in the middle of it.
  await page.keyboard.type("at home today?", { delay: 40 });
  await expect.poll(() => messageField(page).inputValue()).toBe("Are you at home today?");
  await open(bea);
  await page.keyboard.type(". And you?");
  // Three parts in order: the draft "Hey, ", then "Cara here" from before the code was there, then
  // what was typed on the return.
  await expect.poll(() => messageField(page).inputValue()).toBe("Hey, Cara here. And you?");
});

test("a short text that was typed by then goes with the first Enter", async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page } = home;
  const { chat, chatId } = await friendOf(home);
  const arrive = await withoutChatCode(page);
  await page.getByTestId(`chat-${chatId}`).click();
  await page.keyboard.type("Yes");
  arrive();
  // Enter is held back until the real field has the cursor, so the text in it has to come from the
  // keys pressed earlier.
  await messageField(page).and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  await expect.poll(() => chat.messages.at(-1)?.text).toBe("Yes");
});

test("the layout follows the width, and the list stays as the user left it", async () => {
  const { page } = await atHome();
  await inWindow(page, ({ conversations }) => {
    // Forty rows make the list long enough to be scrolled by 500, and each name contains the "Ada"
    // that is searched for.
    for (let n = 0; n < 40; n++) {
      const contact = { id: `c${n}`, nickname: `Ada ${n}`, handle: "", online: false, accountId: `acc-${n}` };
      conversations.create(contact);
    }
  });
  const search = page.getByRole("searchbox");
  await search.fill("Ada");
  // A box that can't scroll keeps a scrollTop of 0 whatever is assigned, so the walk up from the
  // row ends at the first one that holds a value.
  const list = await page.getByTestId("chat-c39").evaluateHandle((row) => {
    let box = row as Element;
    while (box.parentElement && box.scrollTop === 0) {
      box = box.parentElement;
      box.scrollTop = 500;
    }
    // The handle stays with this very element. Had a change of layout built the list anew, the old
    // element would read 0 instead of 500.
    return box;
  });
  const staysAsItWas = () =>
    expect
      .poll(async () => [await search.inputValue(), await list.evaluate((box) => box.scrollTop)])
      .toEqual(["Ada", 500]);

  // 879 and 880 lie on the two sides of the step from the narrow to the wide column. 700 is the
  // least width with two panes, and 699 further down is just below it.
  for (const [width, column] of [
    [700, 320],
    [879, 320],
    [880, 420],
  ] as const) {
    await resize(page, width);
    await expect.poll(() => listWidth(page)).toBe(column);
    expect(await page.getByTestId("tab-bar").count()).toBe(0);
  }
  await page.getByTestId("rail-tab-1").hover();
  const tip = page.getByText("Calls", { exact: true });
  // It would cover the next tab.
  await expect.poll(async () => (await tip.boundingBox())?.x).toBeGreaterThan(60);
  // This tab fills the window, so the detail pane is unmounted and the way back replaces the menu
  // in the rail.
  await page.getByTestId("rail-tab-2").click();
  await page.getByTestId("detail-placeholder").waitFor({ state: "detached" });
  await page.getByTestId("rail-to-chats").click();
  await staysAsItWas();

  await page.getByTestId("rail-menu").click();
  await page.getByRole("menu").waitFor();
  // The menu hangs on the rail, which is hidden at this width, so it has to close with it.
  await resize(page, 699);
  await gone(page.getByRole("menu"));
  await page.getByTestId("home-tab-2").click();
  await page.getByTestId("tab-bar").waitFor({ state: "detached" });
  // Visibility is asked for instead of a count, because the rail stays mounted while it is hidden.
  expect(await page.getByTestId("home-rail").isVisible()).toBe(false);
  await page.getByTestId("v4-onboard-exit").click();
  await staysAsItWas();
});

test("the open chat stays at every width, with all that is begun in it, and is the last that the way back closes", async () => {
  const home = await inChat();
  const { friend, page } = home;
  const field = messageField(page);
  const row = page.getByTestId(`chat-${friend.chatId}`);
  // A handle to the element itself, not a locator: if a new width mounted the chat again, this one
  // would be detached and no longer visible.
  const screen = await page.getByTestId("chat-screen").elementHandle();
  friend.say("Are you there?");
  await page.getByTestId("message-list").getByText("Are you there?").waitFor();
  await field.fill("Half a thought");
  await page.getByRole("checkbox", { name: "Select message" }).last().press("Space");
  // The widths cross the limit in both directions, and more than once. Only at 900 is there room
  // for the row beside the chat.
  for (const width of [390, 900, 600, 900, 390]) {
    await resize(page, width);
    await expect.poll(() => row.isVisible()).toBe(width === 900);
    await page.getByText("1 selected").waitFor();
    expect(await screen?.isVisible()).toBe(true);
  }
  // The first step back ends only the selection. The chat and its draft stay until the Back button
  // is pressed.
  await page.goBack();
  await gone(page.getByText("1 selected"));
  expect(await field.inputValue()).toBe("Half a thought");
  await page.getByRole("button", { name: "Back" }).click();
  // Closing the chat has put the cursor inside its row, so Enter alone opens it again.
  await row.locator(":focus").press("Enter");
  await expect.poll(() => field.inputValue()).toBe("Half a thought");
  await resize(page, 900);

  await page.getByRole("button", { name: "Hide the chat list" }).click();
  await expect.poll(() => listWidth(page)).toBe(0);
  // The chats are the shown tab already, so the click changes no tab, but it also unfolds the
  // list. At 900 pixels that is the wide column of 420.
  await page.getByTestId("rail-tab-0").click();
  await expect.poll(() => listWidth(page)).toBe(420);

  const isOpen = () => inWindow(page, ({ home }) => home.pane !== undefined);
  await page.getByRole("searchbox").fill("Bea");
  await page.keyboard.press("Escape");
  await page.getByTestId("rail-menu").click();
  await page.getByTestId("header-menu-add").click();
  await page.getByRole("dialog").waitFor();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("dialog"));
  await page.getByRole("checkbox", { name: "Select message" }).last().press("Space");
  await page.getByText("1 selected").waitFor();
  await page.keyboard.press("Escape");
  await page.getByText("1 selected").waitFor({ state: "detached" });
  // Escape was pressed in the search, in a dialog and during a selection, and each time it may end
  // only that and not the chat behind it.
  expect(await isOpen()).toBe(true);

  // A notice has led to another chat than the one that was clicked.
  const { chatId } = await friendOf(home, "Cy");
  // No row comes while the pointer moves.
  await page.getByTestId(`chat-${chatId}`).waitFor();
  await row.click();
  await inWindow(
    page,
    ({ conversations, home }, id) => {
      const chat = conversations.byId(id);
      if (chat) home.openPane(chat);
    },
    chatId,
  );
  await page.getByTestId(`pane-${chatId}`).getByRole("textbox", { name: "Message" }).press("Escape");
  await page.getByText("Select a chat to start messaging").waitFor();
  await page.getByTestId(`chat-${chatId}`).locator(":focus").waitFor();
  // The chat was closed by mistake, and its user writes on.
  await page.keyboard.type("and the papers");
  // The first letter goes into the draft and opens the chat, and the others have to follow it in
  // the right order.
  const again = page.getByTestId(`pane-${chatId}`).getByRole("textbox", { name: "Message" });
  await expect.poll(() => again.inputValue()).toBe("and the papers");
  // By now another chat is open, and what is typed on that row is for it.
  await row.click();
  await field.and(page.locator(":focus")).waitFor();
  const other = page.getByTestId(`chat-${chatId}`);
  await other.locator("[data-chat]").focus();
  // A row reopens its closed chat by typing only until some chat is open. After that the letters
  // belong to the open one, even with the cursor on this row.
  await page.keyboard.type(", too");
  await expect.poll(() => field.inputValue()).toBe("Half a thought, too");
  await other.click();

  // Once it is read, a chat has no row among the unread ones. Keys go on from the list all the same.
  await page.getByRole("button", { name: "View", exact: true }).click();
  await page.getByRole("menuitemradio", { name: "Unread :Handles" }).click();
  // The other chat is open at this moment, so the message stays unread and its row appears in the
  // filtered list.
  friend.say("Still there?");
  await row.click();
  await gone(row);
  await field.press("Escape");
  await page.getByTestId("chats-list").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("still here");
  // The letters are joined to the old draft as they come, with no space put between.
  await expect.poll(() => field.inputValue()).toBe("Half a thought, toostill here");
});

test("beside the list, the way to a message leads there each time", async () => {
  const { friend, page } = await inChat({ width: 1280, height: 640 });
  const target = page.getByTestId("message-list").getByText("The rent is due");
  const jump = () =>
    inWindow(
      page,
      ({ conversations, home }, id) => {
        const chat = conversations.byId(id);
        if (chat) home.openPane(chat, { jumpToId: chat.messages.find(({ text }) => /rent/.test(text))?.id });
      },
      friend.chatId,
    );
  friend.say("The rent is due");
  await target.waitFor();
  // Twelve messages of twenty lines each push the first one far away, so that only a jump can
  // bring it back.
  for (let n = 0; n < 12; n++) friend.say("And so on\n".repeat(20));
  await gone(target);
  await page.getByRole("checkbox", { name: "Select message" }).last().press("Space");
  // The second jump names the same chat and the same message as the first, and has to work
  // although nothing in the request differs.
  for (let time = 0; time < 2; time++) {
    await jump();
    await target.waitFor();
    await page.getByTestId("jump-to-bottom").click();
    await gone(target);
  }
  // What was begun in the chat is still there.
  await page.getByText("1 selected").waitFor();
});

test("once the tour has asked for notices a message brings one, and a tap on it leads to its chat", async () => {
  const home = await atHome();
  const { page } = home;
  const friend = await friendOf(home);
  await page.evaluate(allowNotices);
  await page.evaluate(() => {
    // The browser's permission can't be assigned, so the property is defined over it. It is
    // configurable because it is defined twice.
    const set = (value: string) =>
      Object.defineProperty(Notification, "permission", { value, configurable: true });
    set("default");
    // defineProperty returns Notification itself, so the permission read from it is the "granted"
    // just set.
    Notification.requestPermission = async () => set("granted").permission;
  });
  await page.getByTestId("rail-tab-2").click();
  await inWindow(page, ({ onboarding }) => onboarding.replayTour());
  for (let slide = 1; slide < 4; slide++) await page.getByRole("button", { name: "Next" }).dblclick();
  await page.getByRole("button", { name: "Allow notifications" }).click();
  await page.getByTestId("tour").waitFor({ state: "detached" });

  friend.say("Lunch?");
  // Spread into an array, since an iterator can't be carried out of the page.
  const shown = () => page.evaluate(() => [...window.shownNotices.values()]);
  await expect.poll(shown).toMatchObject([{ title: ":Bea", body: "Lunch?" }]);
  await tapInWindow(page, (await shown())[0]?.data);
  await page.getByTestId(`pane-${friend.chatId}`).getByText("Lunch?").waitFor();
});

test("behind the lock nothing of the chats can be read, found or reached, and afterwards the draft is there", async () => {
  const { friend, page } = await inChat();
  friend.say("Meet me at noon");
  await messageField(page).fill("Not before one");
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("314159");
    await appLock.setAppLockEnabled(true);
  });
  await page.getByText("Meet me at noon").last().waitFor();
  await page.getByTestId(`chat-${friend.chatId}`).click({ button: "right" });
  await page.getByTestId("desktop-sheet").waitFor();
  // The long duration makes sure that it is the lock that removes the notice, not its own end.
  await inWindow(page, ({ snacks }) => snacks.showVelmuraSnack("Sent to :Bea", { duration: 100_000 }));
  await page.getByText("Sent to :Bea").waitFor();

  await inWindow(page, ({ appLock }) => appLock.lockNow());
  await page.getByText("Velmura is locked").waitFor();
  // What isn't in the document can be neither found nor reached with the keyboard.
  expect(await page.content()).not.toMatch(/:Bea|at noon|before one|home-screen/);
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("314159");
  // Nobody opens the chat again here: the home keeps the id of its pane behind the lock, and the
  // draft comes with it.
  await expect.poll(() => messageField(page).inputValue()).toBe("Not before one");
});

test("nothing of one account shows in the other, while messages arrive for both", async () => {
  const home = await atHome();
  const { page } = home;
  const pageColour = () => page.evaluate(() => getComputedStyle(document.body).backgroundColor);
  // Until an account has started this gives "none", which matches neither of the patterns used
  // below.
  const opened = (slot: RegExp) =>
    expect.poll(() => inWindow(page, (app) => (app.start.bootstrapped ? app.slot : "none"))).toMatch(slot);
  async function settleIn(name: string, theme: string) {
    const friend = await friendOf(home, name);
    const before = await pageColour();
    const { handle, words } = await inWindow(
      page,
      async ({ appearance, handles, onboarding }, theme) => {
        await appearance.setTheme(theme);
        await onboarding.markPhraseConfirmed();
        return { handle: `:${handles.myHandle}`, words: onboarding.recoveryPhrase.join(" ") };
      },
      theme,
    );
    // The new theme must show before the colour is noted further down, or the old one would be
    // compared later.
    await expect.poll(pageColour).not.toBe(before);
    await page.getByTestId(`chat-${friend.chatId}`).click();
    await messageField(page).fill(`Dear ${name},`);
    return { friend, name, handle, words, colour: await pageColour() };
  }

  const first = await settleIn("Beatrix", "ocean");
  await page.getByTestId("rail-menu").click();
  await page.getByTestId("header-menu-add").click();
  // The answer counts also when the rail has made way meanwhile.
  await resize(page, 390);
  await page.getByTestId("home-rail").waitFor({ state: "hidden" });
  await page.getByRole("dialog").getByRole("button", { name: "Add account" }).click();
  await resize(page, 900);
  await opened(/^a\w{6}$/);
  await inWindow(page, async ({ accountPin, onboarding }) => {
    accountPin.deferPinSetup();
    await onboarding.quickStart();
    await onboarding.markTourSeen();
  });
  const second = await settleIn("Cornelius", "rose");

  // The second account is open when the loop begins, so each round really changes the account: to
  // the first, then back to the second.
  for (const [round, next] of [first, second].entries()) {
    const other = next === first ? second : first;
    await page.getByTestId("rail-menu").click();
    await page.getByRole("menuitemradio", { name: next.handle }).click();
    const sheet = page.getByTestId("desktop-sheet");
    await sheet.getByRole("button", { name: "Recovery phrase" }).click();
    await sheet.getByPlaceholder("word word").fill(next.words);
    // Both letters leave before the sign-in is confirmed, so they may arrive in the middle of the
    // change.
    for (const { friend, name } of [next, other]) friend.say(`Letter ${round} from ${name}`);
    await sheet.getByRole("button", { name: "Sign in", exact: true }).click();
    await opened(next === first ? /^$/ : /^a\w{6}$/);
    await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
    await page.getByTestId("detail-placeholder").waitFor();
    await page.getByTestId(`chat-${next.friend.chatId}`).click();
    const pane = page.getByTestId(`pane-${next.friend.chatId}`);
    // Each round sends a letter to both accounts. In round 1 the second one therefore has to show
    // letter 0, which came while the other was being opened, as well as letter 1.
    for (let n = 0; n <= round; n++) await pane.getByText(`Letter ${n} from ${next.name}`).waitFor();
    expect(await page.content()).not.toContain(other.name);
    await expect
      .poll(async () => [await pageColour(), await messageField(page).inputValue()])
      .toEqual([next.colour, `Dear ${next.name},`]);
  }
});
