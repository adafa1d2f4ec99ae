/*
 * Walks three browser windows through a whole group call: ringing and joining, sound, camera, a
 * shared screen, minimising, a window that drops out, and the end. It then calls twice more while
 * a call note is open. The steps build on each other, since each one starts from the state that
 * the last one left in the windows. What people hear and see is measured from the media itself, by
 * pitches, frames and pixels, and not only from the words on the screen.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { heard, liveTracks } from "#test/calls/call-probe.ts";
import { reaches, threeWindows } from "#test/calls/call-windows.ts";
import { gone, isInSight } from "#test/window.ts";

const screen = (page: Page) => page.getByTestId("gcall-screen");
const tap = (page: Page, name: string) => screen(page).getByRole("button", { name, exact: true }).click();

/**
 * More than one decoded frame is asked for, as a single one could be a still picture.
 */
async function picturesMove(page: Page, testId: string): Promise<void> {
  const frames = () =>
    page
      .getByTestId(testId)
      .evaluate((video: HTMLVideoElement) => video.getVideoPlaybackQuality().totalVideoFrames);
  await expect.poll(frames, { timeout: 60_000 }).toBeGreaterThan(1);
}

test("three people talk, see each other and a screen, and go elsewhere meanwhile, by clicks and keys", {
  timeout: 240_000,
}, async () => {
  const { ada, bea, cleo, gid } = await threeWindows({ width: 900, height: 720 });
  const members = [ada, bea, cleo];
  const hums = members.map(({ pitch }) => pitch);
  // Each window must hear the pitches of the others present and nothing else. Once Cleo has gone,
  // Ada's window is still probed for all three pitches but must find only Bea's, so this also
  // proves that Cleo is silent. The expected list keeps the order of the members, which the
  // comparison needs.
  const hearEachOther = async (...present: typeof members) => {
    for (const { page, pitch } of present) {
      const others = present.map((other) => other.pitch).filter((other) => other !== pitch);
      await expect.poll(() => heard(page, hums), { timeout: 60_000 }).toEqual(others);
    }
  };

  await ada.page.getByTestId(`chat-g:${gid}`).click();
  await ada.page.getByRole("button", { name: "Voice call" }).click();
  await screen(ada.page).getByText("Waiting for others to join…").waitFor();
  for (const { page } of [bea, cleo]) {
    await page.getByTestId(`chat-g:${gid}`).click();
    await page.getByTestId("ringing-group-call").getByRole("button", { name: "Join" }).click();
    await screen(page).waitFor();
  }
  await hearEachOther(ada, bea, cleo);
  // Samples divided by 48,000 give seconds of sound, so this is packets for each second: 50
  // packets over 96,000 samples make 25. Both figures are read together, to belong to about the
  // same moment.
  const packetsForSecond = await ada.page.evaluate(async () => {
    const [packets, samples] = await Promise.all([
      window.probe.received("audio", "packetsReceived"),
      window.probe.received("audio", "totalSamplesReceived"),
    ]);
    return packets / (samples / 48_000);
  });
  expect(packetsForSecond, "of one voice: between two there are 50").toBeLessThan(35);
  // Takes the largest number of tracks in any one stream. Tracks that share a stream may be played
  // in step, so a voice must have a stream to itself.
  const inStep = await ada.page.evaluate(() =>
    Math.max(...[...window.probe.streams].map((one) => one.getTracks().length)),
  );
  expect(inStep, "no voice waits for late pictures").toBe(1);
  await screen(ada.page).getByText("3 in the call · end-to-end encrypted").waitFor();
  expect(await accessibilityFaults(ada.page)).toEqual([]);

  await tap(ada.page, "Video off");
  await picturesMove(bea.page, `gcall-tile-${ada.account}-video`);
  expect(await isInSight(bea.page.getByTestId(`gcall-tile-${ada.account}-video`))).toBe(true);
  // Counts clearly green pixels in a small picture of Bea's stage, four values to a pixel. Of 320
  // × 180 = 57,600 pixels more than 1000 must be green. Without a picture the list is empty and
  // the count 0, so the poll tries again.
  const greens = () =>
    inWindow(bea.page, ({ calls }) => {
      const { rgba = [] } = calls.groupSurface.pictureOfStage?.({ width: 320, height: 180 }) ?? {};
      let count = 0;
      for (let at = 0; at < rgba.length; at += 4)
        if ((rgba[at + 1] ?? 0) > 100 && (rgba[at] ?? 0) < 90 && (rgba[at + 2] ?? 0) < 60) count++;
      return count;
    });
  await expect.poll(greens, { message: "the camera in a picture of the stage" }).toBeGreaterThan(1000);
  await tap(ada.page, "Share");
  await screen(bea.page).getByText("is sharing their screen").waitFor();
  await picturesMove(bea.page, "call-shared-screen");
  await screen(bea.page).getByRole("button", { name: "Full screen", exact: true }).dblclick();
  await screen(bea.page).getByRole("button", { name: "Leave full screen" }).waitFor();
  const shared = screen(bea.page).getByTestId("gallery-zoom");
  await shared.dblclick();
  await expect.poll(() => shared.getAttribute("data-zoomed")).toBe("true");
  // One Escape has to leave the full stage even while the shared screen is zoomed in; the End call
  // button in sight shows that the controls are back.
  await bea.page.keyboard.press("Escape");
  await screen(bea.page).getByRole("button", { name: "End call" }).waitFor();
  await tap(ada.page, "Stop share");
  await screen(bea.page).getByTestId("gcall-tiles").waitFor();

  await tap(ada.page, "Back to the app — call continues");
  await gone(screen(ada.page));
  // Writing in the chat shows that the app is usable while the call goes on behind it.
  await ada.page.getByRole("textbox", { name: "Message" }).fill("Still here");
  await ada.page.keyboard.press("Enter");
  await hearEachOther(ada, bea, cleo);
  await ada.page.getByTestId("docked-call-return").click();

  // A window that is closed has time for no more than this.
  await cleo.page.evaluate(() => {
    for (const connection of window.probe.connections) connection.deref()?.close();
  });
  // Cleo never pressed End call, so the others must notice the lost connections by themselves.
  for (const { page } of [ada, bea]) await gone(page.getByTestId(`gcall-tile-${cleo.account}`));
  await hearEachOther(ada, bea);
  // The sheet is opened before Ada leaves, to see that it closes along with the call.
  await bea.page.getByTestId("gcall_people").click();
  const people = bea.page.getByRole("dialog", { name: "On this call" });
  await people.waitFor();
  await tap(ada.page, "End call");
  await gone(screen(ada.page));
  await bea.page.getByText("Everyone left the call").waitFor();
  await gone(people);
  for (const { page } of [ada, bea]) {
    await page.getByRole("button", { name: "Voice call" }).waitFor();
    // No track may stay live after the end, or the microphone or camera would still be in use.
    await expect.poll(() => liveTracks(page)).toBe(0);
  }

  // Whoever still writes a note of one call can join the next, also after one between two.
  const callAda = async () => {
    await bea.page.getByTestId("chat-call-audio").click();
    // The chats lie below the note, with a bar of their own.
    await ada.page.getByTestId("ringing-group-call").last().getByRole("button", { name: "Join" }).click();
    await screen(ada.page).getByText("2 in the call · end-to-end encrypted").waitFor();
  };
  // A call between two comes first, so that its note is still open when the group call rings.
  await inWindow(bea.page, (app, peer) => app.calls.engine.startCall(peer, false), ada.account);
  await ada.page.getByTestId("call-accept-btn").click();
  await reaches(bea.page, "active");
  await ada.page.getByTestId("call-notes").click();
  await ada.page.getByTestId("call-note-body").waitFor();
  await bea.page.getByTestId("call-end").click();
  await reaches(ada.page, "idle");
  await callAda();
  await ada.page.keyboard.press("Escape");
  await tap(ada.page, "Notes");
  await ada.page.getByTestId("call-note-body").waitFor();
  await tap(bea.page, "End call");
  await gone(screen(ada.page));
  // Calls once more after a group call has ended, as the note is open from before that one too.
  await callAda();
});
