import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { build } from "#build";
import type { SafetyRunner } from "#platform/platform.ts";
import { readPictureHeader } from "#records/media/picture-header.ts";
import { publishPack } from "../scripts/publisher/packs.ts";
import { PublishedFolder } from "../scripts/publisher/published-folder.ts";
import { emptyFolder } from "./folder.ts";
import { publisher } from "./languages.ts";
import type { TestRelay } from "./relay-switches.ts";

/** A real model that takes the mean of its input's magnitudes: the brighter a picture, the higher its score. */
const graph = {
  modelTopology: {
    node: [
      { name: "x", op: "Placeholder" },
      { name: "axes", op: "Const" },
      { name: "magnitudes", op: "Abs", input: ["x"] },
      { name: "y", op: "Mean", input: ["magnitudes", "axes"] },
    ],
    versions: {},
  },
  weightsManifest: [{ paths: ["weights.bin"], weights: [{ name: "axes", shape: [4], dtype: "int32" }] }],
};

/** Publishes that model as the publisher's script does, with these changes to its manifest. Gives the pack's file name. */
export async function publishSafetyModel(
  relay: TestRelay,
  changes: object = {},
  key = publisher,
): Promise<string> {
  const folder = await emptyFolder();
  const manifest = {
    kind: "safety",
    id: "brightness",
    platform: build.platform,
    load: "model",
    selftest: [0.5, 1].map((amp) => ({ freq: 0.01, amp, expect: (2 * amp) / Math.PI, tol: 0.001 })),
    thresholds: { nudge: 0.1, blur: 0.15, block: 0.8 },
    ...changes,
  };
  await mkdir(join(folder, "model"));
  await writeFile(join(folder, "manifest.json"), JSON.stringify(manifest));
  await writeFile(join(folder, "model/model.json"), JSON.stringify(graph));
  await writeFile(join(folder, "model/weights.bin"), Int32Array.of(0, 1, 2, 3));
  return publishPack(new PublishedFolder(relay.published.folder, key), folder);
}

/** For `phones`, which decode nothing: it passes that model's self-tests, and scores a picture 800 wide as 0.8. */
export class WidthRunner implements SafetyRunner {
  pictures = 0;
  /** What happens while it looks at a video's frames, which are all explicit. */
  whileScanning = async () => {};

  async load(): Promise<string> {
    return "widths";
  }

  async scoreImageBytes(picture: Uint8Array): Promise<number> {
    this.pictures++;
    return (readPictureHeader(picture)?.width ?? 0) / 1000;
  }

  async scoreVideo(): Promise<number> {
    await this.whileScanning();
    return 1;
  }

  async scoreTensor(data: Float32Array): Promise<number> {
    return data.reduce((sum, value) => sum + Math.abs(value), 0) / data.length;
  }
}
