/*
 * Turns the SVG of each mood into a 512 by 512 WebP by drawing it on a canvas in a headless
 * Chromium, and writes it under the mood's name into velmura_v1 beside the script.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { mascot, moods } from "./mascot.js";

// Stickers travel as pictures that everyone can show, so the drawings are made into those.

const folder = fileURLToPath(new URL("velmura_v1/", import.meta.url));
mkdirSync(folder, { recursive: true });
const browser = await chromium.launch({ executablePath: process.env.VELMURA_BROWSER ?? "/usr/bin/chromium" });
const page = await browser.newPage();
for (const mood of Object.keys(moods)) {
  // The function runs in the page and sees nothing from here, so the SVG goes in as an argument
  // and the bytes come back as a plain array.
  const picture = await page.evaluate(async (drawing) => {
    const image = new Image();
    image.src = `data:image/svg+xml,${encodeURIComponent(drawing)}`;
    await image.decode();
    const canvas = new OffscreenCanvas(512, 512);
    canvas.getContext("2d")?.drawImage(image, 0, 0);
    const blob = await canvas.convertToBlob({ type: "image/webp", quality: 0.9 });
    return [...new Uint8Array(await blob.arrayBuffer())];
  }, mascot(mood));
  writeFileSync(`${folder}${mood}.webp`, new Uint8Array(picture));
}
await browser.close();
