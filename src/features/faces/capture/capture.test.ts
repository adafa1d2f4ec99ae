/*
 * Checks the square cut with plain numbers, then goes through the capture in a browser window. A
 * canvas takes the camera's place there, and has to do so before the capture is opened. One mood
 * is photographed, four are closed, and the stored set is read back through the app's own decoder.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { programFolder } from "#platform/node/threads/thread.ts";
import { inWindow } from "#test/at-home.ts";
import { drawnFace } from "#test/drawn-face.ts";
import { openWindow } from "#test/window.ts";
import { FaceRig } from "../rig/face-rig.ts";
import { squareAround } from "./build-face-card.ts";

const drawing = readFileSync(join(programFolder, "test/samples/face.svg"), "utf8");

test("the photo is cut to a square around the face that never leaves it", () => {
  const rig = FaceRig.fromMlKit(drawnFace(), 320) as FaceRig;
  // An oval of 180 × 240 around 160, 160
  const large = squareAround(rig.scaled(1), 1000);
  // Centred on 160, a side of 456 would begin at 160 − 228 = −68, so the square is moved to 0 and
  // keeps its size.
  expect(large).toMatchObject({ x: 0, y: 0, width: 456, height: 456 });
  expect(squareAround(rig, 320)).toEqual({ x: 0, y: 0, width: 320, height: 320 });
  const { x, y, width } = squareAround(rig.scaled(5), 3000);
  expect([x, y, width]).toEqual([0, 0, 2280]);
});

test("the user's own face is taken in one mood, and the others are left out", {
  timeout: 180_000,
}, async () => {
  const { page } = await openWindow("/kit?only=capture");
  await page.getByRole("button", { name: "Set up your face" }).waitFor();
  await inWindow(
    page,
    async (_, svg) => {
      const image = new Image();
      image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      await image.decode();
      const canvas = document.createElement("canvas");
      Object.assign(canvas, { width: 640, height: 480 });
      // Painted again on each animation frame, since a canvas stream gives a new picture only
      // after the canvas was painted.
      const draw = () => {
        canvas.getContext("2d")?.drawImage(image, 80, 0, 480, 480);
        requestAnimationFrame(draw);
      };
      draw();
      navigator.mediaDevices.getUserMedia = async () => canvas.captureStream(10);
    },
    drawing,
  );
  const press = (name: string) => page.getByRole("button", { name, exact: true }).last().click();
  await press("Set up your face");
  await page.getByText("1 of 5 · I am Normal").waitFor();
  await press("Take photo");
  await page.getByText("1 of 5 · I AM NORMAL").waitFor();
  await press("Save");
  for (const mood of [
    "2 of 5 · I am Happy",
    "3 of 5 · I am Sad",
    "4 of 5 · I am Angry",
    "5 of 5 · I am this",
  ]) {
    // Each title is awaited first, or the press could still hit the camera of the mood before.
    await page.getByText(mood).waitFor();
    await press("Close camera");
  }
  await page.getByText("true", { exact: true }).waitFor();
  const kept = await inWindow(page, async ({ faces }) => {
    const identity = await faces.identities.mmIdentityAt(faces.cards.selfFaceCard ?? "");
    return [identity?.style, Object.keys(identity?.faces ?? {}), identity?.faces.neutral.rig !== undefined];
  });
  // Moods without a photo have no entry at all, rather than an empty one.
  expect(kept).toEqual(["toon", ["neutral"], true]);
});
