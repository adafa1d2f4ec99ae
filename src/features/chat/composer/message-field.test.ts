/*
 * Runs the app in a real browser page and follows where the cursor goes after clicks, taps, keys
 * and undo. Most checks type on the page's keyboard rather than into the field, so the text
 * arrives only if the cursor is really there. Waits for closing dialogs and screens come before
 * the typing, since keys would otherwise go to what is still open.
 */
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { inChat } from "#test/at-home.ts";
import { fingerOn } from "#test/finger.ts";
import { gone } from "#test/window.ts";

test("whatever was clicked, what is typed next goes into the message, and presses nothing again", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat({ width: 1366, height: 768 });
  const field = page.getByRole("textbox", { name: "Message", exact: true });
  const open = page.getByRole("dialog");
  friend.say("Good morning");
  const message = page.getByTestId("message-list").getByText("Good morning");
  const selected = () => page.evaluate(() => getSelection()?.toString());

  // Drags with the button held from 2 to 60 pixels into the message. The check at the end keeps
  // the cases that build on it from passing without a selection.
  async function selectWord(): Promise<void> {
    const { x = 0, y = 0 } = (await message.boundingBox()) ?? {};
    await page.mouse.move(x + 2, y + 10);
    await page.mouse.down();
    await page.mouse.move(x + 60, y + 10, { steps: 4 });
    await page.mouse.up();
    expect(await selected()).not.toBe("");
  }
  // Waits for the contact to show before Escape, and for it to go afterwards, so that the next
  // keys meet the chat again.
  async function lookAtFriend(): Promise<void> {
    await page.getByTestId("chat-header-name").click();
    const contact = page.getByText("Account ID");
    await contact.waitFor();
    await page.keyboard.press("Escape");
    await gone(contact);
  }

  // Each entry ends with the chat in view and the cursor possibly elsewhere; the key names the
  // case in a failure.
  const clicks: Record<string, () => Promise<unknown>> = {
    "a message": () => message.click(),
    async "its menu"() {
      await message.click({ button: "right" });
      await open.getByText("Pin", { exact: true }).click();
      await gone(open);
    },
    "their name": lookAtFriend,
    async "a call"() {
      await page.getByTestId("chat-call-audio").click();
      await page.getByRole("button", { name: "End call" }).click();
      await gone(page.getByTestId("call-screen"));
    },
    "the row of this chat": () => page.getByTestId(`chat-${friend.chatId}`).click(),
    "a selected text": selectWord,
    "their name, while a text is selected": () => selectWord().then(lookAtFriend),
  };
  for (const [what, click] of Object.entries(clicks)) {
    await click();
    // The leading space matters: a button that still had the cursor would be pressed by it.
    await page.keyboard.type(" Nice talking");
    // A soft expectation records a failure and goes on, so one bad click doesn't hide the others.
    expect.soft(await field.inputValue(), what).toBe(" Nice talking");
    await field.fill("");
  }

  // The window says for a while why there was no call.
  await page.evaluate(() => {
    // Stays replaced for as long as this page lives, so it comes after the loop, which starts a
    // call too.
    navigator.mediaDevices.getUserMedia = () => Promise.reject(new DOMException("", "NotAllowedError"));
  });
  await page.getByTestId("chat-call-audio").click();
  await page.getByText("The microphone is off for Velmura").waitFor();
  // Typed while the notice about the microphone may still be showing; the call screen is awaited
  // only afterwards.
  await page.keyboard.type("Call me");
  expect(await field.inputValue()).toBe("Call me");
  await gone(page.getByTestId("call-screen"));

  // The opposite case: a click into another field keeps the cursor there, and the message doesn't
  // draw the typing to itself.
  const search = page.getByPlaceholder("Search anything");
  await search.click();
  await page.keyboard.type("Bea");
  expect(await search.inputValue()).toBe("Bea");
});

test("on a laptop that is folded back, only a tap on a field brings up the keyboard, and two on words forward them", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat({ width: 1366, height: 768 });
  const finger = await fingerOn(page);
  // Touches the middle of the target through the finger helper, not with a mouse click.
  const tap = async (target: Locator) => {
    const { x = 0, y = 0, width = 0, height = 0 } = (await target.boundingBox()) ?? {};
    await finger([x + width / 2, y + height / 2]);
  };
  const field = page.getByRole("textbox", { name: "Message", exact: true });
  const hasCursor = () => field.evaluate((one) => one === document.activeElement);
  friend.say("Good morning");
  const message = page.getByTestId("message-list").getByText("Good morning");
  await message.waitFor();

  // Escape closes the chat, so that the tap on its row opens it afresh, with a new field that
  // decides anew about taking the cursor.
  await field.press("Escape");
  await gone(field);
  await tap(page.getByTestId(`chat-${friend.chatId}`));
  // Without this wait the check for no cursor could pass merely because the chat wasn't there yet.
  await message.waitFor();
  expect(await hasCursor()).toBe(false);
  await tap(field);
  await expect.poll(hasCursor).toBe(true);

  // No pause between them, as the two taps have to count as one double tap.
  for (let taps = 0; taps < 2; taps++) await tap(message);
  await page.getByRole("dialog", { name: "Forward to :Handles" }).waitFor();
});

test("whoever moves by keys keeps their place until they write, and turns the chat from its field", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat({ width: 1366, height: 768 });
  const field = page.getByRole("textbox", { name: "Message", exact: true });
  const list = page.getByTestId("message-list");
  // Enough lines to make the list taller than its box, which the scrolling further down needs.
  for (let count = 1; count <= 30; count++) friend.say(`Line ${count}`);
  await list.getByText("Line 30").waitFor();
  const { keyboard } = page;
  const named = () => page.evaluate(() => document.activeElement?.ariaLabel);

  await field.click();
  await keyboard.press("Shift+Tab");
  await keyboard.press("ArrowUp");
  // Remembers the label of the focused message, to be compared once its dialog has closed.
  const place = await named();
  expect(place).toContain("Line 29");
  await keyboard.press("Enter");
  await page.getByRole("dialog").waitFor();
  await keyboard.press("Escape");
  await expect.poll(named).toBe(place);
  await keyboard.press("ArrowUp");
  expect(await named()).toContain("Line 28");
  // Typed while a message has the cursor; the first letter must arrive as well as the rest.
  await keyboard.type("Hello");
  expect(await field.inputValue()).toBe("Hello");

  await keyboard.press("Shift+Tab");
  await keyboard.press("Space");
  // The button goes away with the bar of the selection once it is pressed, and the cursor that it
  // held returns to the field. The same holds for the button to the bottom.
  await page.getByTestId("select-copy").press("Enter");
  await expect.poll(named).toBe("Message");
  await keyboard.press("Shift+Tab");
  await keyboard.press("Home");
  await page.getByRole("button", { name: "Scroll to bottom" }).press("Enter");
  await expect.poll(named).toBe("Message");

  // Distance from the newest message, where it is 0; the absolute value makes it hold whichever
  // sign `scrollTop` has.
  const scrolled = () => list.evaluate((box) => Math.abs(box.scrollTop));
  await expect.poll(scrolled).toBe(0);
  await keyboard.press("PageUp");
  await expect.poll(scrolled).toBeGreaterThan(300);
  await keyboard.press("PageDown");
  await expect.poll(scrolled).toBe(0);
  // Twenty lines are more than the field grows to, so it has pages of its own and PageUp must
  // leave the list where it is.
  await field.fill("long\n".repeat(20));
  await keyboard.press("PageUp");
  expect(await scrolled()).toBe(0);

  await field.fill("Read");
  const { height = 0, width = 0, x = 0, y = 0 } = (await list.boundingBox()) ?? {};
  // Drags the scroll bar, 4 pixels inside the right edge, up by 50. The field keeps its cursor, so
  // " it" continues "Read".
  await page.mouse.move(x + width - 4, y + height - 40);
  await page.mouse.down();
  await page.mouse.move(x + width - 4, y + height - 90, { steps: 4 });
  await page.mouse.up();
  await expect.poll(scrolled).toBeGreaterThan(0);
  await keyboard.type(" it");
  expect(await field.inputValue()).toBe("Read it");
});

test("Ctrl+Z takes back what was written in whole steps, also an emoji, and brings back nothing that was sent", {
  timeout: 120_000,
}, async () => {
  const { page } = await inChat({ width: 1366, height: 768 });
  const field = page.getByRole("textbox", { name: "Message", exact: true });
  const { keyboard } = page;
  const holds = (text: string) => expect.poll(() => field.inputValue()).toBe(text);
  // The browser begins a new step when something else leaves the page meanwhile.
  const pressThrice = async (key: string) => {
    // Presses beyond the last step change nothing, so three are enough however the browser has
    // divided the typing.
    for (let count = 1; count <= 3; count++) await keyboard.press(key);
  };
  await keyboard.type("See you there");
  await pressThrice("Control+z");
  await holds("");
  await pressThrice("Control+y");
  await holds("See you there");
  await page.getByTestId("attach-Stickers").click();
  await page.getByText("Emoji", { exact: true }).click();
  await page.getByRole("button", { name: "grinning face", exact: true }).first().click();
  await holds("See you there😀");
  // A single press this time: the emoji is a step of its own, and the words before it stay.
  await keyboard.press("Control+z");
  await holds("See you there");

  await keyboard.press("Enter");
  await holds("");
  // Sending empties the field, and neither direction of the history may fill it again.
  for (const key of ["Control+z", "Control+y"]) await pressThrice(key);
  await holds("");
  await keyboard.type("Bye");
  // Undoing goes back as far as it can before redoing; the end must be "Bye" alone, without the
  // text sent before.
  for (const key of ["Control+z", "Control+y"]) await pressThrice(key);
  await holds("Bye");
});
