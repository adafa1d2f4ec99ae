/*
 * Gives two accounts the same amount of history in one chat and rewrites each message of the first
 * as a photo. Each round then takes three times: opening the photos, opening the texts, and
 * opening the photos until the newest picture has loaded. The first two share the function that
 * times opening in the conversation benchmark, so the figures can be compared with those.
 */
import type { Browser, Page } from "playwright-core";
import type { Program } from "#app/program.ts";
import { median, report } from "../report.ts";
import { Person } from "../start.ts";
import { chatId, homeOf, open } from "./conversation.ts";

/** Opening a chat of 2,000 photos against one of 2,000 texts, where at most 1.5 times is fine. */
export async function benchPhotos(relay: string, browser: Browser): Promise<void> {
  const join = () => Person.join(relay, browser, { messages: 2000, chats: 1 });
  const people = [await join(), await join()] as const;
  const photos = await homeOf(people[0]);
  const texts = await homeOf(people[1]);
  await photos.evaluate(turnIntoPhotos, chatId);
  const [photoTimes, textTimes, shownTimes]: [number[], number[], number[]] = [[], [], []];
  for (let round = 0; round < 21; round++) {
    photoTimes.push(await afresh(photos, open));
    textTimes.push(await afresh(texts, open));
    shownTimes.push(await afresh(photos, showNewest));
  }
  report("opening a chat", ["2,000 photos", median(photoTimes)], ["2,000 texts", median(textTimes)]);
  report(
    "opening a chat",
    ["until its newest photo shows", median(shownTimes)],
    ["2,000 texts", median(textTimes)],
  );
  await Promise.all(people.map(({ velmura }) => velmura.stop()));
}

/** With no picture in memory. */
async function afresh(page: Page, measure: (id: string) => Promise<number>): Promise<number> {
  // Comes before each measurement and outside its time, so that no round gains from pictures the
  // last one opened. The window with texts gets the same treatment.
  await page.evaluate(() => window.velmura?.app.storage.forgetPlain());
  return page.evaluate(measure, chatId);
}

/** Runs in the page. Each message gets a sealed file of its own, with a grainy JPEG of 1600 by 1200. */
async function turnIntoPhotos(id: string): Promise<void> {
  const { conversations, messageStore, storage } = (window.velmura as Program).app;
  const canvas = new OffscreenCanvas(1600, 1200);
  const pixels = new ImageData(1600, 1200);
  // Each fourth byte is the alpha, fully opaque. The others rise with the index to almost 192, as
  // there are 7,680,000 bytes, and get less than 24 of noise on top, which stays below 255.
  for (let at = 0; at < pixels.data.length; at++)
    pixels.data[at] = at % 4 === 3 ? 255 : at / 40_000 + Math.random() * 24;
  canvas.getContext("2d")?.putImageData(pixels, 0, 0);
  const jpeg = new Uint8Array(
    await (await canvas.convertToBlob({ type: "image/jpeg", quality: 0.7 })).arrayBuffer(),
  );
  for (const message of await messageStore.loadAllMessages(id)) {
    const { key: mediaKey, path: mediaPath } = await storage.sealAndWrite("media", `${message.id}.enc`, jpeg);
    const photo = { text: "", mediaKind: "image", mediaKey, mediaPath } as const;
    await messageStore.insertMessage(id, { ...message, ...photo });
    // If the chat also holds this message in memory, that object has to become a photo as well. If
    // it isn't loaded, the change goes to an empty object and is dropped.
    Object.assign(conversations.byId(id)?.messages.find((one) => one.id === message.id) ?? {}, photo);
  }
}

/** Runs in the page. */
async function showNewest(id: string): Promise<number> {
  const { app } = window.velmura as Program;
  const newest = `[data-testid=media-${app.conversations.byId(id)?.messages.at(-1)?.id}] img`;
  const started = performance.now();
  document.querySelector<HTMLElement>(`[data-testid=chat-${id}] button`)?.click();
  // naturalWidth is 0 until the image has loaded, and a missing element gives undefined, so both
  // keep the loop waiting.
  while (!document.querySelector<HTMLImageElement>(newest)?.naturalWidth) {
    if (performance.now() - started > 30_000) throw new Error("the photo didn't show");
    await new Promise(requestAnimationFrame);
  }
  const took = performance.now() - started;
  app.home.closePane();
  await app.clock.sleep(500);
  return took;
}
