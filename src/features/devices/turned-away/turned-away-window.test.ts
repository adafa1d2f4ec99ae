/*
 * Plays one long story in a real window: a device is removed, joins again with its PIN, is turned
 * away once more and returns when a message is sent. Each part starts from the state that the one
 * before has left, so the order matters.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { comes } from "#test/window.ts";

test("on a removed device the chats say why nothing comes, and the PIN brings it back", {
  timeout: 120_000,
}, async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page, relay } = home;
  const friend = await friendOf(home);
  friend.say("Hello there");
  await page.getByText("Hello there").first().click();
  const [account = "", id = ""] = await inWindow(page, async ({ accountPin, devices, relayAccountId }) => {
    await accountPin.setVelmuraPin("314159");
    return [relayAccountId, devices.deviceId];
  });
  const device = relay.devices.find(account, id);
  if (device) relay.devices.remove(device, "device_removed");

  await expect.poll(() => page.getByText("This device was removed from your account").count()).toBe(2);
  const join = page.getByRole("button", { name: "Join again" });
  // The first attempt is cancelled, to show that the button still works afterwards.
  await join.click();
  await page.getByRole("button", { name: "Cancel" }).click();
  await join.click();
  // The keyboard types into whatever has the focus, so the PIN field must have it before the
  // digits are sent.
  await page.getByTestId("pin-field").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("314159");
  await join.waitFor({ state: "detached" });
  await comes(page, () => window.velmura?.app.connection.channelJoined);
  friend.say("Good to have you back");
  await page.getByText("Good to have you back").waitFor();

  // The same device comes in elsewhere, until somebody writes here again.
  relay.online.device(account, id)?.turnAway("in_use_elsewhere");
  const elsewhere = page.getByTestId("in_use_elsewhere");
  await elsewhere.waitFor();
  await page.getByPlaceholder("Message").fill("Glad to be back");
  await page.keyboard.press("Enter");
  await elsewhere.waitFor({ state: "detached" });
  // The card's going isn't enough: the message must also reach the friend.
  await expect.poll(() => friend.chat.messages.at(-1)?.text, { timeout: 20_000 }).toBe("Glad to be back");
});
