/*
 * Takes one group through its whole life in a real browser window, once narrow and once wide:
 * created, written in, pinned, renamed, staffed, taken over and left. The user acts through the
 * page, while Bea, Cem and Dan are apps without a window whose state the test reads or drives
 * directly. The steps build on each other, so names, members and the epoch expected late in the
 * test follow from everything before. Between steps `look` takes pictures and checks
 * accessibility.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import type { AppState } from "#app/app-state.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { hours } from "#test/clock.ts";
import { heard } from "#test/history.ts";
import { png } from "#test/pictures.ts";
import { gone, showIn } from "#test/window.ts";

vi.setConfig({ testTimeout: 180_000 });

const patiently = { timeout: 30_000 };
/**
 * Finds the first conversation that has a group, which suffices because the test makes a single
 * one. It is looked up anew at each use, as a friend's app has no such chat until the group
 * arrives.
 */
const chatAt = ({ conversations }: AppState) => conversations.all.find(({ group }) => group);

/**
 * Sheets and dialogs stack, and the last one in the document is taken for the topmost. Without
 * `last()`, a button name that also occurs in a sheet beneath would match twice and the click
 * would fail.
 */
function press(page: Page, name: string | RegExp): Promise<void> {
  return page.getByRole("dialog").last().getByRole("button", { name, exact: true }).click();
}

/**
 * Leaves the page in the light scheme, so the accessibility check that follows sees light colours.
 */
async function look(page: Page, name: string): Promise<void> {
  for (const colorScheme of ["dark", "light"] as const) {
    await showIn(page, colorScheme);
    await page.screenshot({
      animations: "disabled",
      path: `test-results/group-${name}-${page.viewportSize()?.width}-${colorScheme}.png`,
    });
  }
  // What a closing menu has covered comes back a frame later.
  const faults = () => accessibilityFaults(page, "html", { rules: { region: { enabled: false } } });
  // Polled instead of checked once, since faults may be found while a closing menu still covers
  // part of the page.
  await expect.poll(faults, patiently).toEqual([]);
}

test.for([360, 1280])("a group is made, run and left in a window of %i", async (width) => {
  const home = await atHome({ width, height: 760 });
  const { page } = home;
  // Colours are checked, and a theme that is fading in has others.
  await page.emulateMedia({ reducedMotion: "reduce" });
  const bea = await friendOf(home, "Bea");
  const cem = await friendOf(home, "Cem");
  const dan = await friendOf(home, "Dan");
  const options = ({ app }: typeof bea) =>
    page.getByTestId(`group-member-menu-${app.relayAccountId}`).click();
  // Waits until the menu has gone, because one that is still closing could catch the next click.
  const choose = async (item: string) => {
    await page.getByRole("button", { name: "Message menu" }).click();
    await page.getByTestId("message-menu").getByRole("button", { name: item, exact: true }).click();
    await gone(page.getByTestId("message-menu"));
  };

  await page.getByRole("button", { name: "New chat" }).click();
  await press(page, /^Create ::New group/);
  const create = page.getByRole("button", { name: "Create group" });
  await page.getByRole("textbox", { name: "Group name" }).fill("Velmura fans");
  // The name is filled in but nobody is ticked yet, so the button must still be disabled.
  expect(await create.isDisabled()).toBe(true);
  // A screen reader's arrows lead to the beginning of each row, and Space ticks only what stands there.
  const people = page.getByRole("list", { name: "Contacts" });
  expect(await people.ariaSnapshot()).toMatch(/^- list "Contacts":\s+- listitem:\s+- checkbox/);
  await page.getByRole("checkbox", { name: ":Bea" }).click();
  // Blanks and capitals in the search must not matter: " EM " still finds Cem.
  await page.getByRole("searchbox", { name: "Search :Handles" }).fill(" EM ");
  await page.getByRole("checkbox", { name: ":Cem" }).press("Space");
  await page.getByRole("searchbox", { name: "Search :Handles" }).fill("");
  await create.click();
  // The name is refused after the click and not while typing. The two ticks survive the refusal,
  // as the next line shows.
  await page.getByText("cannot be part of a group name").waitFor();
  await page.getByText("2 selected · up to 63 members").waitFor();
  await look(page, "create");
  // The blanks around the name are dropped, as "Sailors · 2 members besides you" shows further
  // down.
  await page.getByRole("textbox", { name: "Group name" }).fill(" Sailors ");
  await create.click();

  await page.getByRole("textbox", { name: "Message" }).fill("Ahoy");
  await page.keyboard.press("Enter");
  await expect.poll(() => chatAt(cem.app)?.messages.map(({ text }) => text), patiently).toContain("Ahoy");
  const typing = page.getByTestId("chat-header").getByText(/ is typing…$/);
  // Typing is signalled again on every try, since one signal could have faded before the page was
  // looked at.
  await vi.waitUntil(
    () => {
      cem.app.typing.keepTyping(chatAt(cem.app) ?? cem.chat);
      return typing.isVisible();
    },
    { ...patiently, interval: 500 },
  );
  await choose("Pin for everyone");
  await expect.poll(() => chatAt(cem.app)?.group?.pins, patiently).toHaveLength(1);
  await look(page, "pinned");
  await choose("Message info");
  await page.getByText("Sailors · 2 members besides you").waitFor();
  await page.keyboard.press("Escape");

  await page.getByTestId("chat-header-name").click();
  await page.getByTestId("group-sole-admin-hint").waitFor();
  await press(page, "Rename group");
  await page.getByRole("textbox", { name: "Rename group" }).fill("Pirates");
  await press(page, "Save");
  await page.getByText("Renamed to ::Pirates").waitFor();
  await press(page, "Add a group description");
  await page.getByRole("textbox", { name: "Group description" }).fill("All at sea");
  await press(page, "Save");
  await page.getByRole("switch", { name: "No explicit media" }).click();
  await press(page, "Group photo");
  // The wait for the file chooser starts before the click that opens it. The other way round, the
  // event could pass unheard.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByTestId("pick-from-device").click(),
  ]);
  await chooser.setFiles({ name: "flag.png", mimeType: "image/png", buffer: Buffer.from(png(90, 60)) });
  await press(page, "Use photo");
  await page.getByTestId("group-info-scroll").locator("img").waitFor();
  await press(page, "Add");
  await page.getByRole("checkbox", { name: ":Dan" }).click();
  await look(page, "add");
  await press(page, "Add to group");
  await page.getByText("Added 1 member").waitFor();
  await options(cem);
  await press(page, "Remove from group");
  await options(bea);
  await look(page, "member");
  await press(page, "Make admin");
  await page.getByTestId("group-sole-admin-hint").waitFor({ state: "detached" });
  await look(page, "admin");
  // Epoch 9 fits one step for each change: creation, pin, rename, description, media rule, photo,
  // Dan added, Cem removed, Bea promoted. Dan joined at the seventh and must still end up with the
  // name and the description set before.
  await expect
    .poll(() => chatAt(dan.app)?.group, patiently)
    .toMatchObject({
      name: "Pirates",
      description: "All at sea",
      flags: 2,
      epoch: 9,
      avatarPath: expect.any(String),
    });

  // The open sheet follows what another admin does.
  await expect.poll(() => chatAt(bea.app)?.group?.epoch, patiently).toBe(9);
  // Bea must hold epoch 9, and with it her own promotion, before she demotes the user.
  const user = await inWindow(page, ({ relayAccountId = "" }) => relayAccountId);
  await bea.app.groups.admin.groupDemote(chatAt(bea.app) ?? bea.chat, user);
  // The switches go, but the media rule is on and so stays visible as a locked row. Its words are
  // those for a device without the safety model.
  await expect.poll(() => page.getByRole("switch").count(), patiently).toBe(0);
  await page.getByText("Not available yet: the safety model isn't ready on this device").waitFor();
  // With a message from long ago, the chat is old enough to tell that the admin is silent.
  await inWindow(
    page,
    async (app, old) => {
      // This runs inside the window and writes to the store directly. The map and the sets are
      // made here, and `app.changed` is needed afterwards so that the open sheet counts the silent
      // days again.
      const chat = app.conversations.all.find(({ group }) => group);
      if (chat)
        await app.messageStore.insertMessage(chat.contact.id, {
          ...old,
          reactionsBy: new Map(),
          deliveredBy: new Set(),
          readBy: new Set(),
        });
      app.changed(chat);
    },
    heard("long ago", Date.now() - hours(31.5 * 24)),
  );
  // The message is 31.5 days old and the count is of whole days, hence 31. The spare half day
  // keeps the time the test takes from tipping it to 32.
  await page.getByText("The admin has not written here for 31 days.").waitFor();
  await look(page, "demoted");
  await press(page, "Take over as admin");
  await page.getByRole("switch", { name: "No explicit media" }).waitFor();
  await press(page, "Leave group");
  await press(page, "Leave");
  await page.getByText("You left ::Pirates").waitFor();
  await page.getByTestId("group-info-scroll").waitFor({ state: "detached" });
  await page.getByText("You are no longer a member of this group.").waitFor();
  await look(page, "left");
  // Leaving must reach the others too: Dan's copy of the group no longer lists the user.
  await expect.poll(() => chatAt(dan.app)?.group?.members, patiently).not.toContain(user);
});
