/*
 * Takes two people in two windows on one relay from the terms to an answered message, with
 * pictures taken on the way. One window is wide, the other narrow and dark. Ann's way in is walked
 * step by step, while Ben's runs beside it through `join`. Then Ben's invite makes the contact,
 * and text goes first from Ann to Ben and then back.
 */
import { expect, test } from "vitest";
import { snackLasts } from "#ui/over/notices/snacks.ts";
import { holdTimers } from "./at-home.ts";
import { Newcomer } from "./newcomer.ts";
import { openWindow, openWindowAt } from "./window.ts";

test("two newcomers get from the terms to a message that arrives", { timeout: 180_000 }, async () => {
  const first = await openWindow();
  // The second window is given the first one's relay, as the two could not reach each other over
  // separate ones.
  const second = await openWindowAt(first.relay);
  const ann = new Newcomer(first.page, "first-message-ann");
  const ben = new Newcomer(second.page, "first-message-ben");
  await ann.page.setViewportSize({ width: 1200, height: 800 });
  await ben.page.setViewportSize({ width: 390, height: 760 });
  await ben.page.emulateMedia({ colorScheme: "dark" });
  // A notice stays until it is tapped away, however busy the machine is.
  await Promise.all([ann, ben].map(({ page }) => holdTimers(page, snackLasts)));

  // Only what `join` gives is kept: Ben's handle, by which Ann later finds his chat in her list.
  const [, bensHandle] = await Promise.all([
    (async () => {
      await ann.picture("1-terms");
      await ann.tap("Accept & Continue");
      await ann.sees("You are in");
      await ann.picture("2-tour");
      // Waiting for the slide's title after each Enter keeps the next key press from coming before
      // the slide has changed.
      for (const slide of ["Save your 12 words", "Your recovery code", "Notifications"]) {
        await ann.page.keyboard.press("Enter");
        await ann.sees(slide);
      }
      // Granted before the tap, so that the browser has no question of its own to ask.
      await ann.page.context().grantPermissions(["notifications"]);
      await ann.picture("2-tour-end");
      await ann.tap("Allow notifications");
      await ann.choosePin();
    })(),
    ben.join(),
  ]);
  await Promise.all([ann.picture("4-home"), ben.picture("4-home")]);
  await Promise.all([ann, ben].map(({ page }) => page.getByText("Saved.", { exact: true }).click()));

  const invite = await ben.shareInvite();
  await ben.page.getByText("Link copied").click();
  await ann.add(invite);
  await ann.page.getByTestId("chats-list").getByText(bensHandle).click();
  await ann.write("Good morning");
  await ann.page.getByRole("img", { name: "Delivered", exact: true }).waitFor();
  await ann.picture("6-delivered");

  // The row says "Online" in place of the last message as soon as Ben knows that she is.
  const arrived = ben.page.getByTestId("chats-list").getByText(/^(Good morning|Online)$/);
  // The locator looks anew at each use, so the click further down finds the row even if its text
  // has changed between the two in the meantime.
  await arrived.waitFor();
  // `count` doesn't wait, so this has to follow the arrival: earlier, zero would prove nothing.
  expect(await ben.page.getByText("MESSAGE REQUESTS").count()).toBe(0);
  await ben.picture("6-arrived");
  await arrived.click();
  await ben.page
    .getByText(/^Good morning/)
    .last()
    .waitFor();
  await ben.write("Morning!");
  await ann.page.getByRole("img", { name: "Seen", exact: true }).waitFor();
  await ann.page
    .getByText(/^Morning!/)
    .last()
    .waitFor();
  await Promise.all([ann.picture("7-answered"), ben.picture("7-answered")]);
});
