import { availableParallelism, release } from "node:os";
import type { Device } from "../platform.ts";

/** The only names that other devices recognise. */
const names: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Mac",
  win32: "Windows PC",
  linux: "Linux PC",
};

export function thisComputer(): Device {
  return {
    name: names[process.platform] ?? "Browser",
    word: "computer",
    // Of all that knows it, this is made quickest: formats of dates would hold up the start.
    language: new Intl.PluralRules().resolvedOptions().locale,
  };
}

/** For whoever looks into a fault: "linux 6.1.0 · 8 cores". */
export function machineFacts(): string {
  return `${process.platform} ${release()} · ${availableParallelism()} cores`;
}
