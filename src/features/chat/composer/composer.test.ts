/*
 * Drives the composer in a real browser page, with a friend's app at the other end to show what
 * arrives. The first test walks one draft after another through typing, mentions, timers, replies
 * and scheduling, and each step builds on the state that the one before has left. The second
 * lowers the relay's limit to have a message refused, and raises it again before the retry.
 */
import { expect, test } from "vitest";
import { undoLasts } from "#features/messaging/messages/messages.ts";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";

test("in a window, a text is written, armed, sent and put off", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  const { keyboard } = page;
  const field = page.getByRole("textbox", { name: "Message" });
  const button = (name: string | RegExp) => page.getByRole("button", { name, exact: true });
  const height = async () => (await field.boundingBox())?.height;
  // Polled, since the focus may come back only after a dialog has closed.
  const hasCursor = () =>
    expect.poll(() => field.evaluate((one) => one === document.activeElement)).toBe(true);
  const arrives = (message: object) => expect.poll(() => friend.chat.messages.at(-1)).toMatchObject(message);

  await hasCursor();
  // Send is hidden while the field is empty, so the role query finds none.
  expect([await button("Send message").count(), await height()]).toEqual([0, 42]);
  await keyboard.type("one");
  await keyboard.press("Shift+Enter");
  // The second line adds 22 pixels to the 42, and nothing has been sent.
  expect(await height()).toBe(64);
  // The key that ends a composition belongs to it.
  const devtools = await page.context().newCDPSession(page);
  // Starts a composition and presses Enter within it. If that Enter sent the draft, the friend
  // would get "one" without the character that is inserted next.
  await devtools.send("Input.imeSetComposition", { text: "に", selectionStart: 1, selectionEnd: 1 });
  await devtools.send("Input.dispatchKeyEvent", { type: "rawKeyDown", key: "Enter" });
  await keyboard.insertText("二");
  await keyboard.press("Enter");
  await arrives({ text: "one\n二" });
  // Exactly one message: only the last Enter has sent.
  expect([await field.inputValue(), friend.chat.messages.length]).toEqual(["", 1]);

  // What was pasted goes as well as what was typed.
  await field.fill("pasted");
  await keyboard.press("Enter");
  expect(await field.inputValue()).toBe("");

  const account = friend.app.relayAccountId ?? "";
  // Gives the friend a handle in the page's own records, so that the mention list has something to
  // offer.
  await inWindow(page, ({ rows }, account) => void rows.peerHandles.set(account, "bea"), account);
  await keyboard.type("!");
  // Puts the cursor before the "!", so that the mention is completed in the middle of a text.
  await keyboard.press("ArrowLeft");
  await keyboard.type(":B");
  await keyboard.press("ArrowDown");
  await page.getByRole("option", { name: ":bea", selected: true }).waitFor();
  await keyboard.press("Enter");
  await keyboard.type("hi");
  // The choice has replaced ":B" with ":bea" and a space, and left the cursor before the "!".
  // Enter chose the option here and didn't send.
  expect(await field.inputValue()).toBe(":bea hi!");

  await page.getByTestId("composer-burn-clock").click();
  await page.getByTestId("ephemeral-no-save").click();
  await page.getByRole("switch", { name: "Don’t allow saving", checked: true }).waitFor();
  await button(/^Disappear message/).click();
  await button("1 hour").click();
  await hasCursor();
  await button("Send message").click();
  // The hour that was chosen shows as an expiry other than 0.
  await arrives({ text: ":bea hi!", perms: 7, expiresAt: expect.toSatisfy((at) => at !== 0) });
  await hasCursor();

  // A menu that asks for the cursor is still in its way.
  await page.getByTestId("chat-screen").getByText("pasted").click({ button: "right" });
  await page.getByRole("dialog").getByText("Reply", { exact: true }).click();
  await hasCursor();
  // The way back first takes back what is armed, and leaves the chat open.
  await keyboard.type("later");
  await keyboard.press("Escape");
  await gone(page.getByTestId("reply-preview-snippet"));
  // Escape has dropped the reply alone; the text is still there.
  expect(await field.inputValue()).toBe("later");

  await page.getByTestId("composer-burn-clock").click();
  await page.getByTestId("ephemeral-view-once").click();
  // Closes the menu but leaves view-once armed, which the notice in the next sheet depends on.
  await keyboard.press("Escape");
  await gone(page.getByTestId("barrier"));
  // A right click opens the same sheet as the long press further down.
  await button("Send message").click({ button: "right" });
  await page.getByText("View once doesn’t apply to this. It stays on for your next message.").waitFor();
  await keyboard.press("Escape");
  await gone(page.getByTestId("barrier"));
  // The finger that has opened the sheet doesn't tap on it, or beside it, when it is lifted.
  const { x = 0, y = 0 } = (await button("Send message").boundingBox()) ?? {};
  // The touch is held until the sheet is there, and lifted only then. Had the lift counted as a
  // tap, the sheet would have closed or chosen something, and "In 8 hours" could not be clicked.
  await devtools.send("Input.dispatchTouchEvent", {
    type: "touchStart",
    touchPoints: [{ x: x + 22, y: y + 22 }],
  });
  await button("In 8 hours").waitFor();
  await devtools.send("Input.dispatchTouchEvent", { type: "touchEnd", touchPoints: [] });
  await button("In 8 hours").click();
  await button(/^1 scheduled/).click();
  // Held before Cancel is pressed, so that Undo is still there after the checks in between.
  await holdTimers(page, undoLasts);
  await button("Cancel").click();
  await page.getByText("Nothing pending for this chat.").waitFor();
  // Cancelling doesn't put the text back into the field, and the count above it is gone.
  expect([await field.inputValue(), await page.getByText(/^\d scheduled/).count()]).toEqual(["", 0]);
  await button("Undo").click();
  // The message is pending again, since it can be cancelled once more.
  await button("Cancel").waitFor();
});

test("in a window, a text that can't fit stays in the field, and one that the relay refuses can be tried again", {
  timeout: 120_000,
}, async () => {
  const { friend, page, relay } = await inChat();
  await holdTimers(page, snackLasts);
  const field = page.getByRole("textbox", { name: "Message" });
  const send = async (text: string) => {
    await field.fill(text);
    await page.keyboard.press("Enter");
  };
  const { limits } = relay.test;
  const usual = limits.envelopeLength;
  await send("hello");
  await expect.poll(() => friend.chat.messages.length).toBe(1);
  // The text has only 17 characters, but what travels is longer than 100.
  limits.envelopeLength = 100;
  await send("See you at eight?");
  const retry = page.getByRole("button", { name: "Not sent · Try again" });
  await retry.waitFor();
  // Restored at once, so that the next text fails for its own length and the retry can succeed.
  limits.envelopeLength = usual;

  // Each of them takes six bytes in a body.
  const tooLong = "\u0001".repeat(90_000);
  // 90,000 characters of six bytes make 540,000 bytes. Unlike the refused message, which has left
  // the field, this one must stay in it.
  await send(tooLong);
  await page.getByText("This message is too long to send.").waitFor();
  expect(await field.inputValue()).toBe(tooLong);

  await retry.press("Enter");
  await gone(retry);
  // The retried text is the friend's latest message, so the one that was too long hasn't followed
  // it.
  await expect.poll(() => friend.chat.messages.at(-1)?.text).toBe("See you at eight?");
});
