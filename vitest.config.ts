import { defineConfig } from "vitest/config";
import { define } from "./vite.config.ts";

export default defineConfig({
  define,
  test: {
    include: ["{src,relay,test}/**/*.test.ts"],
    globalSetup: "test/set-up.ts",
    testTimeout: 30_000,
    expect: { poll: { timeout: 10_000 } },
  },
});
