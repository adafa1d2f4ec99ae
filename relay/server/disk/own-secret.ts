import { randomBytes } from "node:crypto";
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";

/** Made at the first start, and kept on disk, so that what it has signed outlives a restart of the relay. */
export async function ownSecret(folder: string, name: string): Promise<string> {
  const path = join(folder, name);
  const kept = await readFile(path, "utf8").catch(() => "");
  if (kept) return kept;
  const secret = randomBytes(32).toString("hex");
  await writeFile(path, secret, { mode: 0o600 });
  return secret;
}
