import type { AsyncEntry } from "@napi-rs/keyring";
import { PlatformError } from "../../platform.ts";

const noModule =
  "Velmura can't reach the system's key ring. On Windows it needs the Microsoft Visual C++ Redistributable for that.";

/** A fresh Windows lacks a library that this module needs. Velmura does without a key ring. */
export function keyRing(): Promise<typeof import("@napi-rs/keyring")> {
  return import("@napi-rs/keyring").catch(() => {
    throw new PlatformError("not-available", noModule);
  });
}

export async function ringEntry(service: string, name: string): Promise<AsyncEntry> {
  const { AsyncEntry } = await keyRing();
  // Left to itself on Linux it may choose the kernel's key ring, which forgets everything at a restart.
  return new AsyncEntry(service, name, { linux: { store: "secret-service" } });
}
