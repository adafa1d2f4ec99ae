/*
 * Drives the menus in a real page, from the right click or the button to what the user sees
 * afterwards. The first test takes one chat through its row until it is deleted. The second stays
 * in open chats and reaches into the window where the interface would be too slow or can't set up
 * the case, such as a deletion that hangs. The steps build on one another, so their order matters.
 */
import { expect, test, vi } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { type Group, newGroup } from "#records/group.ts";
import { atHome, friendOf, holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";

// Two minutes for each test, as many steps wait for a page.
vi.setConfig({ testTimeout: 120_000 });

test("a chat is renamed, exported, blocked and deleted from its row", async () => {
  const home = await atHome({ width: 1200, height: 800 });
  const { page } = home;
  await holdTimers(page, snackLasts);
  const row = page.getByTestId(`chat-${(await friendOf(home)).chatId}`);
  // Takes the last dialog, since one sheet can open over another or follow one that is still
  // closing.
  const press = (name: string | RegExp) =>
    page.getByRole("dialog").last().getByRole("button", { name, exact: true }).click();
  // Waits until no dialog is left, so that the right click reaches the row and press can't find a
  // button of the sheet before.
  const choose = async (line: string) => {
    await expect.poll(() => page.getByRole("dialog").count()).toBe(0);
    await row.click({ button: "right" });
    await press(line);
  };
  // Opens the chat beside the list, which lets the later steps check its heading, its message
  // field and its closing.
  await row.click();

  await choose("Edit name");
  // Spaces between the letters don't get the name past the check. The dialog stays open after the
  // refusal, so the next name goes into the same field.
  await page.getByRole("textbox", { name: "Edit name" }).fill("V e l m u r a");
  await press("Save");
  await page.getByText("cannot be part of a contact name").waitFor();
  // The spaces around the name are dropped: the notice and the heading show "Beatrix".
  await page.getByRole("textbox", { name: "Edit name" }).fill(" Beatrix ");
  await press("Save");
  await page.getByText("Renamed to Beatrix").waitFor();
  await page.getByRole("heading", { name: ":Beatrix" }).waitFor();

  await choose("Export chat");
  // Starts to listen before the press, or a quick download could be missed.
  const [download] = await Promise.all([page.waitForEvent("download"), press(/^Readable transcript/)]);
  expect(download.suggestedFilename()).toMatch(/Beatrix.*\.txt$/);

  await choose("Block");
  await page.getByRole("switch", { name: "Block everything" }).click();
  // One press turns on all four switches, the one for everything included.
  await expect.poll(() => page.getByRole("switch", { checked: true }).count()).toBe(4);
  await page.keyboard.press("Escape");
  const field = page.getByRole("textbox", { name: "Message" });
  await page.getByText("You blocked this :Handle.").waitFor();
  expect(await field.count()).toBe(0);
  await page.getByRole("button", { name: "Unblock", exact: true }).click();
  await field.waitFor();

  // Cancelling first shows that the chat survives it: the row must still be there for the second
  // try.
  await choose("Delete chat");
  await press("Cancel");
  await choose("Delete chat");
  await page.getByText("This removes your local history with :Beatrix on this device.").waitFor();
  await press("Delete");
  await row.waitFor({ state: "detached" });
  await page.getByTestId("detail-placeholder").waitFor();
});

test("the banners and the menu of an open chat", async () => {
  const { friend, page } = await inChat({ width: 390, height: 800 });
  const choose = async (name: string) => {
    await page.getByRole("button", { name: "Chat menu" }).last().click();
    // The menu that was open before may still be fading.
    await page.getByRole("menuitem", { name }).last().click();
  };

  await choose("Disable Screen Shot");
  await page.getByText("Velmura on a computer can’t block them").waitFor();
  // The friend's app learns of the protection over the connection, so this has to wait for it.
  await vi.waitUntil(() => friend.app.protection.isProtectedByPeer(friend.chat.contact.accountId), 30_000);

  for (const text of ["The door code is 4711", "Bring the tent"]) friend.say(text);
  await page.getByText("Bring the tent").last().waitFor();
  // Pins both messages from within the window and passes over system notices, which would
  // otherwise count as pins.
  await inWindow(
    page,
    async ({ conversations, messagePins }, id) => {
      const chat = conversations.byId(id);
      if (chat) for (const one of chat.messages) if (!one.system) await messagePins.togglePin(chat, one);
    },
    friend.chatId,
  );
  // The banner names the latest pin and counts the others: two pins give "+1".
  await page.getByRole("button", { name: "Pinned message Bring the tent +1" }).click();
  const cards = page.getByRole("dialog").getByRole("listitem");
  await cards.waitFor();
  // The latest pin stands first.
  expect(await cards.allTextContents()).toEqual([
    expect.stringMatching(/^Bring the tent:Bea · /),
    expect.stringMatching(/^The door code is 4711:Bea · /),
  ]);
  // Here nothing asks whether a message may be copied, so none can be selected.
  await cards.getByText("The door code is 4711").selectText();
  expect(await page.evaluate(() => String(getSelection()))).toBe("");
  for (const text of ["tent", "door"])
    await cards.filter({ hasText: text }).getByRole("button", { name: "Unpin" }).click();
  await page.getByText("Nothing pinned yet.").waitFor();
  await page.keyboard.press("Escape");

  // The group has "other" as its only member, so the user is outside it and sees the banner that
  // says so.
  await inWindow(page, openSlowGroup, newGroup("1", "Choir", ["other"], [], 1, "other"));
  await page.getByText("You are no longer a member of this group.").waitFor();
  // The search comes before the clearing, because the bar with its hits has to be there to show
  // that clearing removes it as well.
  await choose("Search chat");
  await page.getByTestId("search-text-field").fill("rehearsal");
  await page.keyboard.press("Enter");
  await page.getByTestId("search-hits-bar").waitFor();
  await choose("Clear chat");
  await page.getByRole("button", { name: "Clear chat" }).click();
  for (const gone of [page.getByTestId("search-hits-bar"), page.getByText("Rehearsal at six")])
    await expect.poll(() => gone.count()).toBe(0);

  // A deletion that takes its time closes its own chat, and not the one to which the user has gone on.
  await choose("Delete conversation");
  await page.getByRole("button", { name: "Delete conversation" }).click();
  // The deletion is still held back here, and the user moves on to another chat before it ends.
  await page.getByTestId(`chat-${friend.chatId}`).click();
  await page.getByRole("heading", { name: ":Bea" }).waitFor();
  await page.evaluate("window.finishDeleting()");
  // The group is gone, and the pane still shows the friend's chat.
  expect(await inWindow(page, (app) => [app.conversations.byId("g:1"), app.home.pane?.id])).toEqual([
    undefined,
    friend.chatId,
  ]);
});

/**
 * Opens a group with one notice in it and replaces deleteConversation with a version that doesn't
 * finish until the test says so.
 */
function openSlowGroup({ conversations, navigation, outgoing }: AppState, group: Group): void {
  const choir = conversations.create(
    { id: "g:1", nickname: group.name, handle: "", online: false },
    { group },
  );
  outgoing.insertSystemNotice(choir, "Rehearsal at six");
  navigation.openChatAt("g:1");
  // Bound, because the original is called below as a plain function and would lose its this.
  const deleteConversation = conversations.deleteConversation.bind(conversations);
  conversations.deleteConversation = async (chat) => {
    // The promise's resolve function becomes a global, which lets the test end the wait from
    // outside with window.finishDeleting(). The real deletion starts at once; only its caller is
    // kept waiting.
    const letGo = new Promise((finishDeleting) => Object.assign(globalThis, { finishDeleting }));
    await Promise.all([deleteConversation(chat), letGo]);
  };
}
