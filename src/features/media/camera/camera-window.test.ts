/*
 * Plays one user's whole way through the camera in a real browser page: refused, a photo, a
 * trimmed video, and a silent recording that the app lock ends. A second user downloads what
 * arrives, so the checks read the received bytes and not what the sender's screen claims. The
 * steps build on each other: the messages are counted from the start of the chat, and the page
 * collects the tracks of each opened camera for the check at the end.
 */
import { readdir } from "node:fs/promises";
import { BufferSource, Input, MP4 } from "mediabunny";
import { expect, test } from "vitest";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inChat, inWindow } from "#test/at-home.ts";
import { gone } from "#test/window.ts";

const patient = { timeout: 60_000 };

test("the friend gets what the preview showed and what was kept, and no camera stays on", {
  timeout: 180_000,
}, async () => {
  const { friend, page } = await inChat();
  const browser = await page.evaluateHandle(() => {
    // Lives in the page. `browser` is a handle on it, by which later steps change the flags and
    // read the tracks.
    const state = { refuses: true, isMute: false, tracks: [] as MediaStreamTrack[] };
    const { mediaDevices } = navigator;
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wanted) => {
      if (state.refuses || (state.isMute && wanted?.audio))
        throw new DOMException("Permission denied", "NotAllowedError");
      // A small camera, since the test's browser encodes with the processor.
      const stream = await open(wanted?.video ? { video: { width: 640, height: 360 } } : wanted);
      state.tracks.push(...stream.getTracks());
      return stream;
    };
    return state;
  });
  const press = (name: string) =>
    page.getByRole("dialog").last().getByRole("button", { name, exact: true }).click();
  const openCamera = () => page.getByTestId("attach-Camera").click();
  // `count` is how many messages the friend has by then, this one included, so the newest is at
  // `count - 1`.
  async function send(count: number) {
    await press("Send");
    // The chat stays open meanwhile, at whatever width.
    for (const width of [600, 1200]) await page.setViewportSize({ width, height: 900 });
    await page.getByRole("textbox", { name: "Caption" }).press("Enter");
    await gone(page.getByTestId("barrier"));
    await expect.poll(() => friend.chat.messages.length, patient).toBe(count);
    const message = friend.chat.messages[count - 1];
    if (!message) throw new Error("nothing came");
    await friend.app.media.downloads.ensureMediaLocal(friend.chat, message);
    return { ...message, bytes: (await friend.app.media.files.mediaBytes(message)) ?? new Uint8Array() };
  }

  await openCamera();
  await page.getByText("Could not start the camera").waitFor();
  await browser.evaluate((state) => Object.assign(state, { refuses: false }));
  // It is there as soon as the user has allowed it in the browser's settings.
  const allow = async () => {
    for (const allowed of [[], ["camera", "microphone"]]) await page.context().grantPermissions(allowed);
    return page.getByRole("button", { name: "Take photo" }).count();
  };
  await expect.poll(allow, patient).toBe(1);
  await page.setViewportSize({ width: 1200, height: 900 });
  await press("Take photo");
  await press("One-time");
  expect(await accessibilityFaults(page)).toEqual([]);
  // Escape must not close the review, or there would be no Send to press next.
  await page.keyboard.press("Escape");
  await press("Send");
  // Leaving the caption cancels the sending, and the review comes back. That the photo still
  // arrives with `viewOnce` shows that the mark came back too.
  await page.getByRole("textbox", { name: "Caption" }).press("Escape");
  await page.screenshot({ path: "test-results/camera-review-again.png", animations: "disabled" });
  const photo = await send(1);
  // The frame of 640 × 360 covered a view of 1200 × 900, so 360 × 1200 / 900 = 480 columns of it
  // were seen. `send` resizes the window only after the shutter, which must not change the crop.
  expect([photo.viewOnce, readPictureHeader(photo.bytes)]).toEqual([
    true,
    { type: "image/jpeg", width: 480, height: 360 },
  ]);

  await openCamera();
  await press("Record video");
  // Losing the focus alone must not end the recording.
  await page.evaluate(() => window.dispatchEvent(new Event("blur")));
  // Goes on once the timer has left 0:00 to 0:02 behind, so that there are some seconds to trim.
  await page
    .getByRole("timer")
    .filter({ hasNotText: /^0:0[0-2]/ })
    .waitFor();
  await page.keyboard.press("Enter");
  // While the film is made ready, and then in its review.
  for (let times = 0; times < 3; times++) await page.keyboard.press("Escape");
  const end = page.getByRole("slider", { name: "End of the video" });
  await end.waitFor();
  // A notice would lead away from the film.
  await inWindow(page, ({ navigation }, chat) => navigation.openChatAt(chat), friend.chatId);
  for (let step = 0; step < 20; step++) await end.press("ArrowLeft");
  const keptMs = Number(await end.getAttribute("aria-valuenow"));
  // What was cut away must not leave with the next try.
  await press("Send");
  await page.getByRole("textbox", { name: "Caption" }).press("Escape");
  // The review that comes back must still have its end handle where the user left it.
  await expect.poll(() => end.getAttribute("aria-valuenow"), patient).toBe(`${keptMs}`);
  const video = await send(2);
  const input = new Input({ formats: [MP4], source: new BufferSource(video.bytes) });
  expect((await input.getTracks()).map(({ codec }) => codec).sort()).toEqual(["aac", "avc"]);
  // `computeDuration` gives seconds. With 2000 ms kept, a film of 2.25 s passes and one of 2.3 s
  // doesn't.
  expect(Math.abs(1000 * (await input.computeDuration()) - keptMs)).toBeLessThan(300);

  const tmp = await inWindow(page, ({ storage }) => storage.dirFor("tmp"));
  // Polled, as the clearing up may end later than the sending.
  await expect.poll(() => readdir(tmp), patient).toEqual([]);
  // From here just the requests that want sound are refused, so the picture is still filmed.
  await browser.evaluate((state) => Object.assign(state, { isMute: true }));
  await openCamera();
  await press("Record video");
  await page.getByText("This film has no sound.").waitFor();
  await page.screenshot({ path: "test-results/camera-silent.png", animations: "disabled" });
  await inWindow(page, async ({ appLock }) => {
    await appLock.setAppPin("482917");
    await appLock.setAppLockEnabled(true);
    await appLock.lockNow();
  });
  // Counts over the tracks of all the cameras opened so far, so one left on by an earlier step
  // fails the test too.
  const live = () =>
    browser.evaluate(({ tracks }) => tracks.filter((one) => one.readyState === "live").length);
  await expect.poll(live, patient).toBe(0);
});
