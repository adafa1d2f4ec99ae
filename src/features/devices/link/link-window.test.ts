/*
 * Plays a whole link between two browser windows on one relay, from a picture of the new window's
 * code to the moved chats. The first window holds the account with a friend, a group, a stranger's
 * request and two media messages. The second starts empty and is checked after each stage: the
 * link, a live message, the transfer of the history and, at last, a clock that is far ahead. The
 * stages build on one another's state, so their order matters.
 */
import { expect, test } from "vitest";
import { atHome, friendOf, inWindow, somebody } from "#test/at-home.ts";
import { goToSettings, settingsRow } from "#test/in-settings.ts";
import { openWindowAt } from "#test/window.ts";

test("a new window joins the account by a picture of its code, and is sent all chats", {
  timeout: 300_000,
}, async () => {
  const home = await atHome();
  const { page, relay } = home;
  const friend = await friendOf(home, "Bea");
  const stranger = await somebody(relay);
  const account = await inWindow(
    page,
    async (app, bea) => {
      await app.groups.admin.createGroup("Sailors", [bea]);
      return app.relayAccountId ?? "";
    },
    friend.app.relayAccountId,
  );
  // The stranger writes by account id, and the old window waits until this counts as its one
  // request. The new window's list is later filtered by the same rule.
  await stranger.contacts.addContact("", "", account);
  const chat = stranger.conversations.byAccount(account);
  if (chat) stranger.outgoing.sendMessage(chat, "let me in");
  await inWindow(page, (app) => app.until(() => app.requests.requestIds.size === 1));

  // The picture's bytes travel into the window as a plain array of numbers, and become a
  // Uint8Array again there.
  const photo = [...(await page.screenshot({ type: "jpeg" }))];
  await inWindow(
    page,
    async (app, [chat, photo]) => {
      const conversation = app.conversations.byId(chat);
      if (!conversation) throw new Error("there is no such chat");
      await app.media.sending.sendFile(conversation, Uint8Array.from(photo), "image/jpeg", "ship.jpg");
      await app.media.sending.sendVoiceBytes(conversation, new Uint8Array(5000).fill(7));
    },
    [friend.chatId, photo] as const,
  );

  const { page: other } = await openWindowAt(relay);
  await other.getByRole("button", { name: "I already use Velmura" }).click();
  await other.getByText("Link to my other device").click();
  await other.getByTestId("link-qr").waitFor();
  const digits = await other.getByTestId("link-code").textContent();

  await goToSettings(page, "Account", "Linked devices");
  await page.getByTestId("link-device").click();
  // The wait for the file chooser has to begin before the click, or its event could pass unheard.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByRole("button", { name: "Choose a picture" }).click(),
  ]);
  // The picture is the whole window, so the code has to be found among everything else on the
  // screen.
  await chooser.setFiles({ name: "code.png", mimeType: "image/png", buffer: await other.screenshot() });
  expect(await page.getByTestId("confirm-code").textContent()).toBe(digits);
  await page.getByText("Your 12 words are not sent").waitFor();
  await page.getByRole("button", { name: "The digits match — continue" }).click();
  await page.getByText("Sent securely").waitFor();
  // Whoever has taken over a device would be seen by this.
  await page.getByRole("button", { name: "It was me" }).click();

  await inWindow(other, (app) =>
    app.until(() => app.groups.all.length === 1 && app.conversations.all.length > 2),
  );
  await inWindow(other, async ({ accountPin, onboarding }) => {
    accountPin.deferPinSetup();
    await onboarding.markTourSeen();
  });
  await other.getByTestId("chats-list").getByText("Bea").waitFor();
  // The stranger's words may come again, for this device too. They are as much a stranger here.
  const seen = await inWindow(other, ({ conversations, contacts, requests }) =>
    conversations.all.flatMap(({ contact }) =>
      requests.isRequest(contact.accountId) ? [] : contacts.contactDisplay(contact),
    ),
  );
  // The first check ignores order and further entries, and the length then allows exactly one
  // conversation beyond the two that are named.
  expect(seen).toEqual(expect.arrayContaining([":Bea", "::Sailors"]));
  expect(seen).toHaveLength(3);
  friend.say("for both of them");
  for (const window of [page, other])
    await inWindow(window, (app) =>
      app.until(() =>
        app.conversations.all.some(({ messages }) => messages.at(-1)?.text === "for both of them"),
      ),
    );

  await page.getByRole("button", { name: "Back", exact: true }).click();
  await page.getByRole("button", { name: "Back", exact: true }).click();
  await settingsRow(page, "Back-Up & Storage").click();
  await settingsRow(page, "Send my chats to my new device").click();
  await settingsRow(page, "Linux PC (linked)").click();
  const sheet = other.getByTestId("desktop-sheet");
  await sheet.getByRole("button", { name: "Accept" }).waitFor();
  await sheet.getByRole("button", { name: "Accept" }).click();
  await other.getByText(/^Done — \d+ messages are on this device now/).waitFor();
  // The words never travel, so the new device isn't like the old one yet.
  await page.getByText("Done — your chats are on your new device.").waitFor();
  await page.getByRole("button", { name: "Show my 12 words" }).waitFor();
  await other.getByRole("button", { name: "Type my 12 words" }).waitFor();
  for (const [name, window] of Object.entries({ old: page, fresh: other }))
    await window.screenshot({ path: `test-results/link-done-${name}.png` });
  // Reads the sealed files behind the messages, since a message could arrive without its file. A
  // file that can't be read gives undefined, which matches neither entry below: the picture's size
  // varies, but the voice message has to have the 5000 bytes that were sent.
  const sizes = await inWindow(
    other,
    async ({ conversations, messageStore, storage }, account) => {
      const chat = conversations.byAccount(account)?.contact.id ?? "";
      const sent = (await messageStore.loadAllMessages(chat)).filter(({ mediaPath }) => mediaPath);
      const files = sent.map(({ mediaKey = "", mediaPath = "" }) => storage.readSealed(mediaPath, mediaKey));
      return (await Promise.all(files)).map((bytes) => bytes?.length);
    },
    friend.app.relayAccountId ?? "",
  );
  expect(sizes).toEqual([expect.any(Number), 5000]);

  await other.getByRole("button", { name: "Done" }).click();
  // The device with the words is never opened again. Friends are about to lose this one.
  await inWindow(other, async (app) => {
    // The real clock is kept and shifted by 55 days, which is 4,752,000,000 ms, so time still runs
    // on. The refresh then makes the app look at its devices at that later time.
    const { now } = Date;
    Date.now = () => now() + 55 * 86_400_000;
    await app.devices.refreshDevices();
  });
  await other
    .getByRole("status")
    .getByText(/within \d days, or type them here/)
    .waitFor();
});
