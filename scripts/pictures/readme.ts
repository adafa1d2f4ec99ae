/*
 * Stages scenes in real browser windows and saves them as PNG files in the program folder's docs.
 * Each test makes its own people, lets them write, call or post through the app's own objects, and
 * waits on the page until the result can be seen. Only then does it call take, which tidies the
 * page and overwrites the old picture. A missing wait would not fail a test but leave a half-drawn
 * picture.
 */
import { statSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { atHome, friendOf, inWindow } from "#test/at-home.ts";
import { testBrowser } from "#test/browser.ts";
import { reaches, twoWindows } from "#test/calls/call-windows.ts";
import { mediaFrom } from "#test/show-media.ts";
import { gone, showIn } from "#test/window.ts";
import { granted } from "#test/zidure/communities.ts";
import { publicSideOf, toPublicSide } from "#test/zidure/zidure-window.ts";
import { harbour, photoOf, portrait } from "./drawings.ts";

// Five minutes for each test, since one test opens windows, draws pictures and waits for several
// people in turn.
vi.setConfig({ testTimeout: 300_000 });

/**
 * The square default suits the faces; scenes give their own width and height.
 */
async function photo(drawing: string, width = 400, height = 400): Promise<Uint8Array> {
  return photoOf(testBrowser(), drawing, width, height);
}

/**
 * The size check is soft: a picture that is too large is already written and fails the test, but
 * the pictures after it are still taken.
 */
async function take(page: Page, name: string): Promise<void> {
  const path = join(programFolder, `docs/${name}.png`);
  // The last click leaves the pointer over a button or a chat, which would be pictured in its
  // hover state.
  await page.mouse.move(0, 0);
  // Playwright sends the function to the page as source text, so flatten can use only what the
  // page itself has, not this module's imports or constants. What it changes stays in the page
  // after the picture.
  await page.evaluate(flatten);
  // With animations disabled, Playwright moves finite ones to their end and sets endless ones back
  // to their start, so the moment of the picture matters less.
  await page.screenshot({ path, animations: "disabled" });
  // Everybody who clones the repository gets them.
  expect.soft(statSync(path).size, name).toBeLessThan(150_000);
}

/** Runs in the page. Light themes glow in the corners, which with the dust above that would make up most of the file. */
function flatten(): void {
  // Finds only gradients set in an element's own style attribute, not those from a stylesheet.
  for (const glow of document.querySelectorAll<HTMLElement>('[style*="radial-gradient"]')) {
    glow.style.backgroundImage = "none";
    // The dust is the element right after the glow. The instanceof test also covers a glow that is
    // the last child, where the sibling is null.
    if (glow.nextElementSibling instanceof HTMLElement) glow.nextElementSibling.style.display = "none";
  }
}

test("a chat, wide and light, and narrow and dark", async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page } = home;
  const mara = await friendOf(home, "Mara");
  const jonas = await friendOf(home, "Jonas");
  const elif = await friendOf(home, "Elif");
  const faces = [
    [mara, "mara"],
    [jonas, "jonas"],
    [elif, "elif"],
  ] as const;
  // One after another, before anybody writes, so that the faces are set when the first messages
  // arrive.
  for (const [{ app }, who] of faces) await app.avatars.setMyAvatar(await photo(portrait(who)));
  // Sends as the owner of the window. The chat's id and the text travel as an argument because the
  // inner function runs in the page and can't see this test's variables.
  const answer = (text: string) =>
    inWindow(
      page,
      async ({ conversations, outgoing }, [id, text]) => {
        const chat = conversations.byId(id);
        if (chat) await outgoing.sendMessage(chat, text);
      },
      [mara.chatId, text] as const,
    );
  // Matches a part of the text, and takes the first match because Playwright refuses to wait on a
  // locator that finds several elements.
  const sees = (text: string) => page.getByTestId("message-list").getByText(text).first().waitFor();

  // These two chats are never opened in this test; they give the list more rows than the one that
  // is being read.
  elif.say("The bread is in the oven 🍞");
  jonas.say("I'll bring the map");
  await page.getByTestId(`chat-${mara.chatId}`).click();
  mara.say("You should have seen the harbour this morning");
  // Each message from Mara is awaited before the next answer is sent, otherwise the two sides
  // could appear in another order.
  await sees("You should have seen");
  await mediaFrom(mara).photo({ bytes: await photo(harbour, 800, 500) });
  await page.getByTestId("message-list").locator("img").first().waitFor();
  await answer("Oh, that light! Is that your boat?");
  mara.say("It is. She floats again, since yesterday");
  await sees("She floats again");
  await answer("Then we sail on Saturday. I'll bring Jonas and something warm to drink");
  mara.say("Eight o'clock, by the lighthouse ⛵");
  await sees("by the lighthouse");
  // The last message may count as unread for a moment, although its chat is open.
  await gone(page.locator(`[data-testid="chat-${mara.chatId}"] [data-unread="true"]`));
  await take(page, "chat");

  // The same page is made narrow and dark instead of opening a new one, so the conversation
  // needn't be staged again.
  await page.setViewportSize({ width: 390, height: 800 });
  await showIn(page, "dark");
  await sees("by the lighthouse");
  await take(page, "chat-dark");
});

test("a call", async () => {
  const { ada, bea } = await twoWindows({ width: 590, height: 800 });
  // The picture crosses into the page as a plain array of numbers, and becomes bytes again there.
  const face = [...(await photo(portrait("mara"), 800, 800))];
  await inWindow(bea.page, ({ avatars }, face) => avatars.setMyAvatar(Uint8Array.from(face)), face);
  await ada.page.getByTestId("chats-list").getByText("Bea").click();
  await ada.page.getByRole("button", { name: "Voice call" }).click();
  await bea.page.getByTestId("call-screen").getByRole("button", { name: "Accept", exact: true }).click();
  // The timer in the caller's own window shows that the call stands there too, not just that Bea
  // has accepted.
  await ada.page.getByTestId("call-screen").getByRole("timer").waitFor();
  await take(ada.page, "call");
  // Hangs up and waits for idle, so that the test doesn't end in the middle of a call.
  await ada.page.getByTestId("call-screen").getByRole("button", { name: "End call" }).click();
  await reaches(ada.page, "idle");
});

test("the public side", async () => {
  const home = await atHome({ width: 1080, height: 800 });
  const { page } = home;
  // Mara's picture is a strip of the harbour: 321 of its 500 units in height, from 110 down. It is
  // drawn at 800 by 321, the same proportions, so nothing is stretched.
  const people: { handle: string; name: string; face: string; text: string; picture?: Uint8Array }[] = [
    {
      handle: "jonas",
      name: "Jonas Berg",
      face: "compass:5",
      text: "Found a map from 1911 in the attic. Half of the paths are still there, and so is the bakery.",
    },
    {
      handle: "elif",
      name: "Elif",
      face: "bread:1",
      text: "What do you bake when it rains all day? Asking for the whole street. #bread",
    },
    {
      handle: "mara",
      name: "Mara at sea",
      face: "boat:3",
      text: "The harbour at six. Nobody there but the gulls and me. #morning",
      picture: await photo(harbour.replace("0 0 800 500", "0 110 800 321"), 800, 321),
    },
  ];
  // The posts are made one by one in the order of the list, Mara's last.
  for (const { face, handle, name, picture, text } of people) {
    const { app } = await friendOf(home, name);
    const { posting, profile, uploads } = app.zidure;
    await publicSideOf(app);
    granted(await profile.createVoice(handle, name, "", face));
    // The voice has an id only after createVoice, and both the upload and the post need it.
    const echo = profile.myVoiceId ?? "";
    const uploaded = picture && (await uploads.uploadPublicMedia(echo, picture, { asVoice: true }));
    // The upload gives an object with an id when it went well. Without a picture the list is
    // empty, and the post is text alone.
    const media = uploaded && "id" in uploaded ? [uploaded.id] : [];
    granted(await posting.postPublic(echo, text, { form: "clip", asVoice: true, media }));
  }
  await toPublicSide(page, "ada");
  await inWindow(page, ({ home }) => home.show(2));
  await page.getByText("The harbour at six").first().waitFor();
  // The text can be on the page while a loader is still turning.
  await gone(page.getByTestId("v4-loader"));
  await take(page, "zidure");
});
