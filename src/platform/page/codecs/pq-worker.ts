import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = { run: () => pqKat.run() };

export type PqJobs = typeof jobs;
serveJobs(jobs);
