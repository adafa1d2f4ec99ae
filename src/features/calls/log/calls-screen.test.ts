/*
 * Drives the Calls tab in a real browser page, with calls written straight into the log where no
 * ringing is needed. The first test follows a missed call from its card through filter, export,
 * removal and clearing. The other two guard against calls nobody meant to place: by a key pressed
 * after a call or a removal, or by a click on a row that has just moved. They place real calls and
 * wait for the engine to be idle before they go on.
 */
import { text } from "node:stream/consumers";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { friendOf, inChat, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

test("a missed call's card leads to its row, where the log is filtered, exported and cleared", async () => {
  const { page, friend } = await inChat({ width: 1280, height: 720 });
  await inWindow(
    page,
    ({ calls, clock }, bea) => {
      const call = { incoming: true, show: true, video: false };
      // The clock gives milliseconds, while offer times are in seconds.
      const now = clock.now() / 1000;
      // The only missed entry: the 40 that follow have a connection time and lasted 61 seconds.
      calls.log.recordCall({ ...call, callId: "one", peer: bea, offerTs: now - 100 }, "noAnswer", 0);
      // Newer ones, which push Bea's row out of sight.
      for (let count = 0; count < 40; count++)
        calls.log.recordCall({ ...call, callId: `${count}`, peer: "stranger", connectedAt: 1 }, "hangup", 61);
    },
    friend.app.relayAccountId ?? "",
  );
  const dot = page.getByTestId("tab-dot-1");
  const rows = page.getByTestId("call-row");
  const beas = rows.filter({ hasText: "Bea" });
  await dot.waitFor();

  await page.getByRole("button", { name: "Voice call, Missed" }).click();
  await beas.waitFor();
  // The dot of the tab goes once the missed call has been seen there.
  await gone(dot);
  // The button's name carries its count: 1 of the 41 entries was missed.
  await page.getByRole("button", { name: "Missed, 1" }).click();
  await expect.poll(() => rows.count()).toBe(1);
  expect(await accessibilityFaults(page, "[data-testid=desktop-master] [data-shown=true] main")).toEqual([]);

  await page.getByTestId("calls-menu").click();
  // The wait for the download starts before the click, which could otherwise finish first and
  // leave the test waiting.
  const [file] = await Promise.all([
    page.waitForEvent("download"),
    page.getByRole("menuitem", { name: "Export call logs" }).click(),
  ]);
  const table = await text(await file.createReadStream());
  // The header and all 41 calls. The list is still filtered to missed ones, which shows that the
  // export ignores the filter.
  expect(table.trimEnd().split("\n")).toHaveLength(42);
  await gone(page.getByRole("menu"));

  await beas.click({ button: "right" });
  await page.getByRole("button", { name: "Remove from call history" }).click();
  await page.getByRole("button", { name: "Remove", exact: true }).click();
  // The filter is still on missed calls, so the list looks empty while 40 others remain. Only
  // after clearing does the screen for an empty log appear.
  await page.getByText("No calls here yet.").waitFor();
  await page.getByTestId("calls-menu").click();
  await page.getByRole("menuitem", { name: "Clear call history" }).click();
  await page.getByRole("button", { name: "Clear", exact: true }).click();
  await page.getByText("No recent calls").waitFor();

  await page.getByRole("button", { name: "Back to the chat" }).click();
  await page.getByTestId(`chat-${friend.chatId}`).waitFor();
}, 180_000);

test("after a call, and once another was removed, the next key rings nobody, nor does a click that another call has overtaken", async () => {
  const home = await inChat({ width: 1280, height: 720 });
  const { page, friend } = home;
  const cy = await friendOf(home, "Cy");
  await inWindow(
    page,
    ({ calls, clock, home }, peers) => {
      // Each peer's call is 100 seconds older than the one before, so the rows start as Bea, Cy,
      // Bea.
      for (const [place, peer] of peers.entries()) {
        const offerTs = clock.now() / 1000 - 100 * (place + 1);
        const call = { callId: `${place}`, incoming: false, offerTs, peer, show: true, video: false };
        calls.log.recordCall(call, "noAnswer", 0);
      }
      home.closePane();
      home.show(1);
    },
    [friend, cy, friend].map(({ app }) => app.relayAccountId ?? ""),
  );
  const { keyboard } = page;
  const rows = page.getByTestId("call-row");
  await rows.first().getByRole("button").focus();
  await keyboard.press("Shift+F10");
  await page.getByRole("button", { name: "Remove from call history" }).press("Enter");
  await page.getByRole("button", { name: "Remove", exact: true }).press("Enter");
  // With the first row gone, the focus must land on the one that took its place.
  await rows.filter({ hasText: "Cy" }).locator(":focus").waitFor();
  // This Enter follows the removal directly and must not ring Cy. The arrow key in the loop then
  // shows that the user has chosen a row, and the next Enter does ring.
  await keyboard.press("Enter");
  for (const key of ["ArrowDown", "ArrowUp"]) {
    await keyboard.press(key);
    await keyboard.press("Enter");
    await page.getByRole("button", { name: "End call" }).click();
    await expect
      .poll(() => inWindow(page, ({ calls }) => calls.engine.phase), { timeout: 20_000 })
      .toBe("idle");
    await rows.locator(":focus").waitFor();
    // Space comes right after the call has ended, with the focus back in the list, and must ring
    // nobody.
    await keyboard.press("Space");
  }
  // Removal leaves Cy, Bea. ArrowDown and Enter call Bea, whose new entry goes on top; ArrowUp and
  // Enter then call Cy. That makes Cy, Bea, Cy, Bea, and a stray ring would add a row. Two letters
  // of each row's text are enough to tell them apart.
  const names = await rows.evaluateAll((all) => all.map(({ textContent }) => textContent?.slice(1, 3)));
  expect(names).toEqual(["Cy", "Be", "Cy", "Be"]);

  // One that was missed while the computer slept comes without a ring, and pushes the others down.
  const takesClick = await inWindow(
    page,
    async ({ calls, clock }, peer) => {
      const all = () => document.querySelectorAll("[data-testid=call-row] button");
      // Notes where the second row's button is now, as a user would who is about to click it.
      const { length, 1: aimedAt } = all();
      const { x = 0, y = 0 } = aimedAt?.getBoundingClientRect() ?? {};
      const offerTs = clock.now() / 1000;
      const call = { callId: "late", incoming: true, offerTs, peer, show: true, video: false };
      calls.log.recordCall(call, "noAnswer", 0);
      // Looks again on each frame and stays inside the page, so that the check follows the new row
      // at once and not after a round trip to the test.
      while (all().length === length) await new Promise(requestAnimationFrame);
      // False only if something is at that point and it lies in no button. A point with no element
      // gives `undefined`, which counts as taking the click and fails the test.
      return document.elementFromPoint(x + 20, y + 20)?.closest("button") !== null;
    },
    friend.app.relayAccountId ?? "",
  );
  expect(takesClick).toBe(false);
}, 120_000);

test("no key rings again from a chat's header after a call, and a screen reader rings from the list", async () => {
  const { friend, page } = await inChat({ width: 1280, height: 720 });
  const { keyboard } = page;
  const button = page.getByTestId("chat-call-audio");
  await page.getByRole("textbox", { name: "Message" }).press("Shift+Tab");
  // Reaches the button by real key presses, so the focus is one that came from the keyboard.
  while ((await button.and(page.locator(":focus")).count()) === 0) await keyboard.press("Shift+Tab");
  // What the browser says of a look into another window.
  await button.evaluate((one) => {
    for (const type of ["focusout", "focusin"]) one.dispatchEvent(new FocusEvent(type, { bubbles: true }));
  });
  await keyboard.press("Enter");
  await page.getByRole("button", { name: "End call" }).click();
  await expect
    .poll(() => inWindow(page, ({ calls }) => calls.engine.phase), { timeout: 20_000 })
    .toBe("idle");
  await button.and(page.locator(":focus")).waitFor();
  // Neither key may ring, though the focus is back on the button that placed the call.
  for (const key of ["Space", "Enter"]) await keyboard.press(key);
  await inWindow(page, ({ home }) => home.show(1));
  await page.getByTestId("call-row").waitFor();
  // Had Space or Enter rung, a call would be live by now.
  expect(await inWindow(page, ({ calls }) => calls.live === undefined)).toBe(true);

  // A group's row only opens its chat, also where the cursor has come back to it from there.
  const account = friend.app.relayAccountId ?? "";
  await inWindow(
    page,
    async ({ calls, clock, conversations, groups }, member) => {
      await groups.admin.createGroup("Walkers", [member]);
      // A group's call is logged under the id of the group's own contact, not under that of a
      // member.
      const peer = conversations.all.find(({ group }) => group)?.contact.id ?? "";
      const call = {
        callId: "w",
        incoming: false,
        offerTs: clock.now() / 1000,
        peer,
        show: true,
        video: false,
      };
      calls.log.recordCall(call, "noAnswer", 0);
    },
    account,
  );
  const walkers = page.getByTestId("call-row").filter({ hasText: "Walkers" }).getByRole("button");
  await walkers.press("Enter");
  await page.getByTestId("chat-screen").getByText("Walkers").first().waitFor();

  // It gives the cursor to what its user has heard, from wherever that was, and passes on their keys.
  const asScreenReader = (row: HTMLElement) => {
    (document.activeElement as HTMLElement).blur();
    row.focus();
  };
  // The last row is the older call to the friend, since the group's newer one stands above it.
  await page.getByTestId("call-row").last().getByRole("button").evaluate(asScreenReader);
  await keyboard.press("Enter");
  await page.getByRole("button", { name: "End call" }).waitFor();
}, 120_000);
