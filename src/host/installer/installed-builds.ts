import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { renameSync } from "#platform/node/files/rename.ts";

/** Launchers of older checkouts read this too, so its fields keep their meaning. */
interface Pointer {
  /** The newest build that has come up. It may have changed the history, so there is no way back from it. */
  proven?: number;
  /** Installed, and not seen to come up yet. */
  trial?: { build: number; sha256: string };
  /** The digests of packages that are not to be installed again. */
  dropped: string[];
}

/**
 * The builds that were installed for one data folder, and the pointer that says which of them runs. They lie beside
 * that folder, since a page can write anywhere inside it.
 */
export class InstalledBuilds {
  readonly folder: string;
  readonly #pointer: string;

  constructor(dataFolder: string) {
    this.folder = `${dataFolder}-program`;
    this.#pointer = join(this.folder, "current.json");
  }

  folderOf(build: number): string {
    return join(this.folder, String(build));
  }

  get dropped(): string[] {
    return this.#read().dropped;
  }

  /** The build to run in place of one with this number. */
  newerThan(number: number, { skipTrial = false } = {}): number | undefined {
    const { proven = 0, trial } = this.#read();
    const newestFirst = trial && !skipTrial ? [trial.build, proven] : [proven];
    return newestFirst.find((build) => build > number && existsSync(this.folderOf(build)));
  }

  isOnTrial(build: number | undefined): boolean {
    return build !== undefined && this.#read().trial?.build === build;
  }

  switchTo(build: number, sha256: string): void {
    this.#write({ ...this.#read(), trial: { build, sha256 } });
  }

  /**
   * Ends a trial, now that the program in this folder has come up. Either that is the build on trial, or it has
   * replaced it. A build is dropped only then, since it isn't to blame when no build can start, as with a taken port.
   */
  cameUp(program: string, build: number): void {
    const { trial, ...pointer } = this.#read();
    if (!trial) return;
    const onTrial = join(realpathSync(this.folder), String(trial.build));
    if (program !== onTrial) {
      this.#write({ ...pointer, dropped: [...pointer.dropped, trial.sha256] });
      rmSync(onTrial, { recursive: true, force: true });
    } else if (trial.build === build) this.#write({ ...pointer, proven: build });
    else throw new Error(`the package of build ${trial.build} holds build ${build}`);
  }

  drop(sha256: string): void {
    const pointer = this.#read();
    this.#write({ ...pointer, dropped: [...pointer.dropped, sha256] });
  }

  /** Removes earlier builds and what a broken-off installation left. The running one may borrow another's modules. */
  makeRoom(running: string): void {
    if (!this.#hasOwnFolder()) mkdirSync(this.folder, { mode: 0o700 });
    const needed = [running, dirname(realpathSync(join(running, "node_modules")))];
    const folder = realpathSync(this.folder);
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isDirectory() && !needed.includes(path)) rmSync(path, { recursive: true, force: true });
    }
  }

  /** Beside a data folder in a shared place, such as /tmp, anybody could make it and have their program run. */
  #hasOwnFolder(): boolean {
    const owner = lstatSync(this.folder, { throwIfNoEntry: false })?.uid;
    // Root may run anything anyway, and Windows names it as the owner of every file.
    if (owner && owner !== process.getuid?.()) throw new Error(`${this.folder} belongs to another user`);
    return owner !== undefined;
  }

  #read(): Pointer {
    const isThere = this.#hasOwnFolder() && existsSync(this.#pointer);
    return isThere ? JSON.parse(readFileSync(this.#pointer, "utf8")) : { dropped: [] };
  }

  #write(pointer: Pointer): void {
    const fresh = `${this.#pointer}.new`;
    writeFileSync(fresh, JSON.stringify(pointer), { flush: true });
    renameSync(fresh, this.#pointer);
  }
}
