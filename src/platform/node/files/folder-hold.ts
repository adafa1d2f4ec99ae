import { closeSync, mkdirSync, openSync } from "node:fs";
import { join } from "node:path";
import Sqlite from "better-sqlite3-multiple-ciphers";
import { orNone } from "#core/or-none.ts";

const fileIn = (folder: string) => join(folder, "in-use");

/**
 * Keeps a folder to one program at a time. The system lets go of it when that program ends, however it does. Whoever comes meanwhile
 * waits for so long, and then fails with SQLITE_BUSY.
 */
export class FolderHold {
  readonly #file: Sqlite.Database;

  constructor(folder: string, waitMs: number) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    closeSync(openSync(fileIn(folder), "a", 0o600));
    this.#file = new Sqlite(fileIn(folder), { timeout: waitMs });
    try {
      // Nothing is ever written, so a full disk is no hindrance.
      this.#file.pragma("journal_mode = MEMORY");
      this.#file.exec("BEGIN EXCLUSIVE");
    } catch (error) {
      this.#file.close();
      throw error;
    }
  }

  end(): void {
    this.#file.close();
  }
}

/** Several may ask at once, and a program that comes to hold the folder waits for them. */
export function isHeld(folder: string): boolean {
  const file = orNone(() => new Sqlite(fileIn(folder), { readonly: true, timeout: 0 }));
  try {
    file?.pragma("schema_version");
    return false;
  } catch {
    return true;
  } finally {
    file?.close();
  }
}
