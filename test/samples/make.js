import { execFileSync } from "node:child_process";
import { generateKeyPairSync } from "node:crypto";
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium } from "playwright-core";

// Makes the files beside it; `test/samples.ts` says what they hold. Needs "libheif-examples" from Debian.
// Run: node test/samples/make.js

const libraries = {
  "/mediabunny.js": "mediabunny/dist/bundles/mediabunny.mjs",
  "/aac.js": "@mediabunny/aac-encoder/dist/bundles/mediabunny-aac-encoder.mjs",
};
const html = `<script type="importmap">{ "imports": { "mediabunny": "/mediabunny.js" } }</script>`;

const executablePath = process.env.VELMURA_BROWSER ?? "/usr/bin/chromium-headless-shell";
const browser = await chromium.launch({ executablePath });
const page = await browser.newPage();
// Codecs need a secure origin. Nothing listens there: the routes answer.
await page.route("http://localhost/", (route) => route.fulfill({ contentType: "text/html", body: html }));
for (const [address, file] of Object.entries(libraries)) {
  const body = readFileSync(new URL(`../../node_modules/${file}`, import.meta.url));
  await page.route(`**${address}`, (route) => route.fulfill({ contentType: "text/javascript", body }));
}
await page.goto("http://localhost/");

const made = await page.evaluate(async (aac) => {
  const library = await import("mediabunny");
  (await import(aac)).registerAacEncoder();

  /** @param {OffscreenCanvas} canvas @param {string} sky @param {number} sunAt From 0 to 1. */
  function draw(canvas, sky, sunAt) {
    const { width, height } = canvas;
    const pen = /** @type {OffscreenCanvasRenderingContext2D} */ (canvas.getContext("2d"));
    pen.fillStyle = sky;
    pen.fillRect(0, 0, width, height);
    pen.fillStyle = "#ffd54f";
    pen.beginPath();
    pen.arc(width * sunAt, height / 2, height / 6, 0, 7);
    pen.fill();
    pen.fillStyle = "#1b3a4b";
    pen.fillRect(0, height * 0.7, width, height);
  }

  /** @param {number} width @param {number} height @param {number} turn */
  async function photo(width, height, turn) {
    const canvas = new OffscreenCanvas(width, height);
    const stored = new OffscreenCanvas(turn ? height : width, turn ? width : height);
    draw(canvas, "#4fa3e0", 0.7);
    const pen = stored.getContext("2d");
    pen?.translate(stored.width / 2, stored.height / 2);
    pen?.rotate((-turn * Math.PI) / 180);
    pen?.drawImage(canvas, -width / 2, -height / 2);
    const jpeg = await stored.convertToBlob({ type: "image/jpeg", quality: 0.5 });
    return [...new Uint8Array(await jpeg.arrayBuffer())];
  }

  /** @param {{ video: boolean, rotation?: 0 | 90 }} how */
  async function mp4({ video, rotation = 0 }) {
    const skies = ["#d02020", "#20a020", "#2020d0", "#d0d0d0"];
    const target = new library.BufferTarget();
    const format = new library.Mp4OutputFormat({ fastStart: "in-memory" });
    const output = new library.Output({ format, target });
    const canvas = new OffscreenCanvas(320, 180);
    const frames = new library.CanvasSource(canvas, { codec: "avc", bitrate: 40_000, keyFrameInterval: 10 });
    const sound = new library.AudioBufferSource({ codec: "aac", bitrate: 32_000 });
    if (video) output.addVideoTrack(frames, { rotation, frameRate: 10 });
    output.addAudioTrack(sound);
    if (video) output.setMetadataTags({ title: "Filmed at home" });
    await output.start();
    const tone = new AudioBuffer({ length: 4 * 24_000, sampleRate: 24_000 });
    tone.copyToChannel(
      Float32Array.from({ length: tone.length }, (_, at) => Math.sin(at / 9) / 4),
      0,
    );
    await sound.add(tone);
    for (let at = 0; video && at < 40; at++) {
      draw(canvas, skies[Math.floor(at / 10)] ?? "", 0.2 + at / 60);
      await frames.add(at / 10, 0.1);
    }
    await output.finalize();
    return [...new Uint8Array(target.buffer ?? new ArrayBuffer(0))];
  }

  return {
    "photo.jpg": await photo(800, 600, 0),
    "from-camera.jpg": await photo(1800, 2400, 90),
    "photo.heic": await photo(240, 320, 0),
    "clip.mp4": await mp4({ video: true }),
    "upright.mp4": await mp4({ video: true, rotation: 90 }),
    "note.m4a": await mp4({ video: false }),
  };
}, "/aac.js");
await browser.close();

/** A segment with two tags: the picture is to be turned to the right, and a description. */
function exif() {
  const description = Buffer.from("Taken at home\0");
  const header = Buffer.from("ffe1 0000 457869660000 4d4d002a00000008 0002".replaceAll(" ", ""), "hex");
  const tags = "010e 0002 0000000e 00000026 0112 0003 00000001 00060000 00000000";
  const segment = Buffer.concat([header, Buffer.from(tags.replaceAll(" ", ""), "hex"), description]);
  segment.writeUInt16BE(segment.length - 2, 2);
  return segment;
}

/** @param {number[]} jpeg */
function heicOf(jpeg) {
  const folder = mkdtempSync(join(tmpdir(), "heic-"));
  const from = join(folder, "photo.jpg");
  const to = join(folder, "photo.heic");
  writeFileSync(from, new Uint8Array(jpeg));
  execFileSync("heif-enc", ["--quality", "30", from, "--output", to]);
  return [...readFileSync(to)];
}

/** One pixel that is red and blue in turns. */
function blinkingGif() {
  const start = "474946383961 01000100 800000 d020202020d0 21ff0b4e45545343415045322e300301000000";
  const frame = (/** @type {string} */ pixel) => `21f9040032000000 2c000000000100010000 0202${pixel}0100`;
  return Buffer.from(`${start}${frame("44")}${frame("4c")}3b`.replaceAll(" ", ""), "hex");
}

/** As many as there are kinds of coins. */
function coinKeys() {
  const one = () => generateKeyPairSync("rsa", { modulusLength: 2048 }).privateKey;
  return Buffer.from(
    Array.from({ length: 12 }, () => one().export({ type: "pkcs8", format: "pem" })).join(""),
  );
}

made["from-camera.jpg"].splice(2, 0, ...exif());
made["photo.heic"].splice(2, 0, ...exif());
made["photo.heic"] = heicOf(made["photo.heic"]);
const others = { "blink.gif": blinkingGif(), "coin-keys.pem": coinKeys() };
for (const [name, bytes] of Object.entries({ ...made, ...others }))
  writeFileSync(new URL(name, import.meta.url), new Uint8Array(bytes));
