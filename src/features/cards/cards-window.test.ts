/*
 * Drives the chat window in a browser page and compares what it shows with the texts that arrive
 * at the other side. The first test goes through payment requests and contact cards with one
 * friend, the second through a poll and the location sheet in a group. Both are long journeys in
 * which a step builds on what the steps before it left in the chat, so their order matters. What
 * the friend has is polled for, because a message arrives some time after the press that sent it.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, inChat, inWindow, somebody } from "#test/at-home.ts";
import { readQr } from "#test/qr.ts";
import { gone, pressSingly } from "#test/window.ts";

/**
 * A whole test gets three minutes, since one patient poll may already take up to a minute of it.
 */
const slow = { timeout: 180_000 };
const patient = { timeout: 60_000 };

test("money is asked for and marked as paid, and a contact card leads to its person", slow, async () => {
  const home = await atHome();
  const { page } = home;
  // The browser's language has no setter, so it is redefined on the object itself. The void keeps
  // evaluate from trying to hand the navigator back as a result.
  await page.evaluate(() => void Object.defineProperty(navigator, "language", { value: "en-IN" }));
  const [bea, stranger] = await Promise.all([friendOf(home), somebody(home.relay)]);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  // A function and not a list, so that each poll reads the texts as they are by then, including
  // cards rewritten in place.
  const atBea = () => bea.chat.messages.map(({ text }) => text);
  await page.getByTestId(`chat-${bea.chatId}`).click();

  await button("Payment").click();
  // The ID lacks its last letter on purpose. The loop below goes on by Enter and typing alone:
  // "rent" ends up as the note and "k" turns me@ban into me@bank, as the message expected further
  // down shows. The amount 0.004 would be 0.00 with two decimals, so the form has to refuse it.
  await field("Your UPI ID (name@bank)").fill("me@ban");
  await field("Amount").fill("0.004");
  for (const text of ["rent", "k", ""]) {
    await page.keyboard.press("Enter");
    await page.keyboard.type(text);
  }
  await page.getByText("Enter a valid amount and UPI ID").waitFor();
  await field("Amount").fill("150");
  for (let count = 1; count <= 3; count++) await pressSingly(page, "Enter");
  // The card is compared as one string, so the order of its keys counts too. The 150 that was
  // typed travels as "150.00".
  await expect.poll(atBea, patient).toContain('{"vpa":"me@bank","am":"150.00","note":"rent","paid":false}');
  await gone(field("Amount"));

  await bea.app.cards.payments.sendPayRequest(bea.chat, "rent & food", "bea@bank", 150);
  await button("Pay").click();
  const scan = async () => readQr(page, await page.getByRole("img", { name: "QR code" }).screenshot());
  // The note has spaces and an ampersand, which would otherwise cut the link's query short: "rent
  // & food" becomes rent%20%26%20food, and the @ becomes %40. The scan is polled because the
  // picture may not be drawn yet.
  await expect.poll(scan, patient).toBe("upi://pay?pa=bea%40bank&am=150.00&cu=INR&tn=rent%20%26%20food");
  await page.keyboard.press("Escape");
  await button("Mark as paid").click();
  await page.getByText("Paid", { exact: true }).waitFor();
  // The request was written by Bea, so this shows that marking it here changes the copy in her own
  // chat as well.
  await expect.poll(atBea, patient).toContainEqual(expect.stringContaining('"paid":true'));

  const account = stranger.relayAccountId ?? "";
  await bea.app.cards.sendContactShare(bea.chat, account, "Velmura Support");
  const isOpen = () =>
    inWindow(
      page,
      (app, id) => app.navigation.openChatId === app.conversations.byAccount(id)?.contact.id,
      account,
    );
  await button("Connect").click();
  await page.getByText("Added — say hello to connect.").waitFor();
  await expect.poll(isOpen, patient).toBe(true);
  // Back in Bea's chat the same card now offers "Open chat" where it said "Connect", because the
  // account has a conversation.
  await page.goBack();
  await button("Open chat").waitFor();
  // No name that others give somebody hides what they call themselves.
  await inWindow(page, ({ handles }, id) => handles.learnHandle(id, "cleo"), account);
  await button(":Handle").click();
  await page.getByRole("checkbox", { name: ":cleo" }).press("Space");
  // The search hides the ticked person, yet the button below still counts one: what is chosen
  // doesn't depend on what the search shows.
  await page.getByRole("searchbox", { name: "Search :Handles" }).fill("nobody");
  await gone(page.getByRole("checkbox", { name: ":cleo" }));
  await button("Share 1 :Handle").click();
  // Two texts with this account are expected at Bea: the card she sent herself and the one that
  // was just shared back. Both show "Open chat" in the window, hence the first() below.
  const cardsAtBea = () => atBea().filter((text) => text.includes(account)).length;
  await expect.poll(cardsAtBea, patient).toBe(2);
  await button("Open chat").first().click();
  await expect.poll(isOpen, patient).toBe(true);
});

test("a group is asked and told a location, and a refused position sends nothing", slow, async () => {
  const { friend, page } = await inChat();
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  const chatId = await inWindow(
    page,
    async ({ groups }, bea) => (await groups.admin.createGroup("Sailors", [bea]))?.contact.id ?? "",
    friend.app.relayAccountId ?? "",
  );
  // System lines are dropped, so that just the cards count. While Bea doesn't have the group yet
  // this gives undefined, and the poll tries again.
  const atBea = () =>
    friend.app.conversations.byId(chatId)?.messages.flatMap(({ system, text }) => (system ? [] : text));
  await page.getByTestId(`chat-${chatId}`).click();

  await button("Poll").click();
  await page.getByRole("textbox", { name: "Question" }).fill("When?");
  await page.getByRole("textbox", { name: "Option 1" }).fill("Saturday");
  await button("Create").click();
  await page.getByText("A poll needs at least two options.").waitFor();
  // Option 2 stays blank from here on, and the poll that arrives holds Saturday and Sunday alone.
  await button("Add option").click();
  await page.getByRole("textbox", { name: "Option 3" }).fill("Sunday");
  await pressSingly(page, "Enter");
  // Enter in the last filled option opens a fourth one and moves the focus there. Without this
  // wait the next Enter could still hit option 3.
  await page.getByRole("textbox", { name: "Option 4" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Enter");
  // A double click has to leave one vote standing, not give it and take it back. In the text at
  // Bea the vote is 1, the index of Sunday.
  await button("Sunday").dblclick();
  await button("1 vote · View votes").click();
  await page.getByTestId("poll-voters").getByText("You", { exact: true }).waitFor();
  await page.keyboard.press("Escape");

  // Permissions that aren't listed are refused, so an empty list makes the browser deny the
  // position.
  await page.context().grantPermissions([]);
  await button("Location").click();
  await page.getByText("Location permission is needed to share your location").waitFor();
  await page.context().setGeolocation({ latitude: 12.5, longitude: 77 });
  await page.context().grantPermissions(["geolocation"]);
  // A computer that never says where it is.
  await page.evaluate(() => Object.assign(navigator.geolocation, { getCurrentPosition() {} }));
  await button("Location").press("Enter");
  await page.getByText("Current location").click();
  await page.getByLabel("Please wait").waitFor();
  // Escape gives up the wait for a position that never comes, and nothing may be sent for it.
  await page.keyboard.press("Escape");
  await gone(page.getByLabel("Please wait"));
  // The silent function was an own property that hid the browser's. Deleting it brings the real
  // one back, with the position set above.
  await page.evaluate(() => Reflect.deleteProperty(navigator.geolocation, "getCurrentPosition"));
  await button("Location").press("Enter");
  await button("Live · 5 minutes").click();
  // A share that is stopped before it has left never leaves.
  await expect.poll(atBea, patient).toHaveLength(2);
  await button("Stop sharing").click();
  await page.getByText("Live location ended").waitFor();
  await expect
    .poll(atBea, patient)
    .toEqual([
      expect.stringMatching(/"o":\["Saturday","Sunday"\],"v":\{"[\w-]+":1\}/),
      "12.500000,77.000000,live,1",
    ]);
});
