import { mkdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** The disk below one data folder. Its state is a marker file there, which `disk-faults.cjs` looks for. */
export class Disk {
  constructor(private readonly folder: string) {}

  /**
   * Writing to a file or a database, or giving one a second name, fails for want of space. Reading, renaming and removing files go on. There
   * is room again once the history gives up what it has kept for deleting, which it has after twenty seconds.
   */
  fill(): void {
    writeFileSync(join(this.folder, "disk-is-full"), "");
  }

  free(): void {
    for (const marker of ["disk-is-full", "disk-has-left"])
      rmSync(join(this.folder, marker), { force: true });
  }

  /** It says that only so many bytes are free. What is written finds room all the same. */
  leave(bytes: number): void {
    writeFileSync(join(this.folder, "disk-has-left"), `${bytes}`);
  }

  /** Until `mend`, the files of messages are there and can't be read. */
  damage(): void {
    writeFileSync(join(this.folder, "disk-is-damaged"), "");
  }

  mend(): void {
    rmSync(join(this.folder, "disk-is-damaged"), { force: true });
  }

  /** From this call until `work` is done, nothing in the folder can be changed at all. */
  async frozenDuring(work: () => Promise<void>): Promise<void> {
    const marker = join(this.folder, "disk-is-frozen");
    writeFileSync(marker, "");
    await work().finally(() => rmSync(marker));
  }
}

/** A drive that is mounted at a folder, with what lies in it. */
export class Drive {
  constructor(
    private readonly folder: string,
    bytes: number,
  ) {
    mkdirSync(folder, { recursive: true });
    this.hold(bytes);
  }

  /** From now on it has room for so many bytes. */
  hold(bytes: number): void {
    writeFileSync(join(this.folder, "drive-holds"), `${bytes}`);
  }

  /** Its folder stays, as a mount point does: empty, and on the disk below. */
  unmount(): void {
    renameSync(this.folder, `${this.folder}-away`);
    mkdirSync(this.folder);
  }

  mount(): void {
    rmSync(this.folder, { recursive: true });
    renameSync(`${this.folder}-away`, this.folder);
  }
}
