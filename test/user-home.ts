import { chmod, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";

/**
 * The user's folders and programs, as a phone or a window of a test has them: in "home" of its data folder. There is no
 * opener and no dialog for folders until the test installs one.
 */
export class UserHome {
  readonly home: string;
  readonly #opened: string;

  constructor({ folder }: { folder: string }) {
    this.home = join(folder, "home");
    this.#opened = join(this.home, "bin/opened");
  }

  /** From now on the user picks this folder of their home in the dialog. Without one, they close it. */
  async picks(folder?: string): Promise<void> {
    if (folder) await mkdir(join(this.home, folder), { recursive: true });
    await this.#install(["zenity", "osascript"], folder ? `echo "$HOME/${folder}"` : "exit 1");
  }

  /** The dialog stays open until it is ended. */
  hesitates(): Promise<void> {
    return this.#install(["zenity", "osascript"], "exec /bin/sleep 100");
  }

  installOpener(): Promise<void> {
    return this.#install(["xdg-open", "open"], `printf '%s\\n' "$@" >> "${this.#opened}"`);
  }

  /** The paths that the opener was given. */
  async opened(): Promise<string[]> {
    return (await readFile(this.#opened, "utf8").catch(() => "")).split("\n").filter(Boolean);
  }

  /** All that was saved: "Downloads/Report.pdf". */
  async saved(): Promise<string[]> {
    const all = await readdir(this.home, { recursive: true, withFileTypes: true }).catch(() => []);
    const files = all
      .filter((one) => one.isFile())
      .map(({ name, parentPath }) => relative(this.home, join(parentPath, name)));
    return files.filter((path) => !path.startsWith("bin/")).sort();
  }

  read(path: string): Promise<Uint8Array> {
    return readFile(join(this.home, path));
  }

  async #install(names: string[], script: string): Promise<void> {
    await mkdir(join(this.home, "bin"), { recursive: true });
    for (const name of names) {
      const path = join(this.home, "bin", name);
      await writeFile(path, `#!/bin/sh\n${script}\n`);
      await chmod(path, 0o755);
    }
  }
}
