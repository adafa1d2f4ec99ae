/*
 * Drives the real pages in a browser window while a friend's app on the same relay acts as the
 * other side. The first test follows one picture from the composer to the follower and back as
 * numbers, and the second looks at how the viewer holds its time and at replies that fail or come
 * late. Steps build on each other within a test: what is posted, followed or seen early on decides
 * what later counts must be.
 */
import type { FileChooser } from "playwright-core";
import { expect, test, vi } from "vitest";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { holdFlashes, inWindow } from "#test/at-home.ts";
import { pastePicture } from "#test/paste-picture.ts";
import { samplePath } from "#test/samples.ts";
import { gone } from "#test/window.ts";
import { atZidure } from "#test/zidure/zidure-window.ts";

// Each test goes through many pages, encodes media and waits for the relay, so it gets three
// minutes.
vi.setConfig({ testTimeout: 180_000 });

/**
 * For waits that include the upload of a clip or a change that the window learns of later.
 */
const patient = { timeout: 60_000 };

type Window = Awaited<ReturnType<typeof atZidure>>;

/** Lets the user of the window follow the friend. */
async function followFriend({ friend, page }: Window): Promise<string> {
  const id = friend.app.zidure.profile.myVoiceId ?? "";
  // The function runs inside the page and can't reach variables of the test, so the id is handed
  // over as an argument.
  await inWindow(
    page,
    async ({ zidure }, id) => {
      const echo = await zidure.access.echoApi.show(id);
      if (echo) await zidure.follows.attunePublic(echo);
      // Following alone isn't relied on to bring the friend's Flashes: they are loaded here, so
      // the row is up to date when this returns.
      await zidure.flashes.reloadFlashes();
    },
    id,
  );
  return id;
}

async function chooseFile({ page }: Window, file: Parameters<FileChooser["setFiles"]>[0]) {
  await page.getByTestId("v4-flash-gallery").click();
  // The wait has to start before the click, or the event could pass before anybody listens.
  const [chooser] = await Promise.all([
    page.waitForEvent("filechooser"),
    page.getByTestId("pick-from-device").click(),
  ]);
  await chooser.setFiles(file);
}

test("what lies in the frame goes public as a picture, the words beside it, and its author reads how it did", async () => {
  const home = await atZidure({ handle: "ana" });
  const { friend, page } = home;
  // Keeps the viewer from turning its pages by time, since the checks below take longer than a
  // page would stay.
  await holdFlashes(page);
  const { flashes, follows, likes, posting, posts, profile } = friend.app.zidure;
  await page.getByTestId("v4-flash-mine").click();
  await page.getByTestId("v4-flash-gallery").waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);

  // A file that only has the name of a picture stays where it is.
  await chooseFile(home, { name: "notes.jpg", mimeType: "image/jpeg", buffer: Buffer.from("only words") });
  await page.getByTestId("v4-flash-it").click();
  await page.getByText("That file is not a picture we can use.").waitFor();
  // Goes back to the choice of what to post, so that the pasted picture starts afresh. The same is
  // done after it, before the file from the camera.
  await page.getByRole("button", { name: "Back", exact: true }).last().click();

  const framing = page.getByTestId("v4-flash-framing");
  await pastePicture(page.getByTestId("v4-flash-gallery"));
  await framing.locator("img").waitFor();
  await page.getByRole("button", { name: "Back", exact: true }).last().click();

  await chooseFile(home, samplePath("from-camera.jpg"));
  await framing.locator("img").waitFor();
  await framing.focus();
  // Zooms in and then moves the picture far to the right by keyboard alone. This must free the
  // left side of the frame, which the colours below look for.
  for (const key of ["+", "+", "+", ...Array(20).fill("ArrowRight")]) await page.keyboard.press(key);
  await page.getByTestId("v4-flash-aa").click();
  const field = page.getByTestId("v4-flash-input");
  await field.fill("a".repeat(501));
  await page.getByText("Only the first 500 characters fit").waitFor();
  // One more than it replaces.
  await field.fill("b".repeat(501));
  // The 501 new characters were too many as well. Undo has to bring back the 500 that had been
  // kept of the first text, not an empty field and not the 501 that were typed.
  await page.getByRole("button", { name: "Undo" }).click();
  expect(await field.inputValue()).toBe("a".repeat(500));
  await field.fill("By the sea");
  // The keyboard of a phone leaves little of its height, and all of its width.
  await page.setViewportSize({ width: 400, height: 360 });
  expect((await field.boundingBox())?.width).toBeGreaterThan(250);
  // The tab that the user is in leads to its start, but for what would be lost.
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.getByTestId("v4-rail-0").click();
  await page.setViewportSize({ width: 400, height: 800 });
  // This ends the writing, and loses nothing.
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-flash-words").getByText("By the sea").waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  await page.getByTestId("v4-flash-it").click();
  // The ring turns from none to seen once the store holds an own Flash, which shows that posting
  // has finished.
  await page.getByTestId("v4-flash-mine").getByTestId("v4-flash-ring-seen").waitFor();

  const { voice } = await profile.voiceByHandle("ana");
  if (!voice) throw new Error("there is no @ana");
  // The friend has to follow first, as the list of authors holds those whom one follows.
  await follows.attunePublic(voice);
  await flashes.reloadFlashes();
  const [flash] = flashes.of(voice.id);
  if (!flash) throw new Error("nothing came");
  const [media = ""] = flash.media;
  const picture = await friend.app.zidure.access.echoApi.fetchMedia(voice.id, media);
  // The words travel as the body of the post, and the picture has the 9 by 16 shape of the frame:
  // 900 / 1600 = 0.5625.
  expect([flash.body, readPictureHeader(picture ?? new Uint8Array())]).toEqual([
    "By the sea",
    { type: "image/jpeg", width: 900, height: 1600 },
  ]);
  // The picture was moved to the right: the ground, the sky, and no white words where they stood.
  const colours = await page.evaluate(
    async ([bytes, places]) => {
      const decoded = await createImageBitmap(new Blob([new Uint8Array(bytes)]));
      const context = new OffscreenCanvas(900, 1600).getContext("2d");
      context?.drawImage(decoded, 0, 0);
      return places.map(([x = 0, y = 0]) => {
        // Compression shifts colours a little, so ranges are compared instead of exact values. The
        // green part is skipped, as red and blue are enough to tell the ground from the sky.
        const [red = 0, , blue = 0] = context?.getImageData(x, y, 1, 1).data ?? [];
        return red > 240 && blue > 240 ? "white" : blue > red + 50 ? "blue" : "other";
      });
    },
    [
      [...(picture ?? [])],
      [[50, 100], [600, 100], ...Array.from({ length: 40 }, (_, at) => [360 + 5 * at, 800])],
    ] as const,
  );
  // The first point lies in the freed ground and the second in the sky. The other 40 run along the
  // middle row from x = 360 to 555 in steps of 5, close enough to hit a letter. A set of just
  // "blue" means that none did.
  expect([colours[0], colours[1], new Set(colours.slice(2))]).toEqual(["white", "blue", new Set(["blue"])]);

  // The friend views, likes and answers once each, which gives the three ones that the author
  // reads below.
  await posts.countPublicView(voice.id, flash.id);
  await likes.amplifyPublic(voice.id, flash);
  expect(
    await posting.postPublic(voice.id, "Which one?", { parent: flash.id, asVoice: true }),
  ).toBeUndefined();
  await page.getByTestId("v4-flash-mine").click();
  await page.getByTestId("v4-flash-cover").waitFor();
  expect(await accessibilityFaults(page, "[data-testid=v4-flash-viewer]")).toEqual([]);
  // The text of the three counts is joined without gaps, so one view, one like and one reply read
  // as "111".
  await expect.poll(() => page.getByTestId("v4-flash-stats").textContent()).toBe("111");
  await page.getByTestId("v4-flash-flashbacks").click();
  const kept = page.getByTestId(`v4-flashback-${flash.id}`);
  await kept.getByText(/^Live · \w+ · 👁 1 · ♥ 1 · 💬 1$/).waitFor();
  await kept.click();
  await page.getByTestId("v4-flash-tab-replies").click();
  await page.getByText("Which one?").waitFor();
  expect(await accessibilityFaults(page)).toEqual([]);
  // The first Escape closes the sheet with the numbers and the second the Flashbacks, which
  // uncovers the viewer again.
  await page.keyboard.press("Escape");
  await page.keyboard.press("Escape");
  await page.getByTestId("v4-flash-unflash").click();
  await page.getByRole("button", { name: "Take it down" }).click();
  await gone(page.getByTestId("v4-flash-viewer"));
  // The friend still holds the Flash from before, so only a new load can show that it was taken
  // down for followers too.
  await flashes.reloadFlashes();
  expect(flashes.authors).toEqual([]);
});

test("time stands while a clip plays above the viewer, and a reply that doesn't arrive keeps its words", async () => {
  const home = await atZidure({ handle: "ana" });
  const { friend, page, relay } = home;
  const { posting, posts, profile } = friend.app.zidure;
  await page.getByTestId("v4-flash-mine").click();
  await chooseFile(home, samplePath("clip.mp4"));
  await page.getByTestId("v4-flash-it").click();
  const mine = page.getByTestId("v4-flash-mine");
  // The ring appears only after the clip has been uploaded and posted, which may take longer than
  // the default wait.
  await mine.getByTestId("v4-flash-ring-seen").waitFor(patient);
  await inWindow(page, ({ zidure }) =>
    zidure.posting.postPublic(zidure.profile.myVoiceId ?? "", "Later", { flash: true }),
  );
  // No page turns by itself from now on, however long the test takes.
  await holdFlashes(page);
  await mine.click();
  await page.getByTestId("media-clip").click();
  // Reads the state of the first bar's animation, which is what measures the time of a page.
  const running = () =>
    page
      .getByTestId("story-bar")
      .first()
      .locator("span")
      .evaluate((bar) => getComputedStyle(bar).animationPlayState);
  await expect.poll(running).toBe("paused");
  const seen = () => inWindow(page, ({ zidure }) => zidure.holdings.flashSeen.value.size);
  // Only the clip has been on show. "Later" must not count as seen before its page is reached.
  expect(await seen()).toBe(1);
  await page.keyboard.press("Escape");
  await expect.poll(running).toBe("running");

  await page.keyboard.press("ArrowRight");
  await page.getByTestId("v4-flash-page").getByText("Later").waitFor();
  await expect.poll(seen).toBe(2);
  await page.keyboard.press("Escape");
  await gone(page.getByTestId("v4-flash-viewer"));

  const bea = profile.myVoiceId ?? "";
  expect(await posting.postPublic(bea, "I love the sea", { flash: true })).toBeUndefined();
  await followFriend(home);
  // This one is unseen because the friend's Flash came with the reload in `followFriend` and
  // hasn't been opened.
  await page.getByTestId(`v4-flash-${bea}`).getByTestId("v4-flash-ring-unseen").click();
  await page.getByTestId("v4-flash-like").click();
  // Whatever is posted below that path would take the failure that is meant for the reply.
  const paths = () => [...relay.test.asked].filter((path) => /\/(amplify|view)$/.test(path)).length;
  await expect.poll(paths).toBe(2);
  // The failure is used up by the first reply, so the second one to the same path goes through.
  relay.test.answer(`POST /api/echo/${bea}/posts`, 500, {}, { times: 1 });
  await page.getByTestId("v4-flash-reply").click();
  const field = page.getByTestId("v4-flash-reply-text");
  await field.fill("So do I");
  await page.getByTestId("v4-flash-reply-send").click();
  await page.getByText("Could not post").waitFor();
  // The words have to be back in the field after the failure, or the user would have to write them
  // again.
  await expect.poll(() => field.inputValue()).toBe("So do I");
  // The viewer waits for a slow answer, or nobody would be told of it.
  await inWindow(page, ({ zidure: { posting } }) => {
    // Bound to its object, so the real method still works when the function that replaces it calls
    // it later.
    const post = posting.postPublic.bind(posting);
    // The listener is set up at once, so the event can't be missed even if it comes before the
    // promise is awaited.
    const answered = new Promise((resolve) => window.addEventListener("answered", resolve, { once: true }));
    posting.postPublic = async (...given) => {
      await answered;
      return post(...given);
    };
  });
  await page.getByTestId("v4-flash-reply-send").click();
  // The field closes while the answer is still held back. The bar then has to stay paused, since
  // the viewer would otherwise run to its end and close.
  await gone(field);
  expect(await running()).toBe("paused");
  await page.evaluate(() => window.dispatchEvent(new Event("answered")));
  await page.getByText("Reply sent to @bea").waitFor();
  await posts.loadPublicPosts(bea);
  // One reply is counted, not two: the attempt that was answered with 500 left nothing behind.
  expect(posts.of(bea)[0]).toMatchObject({ amp: 1, reverbs: 1 });
  const ring = page.getByTestId(`v4-flash-${bea}`);
  const { x = 0, y = 0 } = (await ring.boundingBox()) ?? {};
  // Puts the pointer over the friend's ring, which lies under the viewer. Once the viewer has
  // closed, a click at this spot would land on the ring.
  await page.mouse.move(x + 9, y + 9);
  await page.keyboard.press("ArrowRight");
  await gone(page.getByTestId("v4-flash-viewer"));
  // Whoever taps on doesn't know yet that it has closed.
  await page.mouse.down();
  await page.mouse.up();
  // No page is open, so that late click hasn't opened the Flashes a second time.
  expect(await inWindow(page, ({ pages }) => pages.depth)).toBe(0);
  await ring.getByTestId("v4-flash-ring-seen").waitFor(patient);
});
