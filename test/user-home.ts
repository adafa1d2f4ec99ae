import { chmod, mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { pathToFileURL } from "node:url";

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

  /** From now on these are on the clipboard, as from a file manager. */
  async copies(...paths: string[]): Promise<void> {
    const links = paths.map((path) => `${pathToFileURL(path).href}\r\n`).join("");
    for (const [program, answer] of Object.entries({ "wl-paste": links, osascript: JSON.stringify(paths) })) {
      await this.#install([program], `exec /bin/cat "$0.answer"`);
      await writeFile(join(this.home, "bin", `${program}.answer`), answer);
    }
  }

  installOpener(): Promise<void> {
    return this.#install(["xdg-open", "open"], `printf '%s\\n' "$@" >> "${this.#opened}"`);
  }

  /** A viewer for all kinds of files, which is started by its desktop file, and a program that hides from users. */
  async installPrograms(): Promise<void> {
    const folder = join(this.home, ".local/share/applications");
    await mkdir(folder, { recursive: true });
    const entry = "[Desktop Entry]\nType=Application\nName[de]=Leser\nName=Reader\n";
    await writeFile(join(folder, "reader.desktop"), `${entry}[Desktop Action New]\nNoDisplay=true\n`);
    await writeFile(join(folder, "daemon.desktop"), `${entry}NoDisplay=true\n`);
    const list = `printf 'Registered applications:\\n\\treader.desktop\\n\\tdaemon.desktop\\n\\tgone.desktop\\n'`;
    const launch = `printf '%s with %s\\n' "$3" "\${2##*/}" >> "${this.#opened}"`;
    await this.#install(["gio"], `if [ "$1" = mime ]; then ${list}; else ${launch}; fi`);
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
