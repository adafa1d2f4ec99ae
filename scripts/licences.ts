import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Licence } from "virtual:licences";
import type { Plugin } from "vite";

const name = "virtual:licences";

/** What people know a package by, where that isn't its name. */
const titles: Record<string, string> = {
  "@fontsource-variable/inter": "Inter",
  "@infolektuell/noto-color-emoji": "Noto Color Emoji",
  "@mediabunny/aac-encoder": "@mediabunny/aac-encoder, with the AAC encoder of FFmpeg (LGPL-2.1)",
  "libheif-js": "libheif-js, with libheif and libde265 (LGPL-3.0)",
  "@vladmandic/human":
    "@vladmandic/human, with TensorFlow.js and the models BlazeFace and FaceMesh of MediaPipe (Apache-2.0)",
};

/** Of packages that aren't installed, since only some of their data was taken over. The licence lies beside that. */
const takenOver = [
  { name: "emojibase-data", version: "17.0.0", kind: "MIT", file: "assets/emoji/LICENSE" },
  {
    name: "@tensorflow/tfjs-backend-wasm",
    version: "4.22.0",
    kind: "Apache-2.0",
    file: "assets/tensorflow/LICENSE",
  },
  { name: "nsfwjs", version: "4.3.0", kind: "MIT", file: "assets/safety/LICENSE" },
];

/** Gives the page of licences its list, so that nobody has to keep one by hand. */
export function licences(): Plugin {
  let root = "";
  return {
    name: "licences",
    configResolved(config) {
      root = config.root;
    },
    resolveId: (id) => (id === name ? `\0${name}` : undefined),
    load: (id) => (id === `\0${name}` ? `export default ${JSON.stringify(licencesIn(root))}` : undefined),
  };
}

/** What the lock file says of a package. */
interface Locked {
  dev?: boolean;
  devOptional?: boolean;
  optional?: boolean;
  optionalDependencies?: Record<string, string>;
}

/** Of all that the page, the host and the relay have from others. Tools of development aren't among them. */
function licencesIn(root: string): Licence[] {
  const packages: Record<string, Locked> = readJson(join(root, "package-lock.json")).packages;
  const tools = Object.values(packages).filter(({ dev, devOptional }) => dev || devOptional);
  // A tool's native parts aren't always marked as it is.
  const parts = tools.flatMap((tool) => Object.keys(tool.optionalDependencies ?? {}));
  const isTool = (path: string, locked: Locked) =>
    tools.includes(locked) ||
    (locked.optional && parts.some((part) => path.endsWith(`node_modules/${part}`)));
  // The lock file also names the packages of other systems.
  const found = Object.entries(packages)
    .filter(
      ([path, locked]) =>
        path !== "" && !isTool(path, locked) && existsSync(join(root, path, "package.json")),
    )
    .map(([path]) => licenceOf(join(root, path)));
  const data = takenOver.map(({ file, ...rest }) => ({
    ...rest,
    text: readFileSync(join(root, file), "utf8").trim(),
  }));
  const once = new Map([...found, ...data].map((licence) => [`${licence.name} ${licence.version}`, licence]));
  return [...once.values()].sort((a, b) => a.name.localeCompare(b.name, "en"));
}

function licenceOf(folder: string): Licence {
  const { name, version, license } = readJson(join(folder, "package.json"));
  const texts = readdirSync(folder, { withFileTypes: true })
    .filter((entry) => entry.isFile() && /^(licen[cs]e|copying|notice)/i.test(entry.name))
    .map((file) => readFileSync(join(folder, file.name), "utf8").trim());
  return {
    name: titles[name] ?? name,
    version,
    kind: license?.type ?? license ?? "—",
    text: texts.join("\n\n"),
  };
}

function readJson(path: string) {
  return JSON.parse(readFileSync(path, "utf8"));
}
