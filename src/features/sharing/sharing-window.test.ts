/*
 * Drives the app in a browser window, with friends outside it who receive what is sent. Real
 * drops, pastes and clicks go in, and the checks read the page, the app's own queue through
 * `inWindow`, and the messages the friends have got. Since sending goes on after a click, most
 * results are polled for rather than read once. The tests cover the sheet for shares as well as
 * forwarding, which is picked from the same kind of rows.
 */
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pathToFileURL } from "node:url";
import { expect, test, vi } from "vitest";
import { accessibilityFaults, settled } from "#test/accessibility.ts";
import { atHome, type Friend, friendOf, inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { pastePicture } from "#test/paste-picture.ts";
import { png } from "#test/pictures.ts";
import { sample } from "#test/samples.ts";
import { batchPicture } from "#test/send-media.ts";
import { gone, launched } from "#test/window.ts";

// Must stay well above the 60 seconds that a single patient poll may take, as one test has
// several.
vi.setConfig({ testTimeout: 180_000 });

const patient = { timeout: 60_000 };

/**
 * Sorted, so that the order of arrival doesn't matter. Media count by their name, all else by its
 * text.
 */
const heardBy = ({ chat }: Friend) =>
  chat.messages
    .filter(({ mine, system }) => !mine && !system)
    .map(({ mediaName, text }) => mediaName ?? text)
    .sort();

test("files dropped on the list wait over a reload and go to two chats; a double click forwards a text", async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page } = home;
  const bea = await friendOf(home, "Bea");
  const cy = await friendOf(home, "Cy");
  const folder = await emptyFolder();
  const dropped = { "a.png": png(40, 30), "b.heic": sample("photo.heic"), "c.pdf": "%PDF" };
  for (const [name, bytes] of Object.entries(dropped)) await writeFile(join(folder, name), bytes);
  const data = {
    items: [],
    files: Object.keys(dropped).map((name) => join(folder, name)),
    dragOperationsMask: 1,
  };
  // The drag goes through the browser's DevTools session with paths on the disk, so the browser
  // handles it as its own. A script in the page couldn't name files that way.
  const devTools = await page.context().newCDPSession(page);
  const drop = async (x: number, y: number) => {
    for (const type of ["dragEnter", "dragOver", "drop"] as const)
      await devTools.send("Input.dispatchDragEvent", { type, x, y, data });
  };

  // On the row of a chat they are for that chat, which asks for the file's caption. Whoever cancels that sends none of them.
  const row = page.getByTestId(`chat-${cy.chatId}`);
  // It has just come, and takes nothing at first.
  await row.hover();
  const { x = 0, y = 0 } = (await row.boundingBox()) ?? {};
  await drop(x + 100, y + 20);
  await page.getByTestId(`pane-${cy.chatId}`).waitFor();
  await page.getByRole("textbox", { name: "Caption" }).press("Escape");
  await gone(page.getByTestId("barrier"));
  await page.keyboard.press("Escape");

  // Away from the rows of the chats, the same files have no target yet, so the sheet asks for one.
  await drop(250, 600);
  const picker = page.getByTestId("share-in-picker");
  const summary = page.getByText("3 items · 2 photos, 1 file");
  await summary.waitFor();
  // Closing forgets what was dropped. The second drop therefore says 3 items again, and not 6.
  await page.keyboard.press("Escape");
  await gone(picker);
  await drop(250, 600);
  await summary.waitFor();
  // The sheet is still open here, so nothing has discarded the files, and they have to be offered
  // again after the start.
  await page.reload();
  await launched(page);
  await inWindow(page, ({ accountPin }) => accountPin.deferPinSetup());
  await summary.waitFor();
  await page.getByTestId("forward-select-all").click();
  await page.getByText("2 picked").waitFor();
  expect(await accessibilityFaults(page, '[role="dialog"]')).toEqual([]);
  await page.getByRole("button", { name: "Send to 2" }).press("Enter");
  await page.getByText("Sent to 2 chats").waitFor();
  // The HEIC photo arrives as b.jpg. Both friends must have all three files, and each of them
  // once.
  await expect
    .poll(() => [bea, cy].map(heardBy), patient)
    .toEqual(Array(2).fill(["a.png", "b.jpg", "c.pdf"]));
  await gone(picker);

  bea.say("High water at noon");
  await page.getByTestId(`chat-${bea.chatId}`).click();
  const bubble = page.getByTestId(`pane-${bea.chatId}`).locator("[data-kind=none]");
  // On the words, it would mark one.
  await bubble.filter({ hasText: "High water at noon" }).dblclick({ position: { x: 5, y: 15 } });
  // Narrows the list to Cy. That Bea's row goes shows that the search has taken effect.
  await page.getByRole("searchbox", { name: "Search :Handles", exact: true }).fill("cy");
  await gone(page.getByTestId(`forward-to-${bea.chatId}`));
  await page.getByTestId(`forward-to-${cy.chatId}`).click();
  await page.getByRole("button", { name: "Forward to :Cy" }).click();
  await page.getByText("Forwarded to :Cy").waitFor();
  // Cy has the three files from before as well, so the text is looked for among them.
  await expect.poll(() => heardBy(cy), patient).toContain("High water at noon");
});

test("a paste on the home is forgotten with its sheet, a share is discarded alone, and a middle click pastes nothing", async () => {
  const { page } = await atHome({ width: 1280, height: 800 });
  const search = page.getByRole("searchbox").first();
  // On Linux, text that is selected can be pasted with a middle click. Later "Copied" must be
  // waiting alone, which shows that the click brought nothing in.
  await search.fill("Only selected");
  for (const key of ["ControlOrMeta+a", "Backspace"]) await search.press(key);
  await pastePicture(search);
  await page.getByText("Only text can be pasted here").waitFor();
  await page.mouse.click(30, 400, { button: "middle" });
  // The browser's own clipboard is shared with the tests that run beside this one.
  await page.evaluate(() => {
    const clipboardData = new DataTransfer();
    clipboardData.setData("text/plain", "Copied");
    // Sent to the body, outside any text field, and bubbling, so that listeners further up hear
    // it.
    document.body.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true }));
  });
  await page.getByTestId("share-in-picker").waitFor();
  const waiting = () => inWindow(page, ({ sharing }) => sharing.waiting.pending().map(({ text }) => text));
  await expect.poll(waiting).toEqual(["Copied"]);
  await page.keyboard.press("Escape");
  await expect.poll(waiting).toEqual([]);

  // Kept without `dropped`, unlike the paste above, so the sheet has its Discard button and
  // closing wouldn't remove the item.
  await inWindow(page, ({ sharing }) => sharing.waiting.keep([{ text: "Handed over" }]));
  await page.getByRole("button", { name: "Discard" }).click();
  const question = page.getByRole("dialog", { name: "Discard this share?" });
  await question.waitFor();
  // What comes now covers the question, whose answer doesn't mean it.
  await inWindow(page, ({ sharing }) => sharing.waiting.keep([{ text: "Later" }]));
  await page.getByText("2 items").waitFor();
  // Closes the sheet that came on top, which sets both items aside without removing them. The
  // question underneath still means just "Handed over", so "Later" survives its answer.
  await page.keyboard.press("Escape");
  await question.getByRole("button", { name: "Discard" }).click();
  await expect.poll(waiting).toEqual(["Later"]);
});

test("a chat that begins while the user picks another moves no row under their pointer", async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page } = home;
  const bea = await friendOf(home, "Bea");
  await inWindow(page, ({ sharing }) => sharing.waiting.keep([{ text: "For Bea" }]));
  const row = page.getByTestId(`forward-to-${bea.chatId}`);
  await row.waitFor();
  // A row that is still moving into place would give a position that changes without any new chat.
  await settled(page);
  const before = await row.evaluate((element) => element.getBoundingClientRect().top);
  const cy = await friendOf(home, "Cy");
  // The list of chats lies behind the sheet, so it is enough that the new row exists in the page.
  await page.getByTestId(`chat-${cy.chatId}`).waitFor({ state: "attached" });
  expect(await row.evaluate((element) => element.getBoundingClientRect().top)).toBe(before);
});

test("one photo of an album is forwarded from the viewer, and all of them from the bubble", async () => {
  const home = await atHome({ width: 1280, height: 800 });
  const { page } = home;
  const bea = await friendOf(home, "Bea");
  const cy = await friendOf(home, "Cy");
  // Each width gives a picture and a name of its own, so the checks can tell which photo was
  // forwarded.
  const photos = [40, 41, 42].map((width) => ({ ...batchPicture(png(width, 30)), name: `${width}.png` }));
  await bea.app.media.albums.sendMediaBatch(bea.chat, photos, "", { perms: "armed" });
  // `heard` is all that Cy has got so far, not just what this call sends.
  const toCy = async (heard: string[]) => {
    await page.getByTestId(`forward-to-${cy.chatId}`).click();
    await page.getByTestId("forward-send").click();
    await expect.poll(() => heardBy(cy), patient).toEqual(heard);
  };

  await page.getByTestId(`chat-${bea.chatId}`).click();
  const album = page.getByTestId("album-grid");
  const photosShown = album.getByRole("button", { name: "Open photo" });
  // All three have to be there before one is picked by its place. `nth` counts from 0, so 1 is
  // 41.png.
  await expect.poll(() => photosShown.count(), patient).toBe(3);
  await photosShown.nth(1).click();
  await page.getByRole("button", { name: "Media actions" }).click();
  await page.getByRole("menuitem", { name: "Forward" }).click();
  await toCy(["41.png"]);
  await page.keyboard.press("Escape");

  await album.click({ button: "right" });
  await page.getByRole("button", { name: "Forward", exact: true }).click();
  // One photo from the viewer and three from the bubble make four, with 41.png twice.
  await toCy(["40.png", "41.png", "41.png", "42.png"]);
});

test("files that are opened with Velmura wait outside its lock, and are offered once it is open", async () => {
  const { page, velmura } = await atHome({ width: 1280, height: 800 });
  const folder = await emptyFolder();
  // The percent sign and the space show that a path is taken literally: decoded like an address,
  // this name would break.
  const photo = join(folder, "50% off.png");
  const report = join(folder, "report.pdf");
  await writeFile(photo, png(40, 30));
  await writeFile(report, "%PDF");
  const waiting = () =>
    inWindow(page, ({ sharing }) => sharing.waiting.pending().map(({ name, mime }) => `${name} ${mime}`));

  // While the store is shut, `ShareIn` leaves the file with the platform and waits. The unlock
  // lets it go on, and the photo is offered.
  await inWindow(page, ({ appLock }) => appLock.close());
  await velmura.openWith(photo);
  await inWindow(page, ({ appLock }) => appLock.unlock());
  await page.getByText("1 photo").waitFor();
  // This time the file comes as a file address, with a folder beside it. The report is kept, and
  // the folder gets just a notice.
  await velmura.openWith(pathToFileURL(report).href, folder);
  await page.getByText("2 items · 1 photo, 1 file").waitFor();
  await page.getByText("Folders cannot be sent").waitFor();
  // The list must still hold the two earlier items alone: neither the path in the link nor the
  // report named beside it adds a third.
  await velmura.openWith("velmura://share?path=/etc/passwd", report);
  expect(await waiting()).toEqual(["50% off.png image/png", "report.pdf application/pdf"]);
});
