import { randomBytes } from "node:crypto";
import { AsyncEntry } from "@napi-rs/keyring";
import { PlatformError } from "../platform.ts";
import type { NodeFiles } from "./files.ts";
import { secretsPath } from "./secrets.ts";

/**
 * The key that seals the secrets of this data folder. It lies in the system's key ring where there is one,
 * else in a file that only the user can read. Where it was put, it stays: a key ring that can't be opened
 * today is no reason to start anew.
 */
export async function machineKey(files: NodeFiles, useKeyRing: boolean): Promise<Buffer> {
  const path = `${files.support}/secrets.key`;
  if (await files.stat(path)) return Buffer.from(await files.read(path));
  if (await files.stat(secretsPath(files))) return keyInRing(files);

  const key = randomBytes(32);
  const kept = useKeyRing && (await putInRing(files, key));
  if (!kept) await files.write(path, key, { exclusive: true });
  return key;
}

async function keyInRing(files: NodeFiles): Promise<Buffer> {
  try {
    const stored = await ringEntry(files).getSecret();
    if (stored) return Buffer.from(stored);
  } catch (error) {
    const why = error instanceof Error ? error.message : error;
    throw new PlatformError("not-available", `the system's key ring can't be read: ${why}`);
  }
  throw new PlatformError("missing", "Velmura's key is no longer in the system's key ring");
}

async function putInRing(files: NodeFiles, key: Buffer): Promise<boolean> {
  try {
    await ringEntry(files).setSecret(key);
    return true;
  } catch {
    return false;
  }
}

function ringEntry(files: NodeFiles): AsyncEntry {
  // Left to itself on Linux it may choose the kernel's key ring, which forgets everything at a restart.
  return new AsyncEntry("Velmura", files.support, { linux: { store: "secret-service" } });
}
