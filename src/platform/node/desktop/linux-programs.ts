import { readFile } from "node:fs/promises";
import { join } from "node:path";

/** A program that is installed, as its desktop file describes it. */
interface LinuxProgram {
  readonly file: string;
  readonly name: string;
  /** It doesn't want to be offered. */
  readonly isHidden: boolean;
}

/** By the id of its desktop file, such as "org.gnome.Evince.desktop". It is only looked for where programs are installed. */
export async function linuxProgram(
  id: string,
  home: string,
  { XDG_DATA_DIRS, XDG_DATA_HOME }: NodeJS.ProcessEnv,
): Promise<LinuxProgram | undefined> {
  if (!/^[^/]+\.desktop$/.test(id)) return undefined;
  const shared = XDG_DATA_DIRS || "/usr/local/share:/usr/share";
  const folders = [XDG_DATA_HOME || join(home, ".local/share"), ...shared.split(":")];
  // The first "-" may stand for a folder.
  for (const folder of folders)
    for (const path of new Set([id, id.replace("-", "/")])) {
      const file = join(folder, "applications", path);
      const text = await readFile(file, "utf8").catch(() => undefined);
      if (text !== undefined) return { file, ...describedIn(text) };
    }
  return undefined;
}

function describedIn(text: string): Omit<LinuxProgram, "file"> {
  // Further groups describe what else it can do.
  const [main = ""] = text.split(/^\[(?!Desktop Entry\])/m);
  const name = /^Name *= *(.+)$/m.exec(main)?.[1]?.trim() ?? "";
  return { name, isHidden: !name || /^(NoDisplay|Hidden) *= *true *$/m.test(main) };
}
