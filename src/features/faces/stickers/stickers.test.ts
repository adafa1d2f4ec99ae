/*
 * Drives a page through the sticker tray and checks what reaches the friend's side of the chat.
 * One file path serves twice: first it holds plain text and must be refused, then a signed pack
 * that must install. After that a built-in sticker, a sticker from the pack and a GIF are sent in
 * this order, and the closing poll compares the friend's messages with the source files.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { holdTimers, inChat } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { publisher } from "#test/languages.ts";
import { signedPayload } from "#test/pack.ts";
import { webp } from "#test/pictures.ts";
import { publisherKey } from "#test/publisher.ts";
import { sample, samplePath } from "#test/samples.ts";
import { mascotAsset, stickerBytes } from "#ui/brand/mascot.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";

const patient = { timeout: 30_000 };

test("a built-in sticker, one of a picked pack, and a GIF arrive as they are", {
  timeout: 120_000,
}, async () => {
  const { friend, page } = await inChat({ width: 400, height: 800 }, { publisherKey });
  await holdTimers(page, snackLasts);
  const choose = async (button: Locator, ...paths: string[]) => {
    // The wait for the chooser starts before the click, since the event could otherwise fire while
    // nobody listens.
    const [chooser] = await Promise.all([page.waitForEvent("filechooser"), button.click()]);
    await chooser.setFiles(paths);
  };
  const openStickers = async () => {
    await page.getByTestId("tray-classic-stickers").click();
    await page.getByTestId("classic-stickers-heading").waitFor();
  };
  /** What the friend has, each with what its file holds. */
  const arrived = () =>
    Promise.all(
      friend.chat.messages.map(async (message) => {
        // Without a file yet, the third entry is undefined, so the poll below doesn't match and
        // asks again.
        const file = await friend.app.media.files.mediaTmpPlain(message);
        return [message.mediaKind, message.contentType, file && (await readFile(file)).length];
      }),
    );

  await page.getByTestId("attach-Stickers").click();
  await openStickers();
  const cat = webp(64, 64, [[220, 60, 60]]);
  // The single entry covers the whole payload, from 0 for the length of the picture.
  const header = { id: "cats", name: "Cats", files: [{ n: "red.webp", o: 0, l: cat.length }] };
  const pack = join(await emptyFolder(), "cats.vlmpack");
  await writeFile(pack, "anything else");
  const add = page.getByRole("button", { name: "Add a sticker pack" });
  await choose(add, pack);
  await page.getByText("Not a Velmura sticker pack").waitFor();

  await writeFile(pack, signedPayload(header, cat, publisher));
  await page.getByTestId("attach-Stickers").click();
  await openStickers();
  await choose(add, pack);
  await page.getByText("Cats installed").waitFor();
  await openStickers();
  await page.getByTestId("sticker-happy.webp").click();

  await page.getByTestId("attach-Stickers").click();
  await openStickers();
  await page.getByRole("button", { name: "Cats" }).click();
  await page.getByTestId("sticker-red.webp").locator("img").waitFor();
  await page.getByTestId("sticker-red.webp").press("Enter");
  await choose(page.getByTestId("attach-GIF"), samplePath("blink.gif"));

  // The order of the rows is the order of sending. Equal byte lengths show that no picture grew or
  // shrank on its way.
  await expect.poll(arrived, patient).toEqual([
    ["sticker", "image/webp", (await stickerBytes(mascotAsset("happy")))?.length],
    ["sticker", "image/webp", cat.length],
    ["image", "image/gif", sample("blink.gif").length],
  ]);
});
