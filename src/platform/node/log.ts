import { appendFileSync, mkdirSync, renameSync, statSync } from "node:fs";
import { dirname } from "node:path";
import type { Fields, Platform } from "../platform.ts";

const longest = 1 << 20;

/** One line for each event, in a file that starts anew when it has grown too long. */
export function fileLog(path: string): Platform["log"] {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  let length = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
  return (category, event, fields) => {
    const line = `${logLine(category, event, fields)}\n`;
    try {
      if (length > longest) {
        renameSync(path, `${path}.old`);
        length = 0;
      }
      appendFileSync(path, line, { mode: 0o600 });
      length += line.length;
    } catch {
      // A full disk is no reason to end the program, and there is nowhere left to say so.
    }
  };
}

export function logLine(category: string, event: string, fields?: Fields): string {
  return `${new Date().toISOString()}  [${category}] ${event}${fields ? `  ${JSON.stringify(fields)}` : ""}`;
}
