import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { build, install, root } from "./set-up.js";

await install();
build();

const results = join(root, "test-results/results.json");
rmSync(join(root, "test-results"), { recursive: true, force: true });
mkdirSync(join(root, "test-results"));

let passed = 0;
let failed = 0;
/** @param {boolean} ok */
const count = (ok) => (ok ? passed++ : failed++);

count(run("typescript/bin/tsc"));
count(run("@biomejs/biome/bin/biome", "check"));
// What nobody uses shows only in the whole.
if (process.argv.length === 2) count(run("knip/bin/knip.js", "--cache"));
const ran = run(
  "vitest/vitest.mjs",
  "run",
  "--reporter=default",
  "--reporter=json",
  `--outputFile=${results}`,
  ...process.argv.slice(2).map(roomOrFilter),
);
const { numPassedTests = 0, numFailedTests = 0 } = read(results);
passed += numPassedTests;
failed += numFailedTests;
// A file that can't even be read has no test that could fail.
if (!ran && numFailedTests === 0) failed++;

console.log(`${passed} passed, ${failed} failed`);
process.exit(failed > 0 ? 1 : 0);

/**
 * `npm test -- chat` means the room of that name, and not every path with "chat" in it. What names no room, such as a
 * part of a file's name, goes to the test runner as it is.
 * @param {string} name
 */
function roomOrFilter(name) {
  const room = ["src/features", "src", ""].map((floor) => join(root, floor, name, "/")).find(existsSync);
  return room ?? name;
}

/** @param {string} tool @param {string[]} args */
function run(tool, ...args) {
  const command = [join(root, "node_modules", tool), ...args];
  return spawnSync(process.execPath, command, { cwd: root, stdio: "inherit" }).status === 0;
}

/** @param {string} path */
function read(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch {
    return {};
  }
}
