import { mkdirSync, statSync } from "node:fs";
import { readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { usualFolder } from "#platform/node/files/data-home.ts";
import { rename } from "#platform/node/files/rename.ts";
import type { Opened } from "./lease.ts";

/** How another start finds the program that has this data folder. Only its user can read it. */
export interface Running {
  /** Browsers tie permissions to the port, so it stays the same, but for a start that finds it taken. */
  usualPort: number;
  port: number;
  /** The last that was named, for new accounts. */
  relay?: string;
  /** When that was. */
  relayNamedAt?: number;
  /** Missing after a proper end. */
  secret?: string;
}

/** Takes the data folder for as long as this process lives, unless another program has it. */
export function takeFolder(folder: string): boolean {
  makeFolder(folder);
  const lock = new Sqlite(join(folder, "support/lock"), { timeout: 0 });
  try {
    // A journal on the disk would need room there.
    lock.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
    // This also keeps a reference to the lock. Without one it would be garbage-collected, and so released.
    process.once("exit", () => lock.close());
    return true;
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === "SQLITE_BUSY") return false;
    throw error;
  }
}

/** Of a folder that the user has named only the last part, or Velmura would begin anew where a disk isn't plugged in. */
function makeFolder(folder: string): void {
  try {
    if (folder !== usualFolder) statSync(dirname(folder));
    mkdirSync(join(folder, "support"), { recursive: true, mode: 0o700 });
  } catch (error) {
    // The usual one may be a link to another disk.
    if ((error as NodeJS.ErrnoException).code !== "ENOENT") throw error;
    throw new Error(`the disk with ${folder} isn't there. Plug it in, or make the folder around it first`);
  }
}

export async function readRunning(folder: string): Promise<Running | undefined> {
  try {
    return JSON.parse(await readFile(placeOf(folder), "utf8"));
  } catch {
    return undefined;
  }
}

export async function writeRunning(folder: string, running: Running): Promise<void> {
  const fresh = `${placeOf(folder)}.new`;
  // A power cut could otherwise leave an empty one, and the relay that was named would be forgotten.
  await writeFile(fresh, JSON.stringify(running), { mode: 0o600, flush: true });
  await rename(fresh, placeOf(folder));
}

/**
 * Asks the program that has the folder for an address that lets one more window in, and hands it what is to be opened.
 * It may be just starting. With `window`, one that runs without its window opens that itself.
 */
export async function askForAddress(
  folder: string,
  { link, files = [], window = false }: Partial<Opened> & { window?: boolean } = {},
): Promise<{ address: string; handedOver: boolean }> {
  for (let tries = 0; tries < 20; tries++) {
    const running = await readRunning(folder);
    const origin = `http://localhost:${running?.port}`;
    const answer = await fetch(`${origin}/address`, {
      method: "POST",
      headers: { authorization: `Bearer ${running?.secret}`, origin },
      body: JSON.stringify({ link, files: JSON.stringify(files), window: window ? "yes" : "no" }),
    }).catch(() => undefined);
    if (answer?.ok) return (await answer.json()) as { address: string; handedOver: boolean };
    await sleep(500);
  }
  throw new Error(`another program uses ${folder}, and doesn't answer`);
}

function placeOf(folder: string): string {
  return join(folder, "support/host.json");
}
