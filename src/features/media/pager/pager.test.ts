/*
 * Drives the media pager in a real page while a friend's app sends the photos and videos. Each
 * test waits for its media to arrive before it opens the pager from a message, then checks the
 * counter, the sound, the menus and what is left on the disk. Steps build on the ones before them:
 * the counter's position after one step decides which item the next one acts on. Effects that
 * settle later are polled or waited for instead of being read once.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Locator, Page } from "playwright-core";
import { expect, test } from "vitest";
import type { Message } from "#records/message.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { holdTimers, inChat, inWindow } from "#test/at-home.ts";
import { digestOf } from "#test/media.ts";
import { sample } from "#test/samples.ts";
import { mediaFrom, sounding } from "#test/show-media.ts";
import { gone, showIn } from "#test/window.ts";

const slow = { timeout: 180_000 };
const patient = { timeout: 30_000 };

function partsOf(page: Page) {
  const pager = page.getByRole("dialog", { name: "Photos and videos" });
  const button = (name: string) => pager.getByRole("button", { name, exact: true });
  return {
    pager,
    button,
    photo: pager.locator("section:not([inert]) img"),
    at: (counter: string) => pager.getByText(counter, { exact: true }).waitFor(),
    // Waits for the menu to go before it returns, since the next key or click would otherwise
    // still meet the open menu.
    async choose(verb: string) {
      await button("Media actions").press("Enter");
      await page.getByRole("menuitem", { name: verb }).press("Enter");
      await gone(page.getByRole("menu"));
    },
  };
}

/** Waits until it is on the window's disk, so that items lie in the order of their sending. */
async function arrived(page: Page, sending: Promise<Message>): Promise<{ sent: Message; opener: Locator }> {
  const sent = await sending;
  const id = await inWindow(
    page,
    async (app, wire) => {
      // Looks the message up by its wire id, because the test id in the window is built from the
      // window's own `id`. Requiring `mediaPath` keeps a message whose file isn't stored yet from
      // counting as arrived.
      const found = () =>
        app.conversations.all
          .flatMap(({ messages }) => messages)
          .find((one) => one.wireId === wire && one.mediaPath);
      await app.until(() => found() !== undefined);
      return found()?.id;
    },
    sent.wireId,
  );
  return { sent, opener: page.getByTestId(`media-${id}`).getByRole("button") };
}

test("the pager goes through a chat's photos and videos by keys, buttons and swipes", slow, async () => {
  const { friend, page } = await inChat({ width: 1280, height: 760 });
  const { at, button, pager, photo } = partsOf(page);
  const send = mediaFrom(friend);
  await arrived(page, send.photo());
  await arrived(page, send.photo({ viewOnce: true }));
  await arrived(page, send.video());
  const { opener } = await arrived(page, send.photo());

  // Twice before the pager covers it, as by a double click.
  await opener.focus();
  // Both clicks happen inside one call in the page, so no round trip to the test lies between
  // them. The count below then proves that two clicks open one pager.
  await opener.evaluate((one: HTMLElement) => [one.click(), one.click()]);
  // Four items were sent, but the view-once photo isn't counted. The last one therefore stands at
  // 3/3, where there is no "Next" button.
  await at("3/3");
  await photo.waitFor();
  expect([await pager.count(), await button("Next").count()]).toEqual([1, 0]);
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.screenshot({ path: "test-results/pager-wide.png", animations: "disabled" });

  await page.keyboard.press("ArrowLeft");
  await at("2/3");
  await expect.poll(() => sounding(page), patient).toBe(1);
  await page.keyboard.press("ArrowRight");
  await expect.poll(() => sounding(page), patient).toBe(0);
  await button("Previous").click();
  await expect.poll(() => sounding(page), patient).toBe(1);
  // The video is playing here, so the first press of Space pauses it (0 sounding) and the second
  // resumes it (1).
  for (const playing of [0, 1]) {
    await page.keyboard.press("Space");
    await expect.poll(() => sounding(page), patient).toBe(playing);
  }
  await button("Previous").press("Enter");
  await at("1/3");
  await expect.poll(() => sounding(page), patient).toBe(0);

  await pager.locator("section:not([inert])").click({ button: "right" });
  await page.getByRole("menuitem", { name: "Save" }).waitFor();
  await page.keyboard.press("Escape");
  await gone(page.getByRole("menu"));

  // The moves between press and release matter: the pager takes a drag for a swipe only once a
  // move has gone further across than down.
  const swipe = async (from: number, to: number) => {
    await page.mouse.move(from, 200);
    await page.mouse.down();
    await page.mouse.move(to, 200, { steps: 4 });
    await page.mouse.up();
  };
  const zoomed = pager.locator("[data-zoomed=true]");
  // Until the page has glided into its place, the pointer would come down on its neighbour.
  await pager.locator("section:not([inert])").hover({ position: { x: 1000, y: 200 } });
  await page.keyboard.press("+");
  await zoomed.waitFor();
  // While zoomed, this drag must not turn the page. The arrow key after it then leads from 1/3 to
  // 2/3; had the drag counted as well, the key would have led on to 3/3.
  await swipe(1000, 200);
  await page.keyboard.press("ArrowRight");
  await at("2/3");
  await gone(zoomed);
  // The same drag now turns the page, as the zoom has ended. It covers 800 px to the left, well
  // over a quarter of even the full 1280 px window, so it is enough at any speed and steps
  // forward.
  await swipe(1000, 200);
  await at("3/3");

  // A tap puts the buttons away, and the keyboard finds them again.
  await pager.locator("section:not([inert])").hover({ position: { x: 640, y: 200 } });
  await page.mouse.click(640, 200);
  await gone(button("Previous"));
  await page.keyboard.press("Tab");
  await button("Previous").waitFor();

  await page.keyboard.press("Escape");
  await gone(pager);
  // Closing must give the focus back to the button that opened the pager, or keyboard users would
  // lose their place in the chat.
  await expect.poll(() => opener.evaluate((one) => one === document.activeElement), patient).toBe(true);
});

test(
  "a video that a call has covered stays silent and keeps its place when the call is minimised",
  slow,
  async () => {
    const { friend, page } = await inChat();
    const { button, pager } = partsOf(page);
    const { opener } = await arrived(page, mediaFrom(friend).video());
    await opener.press("Enter");
    await expect.poll(() => sounding(page), patient).toBe(1);
    const place = () => page.locator("video").evaluate((video: HTMLVideoElement) => video.currentTime);
    // Lets the video run past 0.2 seconds first, so that a restart from the beginning can be told
    // from a kept position further down.
    await expect.poll(place, patient).toBeGreaterThan(0.2);
    await inWindow(
      page,
      async ({ calls, groups }, other) => {
        const gid = (await groups.admin.createGroup("Sailors", [other]))?.group?.id ?? "";
        await calls.group.start(gid);
        calls.groupSurface.request(gid);
      },
      friend.app.relayAccountId ?? "",
    );
    await page.getByTestId("gcall-minimize").click();
    await pager.waitFor();
    // A "Play" button means that the video is paused. Nothing may sound, and the position must
    // still lie beyond 0.2 seconds.
    await button("Play").waitFor();
    expect([await sounding(page), (await place()) > 0.2]).toEqual([0, true]);
  },
);

test("the pager's menu saves, copies, describes and deletes the item in sight", slow, async () => {
  const { friend, page, velmura } = await inChat({ width: 360, height: 700 });
  const { at, button, choose, pager } = partsOf(page);
  const send = mediaFrom(friend);
  await holdTimers(page, 4000, 6000);
  // The video goes first, so the photo opens at 2/2. Once the photo is deleted, the video is the
  // one item left for the second half of the test.
  await arrived(page, send.video({ bytes: sample("upright.mp4") }));
  await (await arrived(page, send.photo())).opener.press("Enter");

  await choose("Save");
  await page.getByText("Saved to Gallery").waitFor();
  const saved = await readFile(join(velmura.folder, "home/Pictures/photo.jpg"));
  // Equal digests show that the saved file has the very bytes that were sent, not a scaled or
  // re-encoded copy.
  expect(digestOf(saved)).toBe(digestOf(sample("photo.jpg")));

  await page.evaluate(() => {
    // The browser's own clipboard is shared with the tests that run beside this one.
    navigator.clipboard.write = async ([item]) => {
      const { width } = await createImageBitmap(await (item as ClipboardItem).getType("image/png"));
      document.body.dataset.copied = String(width);
    };
  });
  await choose("Copy");
  await page.getByText("Photo copied").waitFor();
  // The replaced `write` decodes the copied PNG and leaves its width on the body. 800 is the
  // photo's full width, so no small copy went to the clipboard.
  await expect.poll(() => page.locator("body").getAttribute("data-copied"), patient).toBe("800");

  await button("Media info").press("Enter");
  await page.getByText("800 × 600 px").waitFor();
  await page.screenshot({ path: "test-results/pager-info-narrow.png", animations: "disabled" });
  await page.getByTestId("media-info-copy").click();
  await page.getByText("Media info copied").waitFor();
  expect(await page.evaluate(() => navigator.clipboard.readText())).toMatch(
    /^Media info\nName: photo.jpg\nKind: Photo\n.*\nFrom: :Bea\nTo: You\nSender allows: Everything\nDimensions: 800 × 600 px$/s,
  );
  // The sheet keeps the arrow keys from the pager below it.
  await page.keyboard.press("ArrowLeft");
  await page.keyboard.press("Escape");
  await at("2/2");

  await choose("Delete");
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await page.getByText("Deleted for you").waitFor();
  // With one item left, the pager stays open but has no counter.
  await gone(page.getByTestId("pager-counter"));

  await showIn(page, "dark");
  await button("Media info").press("Enter");
  await page.getByText("180 × 320").waitFor();
  await page.getByText("0:04", { exact: true }).waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.keyboard.press("Escape");
  await choose("Delete");
  await page.getByRole("button", { name: "Delete", exact: true }).click();
  await gone(pager);
  const copies = await inWindow(page, ({ storage }) => storage.dirFor("tmp"));
  // Polled, as clearing up may end after the pager has closed. No temporary file may outlive it.
  await expect.poll(() => readdir(copies), patient).toEqual([]);
});

test("an open pager shows nothing that was unsent, has expired or lies behind the lock", slow, async () => {
  const { friend, page } = await inChat();
  const { at, button, pager, photo } = partsOf(page);
  const send = mediaFrom(friend);
  const sent: Message[] = [];
  for (let count = 0; count < 4; count++) sent.push((await arrived(page, send.photo())).sent);
  // Set after the first four photos, so it concerns the fifth alone, whose menu must then offer
  // nothing but "Delete".
  friend.app.outgoing.armNoSave = true;
  const { opener } = await arrived(page, send.photo());
  // As in a long chat, the first two are only in the history.
  await inWindow(page, (app) => {
    const chat = app.conversations.all.find(({ messages }) => messages.some((one) => one.mediaPath));
    // Of five messages the last three stay in memory. The pager must still count 5/5, so it has to
    // find the other two in the history.
    if (chat) chat.messages = chat.messages.slice(-3);
    app.changed(chat);
  });
  await opener.press("Enter");
  await at("5/5");

  await button("Media actions").click();
  await expect.poll(() => page.getByRole("menuitem").allInnerTexts(), patient).toEqual(["Delete"]);
  await page.keyboard.press("Escape");
  await gone(page.getByRole("menu"));
  await page.keyboard.press("ArrowLeft");
  await at("4/5");

  await button("Media info").click();
  await page.getByTestId("media-info-copy").waitFor();
  // `sent[3]` is the fourth photo, the one in sight at 4/5. Its info sheet must close and a notice
  // take the picture's place, yet it still counts: the next step left is 3/5.
  await friend.app.messages.unsend(friend.chat, sent[3] as Message);
  await gone(page.getByTestId("media-info-copy"));
  await pager.getByText("This was deleted").waitFor();
  expect([await photo.count(), await button("Media info").count()]).toEqual([0, 0]);

  await page.keyboard.press("ArrowLeft");
  await at("3/5");
  await inWindow(page, (app) => {
    // After the cut above, the first message in memory that has media is the third photo, which is
    // in sight. When it expires 50 ms later it leaves the count altogether, so 3/5 becomes 3/4.
    const third = app.conversations.all.flatMap(({ messages }) => messages).find((one) => one.mediaPath);
    if (third) third.expiresAt = app.clock.now() + 50;
    app.changed(third);
  });
  await at("3/4");

  await page.keyboard.press("ArrowLeft");
  await at("2/4");
  await photo.waitFor();
  // `sent[1]` is the second photo, now in sight at 2/4. It was cut from the chat's messages in
  // memory, so this checks that an unsend also reaches a picture that came from the history.
  await friend.app.controls.queue(friend.chat, { op: "unsend", mode: "stone", target: sent[1]?.wireId });
  await gone(photo);

  await page.keyboard.press("ArrowLeft");
  await photo.waitFor();
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("739184");
    await appLock.setAppLockEnabled(true);
    // Locks while the first photo is in sight. The PIN and the setting come first, and the whole
    // pager must then leave the page.
    await appLock.lockNow();
  });
  await gone(page.getByTestId("media-pager"));
});
