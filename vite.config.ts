import react from "@vitejs/plugin-react";
import { defineConfig, type UserConfig } from "vite";

const page: UserConfig = {
  plugins: [react()],
  build: { outDir: "dist/page", target: "es2023", assetsInlineLimit: 0 },
};

/** What runs in Node.js: the programs, and the threads that they start by name. */
const node: UserConfig = {
  build: {
    ssr: true,
    outDir: "dist/node",
    target: "node20",
    rolldownOptions: {
      input: {
        host: "src/host/main.ts",
        relay: "relay/main.ts",
        bench: "bench/main.ts",
        "store-thread": "src/platform/node/store-thread.ts",
        "job-thread": "src/platform/node/job-thread.ts",
      },
    },
  },
};

export default defineConfig(({ mode }) => (mode === "node" ? node : page));
