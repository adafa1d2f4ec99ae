/*
 * Spawns the built relay with the running Node.js and reads its output until a line holds an http
 * address, then gives that address and the process, which the caller has to end.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { programFolder } from "#platform/node/threads/thread.ts";

/** The built relay as a program of its own, which can be killed. */
export async function startRelayProgram(
  folder: string,
  ...more: string[]
): Promise<{ url: string; relay: ChildProcess }> {
  const program = join(programFolder, "dist/node/relay.js");
  const relay = spawn(process.execPath, [program, "--port", "0", "--data", folder, ...more], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  for await (const line of createInterface({ input: relay.stdout })) {
    const url = /http:\S+/.exec(line)?.[0];
    if (url) return { url, relay };
  }
  // Output that ends without an address leads here.
  throw new Error("the relay ended before it said where it is");
}
