import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";

/** An empty folder that is gone after the test. */
export async function emptyFolder(): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), "velmura-test-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

/** Until the test ends, programs find the user's data in this folder. Each system has a variable of its own for that. */
export function moveHome(home: string): void {
  for (const name of ["APPDATA", "HOME", "XDG_DATA_HOME"]) vi.stubEnv(name, home);
  onTestFinished(() => void vi.unstubAllEnvs());
}
