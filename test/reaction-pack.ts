import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { publishPack } from "../scripts/publisher/packs.ts";
import { emptyFolder } from "./folder.ts";
import { webp } from "./pictures.ts";
import { publishedAt } from "./publisher.ts";
import type { TestRelay } from "./relay-switches.ts";

const [red, green, blue, yellow] = [
  [220, 60, 60],
  [40, 160, 90],
  [60, 90, 220],
  [240, 200, 60],
] as const;

/** The files of a small pack: two characters, a loop of each, and two stickers. A later version has other colours. */
export function reactionPack(version = 1, id = "faces") {
  const shared = {
    w: 96,
    h: 96,
    n: 2,
    fps: 10,
    track: [
      [48, 48, 20, 24, 0],
      [48, 40, 20, 24, 10],
    ],
  };
  const still = { ...shared, kind: "sticker", n: 1, fps: 0, track: [[48, 48, 24, 28, 0]] };
  const manifest = {
    v: 2,
    kind: "doridezede",
    id,
    name: "Faces",
    version,
    characters: [
      { id: "velmu", name: "Velmu", face: "velmu.webp" },
      { id: "nubix", name: "Nubix", face: "nubix.webp" },
    ],
    templates: [
      {
        id: "slow_clap",
        kind: "loop",
        character: "velmu",
        file: "clap.webp",
        tags: ["slow clap"],
        // A face that smiles, and opens its mouth.
        expr: [0.1, 0.9].map((open) => [1, 0, open, 0, 0, 0, 0, 0, 0, 0, 0]),
        ...shared,
      },
      { id: "wave", kind: "loop", character: "nubix", file: "clap.webp", tags: ["wave"], ...shared },
      { id: "thumbs_up", character: "velmu", file: "thumb.webp", tags: ["thumbs up"], ...still },
      // So near that the face is far larger than its frame.
      {
        id: "close_up",
        character: "velmu",
        file: "thumb.webp",
        tags: ["close up"],
        ...still,
        track: [[48, 48, 1e6, 1e6, 0]],
      },
    ],
  };
  const frames = version === 1 ? [red, green] : [blue, green];
  const files = {
    "velmu.webp": webp(64, 64, [yellow]),
    "nubix.webp": webp(64, 64, [[160, 90, 200]]),
    "clap.webp": webp(96, 96, frames),
    "thumb.webp": webp(96, 96, [green]),
  };
  return { manifest, files };
}

/** Publishes it at this relay as the publisher does. Gives the name of its file. */
export async function publishReactions(relay: TestRelay, version?: number, id?: string): Promise<string> {
  const { files, manifest } = reactionPack(version, id);
  const folder = await emptyFolder();
  for (const [name, content] of Object.entries(files)) await writeFile(join(folder, name), content);
  await writeFile(join(folder, "manifest.json"), JSON.stringify(manifest));
  return (await publishPack(publishedAt(relay), folder)).split(" ").at(-1) ?? "";
}
