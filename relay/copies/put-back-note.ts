import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { readJsonObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { day } from "../server/times.ts";
import { dayOf } from "./copies-folder.ts";

/** By then, whoever still uses the relay has come back to it. */
const toldFor = 7 * day;

const fileIn = (folder: string) => join(folder, "put-back.json");

/** Leaves word that what is in the folder comes from this copy. */
export function notePutBack(folder: string, copy: string): void {
  writeFileSync(fileIn(folder), JSON.stringify({ copy, at: Date.now() }), { mode: 0o600 });
}

/** What whoever runs the relay should bear in mind for some days. */
export function putBackLately(folder: string, now: number): string | undefined {
  const { copy, at } = readJsonObject(orNone(() => readFileSync(fileIn(folder), "utf8")) ?? "") ?? {};
  if (typeof copy !== "string" || typeof at !== "number" || now - at > toldFor) return undefined;
  return `The copy of ${dayOf(copy)} was put back. Whoever has signed up after it has to join anew: leave out --accounts until they are in.`;
}
