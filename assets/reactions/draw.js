import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { animatedWebp, cutOut } from "./animated-webp.js";
import { faceAt, facePicture } from "./characters.js";
import { channels, packs } from "./scenes.js";

// Makes the folders of the two packs, for `npm run publish -- pack`. Browsers write no animated pictures, so each frame is
// drawn as a picture of its own.

/** Raise it with each change: devices fetch a higher one by themselves. */
const version = 1;
const target = new URL("../../dist/reactions/", import.meta.url);
const loopSide = 320;
const stickerSide = 400;
/** How much smaller the characters are than in the stickers, which leaves room for what goes on around them. */
const scale = 0.8;

/** @typedef {import("./scenes.js").Shot} Shot */

/** @param {import("./characters.js").Character} character @param {Shot} shot @param {number} side */
function drawing(character, { pose = {}, sway = 0, face, behind = "", worn = "", before = "" }, side) {
  const { x = 0, y = 0, turn = 0, wide = 1, tall = 1 } = pose;
  const place = `translate(${256 + x} ${470 + y}) rotate(${turn}) scale(${scale * wide} ${scale * tall}) translate(-256 -452)`;
  // Cut out with a white rim, so that it stands on bubbles of any colour.
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 512 512" width="${side}" height="${side}">
  <filter id="rim" x="0" y="0" width="512" height="512" filterUnits="userSpaceOnUse">
    <feGaussianBlur in="SourceAlpha" stdDeviation="5"/>
    <feComponentTransfer result="wide"><feFuncA type="linear" slope="16" intercept="-1"/></feComponentTransfer>
    <feFlood flood-color="#fff"/><feComposite in2="wide" operator="in"/>
    <feMerge><feMergeNode/><feMergeNode in="SourceGraphic"/></feMerge>
  </filter>
  <g filter="url(#rim)">${behind}<g transform="${place}">${character.body(sway)}${face}${worn}</g>${before}</g>
</svg>`;
}

/** Where the face lies in a frame: its middle, half its width and height, and how far it is turned. @param {Shot} shot @param {number} side */
function trackOf({ pose: { x = 0, y = 0, turn = 0, wide = 1, tall = 1 } = {} }, side) {
  const angle = (turn * Math.PI) / 180;
  const fromX = (faceAt.x - 256) * scale * wide;
  const fromY = (faceAt.y - 452) * scale * tall;
  const place = [
    256 + x + fromX * Math.cos(angle) - fromY * Math.sin(angle),
    470 + y + fromX * Math.sin(angle) + fromY * Math.cos(angle),
    faceAt.radiusX * scale * wide,
    faceAt.radiusY * scale * tall,
  ];
  return [...place.map((one) => round((one * side) / 512)), round(turn)];
}

const round = (/** @type {number} */ value) => Math.round(value * 100) / 100;

rmSync(target, { recursive: true, force: true });
const browser = await chromium.launch({
  executablePath: process.env.VELMURA_BROWSER ?? "/usr/bin/chromium-headless-shell",
});
const page = await browser.newPage();

/** @param {string} svg @param {number} side @param {number} quality @param {string} [ground] */
async function webp(svg, side, quality, ground = "") {
  const picture = await page.evaluate(
    async ([svg, side, quality, ground]) => {
      const image = new Image();
      image.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      await image.decode();
      const canvas = new OffscreenCanvas(side, side);
      const pen = /** @type {OffscreenCanvasRenderingContext2D} */ (canvas.getContext("2d"));
      if (ground) {
        pen.fillStyle = ground;
        pen.fillRect(0, 0, side, side);
      }
      pen.drawImage(image, 0, 0);
      // The edge in a few steps looks the same, and takes half the room.
      const pixels = pen.getImageData(0, 0, side, side);
      for (let at = 3; at < pixels.data.length; at += 4)
        pixels.data[at] = 51 * Math.round((pixels.data[at] ?? 0) / 51);
      pen.putImageData(pixels, 0, 0);
      const blob = await canvas.convertToBlob({ type: "image/webp", quality });
      return [...new Uint8Array(await blob.arrayBuffer())];
    },
    /** @type {const} */ ([svg, side, quality, ground]),
  );
  return new Uint8Array(picture);
}

/** @param {string} svg @param {number} side @param {number} quality */
async function sticker(svg, side, quality) {
  return cutOut(side, side, await webp(svg, side, quality, "#fff"), await webp(svg, side, quality));
}

for (const [id, { character, scenes }] of Object.entries(packs)) {
  const folder = fileURLToPath(new URL(`${id}/`, target));
  mkdirSync(folder, { recursive: true });
  writeFileSync(`${folder}face.webp`, await webp(facePicture(character), 256, 1));
  const templates = [];
  for (const [scene, { name, tags, mood, does, draw, frames = 1, fps = 0 }] of Object.entries(scenes)) {
    const [side, quality] = frames > 1 ? [loopSide, 0.62] : [stickerSide, 0.85];
    const times = Array.from({ length: frames }, (_, at) => at / frames);
    const pictures = [];
    for (const t of times) pictures.push(await sticker(drawing(character, draw(t), side), side, quality));
    const [only = new Uint8Array()] = pictures;
    const file = `${scene}.webp`;
    writeFileSync(folder + file, frames > 1 ? animatedWebp(side, side, pictures, 1000 / fps) : only);
    templates.push({
      id: scene,
      name,
      kind: frames > 1 ? "loop" : "sticker",
      character: id,
      file,
      tags,
      mood,
      n: frames,
      fps,
      w: side,
      h: side,
      track: times.map((t) => trackOf(draw(t), side)),
      expr: times.map((t) => channels.map((channel) => round(does(t)[channel] ?? 0))),
    });
  }
  const { name } = character;
  const characters = [{ id, name, face: "face.webp" }];
  const manifest = { v: 2, kind: "doridezede", id, name, version, characters, templates };
  writeFileSync(`${folder}manifest.json`, JSON.stringify(manifest));
}
await browser.close();
