import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { logError } from "#platform/log-error.ts";
import { ComputerSounds } from "#platform/node/desktop/computer-sounds.ts";
import type { Desktop } from "#platform/node/desktop/desktop.ts";
import { NodeFiles } from "#platform/node/files/files.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import type { NoticeSound, Platform } from "#platform/platform.ts";

const velmuTune = soundPath("audio/ringtone.wav");
/** An empty track would otherwise start one program after the other. */
const shortestRound = 1000;

/** Where one of Velmura's own sounds lies, for a program of the system's. */
export function soundPath(asset: string): string {
  return join(programFolder, "dist/node", ...asset.split("/"));
}

/** Rings by the system's own player. A track that can't be played, or lies elsewhere, gives way to Velmura's own tune. */
export async function ringBy(
  { desktop, folder, log }: { desktop: Desktop; folder: string; log: Platform["log"] },
  sound: NoticeSound,
  stop: AbortSignal,
): Promise<void> {
  let path = await pathOf(sound, { desktop, folder });
  while (!stop.aborted) {
    const round = sleep(shortestRound, undefined, { ref: false });
    try {
      await desktop.play(path, stop);
    } catch (error) {
      logError(log, "ring_track_fail", error);
      if (path === velmuTune) return;
      path = velmuTune;
      continue;
    }
    await round;
  }
}

async function pathOf(sound: NoticeSound, { desktop, folder }: { desktop: Desktop; folder: string }) {
  if ("asset" in sound) return soundPath(sound.asset);
  if ("file" in sound) return trackPath(folder, sound.file);
  return (await new ComputerSounds(desktop.machine).pathOf(sound.own, "ringtone")) ?? velmuTune;
}

function trackPath(folder: string, path: string): string {
  try {
    return new NodeFiles(folder).place(path);
  } catch {
    return velmuTune;
  }
}
