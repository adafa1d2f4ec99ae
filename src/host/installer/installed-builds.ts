import {
  existsSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";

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
  newerThan(number: number): number | undefined {
    const { proven = 0, trial } = this.#read();
    const newest = trial?.build ?? proven;
    return newest > number && existsSync(this.folderOf(newest)) ? newest : undefined;
  }

  isOnTrial(build: number | undefined): boolean {
    return build !== undefined && this.#read().trial?.build === build;
  }

  switchTo(build: number, sha256: string): void {
    this.#write({ ...this.#read(), trial: { build, sha256 } });
  }

  /** Ends the trial of the program in this folder, if it is on one. Fails when it isn't the build that was announced. */
  prove(program: string, build: number): void {
    const { trial, dropped } = this.#read();
    if (!trial || program !== join(realpathSync(this.folder), String(trial.build))) return;
    if (trial.build !== build) throw new Error(`the package of build ${trial.build} holds build ${build}`);
    this.#write({ proven: build, dropped });
  }

  dropTrial(): void {
    const { trial, ...pointer } = this.#read();
    if (!trial) return;
    this.#write({ ...pointer, dropped: [...pointer.dropped, trial.sha256] });
    rmSync(this.folderOf(trial.build), { recursive: true, force: true });
  }

  drop(sha256: string): void {
    const pointer = this.#read();
    this.#write({ ...pointer, dropped: [...pointer.dropped, sha256] });
  }

  /** Removes earlier builds and what a broken-off installation left. The running one may borrow another's modules. */
  sweep(running: string): void {
    const needed = [running, dirname(realpathSync(join(running, "node_modules")))];
    const folder = realpathSync(this.folder);
    for (const entry of readdirSync(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isDirectory() && !needed.includes(path)) rmSync(path, { recursive: true, force: true });
    }
  }

  #read(): Pointer {
    return existsSync(this.#pointer) ? JSON.parse(readFileSync(this.#pointer, "utf8")) : { dropped: [] };
  }

  #write(pointer: Pointer): void {
    const fresh = `${this.#pointer}.new`;
    writeFileSync(fresh, JSON.stringify(pointer), { flush: true });
    renameSync(fresh, this.#pointer);
  }
}
