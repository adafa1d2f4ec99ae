import type { Build } from "#build";
import { fromUtf8 } from "#crypto/primitives/encoding.ts";
import type { Files, Platform } from "#platform/platform.ts";

/** All that updates stand on. They need no account. */
export interface Machine {
  readonly platform: Platform;
  readonly build: Build;
}

/** Where packages are downloaded to. */
export function updatesFolder({ support }: Files): string {
  return `${support}/updates`;
}

/** Empty when the file is missing or can't be read. */
export async function readText(files: Files, path: string): Promise<string> {
  try {
    return (await files.stat(path)) ? fromUtf8(await files.read(path)) : "";
  } catch {
    return "";
  }
}
