/*
 * Reads which seeds to walk and writes the logs of a failed walk to a file.
 */
import { mkdir, writeFile } from "node:fs/promises";
import type { Device } from "./world.ts";

/** `VELMURA_SEEDS=1-200` takes many walks, `VELMURA_SEEDS=17` one that failed. */
export function seeds(usual: string): number[] {
  // "12-14" gives 12, 13 and 14; "17" gives only 17, since `last` falls back to `first`.
  const [first = 1, last = first] = (process.env.VELMURA_SEEDS ?? usual).split("-").map(Number);
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

export async function keepLogs(walk: string, devices: readonly Device[]): Promise<void> {
  const lines = devices.flatMap(({ name, phone }) => [`==== ${name}`, ...phone.log]);
  // With `recursive`, a directory that is already there is no error.
  await mkdir("test-results", { recursive: true });
  await writeFile(`test-results/${walk}.log`, lines.join("\n"));
}
