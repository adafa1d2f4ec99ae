import { join } from "node:path";
import { programFolder } from "#platform/node/threads/thread.ts";

/** Options for Node.js. Every process of a test is started with them, and its threads inherit them. */
export const preloads = ["disk-faults.cjs", "quick-database-keys.cjs"].flatMap((file) => [
  "--require",
  join(programFolder, "test/running", file),
]);
