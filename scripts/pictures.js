import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { install, root } from "./set-up.js";

// Takes the pictures of the README anew, from real windows, and fills test-results/look with the main screens. They use
// what tests use, so they run as tests do.
await install();
const { status } = spawnSync(
  process.execPath,
  [join(root, "node_modules/vitest/vitest.mjs"), "run", "--config", "scripts/pictures/vitest.config.ts"],
  { cwd: root, stdio: "inherit" },
);
process.exit(status ?? 1);
