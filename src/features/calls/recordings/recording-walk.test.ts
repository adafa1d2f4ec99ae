/*
 * Walks through a whole call between two windows and records it twice: first with sharing allowed
 * and a camera that comes on late, then without sharing and with the own microphone off. The
 * recordings are then checked by their sound, by where their pictures begin, and by what the list
 * and the player offer. Later steps rely on the order of the names, where the newest recording
 * comes first.
 */
import { FilePathSource, Input, MP4 } from "mediabunny";
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { accessibilityFaults } from "#test/accessibility.ts";
import { inWindow } from "#test/at-home.ts";
import { hears } from "#test/calls/call-probe.ts";
import { reaches, soon, twoWindows } from "#test/calls/call-windows.ts";
import { humsIn, logged } from "#test/calls/recordings.ts";
import { gone } from "#test/window.ts";

const screen = (page: Page) => page.getByTestId("call-screen");
const tap = (page: Page, name: string) => screen(page).getByRole("button", { name, exact: true }).click();
const listed = (page: Page) => inWindow(page, ({ calls }) => calls.recordings.names.length);

/** When the pictures of a recording begin, in seconds. */
async function filmStart(page: Page, index: number): Promise<number | undefined> {
  // The index is passed as an argument, since the function runs in the page and can't see the
  // variables of the test.
  const path = await inWindow(
    page,
    ({ calls: { recordings } }, index) => recordings.plainCopy(recordings.names[index] ?? ""),
    index,
  );
  const track = await new Input({
    formats: [MP4],
    source: new FilePathSource(path ?? ""),
  }).getPrimaryVideoTrack();
  // Undefined where the file has no video track, which makes the comparison in the test fail.
  return track?.getFirstTimestamp();
}

test("a call is recorded with both voices and its pictures, and the recordings play in the Calls tab", {
  timeout: 400_000,
}, async () => {
  const { ada, bea } = await twoWindows({ width: 1200, height: 800 });
  const hums = [ada.pitch, bea.pitch];
  await inWindow(ada.page, ({ calls }, peer) => calls.engine.startCall(peer), bea.account);
  await tap(bea.page, "Accept");
  // Both voices have to arrive before the recording starts, or it could begin with silence.
  await soon(() => hears(ada.page, bea.pitch)).toBe(true);
  await soon(() => hears(bea.page, ada.pitch)).toBe(true);

  await tap(ada.page, "Record");
  await tap(bea.page, "Accept");
  await screen(ada.page).getByText("Recording — with their consent").waitFor();
  // These seconds without a camera are what the check of the film's start measures later.
  await ada.page.waitForTimeout(4000);
  await tap(ada.page, "Camera");
  await tap(bea.page, "Accept");
  // The time for the pictures counts from when the recorder has logged them, not from the tap.
  await logged(ada.page, "rec_video_on");
  await ada.page.waitForTimeout(3000);
  await tap(ada.page, "Stop rec");

  // The next one begins at once, with the own microphone off.
  await tap(ada.page, "Mic");
  await tap(ada.page, "Record");
  await tap(bea.page, "Accept, no sharing");
  await screen(ada.page).getByText("Recording — with their consent").waitFor();
  await ada.page.waitForTimeout(2500);
  // Nobody taps "Stop rec" this time: the end of the call has to end the recording and get it
  // listed.
  await tap(ada.page, "End call");
  await reaches(ada.page, "idle");
  await soon(() => listed(ada.page)).toBe(2);

  // Index 1 is the older recording, with both pitches. Index 0 was made with the own microphone
  // off, so only the other side's pitch may be in it.
  expect([await humsIn(ada.page, 1, hums), await humsIn(ada.page, 0, hums)]).toEqual([hums, [bea.pitch]]);
  // The call was one by voice for longer than that.
  expect(await filmStart(ada.page, 1)).toBeGreaterThan(3);

  await ada.page.getByTestId("rail-tab-1").click();
  await ada.page.getByRole("button", { name: "Records" }).click();
  const menus = ada.page.getByTestId("recording-menu");
  await expect.poll(() => menus.count()).toBe(2);
  const area = "[data-testid=desktop-master] [data-shown=true] main";
  expect(await accessibilityFaults(ada.page, area)).toEqual([]);
  // The first menu belongs to the second recording, which was accepted without sharing. "Rename"
  // is awaited first, because a count of 0 for "Share" would also hold before the menu is open.
  await menus.first().click();
  await ada.page.getByRole("menuitem", { name: "Rename" }).waitFor();
  expect(await ada.page.getByRole("menuitem", { name: "Share" }).count()).toBe(0);
  await ada.page.keyboard.press("Escape");

  // The last one is the older recording, which may be shared, so its player has to offer the share
  // button that the other's menu lacks.
  await ada.page.getByTestId("recording-play").last().click();
  const film = ada.page.locator("video");
  await soon(() => film.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(0.3);
  // Jumps to the end, where playing stops: the toggle must offer "Play" again, and the slider must
  // stand at 100.
  await ada.page.getByTestId("call-playback-seek").press("End");
  const toggle = ada.page.getByTestId("call-playback-toggle");
  await expect.poll(() => toggle.getAttribute("aria-label")).toBe("Play");
  expect(await ada.page.getByTestId("call-playback-seek").getAttribute("aria-valuenow")).toBe("100");
  expect(await ada.page.getByTestId("call-video-share").count()).toBe(1);
  await ada.page.keyboard.press("Escape");
  await gone(film);
});
