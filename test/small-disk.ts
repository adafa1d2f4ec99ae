import { spawnSync } from "node:child_process";
import { onTestFinished } from "vitest";
import { emptyFolder } from "./folder.ts";

/** A folder on a real disk of so many bytes, where the system lets a test have one: on Linux, as root. */
export async function smallDisk(bytes: number): Promise<string | undefined> {
  const folder = await emptyFolder();
  const { status } = spawnSync("mount", ["-t", "tmpfs", "-o", `size=${bytes}`, "velmura-test", folder]);
  if (status !== 0) return undefined;
  onTestFinished(() => void spawnSync("umount", ["--lazy", folder]));
  return folder;
}
