import { createHash } from "node:crypto";
import { createReadStream, existsSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import * as v from "valibot";
import { minute } from "#core/durations.ts";
import { orNone } from "#core/or-none.ts";
import { synced } from "../server/disk/files.ts";
import { counted } from "../server/printed.ts";
import { Unable } from "../server/unable.ts";

/** A path that never leads out of the folder from which it starts. */
const innerPath = v.pipe(
  v.string(),
  v.check((path) => !path.split(/[\\/]/).includes("..")),
);

const copySchema = v.object({
  /** Counts up, since the clock of a small computer may be wrong for a while. */
  number: v.number(),
  accounts: v.number(),
  /** It had fewer than half the accounts of the one before, as when a disk wasn't there. */
  isDoubtful: v.boolean(),
  files: v.array(
    v.object({
      path: innerPath,
      size: v.number(),
      changedAt: v.number(),
      digest: v.pipe(v.string(), v.regex(/^[0-9a-f]{64}$/)),
    }),
  ),
});

/** The list of a copy, and nothing else, is in the file that has its date for a name. */
export type CopyList = v.InferOutput<typeof copySchema>;
export type CopiedFile = CopyList["files"][number];
export interface Copy extends Omit<CopyList, "files"> {
  readonly name: string;
}

const copyName = /^\d{4}-\d\d-\d\d_\d{6}$/;

/**
 * A folder of copies. What their files hold lies in `contents`, under its digest: what two copies have in common is there once, on any
 * disk, and stays so when the folder is taken elsewhere.
 */
export class CopiesFolder {
  readonly #contents: string;
  readonly #fresh: string;

  constructor(readonly folder: string) {
    this.#contents = join(folder, "contents");
    this.#fresh = join(folder, "unfinished");
  }

  /** The newest first. One that can't be read isn't among them. */
  get copies(): Copy[] {
    return this.#names
      .flatMap((name) => {
        const list = orNone(() => this.read(name));
        return list
          ? { name, number: list.number, accounts: list.accounts, isDoubtful: list.isDoubtful }
          : [];
      })
      .sort((a, b) => b.number - a.number);
  }

  read(name: string): CopyList {
    return v.parse(copySchema, JSON.parse(readFileSync(join(this.folder, name), "utf8")));
  }

  /** Whether the contents of this file are there. */
  has({ digest, size }: CopiedFile): boolean {
    return statSync(this.pathOf(digest), { throwIfNoEntry: false })?.size === size;
  }

  /** Some disks are slow with very many files in one folder. */
  pathOf(digest: string): string {
    return join(this.#contents, digest.slice(0, 2), digest);
  }

  /** Has `write` make a file, and gives the digest under which its contents are kept from then on. */
  async take(write: (file: string) => Promise<unknown>): Promise<{ digest: string; size: number }> {
    const file = join(this.#fresh, "contents");
    await rm(this.#fresh, { recursive: true, force: true });
    mkdirSync(this.#fresh, { mode: 0o700 });
    await write(file);
    const digest = await digestOf(file);
    const { size } = statSync(file);
    await synced(file);
    mkdirSync(join(this.#contents, digest.slice(0, 2)), { recursive: true, mode: 0o700 });
    await rename(file, this.pathOf(digest));
    return { digest, size };
  }

  /** Gives the name of the copy, which is there from now on. */
  async add(list: CopyList): Promise<string> {
    const name = freeNameIn(this.folder);
    const file = join(this.#fresh, name);
    mkdirSync(this.#fresh, { recursive: true, mode: 0o700 });
    await writeFile(file, JSON.stringify(list), { mode: 0o600 });
    await synced(file);
    await rename(file, join(this.folder, name));
    return name;
  }

  /** Deletes the copies whose time is over. */
  async clear(): Promise<void> {
    const { copies } = this;
    const staying = staysOf(copies);
    await this.#delete(copies.filter((copy) => !staying.has(copy)));
  }

  /**
   * Deletes the oldest copy for a new one that finds no room, and gives its name; nothing when none may go. The newest sound one always
   * stays, and for a doubtful one no sound one goes.
   */
  async giveWay({ isDoubtful }: Pick<Copy, "isDoubtful">): Promise<string | undefined> {
    const { copies } = this;
    const [, ...sound] = copies.filter((copy) => !copy.isDoubtful);
    const oldest = copies.findLast((copy) => copy.isDoubtful || (!isDoubtful && sound.includes(copy)));
    if (oldest) await this.#delete([oldest]);
    return oldest?.name;
  }

  /** Deletes copies, with the contents that no other has, and with what was broken off. */
  async #delete(copies: readonly Copy[]): Promise<void> {
    await rm(this.#fresh, { recursive: true, force: true });
    const going = copies.map(({ name }) => name);
    const used = new Set<string>();
    for (const name of this.#names.filter((name) => !going.includes(name))) {
      const list = orNone(() => this.read(name));
      if (!list)
        throw new Unable(`${join(this.folder, name)} can't be read. What it needs is unknown: delete it.`);
      for (const { digest } of list.files) used.add(digest);
    }
    for (const name of going) await rm(join(this.folder, name));
    if (!existsSync(this.#contents)) return;
    for (const start of readdirSync(this.#contents))
      for (const digest of readdirSync(join(this.#contents, start)))
        if (!used.has(digest)) await rm(join(this.#contents, start, digest));
  }

  get #names(): string[] {
    return readdirSync(this.folder).filter((name) => copyName.test(name));
  }
}

/** The latest seven, and the newest of each month for a year. Doubtful ones never take the place of others. */
export function staysOf(copies: readonly Copy[]): Set<Copy> {
  const sound = copies.filter((copy) => !copy.isDoubtful);
  const doubtful = copies.filter((copy) => copy.isDoubtful);
  const ofMonths = new Map<string, Copy>();
  for (const copy of sound) {
    const month = copy.name.slice(0, "2026-12".length);
    if (!ofMonths.has(month)) ofMonths.set(month, copy);
  }
  // With this month and the same one of last year.
  const monthly = [...ofMonths.values()].slice(0, 13);
  return new Set([...sound.slice(0, 7), ...monthly, ...doubtful.slice(0, 7)]);
}

/** "4 accounts and 212 files" */
export function contentsOf({ accounts, files }: Pick<CopyList, "accounts" | "files">): string {
  return `${counted(accounts, "account")} and ${counted(files.length, "file")}`;
}

/** "31 December 2026", by the name of a copy. */
export function dayOf(name: string): string {
  const noon = new Date(`${name.slice(0, "2026-12-31".length)}T12:00`);
  return noon.toLocaleDateString("en-GB", { day: "numeric", month: "long", year: "numeric" });
}

/** By the date, after this beginning. Two in one second get different names. */
export function freeNameIn(folder: string, beginning = ""): string {
  let at = Date.now();
  while (existsSync(join(folder, beginning + nameAt(at)))) at += 1000;
  return beginning + nameAt(at);
}

/** In the time of the place, as people look for it. */
function nameAt(at: number): string {
  const local = new Date(at - new Date(at).getTimezoneOffset() * minute).toISOString();
  return local.slice(0, "2026-12-31T03:30:00".length).replace("T", "_").replaceAll(":", "");
}

export async function digestOf(file: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(file, { highWaterMark: 1 << 20 }), hash);
  return hash.digest("hex");
}
