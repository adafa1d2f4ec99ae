import { defineConfig } from "vitest/config";
import { withDiskFaults } from "./test/disk.ts";
import { define } from "./vite.config.ts";

export default defineConfig({
  define,
  test: {
    include: ["{src,relay,test}/**/*.test.ts"],
    globalSetup: "test/set-up.ts",
    execArgv: withDiskFaults,
    setupFiles: "test/load-sodium.ts",
    testTimeout: 30_000,
    expect: { poll: { timeout: 10_000 } },
  },
});
