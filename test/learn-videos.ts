/*
 * Lays out a folder as the publishing script reads it, with a clip, a poster and a catalog, and
 * has that script publish it to the test's relay.
 */
import { copyFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { publishVideos } from "../scripts/publisher/videos.ts";
import { emptyFolder } from "./folder.ts";
import { publishedAt } from "./publisher.ts";
import type { TestRelay } from "./relay-switches.ts";
import { samplePath } from "./samples.ts";

/** Publishes the sample clip as the learning video "Welcome", with these changes to the catalog. */
export async function publishLearnVideo(relay: TestRelay, changes: object = {}): Promise<void> {
  const folder = await emptyFolder();
  const rendition = { file: "intro-v1.mp4", poster: "intro-v1.webp", dur: 75.4 };
  // Dark and light share one rendition, so one clip and one poster are enough.
  const files = { dark: rendition, light: rendition };
  const videos = [{ id: "intro", title: "Welcome", summary: "The first steps", section: "start", files }];
  await copyFile(samplePath("clip.mp4"), join(folder, rendition.file));
  await copyFile(samplePath("photo.jpg"), join(folder, rendition.poster));
  // `changes` are spread last and replace whole keys: a `videos` given there takes the place of
  // the list with "intro" and is not merged into it.
  await writeFile(
    join(folder, "catalog.json"),
    JSON.stringify({ sections: { start: "Start" }, videos, ...changes }),
  );
  await publishVideos(publishedAt(relay), folder);
}
