/*
 * Drives the recording bar in a real browser, from the tap that opens the microphone to the note
 * that arrives at a friend. It covers stray clicks right after Send, text typed while recording,
 * and Escape on a short and on a longer note. The steps build on each other, since the count of
 * the friend's messages runs on.
 */
import { expect, test } from "vitest";
import { inChat } from "#test/at-home.ts";

test("what is typed while the microphone is open waits in the field, and Escape throws away no longer note unasked", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat();
  const { keyboard } = page;
  const field = page.getByRole("textbox", { name: "Message" });
  const record = page.getByRole("button", { name: "Record a voice note" });
  const timer = page.getByRole("timer");

  // The microphone takes the place of Send. Clicks that follow at once weren't meant for it, however long the one before took, and however
  // the hand trembles.
  const send = page.getByRole("button", { name: "Send message" });
  await field.fill("Hello");
  const devtools = await page.context().newCDPSession(page);
  const begun = Date.now() / 1000;
  const { x = 0, y = 0 } = (await send.boundingBox()) ?? {};
  // Times are seconds after begun and go out as the events' own timestamps, so the gaps between
  // clicks don't depend on how fast the test runs.
  const press = async (from: number, to: number, aside = 0) => {
    const click = { x: x + 20 + aside, y: y + 20, button: "left", clickCount: 1 } as const;
    await devtools.send("Input.dispatchMouseEvent", {
      ...click,
      type: "mousePressed",
      timestamp: begun + from,
    });
    await devtools.send("Input.dispatchMouseEvent", {
      ...click,
      type: "mouseReleased",
      timestamp: begun + to,
    });
  };
  await press(0, 0.8);
  await record.waitFor();
  await press(1.25, 1.3);
  await press(1.4, 1.5, 5);
  await expect.poll(() => friend.chat.messages.map(({ text }) => text)).toEqual(["Hello"]);
  // A recording would take a moment to begin.
  await page.waitForTimeout(1000);
  // The presses at 1.25 and 1.4 came 0.45 and 0.1 seconds after the release before them, and
  // neither opened the microphone.
  expect(await timer.count()).toBe(0);

  await record.hover();
  // This one comes 0.6 seconds after the last release at 1.5, and does begin a recording.
  await press(2.1, 2.2);
  await timer.filter({ hasNotText: "0:00" }).waitFor();
  await keyboard.type("see you there");
  await keyboard.press("Enter");
  await keyboard.press("Tab");
  await page.getByRole("button", { name: "Cancel" }).and(page.locator(":focus")).waitFor();
  await keyboard.press("Escape");
  await record.or(page.getByRole("button", { name: "Send message" })).waitFor();
  // The one message is still Hello: the typed text stayed in the field and the note was dropped.
  expect([await field.inputValue(), friend.chat.messages.length]).toEqual(["see you there", 1]);

  await field.fill("");
  await record.click();
  // From five seconds on, Escape asks first. Keep it leaves the note paused, and it can still be
  // sent.
  await timer.filter({ hasText: /0:0[5-9]/ }).waitFor();
  await keyboard.press("Escape");
  await page.getByRole("button", { name: "Keep it" }).click();
  await timer.filter({ hasText: "Paused" }).waitFor();
  await page.getByRole("button", { name: "Send voice note" }).click();
  await expect.poll(() => friend.chat.messages.at(-1)?.mediaKind).toBe("voice");
});
