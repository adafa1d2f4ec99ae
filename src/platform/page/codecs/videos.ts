/*
 * Turns the page's video calls into jobs of the video worker. Each call gets a worker of its own,
 * which is ended once its job settles or the signal aborts.
 */
import { PlatformError, type Videos } from "../../platform.ts";
import type { VideoJobs } from "./video-worker.ts";
import { jobsIn } from "./worker-job.ts";

/**
 * Pixels of the longer side. A smaller video isn't enlarged.
 */
const longest = { poster: 1280, frame: 160 };

/** The host knows this worker by its file's name, and gives it a content policy of its own. */
export const videoJob = jobsIn<VideoJobs>(
  () => new Worker(new URL("./video-worker.ts", import.meta.url), { type: "module" }),
);

export const pageVideos: Videos = {
  measure: (address, signal) => videoJob("measure", [address], signal),
  async poster(address, signal) {
    // For a single frame the job needn't find the video's end. It skips a frame it can't get, so
    // the list may be empty.
    const [poster] = await videoJob("frames", [address, 1, longest.poster], signal);
    if (!poster) throw new PlatformError("damaged", "the video has no first frame");
    return poster;
  },
  frames: (address, count, signal) => videoJob("frames", [address, count, longest.frame], signal),
  trim: (address, range, signal) => videoJob("trim", [address, range], signal),
  smaller: (address, onProgress, signal) => videoJob("smaller", [address], signal, onProgress),
  portable: (recorded, audioBitRate, signal) => videoJob("portable", [recorded, audioBitRate], signal),
};
