/*
 * Takes two browser windows through a recorded call, from the ringing to the listed recording, and
 * checks by pitch that both sides are heard in it. Each window hums at a pitch of its own, which
 * is how one is told from the other.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { inWindow } from "#test/at-home.ts";
import { hears } from "#test/call-probe.ts";
import { twoWindows } from "#test/call-windows.ts";
import { humsIn } from "#test/recordings.ts";

const screen = (page: Page) => page.getByTestId("call-screen");
/**
 * Without `exact` a part of a name would do, and `Record` could also match a button with a longer
 * name.
 */
const tap = (page: Page, name: string) => screen(page).getByRole("button", { name, exact: true }).click();
const listed = (page: Page) => inWindow(page, ({ calls }) => calls.recordings.names.length);

test("a recorded call", { timeout: 180_000 }, async () => {
  const { ada, bea } = await twoWindows({ width: 1000, height: 760 });
  const hums = [ada.pitch, bea.pitch];
  await inWindow(ada.page, ({ calls }, peer) => calls.engine.startCall(peer), bea.account);
  await tap(bea.page, "Accept");
  // Both directions have to carry sound before the recording begins, or a pitch might be missing
  // because of the connection.
  await expect.poll(() => hears(ada.page, bea.pitch)).toBe(true);
  await expect.poll(() => hears(bea.page, ada.pitch)).toBe(true);

  await tap(ada.page, "Record");
  await tap(bea.page, "Accept");
  await screen(ada.page).getByText("Recording — with their consent").waitFor();
  await ada.page.waitForTimeout(3000);
  // The camera comes on in the middle, so the recording has to last through the change to video.
  await tap(ada.page, "Camera");
  await tap(bea.page, "Accept");
  await ada.page.waitForTimeout(5000);
  await tap(ada.page, "Stop rec");
  // Sealing goes on after the tap, so the list is polled until the recording is there.
  await expect.poll(() => listed(ada.page)).toBe(1);
  console.log(
    await inWindow(ada.page, ({ calls: { recordings } }) =>
      recordings.names.map((n) => [n, recordings.get(n)]),
    ),
  );
  expect(await humsIn(ada.page, 0, hums)).toEqual(hums);
  console.log();
});
