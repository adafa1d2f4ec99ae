import { rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** The disk below one data folder. Its state is a marker file there, which `disk-faults.cjs` looks for. */
export class Disk {
  constructor(private readonly folder: string) {}

  /** Writing to a file or a database, or giving one a second name, fails for want of space. Reading, renaming and removing files go on. */
  fill(): void {
    writeFileSync(join(this.folder, "disk-is-full"), "");
  }

  free(): void {
    rmSync(join(this.folder, "disk-is-full"), { force: true });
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
