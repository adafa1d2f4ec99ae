import { readFile, writeFile } from "node:fs/promises";
import { resolve, sep } from "node:path";
import { ed25519Pair } from "#crypto/primitives/ed25519.ts";
import { readBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import type { KeyPair } from "#crypto/primitives/primitives.ts";
import { programFolder } from "#platform/node/threads/thread.ts";

/** Gives the public half. Never overwrites a key: builds that trust the old one could not be updated any more. */
export async function newKey(file: string): Promise<string> {
  if (resolve(file).startsWith(programFolder + sep))
    throw new Error("The private key must not lie in the repository.");
  const { pub, secret } = ed25519Pair();
  await writeFile(file, `${toBase64(secret)}\n`, { flag: "wx", mode: 0o600, flush: true });
  return toBase64(pub);
}

/** Refuses a key whose signatures this build wouldn't accept. */
export async function readKey(file: string, publisherKey: string): Promise<KeyPair> {
  const seed = readBase64((await readFile(file, "utf8")).trim());
  if (seed?.length !== 32) throw new Error(`${file} holds no publisher's key.`);
  const key = ed25519Pair(seed);
  if (toBase64(key.pub) !== publisherKey)
    throw new Error(`This key's public half is ${toBase64(key.pub)}, but the build trusts ${publisherKey}.`);
  return key;
}
