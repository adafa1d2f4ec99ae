import { randomBytes, randomUUID } from "node:crypto";
import { PlatformError } from "../../platform.ts";
import type { NodeFiles } from "../files/files.ts";
import { ringEntry } from "./key-ring.ts";
import { secretsPath } from "./secrets.ts";
import { keyName, namesSetAside, setAside, takeBack } from "./set-aside.ts";

const service = "Velmura";

const isClosed =
  "The system's key ring is closed, and Velmura's key lies in it. Start Velmura again, and give the system the password that it asks for. Only if nobody knows that any more: delete the key ring, with all that other programs keep in it, and your 12 words bring your account back.";

const isAway =
  "The system's key ring doesn't answer, and Velmura's key lies in it. Start Velmura again in a moment. If this system has no key ring, install one, such as GNOME Keyring: then your 12 words bring your account back.";

/**
 * The key that seals the secrets of this data folder. It lies in the system's key ring where there is one,
 * else in a file that only the user can read. Where it was put, it stays: a key ring that can't be opened
 * today is no reason to start anew. Only one that is open and no longer has the key is, as after the system was
 * set up anew. Another desktop has a key ring of its own too, so what was set aside for one comes back with its key.
 */
export async function machineKey(files: NodeFiles, useKeyRing: boolean): Promise<Buffer> {
  const inFile = `${files.support}/secrets.key`;
  const inRing = ringNamePath(files);
  if (await files.stat(inFile)) return Buffer.from(await files.read(inFile));
  const own = (await files.stat(inRing)) && Buffer.from(await files.read(inRing)).toString();
  for (const name of new Set([...(own ? [own] : []), ...(await namesSetAside(files))])) {
    const key = await keyInRing(name);
    if (key) {
      await takeBack(files, name);
      return key;
    }
    if (name === own) await setAside(files, name);
  }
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

/** Whether the key ring took this folder's key: then there is one, and it works. */
export async function hasKeyRing(files: NodeFiles): Promise<boolean> {
  return (await files.stat(ringNamePath(files))) !== undefined;
}

function ringNamePath(files: NodeFiles): string {
  return `${files.support}/${keyName}`;
}

/** Nothing when it is gone. Fails while the key ring is closed, or can't be reached. */
async function keyInRing(name: string): Promise<Buffer | undefined> {
  try {
    const entry = await ringEntry(service, name);
    let stored = await entry.getSecret();
    if (!stored) {
      await openRing();
      stored = await entry.getSecret();
    }
    return stored ? Buffer.from(stored) : undefined;
  } catch (error) {
    // The key ring is there, but closed, and the user didn't give the system its password.
    if ((error as { code?: string }).code === "NoStorageAccess") throw new PlatformError("denied", isClosed);
    throw error instanceof PlatformError ? error : new PlatformError("not-available", `${isAway} (${error})`);
  }
}

/** Some key rings seem to be empty while they are closed. One that takes an entry is open. */
async function openRing(): Promise<void> {
  const probe = await ringEntry(service, randomUUID());
  await probe.setPassword("open");
  await probe.deleteCredential();
}

async function putInRing(name: string, key: Buffer): Promise<boolean> {
  try {
    await (await ringEntry(service, name)).setSecret(key);
    return true;
  } catch (error) {
    if (error instanceof PlatformError) console.warn(error.message);
    return false;
  }
}
