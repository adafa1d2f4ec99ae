/*
 * Drives the composer in a real window and checks what arrives at a friend, down to the bytes of
 * the files. `user` opens the chat and returns the ways in, which are picking and dragging,
 * besides `sendWith` for the caption sheet and `arrived` for the other end. The tests add pasting
 * and recording themselves. `arrived` keeps count of the messages already looked at, so its calls
 * must follow the order of sending and name the exact number each time.
 */
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { untagged } from "#records/media/untagged-media.ts";
import type { Message } from "#records/message.ts";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { emptyFolder } from "#test/folder.ts";
import { bmp, png } from "#test/pictures.ts";
import { clipOfSize, sample, samplePath } from "#test/samples.ts";
import { UserHome } from "#test/user-home.ts";
import { gone } from "#test/window.ts";
import { snackLasts } from "#ui/over/notices/snacks.ts";

/**
 * The first limit is for a whole test, the shorter one for a single poll within it, so that a poll
 * that hangs fails by itself and shows what it was waiting for.
 */
const slow = { timeout: 180_000 };
const patient = { timeout: 60_000 };

async function user() {
  const home = await inChat();
  const { friend, page } = home;
  // File inputs and drags are fed through the DevTools protocol, which ties these tests to a
  // Chromium browser.
  const devTools = await page.context().newCDPSession(page);
  const folder = await emptyFolder();
  // The app in the window names the folder, and the test then reads it directly with Node, so both
  // must run on the same disk.
  const tmp = await inWindow(page, ({ storage }) => storage.dirFor("tmp"));
  const caption = page.getByRole("textbox", { name: "Caption" });
  let seen = 0;
  return {
    ...home,
    caption,
    folder,
    tmpIsEmpty: () => expect.poll(() => readdir(tmp), patient).toEqual([]),
    async file(name: string, bytes: Uint8Array | string) {
      await writeFile(join(folder, name), bytes);
      return join(folder, name);
    },
    async pick(entry: "Media" | "Docs", ...paths: string[]) {
      await page.getByTestId(`attach-${entry}`).click();
      // The wait for the chooser has to begin before the click, or the event could pass unheard.
      const [chooser] = await Promise.all([
        page.waitForEvent("filechooser"),
        page.getByTestId("pick-from-device").click(),
      ]);
      // Without `returnByValue` this gives a handle to the element and not a copy of it. That
      // handle is the `objectId` by which the files are set below.
      const { result } = await devTools.send("Runtime.evaluate", {
        expression: "document.querySelector('input[type=file]')",
      });
      expect(chooser.isMultiple()).toBe(true);
      // Playwright's own way would copy the files to the browser.
      await devTools.send("DOM.setFileInputFiles", { objectId: result.objectId ?? "", files: paths });
    },
    // Sends one step of a drag to a fixed point in the window. A drop is played as `dragEnter`,
    // `dragOver` and `drop`, in that order and with the same files.
    async drag(type: "dragEnter" | "dragOver" | "drop", files: string[]) {
      await devTools.send("Input.dispatchDragEvent", {
        type,
        x: 700,
        y: 300,
        data: { items: [], files, dragOperationsMask: 1 },
      });
    },
    async sendWith(words: string) {
      await caption.fill(words);
      await page.keyboard.press("Enter");
      // Waiting for the barrier keeps the next step from clicking on a sheet that is still
      // closing.
      await gone(page.getByTestId("barrier"));
    },
    /** The next so many messages at the friend's, each with what its file holds. */
    async arrived(count: number): Promise<(Message & { bytes: Buffer })[]> {
      // The number must match exactly, so one message too many fails as well as one too few. After
      // three photos `seen` is 3, and `arrived(1)` then waits for a length of 4.
      await expect.poll(() => friend.chat.messages.length, patient).toBe(seen + count);
      const { downloads, files } = friend.app.media;
      const messages = friend.chat.messages.slice(seen);
      seen += count;
      return Promise.all(
        messages.map(async (message) => {
          // The file is fetched to the friend's device first, because its content is read from
          // there in the next step.
          await downloads.ensureMediaLocal(friend.chat, message);
          return { ...message, bytes: await readFile((await files.mediaTmpPlain(message)) ?? "") };
        }),
      );
    },
  };
}

test(
  "in a window, photos are picked, a photo and files are pasted, a file is dropped, and a note is recorded",
  slow,
  async () => {
    const { arrived, caption, drag, file, folder, page, pick, sendWith, tmpIsEmpty, velmura } = await user();
    const field = page.getByRole("textbox", { name: "Message" });

    await pick(
      "Media",
      samplePath("from-camera.jpg"),
      samplePath("blink.gif"),
      await file("Scan.bmp", bmp(30, 20)),
    );
    await page.getByText("Optional — the same caption goes on all 3 items.").waitFor();
    await sendWith(" Three of them ");
    // The items of an album may arrive in any order; `albumIdx` restores the one in which they
    // were picked.
    const album = (await arrived(3)).sort((a, b) => (a.albumIdx ?? 0) - (b.albumIdx ?? 0));
    // The caption has lost its outer spaces and stands on the first item alone. The GIF stays as
    // it is, while the BMP has become a JPEG and changed its name with it.
    expect(album.map(({ bytes, mediaName, text }) => [mediaName, text, readPictureHeader(bytes)])).toEqual([
      ["from-camera.jpg", "Three of them", { type: "image/jpeg", width: 1536, height: 2048 }],
      ["blink.gif", "", { type: "image/gif", width: 1, height: 1 }],
      ["Scan.jpg", "", { type: "image/jpeg", width: 30, height: 20 }],
    ]);
    expect(album[0]?.bytes.includes("Taken at home")).toBe(false);

    // The browser's own clipboard is shared with the tests that run beside this one.
    await field.evaluate(
      async (one, bytes) => {
        // Arguments to `evaluate` are serialised on their way into the page, so the picture
        // travels as a plain array of numbers and is made a `File` again here.
        const picture = new File([new Uint8Array(bytes)], "image.png", { type: "image/png" });
        navigator.clipboard.read = async () => [new ClipboardItem({ "image/png": picture })];
        // `dispatchEvent` returns true when no handler has prevented the default. The throw below
        // therefore demands that the composer takes over both pastes, which it can only do because
        // the event is cancelable.
        const clipboardData = new DataTransfer();
        clipboardData.items.add(picture);
        // The keys were held down a little too long. The browser would also write the path of a copied file into the field.
        for (let n = 0; n < 2; n++)
          if (
            one.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }))
          )
            throw new Error("the browser pastes it too");
      },
      [...png(40, 30)],
    );
    await page.getByTestId("caption-preview").waitFor();
    await page.keyboard.press("Escape");
    // A single Escape must be enough: had the second paste opened a sheet of its own, its caption
    // would still be there.
    await gone(caption);
    const pasteFromMenu = async () => {
      await field.click({ button: "right" });
      await page.getByRole("menuitem", { name: "Paste photo or file" }).click();
    };
    await pasteFromMenu();
    await caption.fill("Pasted");
    // A click beside the sheet would lose the words, so the user is asked first.
    await page.mouse.click(5, 5);
    await page.getByRole("button", { name: "Keep editing" }).click();
    // Sends what the field still holds after "Keep editing", so the "Pasted" that arrives shows
    // that the words have survived the question.
    await sendWith(await caption.inputValue());
    expect(await arrived(1)).toMatchObject([
      { mediaKind: "image", contentType: "image/png", text: "Pasted" },
    ]);

    // A picture of its icon is still beside the file.
    const home = new UserHome(velmura);
    // The quote, the percent sign and the spaces in this name are easily spoilt where a path is
    // turned into a URL and back.
    await home.copies(await file("It's 50% off.txt", "Today"));
    await pasteFromMenu();
    await sendWith("");
    expect(await arrived(1)).toMatchObject([{ mediaName: "It's 50% off.txt", bytes: Buffer.from("Today") }]);

    await mkdir(join(folder, "All"));
    const dropped = [await file("Report.pdf", "%PDF"), join(folder, "All")];
    await home.copies(...dropped, samplePath("blink.gif"));
    await pasteFromMenu();
    await page.getByText("Folders cannot be sent — drop the files inside them").waitFor();
    // `sendWith` can't be used here: it waits until the barrier has gone, but a second sheet
    // follows this one.
    await caption.press("Enter");
    // Only the picture may be seen once, and its sheet comes right after that of the file.
    await page.getByTestId("caption-view-once").waitFor();
    await sendWith("");
    expect((await arrived(2)).map(({ mediaName }) => mediaName)).toEqual(["Report.pdf", "blink.gif"]);

    await drag("dragEnter", dropped);
    await drag("dragOver", dropped);
    expect(await page.getByTestId("drop-veil").textContent()).toBe("Drop to send to :Bea");
    await drag("drop", dropped);
    // The sheet speaks of one item although two paths were dropped, as the folder isn't counted.
    await page.getByText("Optional — it sends with the item.").waitFor();
    await sendWith("");
    const pdf = {
      mediaKind: "file",
      mediaName: "Report.pdf",
      contentType: "application/pdf",
      bytes: Buffer.from("%PDF"),
    };
    expect(await arrived(1)).toMatchObject([pdf]);

    await page.getByRole("button", { name: "Record a voice note" }).click();
    // Waits until the timer has left 0:00, so that the note isn't ended before it has any length.
    await page.getByRole("timer").filter({ hasNotText: "0:00" }).waitFor();
    // The window is made narrow and wide again during the recording, and the note must come
    // through both changes.
    for (const width of [600, 900]) await page.setViewportSize({ width, height: 640 });
    await page.keyboard.press("Enter");
    const [note] = await arrived(1);
    // `mp4a` is the tag that an MP4 file gives its AAC track, so the content is checked too, and
    // not just the declared type.
    expect([note?.mediaKind, note?.contentType, note?.bytes.includes("mp4a")]).toEqual([
      "voice",
      "audio/mp4",
      true,
    ]);
    // After the note has gone the cursor must be back in the field. This is polled, as the focus
    // may return a little after the message arrives.
    await expect.poll(() => field.evaluate((one) => one === document.activeElement)).toBe(true);
    await tmpIsEmpty();
  },
);

test(
  "a photo from a phone arrives upright and without its place by every way, and a HEIC one as a JPEG",
  slow,
  async () => {
    const { arrived, drag, friend, page, pick, sendWith } = await user();
    // Collects requests for the HEIF decoder. The list must still be empty after a JPEG and filled
    // after a HEIC photo, which shows that the decoder is loaded on demand. The listener has to be
    // in place before the first pick.
    const decoders: string[] = [];
    page.context().on("request", (request) => {
      if (request.url().includes("heif")) decoders.push(request.url());
    });
    const facts = async (count: number) =>
      (await arrived(count)).map(({ bytes, contentType, mediaName }) => {
        // A picture whose header can't be read shows up as "0 0" in the comparison and doesn't
        // throw here.
        const { height = 0, width = 0 } = readPictureHeader(bytes) ?? {};
        return `${mediaName} ${contentType} ${width} ${height} ${bytes.includes("Taken at home")}`;
      });

    await pick("Docs", samplePath("from-camera.jpg"));
    await sendWith("");
    // It is stored lying on its side, and its file still says so.
    expect(await facts(1)).toEqual(["from-camera.jpg image/jpeg 2400 1800 false"]);
    expect(decoders).toEqual([]);

    await pick("Media", samplePath("photo.heic"));
    await sendWith("");
    expect(await facts(1)).toEqual(["photo.jpg image/jpeg 240 320 false"]);
    expect(decoders).not.toEqual([]);
    const dropped = [samplePath("from-camera.jpg"), samplePath("photo.heic")];
    for (const type of ["dragEnter", "dragOver", "drop"] as const) await drag(type, dropped);
    await page.getByTestId("caption-view-once").waitFor();
    await sendWith("Both");
    // As a document the same photo kept its 2400 by 1800 pixels. As a photo it is turned upright
    // and scaled to a height of 2048, which makes its width 1800 × 2048 / 2400 = 1536.
    expect((await facts(2)).sort()).toEqual([
      "from-camera.jpg image/jpeg 1536 2048 false",
      "photo.jpg image/jpeg 240 320 false",
    ]);
    // Both belong to an album of two, and one of them has the caption. Which of them comes first
    // isn't fixed, hence `arrayContaining`.
    expect(friend.chat.messages.slice(-2).map(({ albumN, text }) => [albumN, text])).toEqual(
      expect.arrayContaining([
        [2, "Both"],
        [2, ""],
      ]),
    );
  },
);

test(
  "in a window, videos leave the disk whole but for what their files tell of them, and a full disk is told",
  slow,
  async () => {
    const { arrived, file, page, pick, sendWith, tmpIsEmpty, velmura } = await user();
    const film = clipOfSize(55_000_000);
    const path = await file("Film.MOV", film);
    await holdTimers(page, snackLasts);

    // The disk is filled before the pick, so the copy must fail, tell the user and take away what
    // it had already written.
    await velmura.disk.fill();
    await pick("Docs", path);
    await page.getByText("The disk is full. Make some room and try again.").waitFor();
    await tmpIsEmpty();
    await velmura.disk.free();

    await pick("Media", path, samplePath("clip.mp4"));
    // The long video brings a question of its own before the sheet of the short one. Enter goes to
    // whatever has the focus, so the dialog must have it first.
    await page.locator("[role=dialog]:focus", { hasText: "One-time" }).waitFor();
    await page.keyboard.press("Enter");
    await sendWith("The short one");
    // The order of arrival isn't fixed, but the sizes are far enough apart to tell the two videos
    // by them.
    const [long, short] = (await arrived(2)).sort((a, b) => b.bytes.length - a.bytes.length);
    // `untagged` gives the film as it should leave the disk, so any other change to its bytes
    // would fail here.
    expect([long?.mediaKind, long?.bytes.equals(untagged(film))]).toEqual(["video", true]);
    expect([short?.text, short?.bytes.equals(untagged(sample("clip.mp4")))]).toEqual(["The short one", true]);
    await tmpIsEmpty();
  },
);
