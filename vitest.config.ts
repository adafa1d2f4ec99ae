import { defineConfig } from "vitest/config";
import { runOnRightNode } from "./scripts/right-node.js";
import { LongestFirst } from "./test/running/longest-first.ts";
import { preloads } from "./test/running/preloads.ts";
import { define } from "./vite.config.ts";

// `npx vitest` begins with whatever Node.js the computer has.
await runOnRightNode();

export default defineConfig({
  define,
  test: {
    include: ["{src,relay,scripts,test}/**/*.test.ts"],
    globalSetup: "test/running/set-up.ts",
    // What was transformed is kept for the next run.
    experimental: { fsModuleCache: true },
    execArgv: preloads,
    // No module holds state, so a worker imports each once for all its files.
    isolate: false,
    restoreMocks: true,
    unstubEnvs: true,
    unstubGlobals: true,
    setupFiles: "test/running/set-up-worker.ts",
    sequence: { sequencer: LongestFirst },
    // All cores are busy, and a window's test may take three times as long as alone.
    testTimeout: 60_000,
    // The last picture of a busy window takes its time too.
    hookTimeout: 30_000,
    expect: { poll: { timeout: 20_000 } },
  },
});
