import { spawnSync } from "node:child_process";
import { chmodSync, existsSync, mkdtempSync, rmSync, statfsSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "../../scripts/set-up.js";
import { fetchServers } from "../servers/debian-servers.ts";
import { bareChromium } from "../velmura.ts";

/** Threads and windows run what is built, so it has to be what is being tested. */
export default function setUp(): () => void {
  build(["page", "node", "kit"]);
  if (!process.env.VELMURA_BROWSER && !existsSync(bareChromium)) installChromium();
  fetchServers();
  const scratch = mkdtempSync(join(quickDisk(), "velmura-run-"));
  // Servers give up their rights, and still have to reach the folders of their tests.
  chmodSync(scratch, 0o711);
  process.env.TMPDIR = scratch;
  return () => rmSync(scratch, { recursive: true, force: true });
}

/**
 * Our writes are synced to the disk, which is slow. So tests keep their folders in memory where there is room for it.
 */
function quickDisk(): string {
  if (!existsSync("/dev/shm")) return tmpdir();
  const { bavail, bsize } = statfsSync("/dev/shm");
  return bavail * bsize > 4e9 ? "/dev/shm" : tmpdir();
}

function installChromium(): void {
  if (process.getuid?.() !== 0 || !existsSync("/usr/bin/apt-get")) return;
  console.log("Installing Chromium for the window tests…");
  apt("update");
  apt("install", "--yes", "--no-install-recommends", "chromium-headless-shell", "fonts-dejavu-core");
}

function apt(...args: string[]): void {
  spawnSync("apt-get", ["-qq", ...args], { stdio: ["ignore", "ignore", "inherit"] });
}
