import { randomBytes, randomUUID } from "node:crypto";
import type { AsyncEntry } from "@napi-rs/keyring";
import { PlatformError } from "../../platform.ts";
import type { NodeFiles } from "../files/files.ts";
import { secretsPath } from "./secrets.ts";

/**
 * The key that seals the secrets of this data folder. It lies in the system's key ring where there is one,
 * else in a file that only the user can read. Where it was put, it stays: a key ring that can't be opened
 * today is no reason to start anew.
 */
export async function machineKey(files: NodeFiles, useKeyRing: boolean): Promise<Buffer> {
  const inFile = `${files.support}/secrets.key`;
  const inRing = ringNamePath(files);
  if (await files.stat(inFile)) return Buffer.from(await files.read(inFile));
  if (await files.stat(inRing)) return keyInRing(Buffer.from(await files.read(inRing)).toString());
  if (await files.stat(secretsPath(files))) {
    throw new PlatformError("missing", "the key to what Velmura has stored is gone");
  }

  const key = randomBytes(32);
  // A random name, and not the folder's path, since the folder may be moved.
  const name = randomUUID();
  if (useKeyRing && (await putInRing(name, key))) await files.write(inRing, Buffer.from(name));
  else await files.write(inFile, key);
  return key;
}

const noModule =
  "Velmura can't reach the system's key ring. On Windows it needs the Microsoft Visual C++ Redistributable for that.";

/** Whether the key ring took this folder's key: then there is one, and it works. */
export async function hasKeyRing(files: NodeFiles): Promise<boolean> {
  return (await files.stat(ringNamePath(files))) !== undefined;
}

function ringNamePath(files: NodeFiles): string {
  return `${files.support}/secrets.ring`;
}

async function keyInRing(name: string): Promise<Buffer> {
  let stored: number[] | null;
  try {
    stored = await (await ringEntry(name)).getSecret();
  } catch (error) {
    // It is there, but closed, and the user didn't give the system its password.
    const isClosed = (error as { code?: string }).code === "NoStorageAccess";
    throw new PlatformError(
      isClosed ? "denied" : "not-available",
      `the system's key ring can't be read: ${error}`,
    );
  }
  if (!stored) throw new PlatformError("missing", "Velmura's key is no longer in the system's key ring");
  return Buffer.from(stored);
}

async function putInRing(name: string, key: Buffer): Promise<boolean> {
  try {
    await (await ringEntry(name)).setSecret(key);
    return true;
  } catch (error) {
    if (error instanceof PlatformError) console.warn(error.message);
    return false;
  }
}

export async function ringEntry(name: string): Promise<AsyncEntry> {
  // A fresh Windows lacks a library that this module needs. Velmura does without a key ring.
  const { AsyncEntry } = await import("@napi-rs/keyring").catch(() => {
    throw new PlatformError("not-available", noModule);
  });
  // Left to itself on Linux it may choose the kernel's key ring, which forgets everything at a restart.
  return new AsyncEntry("Velmura", name, { linux: { store: "secret-service" } });
}
