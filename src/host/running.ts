import { mkdirSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";

/** How another start finds the program that has this data folder. Only its user can read it. */
export interface Running {
  port: number;
  secret: string;
}

/** Takes the data folder for as long as this process lives, unless another program has it. */
export function takeFolder(folder: string): boolean {
  mkdirSync(join(folder, "support"), { recursive: true, mode: 0o700 });
  const lock = new Sqlite(join(folder, "support/lock"), { timeout: 0 });
  try {
    lock.exec("BEGIN EXCLUSIVE");
    // Without somebody who remembers it, it would be collected and the folder given back.
    process.once("exit", () => lock.close());
    return true;
  } catch (error) {
    lock.close();
    if ((error as { code?: string }).code === "SQLITE_BUSY") return false;
    throw error;
  }
}

export async function readRunning(folder: string): Promise<Running | undefined> {
  try {
    return JSON.parse(await readFile(join(folder, "support/host.json"), "utf8"));
  } catch {
    return undefined;
  }
}

/** Asks the program that is running already for an address that lets one more window in. */
export async function askForAddress({ port, secret }: Running): Promise<string> {
  const origin = `http://localhost:${port}`;
  const answer = await fetch(`${origin}/address`, {
    method: "POST",
    headers: { authorization: `Bearer ${secret}`, origin },
  });
  if (!answer.ok) throw new Error(`it answered with status ${answer.status}`);
  return ((await answer.json()) as { address: string }).address;
}
