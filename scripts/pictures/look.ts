/*
 * Runs as tests, but expects nothing of the pictures: a test fails only when a step on the way to
 * a screen does. Each test brings real windows into a state and hands a list of scenes to one
 * shared loop, which goes through the window sizes, opens each scene and saves it in light and
 * dark. Scenes share one page and run in order, so some start from what the scene before them left
 * open.
 */
import { join } from "node:path";
import type { Page } from "playwright-core";
import { test, vi } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { atHome, type Friend, friendOf, inWindow } from "#test/at-home.ts";
import { twoWindows } from "#test/calls/call-windows.ts";
import { goToSettings } from "#test/in-settings.ts";
import { mediaFrom } from "#test/show-media.ts";
import { openWindow, showIn } from "#test/window.ts";
import { publicSideOf, toPublicSide } from "#test/zidure/zidure-window.ts";

// Fills test-results/look with the main screens, for whoever has changed what many of them share.

vi.setConfig({ testTimeout: 600_000 });

/**
 * The width alone tells the sizes apart in the file names, so two sizes of the same width would
 * overwrite each other's pictures.
 */
const sizes = [
  { width: 390, height: 844 },
  { width: 900, height: 700 },
  { width: 1440, height: 900 },
];

interface Scene {
  name: string;
  /**
   * Runs anew for each size, so it has to work from whatever the last scene of the previous round
   * left. Without it, the page is taken as it stands.
   */
  open?: () => Promise<unknown>;
  /** Also where the browser's letters are twice as large. */
  large?: boolean;
}

/**
 * A scene gives six pictures, three sizes in two schemes, and twelve if it is also taken large.
 */
async function look(page: Page, scenes: Scene[]): Promise<void> {
  for (const size of sizes)
    for (const { large, name, open } of scenes) {
      await page.setViewportSize(size);
      await open?.();
      await take(page, `${name}-${size.width}`);
      if (!large) continue;
      await setLetters(page, 32);
      await take(page, `${name}-${size.width}-large`);
      // Back to the usual 16 pixels, or all scenes after this one would be large too.
      await setLetters(page, 16);
    }
}

async function take(page: Page, name: string): Promise<void> {
  // Otherwise what lies below the pointer would look chosen.
  await page.mouse.move(0, 0);
  for (const scheme of ["light", "dark"] as const) {
    await showIn(page, scheme);
    // Pictures are decoded and lists measured after they are there.
    await page.waitForTimeout(500);
    // The chat at the smallest size, for example, ends up as chat-390-light.png,
    // chat-390-dark.png, chat-390-large-light.png and chat-390-large-dark.png.
    const path = join(programFolder, `test-results/look/${name}-${scheme}.png`);
    await page.screenshot({ path, animations: "disabled" });
  }
}

/** As people choose it in their browser. */
async function setLetters(page: Page, standard: number): Promise<void> {
  // The browser's own setting is reached only through the DevTools protocol, so this needs
  // Chromium. It changes sizes that derive from the browser's default, such as rem, and leaves
  // those fixed in pixels alone.
  const browser = await page.context().newCDPSession(page);
  await browser.send("Page.setFontSizes", { fontSizes: { standard } });
}

/** Everything but a poll, which only groups have. */
async function sayAll(friend: Friend, other: Friend): Promise<void> {
  // One thing is sent after the other, so that the chat has them in this order. The text comes
  // last because the menu scene later looks for its first words.
  const { app, chat } = friend;
  const sent = mediaFrom(friend);
  await sent.photo({ caption: "The lake, this morning" });
  await sent.video();
  await app.media.sending.sendFile(chat, new Uint8Array(90_000), "application/pdf", "Timetable.pdf");
  await app.cards.sendContactShare(chat, other.app.relayAccountId ?? "", "Jonas");
  await app.cards.payments.sendPayRequest(chat, "Tickets", "mara@bank", 150);
  await app.cards.locations.sendLocation(chat, undefined, { lat: 47.37, lon: 8.54 });
  await sent.voice();
  friend.say("Are you there? The train leaves at eight, and I have both tickets.");
}

test("the terms", async () => {
  const { page } = await openWindow();
  await look(page, [{ name: "terms" }]);
});

test("chats, settings and the public side", async () => {
  const home = await atHome();
  const { page } = home;
  const mara = await friendOf(home, "Mara");
  const jonas = await friendOf(home, "Jonas");
  await sayAll(mara, jonas);
  jonas.say("I'll bring the map");
  // The group's id is handed back because the scenes find the group by it.
  const gid = await inWindow(
    page,
    async ({ cards, groups, outgoing }, members) => {
      const chat = await groups.admin.createGroup("Sailors", members);
      if (!chat) throw new Error("no group");
      await outgoing.sendMessage(chat, "Who comes along on Saturday?");
      await cards.polls.createGroupPoll(chat, "When do we leave?", ["At eight", "After lunch"]);
      return chat.contact.id;
    },
    [mara, jonas].map(({ app }) => app.relayAccountId ?? ""),
  );
  await publicSideOf(mara.app, "mara");
  const { posting, profile } = mara.app.zidure;
  for (const text of [
    "What do you bake when it rains all day? #bread",
    "The harbour at six. Nobody there but me.",
  ])
    await posting.postPublic(profile.myVoiceId ?? "", text, { form: "clip", asVoice: true });
  await toPublicSide(page, "ada");

  // Brings the window to a known state from any scene: pages and pane are closed first, then the
  // tab is chosen, and a chat is opened only if the id finds one. So show("", 2) leaves the third
  // tab without a chat.
  const show = (chat = "", tab = 0) =>
    inWindow(
      page,
      ({ conversations, home, pages }, [id, tab]) => {
        pages.closeAll();
        home.closePane();
        home.show(tab as typeof home.tab);
        const chat = conversations.byId(id);
        if (chat) home.openPane(chat);
      },
      [chat, tab] as const,
    );
  const list = page.getByTestId("message-list");
  // A locator searches only when it is used, so this can be made before any chat is open.
  const said = list.getByText("Are you there?").last();
  // The order matters: the menu needs the chat opened just before it, and the form needs the
  // group. These ten scenes make 66 pictures, nine times six and twelve for the chat, so the half
  // seconds of waiting alone take 33 seconds.
  await look(page, [
    { name: "home", open: () => show() },
    { name: "chat", open: () => show(mara.chatId), large: true },
    { name: "menu", open: () => said.click({ button: "right" }) },
    {
      name: "chat-above",
      async open() {
        await show(mara.chatId);
        // The wheel scrolls what lies below the pointer, so the pointer has to be over the list
        // first. Negative means upwards, towards older messages.
        await list.hover();
        await page.mouse.wheel(0, -5000);
      },
    },
    { name: "group", open: () => show(gid) },
    { name: "form", open: () => page.getByRole("button", { name: "Poll", exact: true }).click() },
    {
      name: "group-sheet",
      async open() {
        await show(gid);
        await page.getByTestId("chat-header-name").click();
      },
    },
    {
      name: "settings",
      async open() {
        await show();
        await goToSettings(page);
      },
    },
    {
      name: "settings-page",
      async open() {
        await show();
        await goToSettings(page, "Experience");
      },
    },
    { name: "zidure", open: () => show("", 2) },
  ]);
});

test("a call", async () => {
  const { ada, bea } = await twoWindows();
  await ada.page.getByTestId("chats-list").getByText("Bea").click();
  await ada.page.getByRole("button", { name: "Voice call" }).click();
  await bea.page.getByTestId("call-screen").getByRole("button", { name: "Accept", exact: true }).click();
  // The timer is waited for on the caller's side, so that the pictures show the call after it was
  // accepted and not while it rings. The scene has no step to open it, so the call has to last
  // through all twelve pictures.
  await ada.page.getByTestId("call-screen").getByRole("timer").waitFor();
  await look(ada.page, [{ name: "call", large: true }]);
});
