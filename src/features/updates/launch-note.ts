import { readInteger } from "#core/json.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { type Machine, readText } from "./machine.ts";

/** Logs once that another build runs than at the last start. */
export async function noteLaunch({ build, platform: { files, log } }: Machine): Promise<void> {
  const path = `${files.support}/last-run-build`;
  const stored = (await readText(files, path)).trim();
  const applied = appliedEvent(stored, build.number);
  if (applied) log("update", "update_applied", applied);
  if (stored !== String(build.number)) await files.write(path, utf8(String(build.number)));
}

function appliedEvent(stored: string, to: number): { from: number; to: number } | undefined {
  const from = readInteger(stored);
  return from === undefined || from === to ? undefined : { from, to };
}

/** Updates could once be put off or switched off, and these files said so. */
export async function forgetLegacyMarkers({ platform: { files, log } }: Machine): Promise<void> {
  for (const name of ["update-dismissed", "update-auto-off"]) {
    const path = `${files.support}/${name}`;
    if (!(await files.stat(path))) continue;
    await files.remove(path);
    log("update", "legacy_marker_removed", { f: name });
  }
}
