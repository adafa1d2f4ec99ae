/*
 * Sends each face job by name to the worker. jobsIn gets a function that makes the worker, so it
 * decides when one starts.
 */
import type { FacePhotos } from "../../platform.ts";
import type { FaceJobs } from "./face-worker.ts";
import { jobsIn } from "./worker-job.ts";

const faceJob = jobsIn<FaceJobs>(
  () => new Worker(new URL("./face-worker.ts", import.meta.url), { type: "module" }),
);

export const pageFacePhotos: FacePhotos = {
  cut: (photo, how) => faceJob("cut", [photo, how]),
  mask: (outline, side) => faceJob("mask", [outline, side]),
  landmarks: (photo) => faceJob("landmarks", [photo]),
};
