import { spawnSync } from "node:child_process";
import { hash } from "node:crypto";
import { chmod, cp } from "node:fs/promises";
import { relative } from "node:path";
import react from "@vitejs/plugin-react";
import { version as reactVersion } from "react";
import { build, defineConfig, type InlineConfig, type Plugin, type UserConfig } from "vite";
import { licences } from "./scripts/licences.ts";

const commit = spawnSync("git", ["rev-parse", "--short=12", "HEAD"], { encoding: "utf8" });

/** What the build says of itself. */
export const define = {
  buildSource: JSON.stringify({
    commit: commit.stdout?.trim() || "0".repeat(12),
    builtAt: new Date().toISOString(),
    toolkit: `React ${reactVersion}`,
    runtime: `Node.js ${process.versions.node}`,
  }),
};

/** The log names faults by their classes. */
const output = { minify: { compress: true, mangle: { keepNames: { class: true, function: false } } } };

/** The log names what is opened by its view. To keep the names of all functions would make the first script a tenth larger. */
const viewNames: Plugin = {
  name: "view-names",
  transform: {
    filter: { id: /\/src\/.*\.tsx$/ },
    handler(code) {
      const views = [...code.matchAll(/^(?:export )?function ([A-Z]\w*)/gm)].map(([, name]) => name);
      return { code: code + views.map((name) => `\n${name}.displayName = "${name}";`).join(""), map: null };
    },
  },
};

/** Of a class, by its own name and its file's. The usual ones are a tenth of the style sheet. */
function shortName(name: string, file: string): string {
  return `_${hash("sha1", relative(import.meta.dirname, file) + name, "base64url").slice(0, 6)}`;
}

/** `Icon` draws the frame itself. */
const barePictures: Plugin = {
  name: "bare-pictures",
  transform: {
    filter: { id: /material-design-icons.*\.svg\?raw$/ },
    handler: (code) => ({ code: code.replace(/<svg [^>]*>/, "<svg>"), map: null }),
  },
};

/** On a slow computer this report would be the first thing that a newcomer reads. */
const checks = { bundlerTimings: false };

const page: UserConfig = {
  define,
  plugins: [viewNames, barePictures, react(), licences()],
  // Other packages ask for slightly older versions, and a second copy of each would be in the first script.
  resolve: { dedupe: ["@noble/curves", "@noble/hashes"] },
  css: { modules: { generateScopedName: shortName } },
  // As a module, a worker can load what is heavy when it needs it.
  worker: { format: "es", rolldownOptions: { checks } },
  // Otherwise `npm run dev` finds these only when the worker first runs, and reloads the page.
  optimizeDeps: { include: ["mediabunny", "@mediabunny/aac-encoder", "@vladmandic/human"] },
  build: {
    outDir: "dist/page",
    target: "es2023",
    assetsInlineLimit: 0,
    // Only the host reads the maps, to write the sources' own lines into the log.
    sourcemap: "hidden",
    // With one style sheet, the order of the rules doesn't depend on which screens were opened first.
    cssCodeSplit: false,
    // The script only travels within the computer. `npm run bench -- load` watches its size.
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
    rolldownOptions: {
      output: { ...output, sourcemapExcludeSources: true },
      checks,
    },
  },
};

/** All elements on one page, as window tests want them. */
const kit: UserConfig = {
  ...page,
  publicDir: false,
  build: {
    ...page.build,
    outDir: "dist/kit",
    sourcemap: false,
    rolldownOptions: { input: "kit.html", output },
  },
};

/** What a relay shows to people with a browser. */
const relayPages: InlineConfig = {
  configFile: false,
  logLevel: "warn",
  root: "relay",
  base: "/pages/",
  build: {
    outDir: "../dist/node/pages",
    assetsDir: "",
    assetsInlineLimit: 0,
    emptyOutDir: true,
    target: "es2023",
    chunkSizeWarningLimit: Number.POSITIVE_INFINITY,
    rolldownOptions: {
      input: [
        "relay/orgs/portal/portal.html",
        "relay/pages/get.html",
        "relay/pages/invite.html",
        "relay/pages/support.html",
        "relay/zidure/ads/page/business.html",
      ],
      checks,
    },
  },
};

/** What runs in Node.js: the programs, and the threads that they start by name. */
const node: UserConfig = {
  define,
  publicDir: false,
  plugins: [
    { name: "relay-pages", closeBundle: async () => void (await build(relayPages)) },
    // An installed build has nothing but `dist`.
    {
      name: "assets",
      async closeBundle() {
        await cp("assets/published", "dist/node/published", { recursive: true });
        await cp("assets/audio", "dist/node/audio", { recursive: true });
      },
    },
    // A Linux desktop hides whatever it is told to start by a file that isn't executable.
    { name: "executable", closeBundle: () => chmod("dist/node/launcher.js", 0o755) },
  ],
  build: {
    ssr: true,
    outDir: "dist/node",
    target: "node22",
    rolldownOptions: {
      checks,
      input: {
        host: "src/host/main.ts",
        launcher: "src/host/installer/launcher.ts",
        relay: "relay/main.ts",
        calls: "relay/call-server/main.ts",
        publish: "scripts/publisher/main.ts",
        bench: "bench/main.ts",
        "store-thread": "src/platform/node/threads/store-thread.ts",
        "rows-thread": "src/platform/node/threads/rows-thread.ts",
        "job-thread": "src/platform/node/threads/job-thread.ts",
        "archive-thread": "src/platform/node/threads/archive-thread.ts",
      },
    },
  },
};

const builds: Record<string, UserConfig> = { page, kit, node };

export default defineConfig(({ mode }) => builds[mode] ?? page);
