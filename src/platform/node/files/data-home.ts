import { readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join, resolve } from "node:path";
import { orNone } from "#core/or-none.ts";

/** Where programs of this user keep their data. */
export function dataHome(): string {
  const { APPDATA, XDG_DATA_HOME } = process.env;
  if (process.platform === "win32") return APPDATA ?? join(homedir(), "AppData/Roaming");
  if (process.platform === "darwin") return join(homedir(), "Library/Application Support");
  return XDG_DATA_HOME || join(homedir(), ".local/share");
}

/** Where this user's Velmura keeps everything, unless it is told another folder. */
export const usualFolder = resolve(join(dataHome(), "velmura"));

/** All that a relay of this user keeps, unless it was told another place. */
export function relayFolder(): string {
  return join(dataHome(), "velmura-relay");
}

/** Where this user's relay was put, if it was: other users of the computer have theirs, and one of them the usual port. */
export function notedRelayPort(): number | undefined {
  return Number(orNone(() => readFileSync(join(relayFolder(), "port"), "utf8"))) || undefined;
}
