import { defineConfig } from "vitest/config";

export default defineConfig({
  test: {
    include: ["{src,relay,test}/**/*.test.ts"],
    globalSetup: "test/set-up.ts",
    testTimeout: 30_000,
  },
});
