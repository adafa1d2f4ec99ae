/*
 * Drives a real page with clicks and keys that arrive after the screen has changed beneath them.
 * Click counts, key repeats and timestamps are set by hand where they can be, so that a slow page
 * doesn't alter what is tested. Real pauses stand only where a time limit has to run out. The
 * tests look at what the input did: page depth, a switch, or the text left in the message field.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, inChat, inWindow } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";

test("the second half of a double click, and a key that is held down, hit nothing that has just come", {
  timeout: 240_000,
}, async () => {
  const { page } = await atHome({ width: 900, height: 700 });
  await goToSettings(page);
  const depth = () => inWindow(page, ({ pages }) => pages.depth);
  const root = await depth();
  const heading = page.getByRole("heading", { name: "Privacy", exact: true });
  /** However long the page takes to come, the browser counts this as the second one. */
  const clickAgain = async () => {
    // The count reaches the page as `detail`, and anything above 1 is judged as a further click,
    // whatever time has passed.
    await page.mouse.down({ clickCount: 2 });
    await page.mouse.up({ clickCount: 2 });
  };

  await settingsRow(page, "Privacy").click();
  await heading.waitFor();
  // The pointer must already lie on the switch, which has come where the first click had no such
  // thing.
  await page.getByRole("switch", { name: "Show my last seen" }).hover();
  await clickAgain();
  const lastSeen = page.getByRole("switch", { name: "Show my last seen", checked: true });
  await lastSeen.waitFor();
  // The press is dropped at mousedown, before the browser would move the focus.
  expect(await lastSeen.and(page.locator(":focus")).count()).toBe(0);

  // Nor does whoever goes on clicking, until they pause.
  for (let count = 1; count <= 4; count++) await clickAgain();
  await lastSeen.waitFor();
  // Just over the 500 ms within which a press in the same place counts as the second half.
  await page.waitForTimeout(510);
  await page.mouse.down();
  await page.mouse.up();
  await page.getByRole("switch", { name: "Show my last seen", checked: false }).waitFor();

  // One goes back as often as one clicks, also while the first page still fades.
  await page.getByRole("button", { name: "Back", exact: true }).last().click();
  // Lets one frame pass, so that the second click meets the page while it is changing.
  await page.evaluate(() => new Promise(requestAnimationFrame));
  await clickAgain();
  // Two clicks on Back lead from root + 1 over root to root - 1.
  await expect.poll(depth, { timeout: 30_000 }).toBe(root - 1);

  await goToSettings(page);
  await settingsRow(page, "Privacy").focus();
  // Without a keyup between them, Playwright marks every `down` after the first as a repeat.
  for (let count = 0; count < 8; count++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await heading.waitFor();
  // One page deeper, not more: the repeats opened nothing.
  expect(await depth()).toBe(root + 1);
});

test("an Enter key that is still held down when a question has closed doesn't send what waits in the chat", {
  timeout: 120_000,
}, async () => {
  const { page } = await inChat({ width: 900, height: 700 });
  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("not yet");
  await page.getByRole("searchbox", { name: "Search anything" }).focus();
  await page.keyboard.down("Enter");
  // Moves the cursor while Enter is down. The repeats now arrive at another element than the press
  // did, and are dropped.
  await field.focus();
  for (let count = 0; count < 3; count++) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect(await field.inputValue()).toBe("not yet");

  // A letter that is held on a button is written there all the same.
  await field.fill("");
  await page.getByTestId("attach-Camera").focus();
  // The first press starts on the button. Once its letter is written in the field, the field
  // counts as where the key is held, so the repeats go on there.
  for (let count = 0; count < 3; count++) await page.keyboard.down("m");
  await page.keyboard.up("m");
  expect(await field.inputValue()).toBe("mmm");
});

test("a held digit of a PIN is one, and an Enter key that follows it, once or twice, sends nothing that waits behind the lock", {
  timeout: 120_000,
}, async () => {
  const { page } = await inChat({ width: 900, height: 700 });
  const field = page.getByRole("textbox", { name: "Message" });
  await field.fill("not yet");
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("314159");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  for (let count = 1; count <= 8; count++) await page.keyboard.down("3");
  await page.keyboard.up("3");
  // With the one 3 that counts and the 9 below, this makes 314159.
  await page.keyboard.type("1415");
  await page.keyboard.down("9");
  await field.and(page.locator(":focus")).waitFor();
  // The 9 is still down. After this pause, a limit counted from its press would have run out, but
  // it is counted from its release.
  await page.waitForTimeout(1500);
  for (let count = 1; count <= 8; count++) await page.keyboard.down("9");
  await page.keyboard.up("9");
  // Both come within 1500 ms of that release: the first is taken as the end of the PIN, the second
  // as its repetition.
  for (let count = 1; count <= 2; count++) await page.keyboard.press("Enter");
  expect(await field.inputValue()).toBe("not yet");
  // Now the limit is over, and the next Enter really sends, which empties the field.
  await page.waitForTimeout(1500);
  await page.keyboard.press("Enter");
  await expect.poll(() => field.inputValue()).toBe("");
});

test("a second Enter that was meant for what the first has closed doesn't send what waits in the chat", {
  timeout: 120_000,
}, async () => {
  const home = await inChat({ width: 900, height: 700 });
  const { page } = home;
  const field = page.getByRole("textbox", { name: "Message" });
  const devtools = await page.context().newCDPSession(page);
  const begun = Date.now() / 1000;
  /** However slowly the window follows, the browser says that it was pressed then. */
  const enterAfter = async (seconds: number, windowsVirtualKeyCode = 13) => {
    // The protocol takes seconds since 1970. Press and release share one timestamp, so gaps are
    // exact.
    const key = { key: "Enter", timestamp: begun + seconds, windowsVirtualKeyCode };
    await devtools.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...key });
    await devtools.send("Input.dispatchKeyEvent", { type: "keyUp", ...key });
  };
  await field.fill("not yet");
  await page.getByRole("searchbox", { name: "Search anything" }).focus();
  await enterAfter(0);
  await field.focus();
  // 300 ms after the first, under the limit of 500 ms, so it is dropped.
  await enterAfter(0.3);
  expect(await field.inputValue()).toBe("not yet");
  // Counted from the first Enter, since the dropped one doesn't extend the limit: 600 ms is
  // enough.
  await enterAfter(0.6);
  await expect.poll(() => field.inputValue()).toBe("");

  // The first one takes somebody into a new group, and the next name follows.
  await friendOf(home, "Cy");
  await page.getByRole("button", { name: "New chat" }).click();
  await page.getByText("Create ::New group").click();
  await page.getByRole("textbox", { name: "Group name" }).fill("Sailors");
  const search = page.getByRole("searchbox", { name: "Search :Handles" });
  for (const [at, name] of ["bea", "cy"].entries()) {
    await search.fill(name);
    // With an input method, as for Japanese, a first Enter takes the word that it has offered.
    await enterAfter(1.9 + at, 229);
    // Only 100 ms after the one with code 229. If that had counted as a press, this one would be
    // dropped and nobody selected.
    await enterAfter(2 + at);
    await page.getByText(`${at + 1} selected`).waitFor();
    // 300 ms after the Enter that selected the name, so it must do nothing.
    await enterAfter(2.3 + at);
  }
  // A full second after the Enter at 3 that selected Cy, so this one counts and creates the group.
  await enterAfter(4);
  await page.getByTestId("message-list").getByText("You created “Sailors” · 3 members").waitFor();
});
