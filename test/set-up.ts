import { spawnSync } from "node:child_process";
import { existsSync } from "node:fs";
import { build } from "../scripts/set-up.js";
import { findChromium } from "../src/host/browser.ts";

/** Threads and windows run what is built, so it has to be what is being tested. */
export default function setUp(): void {
  build();
  if (findChromium()) return;
  const mayInstall = process.getuid?.() === 0 && existsSync("/usr/bin/apt-get");
  if (mayInstall) {
    console.log("Installing Chromium for the window tests…");
    const apt = (...args: string[]) =>
      spawnSync("apt-get", ["-qq", ...args], { stdio: ["ignore", "ignore", "inherit"] });
    apt("update");
    apt("install", "--yes", "--no-install-recommends", "chromium", "fonts-dejavu-core");
    if (findChromium()) return;
  }
  throw new Error("The window tests need Chrome or Chromium: install one, or name it in VELMURA_BROWSER.");
}
