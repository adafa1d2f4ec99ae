/*
 * Tests the file chooser in a real browser window, with files on the disk. The browser's dialog is
 * intercepted through the DevTools protocol, so the test itself supplies the files while the
 * page's call is still waiting. A second call is then ended by a cancel event.
 */
import { rm, truncate, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { openWindow } from "#test/window.ts";

test("chosen files are read in parts, and a closed chooser gives none", { timeout: 120_000 }, async () => {
  const { page } = await openWindow();
  // Playwright's own way would copy the files to the browser, all of the large one too.
  const devTools = await page.context().newCDPSession(page);
  await devTools.send("Page.enable");
  await devTools.send("Page.setInterceptFileChooserDialog", { enabled: true });
  // Call this before the page opens its chooser, or the event may be missed.
  const chooserOpened = () =>
    new Promise<number>((opened) =>
      devTools.once("Page.fileChooserOpened", ({ backendNodeId = 0 }) => opened(backendNodeId)),
    );
  // Looked up anew at each use, so it later finds the second chooser's field, the first having
  // been removed.
  const field = page.locator("input[type=file]");
  const folder = await emptyFolder();
  const film = join(folder, "film.mp4");
  const note = join(folder, "note.txt");
  await writeFile(note, "twelve words");
  await writeFile(film, "");
  // More than a page could hold. It takes no room on the disk.
  await truncate(film, 5e9);
  // Lets the page delete the note between two reads.
  await page.exposeFunction("removeNote", () => rm(note));

  const opened = chooserOpened();
  // Not awaited yet, as it can't finish before the files are set below.
  const read = inWindow(page, async ({ program }) => {
    const files = await program.platform.desk.chooseFiles({ kinds: ["video/*", ".txt"], several: true });
    const [film, note] = files;
    // From byte 7 of "twelve words", 4 bytes are "word".
    const texts = [await note?.read(), await note?.read(7, 4)].map((part) => new TextDecoder().decode(part));
    await (window as unknown as { removeNote(): Promise<void> }).removeNote();
    return {
      files: files.map(({ name, type, size }) => [name, type, size]),
      texts,
      end: (await film?.read(5e9 - 3, 100))?.length,
      removed: await note?.read().catch(({ code }) => code),
    };
  });
  const backendNodeId = await opened;
  expect(await field.getAttribute("accept")).toBe("video/*,.txt");
  await devTools.send("DOM.setFileInputFiles", { backendNodeId, files: [film, note] });
  expect(await read).toEqual({
    files: [
      ["film.mp4", "video/mp4", 5e9],
      ["note.txt", "text/plain", 12],
    ],
    texts: ["twelve words", "word"],
    end: 3,
    removed: "gone",
  });

  const none = inWindow(page, ({ program }) => program.platform.desk.chooseFiles());
  // The field is added and listened to in one go, so once it is found, the event can't come too
  // early.
  await field.dispatchEvent("cancel");
  expect(await none).toEqual([]);
});
