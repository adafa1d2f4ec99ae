import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";

/** A feature imports only from those before it, so that a newcomer can tell what stands on what. */
const floors = [
  // What every other needs.
  ["legal", "security", "messaging", "notifications", "safety", "media", "people"],
  // Single things.
  ["groups", "sharing", "cards", "pings", "faces", "calls", "flashes"],
  ["zidure", "backup", "orgs", "devices", "updates", "help"],
  // The screens that show them together.
  ["chat", "home", "reruv", "settings"],
].flat();

const features = join(import.meta.dirname, "../src/features");
const floorOf = (path: string) => floors.findIndex((feature) => path.startsWith(`${feature}/`));
const imported =
  /(?:^import (?!type\b)(?:[^;"]*? from )?|^export [^;"]*? from |\bcomposes: [^;"]* from )"#features\/([^"]+)"/gm;
/** Pages and sheets that a feature offers to all others, and what tells the views in a screen where they stand. */
const forAll = /\/(?:(?:open|show)-[^/]+|[^/]+-scope)\.tsx?$/;

test("no feature imports from one that stands above it", () => {
  expect(readdirSync(features).sort()).toEqual([...floors].sort());
  const upwards = readdirSync(features, { recursive: true, encoding: "utf8" })
    .map((file) => file.replaceAll("\\", "/"))
    .filter((file) => /\.(?:tsx?|css)$/.test(file) && !/\.(?:test|kit)\./.test(file))
    .flatMap((file) =>
      [...readFileSync(join(features, file), "utf8").matchAll(imported)]
        .map(([, from = ""]) => from)
        .filter((from) => floorOf(from) > floorOf(file) && !forAll.test(from))
        .map((from) => `${file} imports ${from}`),
    );
  expect(upwards).toEqual([]);
});
