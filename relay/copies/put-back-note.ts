import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { day } from "#core/durations.ts";
import { readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { dayOf } from "./copies-folder.ts";

/** By then, whoever still uses the relay has come back to it. */
const toldFor = 7 * day;

const fileIn = (folder: string) => join(folder, "put-back.json");

/** Leaves word that what is in the folder comes from this copy. */
export function notePutBack(folder: string, copy: string): void {
  writeFileSync(fileIn(folder), JSON.stringify({ copy, at: Date.now() }), { mode: 0o600 });
}

function noteIn(folder: string) {
  const { copy, at } = readJsonObject(orNone(() => readFileSync(fileIn(folder), "utf8")) ?? "") ?? {};
  return typeof copy === "string" && typeof at === "number" ? { copy, at } : undefined;
}

/** When a copy was last put back. Devices learn it: what the relay had taken since that copy was made is gone. */
export function putBackAt(folder: string): number | undefined {
  return noteIn(folder)?.at;
}

/** What whoever runs the relay should bear in mind for some days. */
export function putBackLately(folder: string, now: number): string | undefined {
  const { copy, at } = noteIn(folder) ?? {};
  if (copy === undefined || at === undefined || now - at > toldFor) return undefined;
  return `The copy of ${dayOf(copy)} was put back. Whoever has signed up after it has to join anew: leave out --accounts until they are in.`;
}
