/*
 * Runs the `pqKat` self-test in a worker, once sodium has been loaded.
 */
import { pqKat } from "#crypto/primitives/pq-self-test.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { serveJobs } from "./worker-job.ts";

const jobs = { run: () => loadSodium().then(() => pqKat.run()) };

export type PqJobs = typeof jobs;
serveJobs(jobs);
