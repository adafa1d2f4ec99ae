/*
 * Measures three things about Flashes: posting a photo against writing to each contact, typing in
 * the search under a full strip against an empty one, and how much the page's process grows over a
 * hundred photos. Posting needs only phones in this process, while the other two share one browser
 * window. That window is filled by functions that run inside the page, so they reach the app
 * through window.velmura and get what they need as arguments. The list and the strip are emptied
 * before the photos, so that these alone account for the growth.
 */
import type { Browser } from "playwright-core";
import type { Program } from "#app/program.ts";
import type { StoryItem } from "#features/flashes/story-item.ts";
import { Velmura } from "#test/velmura.ts";
import { growthDuring, pagesOf, timed } from "../history/transfers.ts";
import { timeKeys } from "../keys.ts";
import { chatWith, newPhone } from "../phone.ts";
import { median, report } from "../report.ts";
import { newcomerWindow } from "../window/newcomer-window.ts";

const contacts = 200;
const authors = 500;
const photos = 100;
/**
 * Apart from case, eleven of the names Friend 0 to Friend 499 begin like this: Friend 12, and
 * Friend 120 to Friend 129.
 */
const typed = "friend 12";

/** Posting, the strip above the chats, and the viewer. */
export async function benchFlashes(relay: string, browser: Browser): Promise<void> {
  await benchPosting(relay);
  const velmura = await Velmura.start(relay, browser);
  const page = await newcomerWindow(velmura);

  const field = page.getByRole("searchbox", { name: "Search anything" });
  await field.click();
  await page.evaluate(fillList, authors);
  const keys: Record<"many" | "none", number[]> = { many: [], none: [] };
  for (let round = 0; round < 5; round++) {
    // Both scenes take turns within a round, so that a machine getting slower or faster affects
    // them alike.
    for (const scene of ["many", "none"] as const) {
      await page.evaluate(fillStrip, scene === "many" ? authors : 0);
      // Gives the strip time to be drawn, which would otherwise slow the first keys.
      await page.waitForTimeout(1000);
      const timing = await page.evaluateHandle(timeKeys);
      await page.keyboard.type(typed, { delay: 80 });
      // Nine presses for nine characters, which leaves the field empty for the next scene.
      for (const _ of typed) await page.keyboard.press("Backspace", { delay: 80 });
      keys[scene].push(...(await timing.evaluate((end) => end())));
    }
  }
  // At most 1.2 times is fine.
  const many = median(keys.many);
  const none = median(keys.none);
  report("a key in the search", [`under ${authors} authors`, many], ["under none", none]);

  await page.evaluate(fillStrip, 0);
  await page.evaluate(fillList, 0);
  await page.evaluate(postPhotos, photos);
  await page.getByTestId("header-menu").first().click();
  await page.getByTestId("header-menu-my-flashes").click();
  const shown = page.getByTestId("story-photo");
  await shown.waitFor();
  const [grown] = await growthDuring(async () => {
    // The first photo is in view already, so 99 presses reach the hundredth.
    for (let seen = 1; seen < photos; seen++) {
      const last = await shown.getAttribute("src");
      await page.keyboard.press("ArrowRight");
      await page.waitForFunction(isNext, last);
    }
  }, [await pagesOf(browser)]);
  // Nearly all of it is the browser's cache of decoded pictures, which it empties when memory is short.
  console.log(`watching ${photos} photos: the page grows by ${grown} MB`);
  await velmura.stop();
}

/** A photo posted to 200 contacts, against a text written to each. At most 1.3 times is fine. */
async function benchPosting(relay: string): Promise<void> {
  const ann = await newPhone(relay);
  // One iterator, not an array: the six loops of meet draw from it together, so each of the 200
  // turns is taken once, by whichever loop is free.
  const people = Array.from({ length: contacts }).values();
  const meet = async () => {
    for (const _ of people) {
      const { app, stop } = await newPhone(relay);
      await chatWith(ann.app, app);
      await stop();
    }
  };
  await Promise.all(Array.from({ length: 6 }, meet));
  const { conversations, flashes, gate, outbox, outgoing } = ann.app;
  // Only chats whose contact the gate admits are written to, and the report gives their number
  // instead of assuming 200.
  const chats = conversations.all.filter(({ contact }) => gate.admits(contact.accountId ?? ""));
  const write = () =>
    timed(async () => {
      for (const chat of chats) await outgoing.sendMessage(chat, "See you at eight?");
      // Within the timing, so that the figure isn't just for putting texts in the outbox.
      await outbox.flushOutbox();
    });
  const post = () =>
    timed(async () => {
      const problem = await flashes.posting.postImageStory(new Uint8Array(400_000));
      if (problem) throw new Error(problem);
    });
  // A first round that isn't counted, so that what happens only once stays out of the medians.
  await write();
  const [posted, written]: [number[], number[]] = [[], []];
  for (let round = 0; round < 5; round++) {
    posted.push(await post());
    written.push(await write());
  }
  report(
    `to ${chats.length} contacts`,
    ["a photo posted", median(posted)],
    ["a text written", median(written)],
  );
  await ann.stop();
}

/** Runs in the page. */
function fillList(count: number): void {
  const { app } = window.velmura as Program;
  const [like] = app.conversations.all;
  if (!like) throw new Error("there is no chat to go by");
  const chats = Array.from({ length: count }, (_, n) => ({
    ...like,
    contact: { id: `c${n}`, nickname: `Friend ${n}`, handle: "", online: false, accountId: `a${n}` },
  }));
  // The first chat stays first and serves as the model again next time. A second call therefore
  // replaces the made-up chats, and a count of 0 leaves just that one.
  app.conversations.replaceAll([like, ...chats]);
  app.changed();
}

/** Runs in the page. */
async function fillStrip(count: number): Promise<void> {
  const { flashes } = (window.velmura as Program).app;
  // Clears what an earlier call brought, so the same ids can come again. The user's own Flashes
  // stay.
  await flashes.list.drop(({ mine }: StoryItem) => !mine);
  // The authors a0, a1 and so on are the account ids that fillList gave its chats, so the list has
  // to be filled first.
  for (let n = 0; n < count; n++)
    await flashes.responses.handleIncomingStory(`a${n}`, { id: `s${n}`, kind: "text", text: "Hello" });
}

/** Runs in the page. Each is a grainy JPEG of its own. */
async function postPhotos(count: number): Promise<void> {
  const { flashes } = (window.velmura as Program).app;
  const canvas = new OffscreenCanvas(1600, 1200);
  const pen = canvas.getContext("2d");
  const pixels = new ImageData(1600, 1200);
  // Every fourth byte is the opacity. The others rise from 0 to 192 over the 7,680,000 bytes, with
  // up to 24 of noise on top, so they stay below 255. The noise keeps the JPEG from becoming tiny.
  for (let at = 0; at < pixels.data.length; at++)
    pixels.data[at] = at % 4 === 3 ? 255 : at / 40_000 + Math.random() * 24;
  for (let photo = 0; photo < count; photo++) {
    // Moved one pixel further right for each photo, which makes every file a different one.
    pen?.putImageData(pixels, photo, 0);
    const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality: 0.7 });
    await flashes.posting.postImageStory(new Uint8Array(await jpeg.arrayBuffer()));
  }
}

/** Runs in the page. */
function isNext(last: string | null): boolean {
  const photo = document.querySelector<HTMLImageElement>("[data-testid=story-photo]");
  // A new address isn't enough: naturalWidth stays 0 until the picture has loaded.
  return photo !== null && photo.src !== last && photo.naturalWidth > 0;
}
