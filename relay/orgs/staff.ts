/*
 * Lists the organisations in the relay's database file, and pauses or resumes one of them. Each
 * command returns lines of text and reaches the store through inFile. A pause is a flag on the
 * organisation's row, which the relay reads anew for a request, so it holds without a restart.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { besideRelay, type Store } from "../server/disk/store.ts";
import { harmless } from "../server/printed.ts";
import { iso } from "../server/times.ts";
import { orgSteps, orgsFile } from "./tables.ts";

/** What whoever runs the relay sees and decides. It works on the file itself, also while the relay runs. */
export const orgStaff = {
  list,
  pause: (folder: string, id: string) => setPaused(folder, id, true),
  resume: (folder: string, id: string) => setPaused(folder, id, false),
};

interface Listed {
  id: string;
  name: string;
  sector: string;
  made: number;
  paused: number;
  people: number;
}

async function list(folder: string): Promise<string[]> {
  return await inFile(folder, (store) => {
    // Those who left keep a row, hence the test of left_at. An organisation that everybody has
    // left is listed with 0 people.
    const orgs = store.all<Listed>(
      `SELECT o.*, (SELECT count(*) FROM people WHERE org = o.id AND left_at IS NULL) AS people
        FROM orgs o ORDER BY made`,
    );
    const lines = orgs.map(({ id, made, name, paused, people, sector }) =>
      harmless(`${id} · ${sector} · ${iso(made)} · ${people} people${paused ? " · paused" : ""} · ${name}`),
    );
    return [`== ${orgs.length} organisations ==`, ...lines];
  });
}

async function setPaused(folder: string, id: string, paused: boolean): Promise<string[]> {
  return await inFile(folder, (store) => {
    const { changes } = store.run("UPDATE orgs SET paused = ? WHERE id = ?", Number(paused), id);
    // Counts matched rows, so pausing a paused organisation isn't mistaken for an unknown id.
    if (changes === 0) return ["There is no such organisation."];
    return [paused ? "The organisation is paused." : "The organisation goes on."];
  });
}

async function inFile(folder: string, work: (store: Store) => string[]): Promise<string[]> {
  if (!existsSync(join(folder, orgsFile.name))) return [`There are no organisations in ${folder}.`];
  return besideRelay(folder, orgSteps, orgsFile, work);
}
