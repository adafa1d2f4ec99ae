import { join } from "node:path";

/**
 * Options for Node.js. Every process of a test is started with them, and its threads inherit them. The tests' own settings
 * need this file too, so it imports nothing of ours: whenever they change, all modules are transformed anew.
 */
export const preloads = ["disk-faults.cjs", "quick-database-keys.cjs"].flatMap((file) => [
  "--require",
  join(import.meta.dirname, file),
]);
