/*
 * Seals and opens media in a worker, and hands each result's buffer over without a copy.
 */
import { openMedia, sealMedia } from "#crypto/media/media.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = { seal: sealMedia, open: openMedia };

export type SealJobs = typeof jobs;
serveJobs(jobs, (made) => {
  const bytes = made instanceof Uint8Array ? made : (made as { blob: Uint8Array }).blob;
  return [bytes.buffer as ArrayBuffer];
});
