import { execFile, spawn } from "node:child_process";
import { once } from "node:events";
import { readdir } from "node:fs/promises";
import { homedir } from "node:os";
import { isAbsolute, join, normalize, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { type Exports, PlatformError, type SyncingApp, type UsualFolder } from "../platform.ts";
import { linuxProgram } from "./linux-programs.ts";

/** A program and its arguments. No shell ever reads them. */
type Command = readonly [program: string, ...args: string[]];

interface System {
  readonly open: (target: string) => Command;
  /** Where the system has a dialog for choosing the program. */
  readonly openWith?: (path: string) => Command;
  /** Each prints the chosen folder, and ends with 1 when it is closed. The first that is installed is taken. */
  readonly folderChoosers: readonly Command[];
  readonly folders: Record<UsualFolder, string>;
  /** Prints where the user keeps such files, which may have another name in their language. */
  readonly findFolder?: (folder: UsualFolder) => Command;
}

const folders = { pictures: "Pictures", videos: "Videos", downloads: "Downloads" };

const linux: System = {
  open: (target) => ["xdg-open", target],
  folderChoosers: [
    ["zenity", "--file-selection", "--directory"],
    ["kdialog", "--getexistingdirectory"],
  ],
  folders,
  findFolder: (folder) => ["xdg-user-dir", folder === "downloads" ? "DOWNLOAD" : folder.toUpperCase()],
};

const mac: System = {
  open: (target) => ["open", target],
  openWith: (path) => [
    "osascript",
    "-e",
    `on run {given}
      set theFile to POSIX file given as alias
      try
        set theProgram to choose application as alias
      on error number -128
        return
      end try
      tell application "Finder" to open theFile using theProgram
    end run`,
    path,
  ],
  folderChoosers: [["osascript", "-e", "activate", "-e", "POSIX path of (choose folder)"]],
  folders: { ...folders, videos: "Movies" },
};

const windows: System = {
  open: (target) => ["rundll32", "url.dll,FileProtocolHandler", target],
  openWith: (path) => ["openwith", path],
  folderChoosers: [
    [
      "powershell",
      "-NoProfile",
      "-Command",
      `[Console]::OutputEncoding = [Text.Encoding]::UTF8
      $folder = (New-Object -ComObject Shell.Application).BrowseForFolder(0, '', 0x41)
      if ($folder) { $folder.Self.Path } else { exit 1 }`,
    ],
  ],
  folders,
};

const system = process.platform === "darwin" ? mac : process.platform === "win32" ? windows : linux;

/** Where programs that mirror a folder to a cloud put it, in the user's home. A star stands for the account's name. */
const syncedFolders: readonly [SyncingApp, string][] = [
  ["icloud", "Library/Mobile Documents/com~apple~CloudDocs"],
  ["icloud", "iCloudDrive"],
  ["gdrive", "Library/CloudStorage/GoogleDrive-*/My Drive"],
  ["gdrive", "Google Drive"],
  ["onedrive", "Library/CloudStorage/OneDrive-*"],
  ["onedrive", "OneDrive"],
  ["dropbox", "Library/CloudStorage/Dropbox"],
  ["dropbox", "Dropbox"],
];

/** An opener that starts the program itself may run as long as that does. One that fails exits within this time. */
const failsWithin = 3000;

/** The user's own folders and programs, as this environment names them. */
export class Desktop {
  constructor(private readonly env: NodeJS.ProcessEnv) {}

  /** One that reaches nothing of the user's: its home is this folder, and its only programs are those in "bin" there. */
  static within(home: string): Desktop {
    return new Desktop({ HOME: home, PATH: join(home, "bin") });
  }

  /** Gives an address or an absolute path to the program that the user has for it. False when there is none. */
  open(target: string): Promise<boolean> {
    return this.#start(system.open(target));
  }

  async openersOf(type: string): ReturnType<Exports["openersOf"]> {
    if (system.openWith) return "asks";
    const listed = await this.#ask(["gio", "mime", type], AbortSignal.timeout(5000)).catch(() => undefined);
    if (listed === undefined) return undefined;
    const ids = new Set(Array.from(listed.matchAll(/^\t(.+)$/gm), ([, id = ""]) => id));
    const found = await Promise.all(
      Array.from(ids, async (id) => ({ id, program: await linuxProgram(id, this.#home, this.env) })),
    );
    return found.flatMap(({ id, program }) =>
      program && !program.isHidden ? { id, name: program.name } : [],
    );
  }

  async openWith(path: string, opener = ""): Promise<boolean> {
    if (system.openWith) return this.#start(system.openWith(path));
    const program = await linuxProgram(opener, this.#home, this.env);
    return program !== undefined && this.#start(["gio", "launch", program.file, path]);
  }

  /** It may not exist yet. */
  async folderOf(folder: UsualFolder): Promise<string> {
    const command = system.findFolder?.(folder);
    const found = command ? await this.#ask(command, AbortSignal.timeout(5000)).catch(() => "") : "";
    // Where the user has no such folder, the answer is their home.
    return isAbsolute(found) && resolve(found) !== this.#home
      ? found
      : join(this.#home, system.folders[folder]);
  }

  /** The first of each program that is there. */
  async syncedFolders(): Promise<{ app: SyncingApp; folder: string }[]> {
    const found = new Map<SyncingApp, string>();
    for (const [app, pattern] of syncedFolders) {
      const folder = found.has(app) ? undefined : await existing(this.#home, pattern.split("/"));
      if (folder) found.set(app, folder);
    }
    return Array.from(found, ([app, folder]) => ({ app, folder }));
  }

  async chooseFolder(signal: AbortSignal): Promise<string | undefined> {
    for (const chooser of system.folderChoosers) {
      try {
        const folder = await this.#ask(chooser, signal);
        return isAbsolute(folder) ? normalize(folder) : undefined;
      } catch (error) {
        const { code } = error as { code?: string | number };
        if (code === 1 || signal.aborted) return undefined;
      }
    }
    throw new PlatformError("not-available", "this computer has no dialog for folders");
  }

  get #home(): string {
    return resolve(this.env.HOME || homedir());
  }

  async #ask([program, ...args]: Command, signal: AbortSignal): Promise<string> {
    const { stdout } = await promisify(execFile)(program, args, { env: this.env, signal });
    return stdout.replace(/\r?\n$/, "");
  }

  async #start([program, ...args]: Command): Promise<boolean> {
    // Detached, so that what it opens doesn't end with this program.
    const started = spawn(program, args, { env: this.env, stdio: "ignore", detached: true });
    started.unref();
    const [code] = await Promise.race([once(started, "exit"), sleep(failsWithin, [0])]).catch(() => []);
    return code === 0;
  }
}

/** The folder that this path leads to, if there is one. */
async function existing(from: string, [next, ...rest]: readonly string[]): Promise<string | undefined> {
  if (next === undefined) return from;
  const [start = "", end] = next.split("*");
  const inside = await readdir(from, { withFileTypes: true }).catch(() => []);
  const fitting = inside.filter(({ name }) => (end === undefined ? name === next : name.startsWith(start)));
  for (const one of fitting) {
    const isFolder = one.isDirectory() || one.isSymbolicLink();
    const found = isFolder ? await existing(join(from, one.name), rest) : undefined;
    if (found) return found;
  }
  return undefined;
}
