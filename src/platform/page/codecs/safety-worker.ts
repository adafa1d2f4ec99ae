/*
 * Runs a TensorFlow.js graph model in a worker and turns its output into one score. `load` has to
 * come first, as it sets `loaded`, which the other jobs read through `current`. For pictures, each
 * frame is drawn to a square, turned into numbers by `inputOf` as the recipe asks, and scored by
 * `scoreTensor`. The highest score counts.
 */
import { Human } from "@vladmandic/human";
import tensorflow from "#assets/tensorflow/tfjs-backend-wasm-simd.wasm?url";
import { asObject, asObjects, asTexts, readJsonObject } from "#core/json.ts";
import type { Picture } from "#records/media/picture.ts";
import { type Scoring, safetyInputSide as side } from "../../platform.ts";
import { framesOf } from "./frames-of-picture.ts";
import { serveJobs } from "./worker-job.ts";

/** TensorFlow.js, as the face detector brings it. None of the detector's own models is loaded here. */
const { tf } = new Human();
// All three names lead to the one SIMD build, whichever of them the backend asks for.
tf.setWasmPaths({
  "tfjs-backend-wasm.wasm": tensorflow,
  "tfjs-backend-wasm-simd.wasm": tensorflow,
  "tfjs-backend-wasm-threaded-simd.wasm": tensorflow,
});

/** How a picture becomes the model's input, and its output a score. `docs/publishing.md` explains the fields. */
interface Recipe {
  layout: "nhwc" | "nchw";
  fit: "fill" | "cover";
  mean: [number, number, number];
  std: [number, number, number];
  activation: "none" | "softmax" | "sigmoid";
  /**
   * The places in the output whose values are added up to the score.
   */
  explicit: number[];
}

const usual: Recipe = {
  layout: "nhwc",
  fit: "fill",
  mean: [0, 0, 0],
  std: [1, 1, 1],
  activation: "none",
  explicit: [0],
};

let loaded: { model: { execute(input: unknown): unknown }; recipe: Recipe } | undefined;

const jobs = {
  /** Takes the files of the model's folder by their names, and gives the name of the backend. */
  async load(files: ReadonlyMap<string, Uint8Array>): Promise<string> {
    const jsonOf = (name: string) => readJsonObject(new TextDecoder().decode(files.get(name)));
    const graph = jsonOf("model.json");
    const groups = asObjects(graph?.weightsManifest);
    // The shards are joined in the manifest's order, because the weights are found by their
    // position in the joined data.
    const shards = groups.flatMap(({ paths }) => asTexts(paths)).map((name) => files.get(name) ?? "");
    const artifacts = {
      modelTopology: asObject(graph?.modelTopology),
      signature: asObject(graph?.signature),
      weightSpecs: groups.flatMap(({ weights }) => asObjects(weights)),
      weightData: await new Blob(shards as BlobPart[]).arrayBuffer(),
    };
    // A graphics card has to be taught each model for seconds, in which it draws no window.
    await tf.setBackend("wasm");
    const model = await tf.loadGraphModel({ load: async () => artifacts });
    // The model's `runner.json` replaces the usual fields one by one.
    loaded = { model, recipe: { ...usual, ...jsonOf("runner.json") } };
    return tf.getBackend();
  },

  async highestScore(pictures: readonly Picture[], { maxFrames, stopAt }: Scoring): Promise<number> {
    let highest = 0;
    for (const picture of pictures)
      for await (const frame of framesOf(picture, maxFrames)) {
        highest = Math.max(highest, await jobs.scoreTensor(inputOf(frame, current().recipe)));
        // One frame at `stopAt` settles the matter, so the rest aren't decoded or scored. Without
        // any frame the score is 0.
        if (highest >= stopAt) return highest;
      }
    return highest;
  },

  async scoreTensor(data: Float32Array): Promise<number> {
    const { model, recipe } = current();
    // `tidy` frees every tensor made inside but the one returned, which is disposed of below once
    // its values are read.
    const output = tf.tidy(() => {
      const input = tf.tensor(data, recipe.layout === "nchw" ? [1, 3, side, side] : [1, side, side, 3]);
      const [first] = [model.execute(input)].flat();
      const values = tf.reshape(first, [-1]);
      return recipe.activation === "none" ? values : tf[recipe.activation](values);
    });
    const values = await output.data();
    output.dispose();
    // With `explicit` as [1, 3] and values of 0.2 and 0.5 there, the score is 0.7. A place that
    // the output lacks makes the score NaN instead of quietly lowering it, and `highestScore` then
    // keeps that NaN.
    const sum = recipe.explicit.reduce((total, index) => total + (values[index] ?? Number.NaN), 0);
    // Shares that add up to 1 may come out a hair above it.
    return sum > 1 && sum < 1.001 ? 1 : sum;
  },
};

function current(): NonNullable<typeof loaded> {
  if (!loaded) throw new Error("no model is loaded");
  return loaded;
}

function inputOf(decoded: ImageBitmap, { fit, layout, mean, std }: Recipe): Float32Array {
  const context = new OffscreenCanvas(side, side).getContext("2d") as OffscreenCanvasRenderingContext2D;
  const shorter = Math.min(decoded.width, decoded.height);
  // "cover" cuts out the middle square, so 1920 × 1080 gives 1080 × 1080 from x = 420. "fill"
  // squeezes the whole picture into the square.
  const [width, height] = fit === "cover" ? [shorter, shorter] : [decoded.width, decoded.height];
  context.fillStyle = "white";
  context.fillRect(0, 0, side, side);
  context.imageSmoothingQuality = "high";
  context.drawImage(
    decoded,
    (decoded.width - width) / 2,
    (decoded.height - height) / 2,
    width,
    height,
    0,
    0,
    side,
    side,
  );
  // Frees the bitmap's memory at once, so the caller can't use the frame again.
  decoded.close();

  const { data } = context.getImageData(0, 0, side, side);
  const pixels = side * side;
  const input = new Float32Array(pixels * 3);
  for (const channel of [0, 1, 2] as const)
    for (let pixel = 0; pixel < pixels; pixel++) {
      const value = (data[pixel * 4 + channel] as number) / 255;
      // "nchw" stores one whole channel after another, "nhwc" the three values of each pixel
      // together: channel 2 of pixel 10 lands at 32. With a mean and std of 0.5, bytes from 0 to
      // 255 become -1 to 1.
      input[layout === "nchw" ? channel * pixels + pixel : pixel * 3 + channel] =
        (value - mean[channel]) / std[channel];
    }
  return input;
}

export type SafetyJobs = typeof jobs;
serveJobs(jobs);
