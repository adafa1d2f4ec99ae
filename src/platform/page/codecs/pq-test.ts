import type { PqJobs } from "./pq-worker.ts";
import { jobsIn } from "./worker-job.ts";

const inWorker = jobsIn<PqJobs>(
  () => new Worker(new URL("./pq-worker.ts", import.meta.url), { type: "module" }),
);

/** A worker may die without a word, and no message leaves before this is over. */
const longest = 10_000;

/** The vectors and the time that they take stay out of the page. */
export const testPostQuantum = () => inWorker("run", [], AbortSignal.timeout(longest));
