// The inside of a thread that `reuse-threads.ts` keeps. For each user it runs the thread's file anew, with that user's
// port and data; what the file imports is loaded only the first time.

import { syncBuiltinESMExports } from "node:module";
import { pathToFileURL } from "node:url";
import threads from "node:worker_threads";

let runs = 0;
let turn = Promise.resolve();

threads.parentPort?.on("message", ({ file, workerData, parentPort }) => {
  turn = turn.then(async () => {
    Object.assign(threads, { workerData, parentPort });
    syncBuiltinESMExports();
    await import(`${pathToFileURL(file)}?run=${++runs}`);
  });
});
