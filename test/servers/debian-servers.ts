import { spawnSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readdirSync, renameSync, rmSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";

/** Programs that nobody here wrote, by their packages. The others are what they need and a small machine lacks. */
const packages = [
  "lighttpd",
  "lighttpd-mod-webdav",
  "apache2-bin",
  "libapr1",
  "libaprutil1",
  "nginx",
  "libnginx-mod-http-dav-ext",
  "openssh-server",
  "openssh-client",
  "vsftpd",
  "libwrap0",
  "gnome-keyring",
  "libgck-1-0",
  "libgcr-base-3-1",
  "dbus-daemon",
  "libapparmor1",
  "libdbus-1-3",
];
const cache = join(homedir(), ".cache/velmura-test-servers");
const kept = join(cache, packages.join("+"));

/**
 * Fetches them for the tests of backup places and key rings. They are only unpacked: Debian starts what it installs, open to the
 * network.
 */
export function fetchServers(): void {
  if (existsSync(kept) || !existsSync("/usr/bin/apt-get")) return;
  console.log("Fetching servers for the tests…");
  mkdirSync(cache, { recursive: true });
  const work = mkdtempSync(join(cache, "unfinished-"));
  const run = (command: string, ...args: string[]) =>
    spawnSync(command, args, { cwd: work, stdio: "ignore" }).status === 0;
  const download = () => run("apt-get", "-qq", "download", ...packages);
  if (download() || (run("apt-get", "-qq", "update") && download())) {
    const files = readdirSync(work).filter((name) => name.endsWith(".deb"));
    for (const file of files) run("dpkg", "-x", file, "root");
    if (!existsSync(kept)) renameSync(join(work, "root"), kept);
  }
  rmSync(work, { recursive: true, force: true });
}

/** Whether they could be had. Without them their tests are skipped, but never where a change is judged. */
export const hasServers = existsSync(kept) || process.env.CI !== undefined;

/** Where a program lies, and what has to be in its surroundings. */
export function debianServer(path: string): { command: string; root: string; env: NodeJS.ProcessEnv } {
  const command = join(kept, path);
  const libraries = ["usr/lib/x86_64-linux-gnu", "usr/lib/aarch64-linux-gnu", "lib/x86_64-linux-gnu"];
  const env = { ...process.env, LD_LIBRARY_PATH: libraries.map((folder) => join(kept, folder)).join(":") };
  return { command, root: kept, env };
}
