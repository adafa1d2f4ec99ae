/*
 * Walks three windows through a recorded group call in which the third person joins late. Each
 * window has a pitch of its own, so the pitches found in a recording tell whose sound is in it.
 * The recording is split in two when the newcomer arrives, and the test compares both parts by
 * number, reason for ending, video and voices.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { heard } from "#test/calls/call-probe.ts";
import { threeWindows } from "#test/calls/call-windows.ts";
import { humsIn, logged } from "#test/calls/recordings.ts";

const screen = (page: Page) => page.getByTestId("gcall-screen");
const tap = (page: Page, name: string) => screen(page).getByRole("button", { name, exact: true }).click();
const runs = (page: Page) =>
  screen(page).getByText("Recording — everyone on this call agreed").waitFor({ timeout: 60_000 });

test("somebody who joins a recorded call is only in the part that they have agreed to, with the stage's pictures", {
  timeout: 400_000,
}, async () => {
  const { ada, bea, cleo, gid } = await threeWindows({ width: 900, height: 720 });
  const hums = [ada, bea, cleo].map(({ pitch }) => pitch);
  const enter = async ({ page }: typeof ada, button: string) => {
    await page.getByTestId(`chat-g:${gid}`).click();
    // While it rings, its card offers the same as the chat.
    await page.getByRole("button", { name: button }).first().click();
    await screen(page).waitFor();
  };
  await enter(ada, "Voice call");
  await enter(bea, "Join");
  // Ada hears the others but not herself, so her own pitch is missing here, though it is in the
  // recordings below.
  await expect.poll(() => heard(ada.page, hums), { timeout: 60_000 }).toEqual([bea.pitch]);
  await tap(ada.page, "Record");
  await tap(bea.page, "Accept");
  await runs(ada.page);
  // Gives the first part some sound before the newcomer ends it.
  await ada.page.waitForTimeout(2500);

  await enter(cleo, "Join");
  await expect.poll(() => heard(ada.page, hums), { timeout: 60_000 }).toEqual([bea.pitch, cleo.pitch]);
  // Only the newcomer accepts this time; Bea's consent from before still holds.
  await tap(cleo.page, "Accept");
  await runs(ada.page);
  await tap(ada.page, "Video off");
  // The call began by voice, so pictures start only within the second part. Waiting for this entry
  // makes sure there is something to film before the recording stops.
  await logged(ada.page, "grec_video_on");
  await ada.page.waitForTimeout(3000);
  await tap(ada.page, "Stop rec");

  const parts = () =>
    inWindow(ada.page, ({ calls: { recordings } }) =>
      recordings.names.map((name) => {
        const { group, video } = recordings.get(name) ?? {};
        return [group?.part, group?.pausedReason, video];
      }),
    );
  // The later part comes first. The earlier one carries the reason it was ended and has no video,
  // as no camera was on yet.
  await expect.poll(parts, { timeout: 30_000 }).toEqual([
    [2, undefined, true],
    [1, "new_joiner", false],
  ]);
  // Position 1 is the earlier part, with the pitches of Ada and Bea alone; position 0 is the later
  // one, with all three.
  expect([await humsIn(ada.page, 1, hums), await humsIn(ada.page, 0, hums)]).toEqual([
    hums.slice(0, 2),
    hums,
  ]);
});
