import { copyFileSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";

// Makes the folder of the safety model, for `npm run publish -- pack`, and fetches what computes it. That must be of the same
// version as the TensorFlow.js of @vladmandic/human. The packages have much else, so they are installed only for this:
//
//     npm install --no-save nsfwjs@4.3.0 @tensorflow/tfjs-backend-wasm@4.22.0 && node assets/safety/collect.js

/** Raise it with each change: devices keep the verdicts of a model that has the same. */
const version = 1;
const target = fileURLToPath(new URL("../../dist/safety/", import.meta.url));
const packages = new URL("../../node_modules/", import.meta.url);
/** How many pixels a side Velmura gives to a model, and how many this one takes. */
const given = 384;
const taken = 224;
/** Of drawings, explicit drawings, harmless photos, explicit photos, and those that are only suggestive. */
const explicit = [1, 3];

const load = createRequire(import.meta.url);
const read = (/** @type {string} */ name) =>
  load(fileURLToPath(new URL(`nsfwjs/dist/models/mobilenet_v2_mid/${name}.min.js`, packages)));
const { modelTopology, weightsManifest } = read("model");
const [{ paths, weights }] = weightsManifest;

// The model's first step gets the picture from a new one, which makes it smaller.
const { node: nodes } = modelTopology;
const input = nodes.find((/** @type {{ op: string }} */ { op }) => op === "Placeholder");
for (const node of nodes)
  node.input = node.input?.map((/** @type {string} */ name) => (name === input.name ? "smaller" : name));
input.attr.shape.shape.dim = [-1, given, given, 3].map((size) => ({ size: String(size) }));
nodes.push(
  { name: "side", op: "Const", attr: { dtype: { type: "DT_INT32" } } },
  {
    name: "smaller",
    op: "ResizeBilinear",
    input: [input.name, "side"],
    attr: { half_pixel_centers: { b: true } },
  },
);
const shards = paths.map((/** @type {string} */ name) => Buffer.from(read(name), "base64"));
const side = Buffer.from(Int32Array.of(taken, taken).buffer);

const manifest = {
  kind: "safety",
  id: "mobilenet-v2-mid",
  version,
  platform: "android",
  load: "model",
  // Of 1350 harmless photos, drawings and screens, 1280 score below 0.1 and 5 above 0.75.
  thresholds: { nudge: 0.75, blur: 0.75, block: 0.9 },
  selftest: [
    { freq: 0.7, amp: 0.5, expect: 0.143, tol: 0.03 },
    { freq: 0.05, amp: 0.5, expect: 0.065, tol: 0.03 },
  ],
};
const files = {
  "manifest.json": JSON.stringify(manifest),
  "model/model.json": JSON.stringify({
    modelTopology,
    weightsManifest: [
      { paths: ["weights.bin"], weights: [...weights, { name: "side", shape: [2], dtype: "int32" }] },
    ],
  }),
  "model/weights.bin": Buffer.concat([...shards, side]),
  "model/runner.json": JSON.stringify({ explicit }),
};
rmSync(target, { recursive: true, force: true });
mkdirSync(`${target}model`, { recursive: true });
for (const [name, content] of Object.entries(files)) writeFileSync(target + name, content);

const backend = "tfjs-backend-wasm-simd.wasm";
copyFileSync(
  new URL(`@tensorflow/tfjs-backend-wasm/dist/${backend}`, packages),
  new URL(`../tensorflow/${backend}`, import.meta.url),
);
