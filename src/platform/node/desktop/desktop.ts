import { mkdir, open, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { homedir } from "node:os";
import { dirname, isAbsolute, join, normalize, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import {
  type Exports,
  type LoginState,
  PlatformError,
  type SyncingApp,
  type UsualFolder,
} from "../../platform.ts";
import { linux } from "../systems/linux.ts";
import { mac } from "../systems/mac.ts";
import type { OwnProgram, System, Toast, UserSide } from "../systems/system.ts";
import { windows } from "../systems/windows.ts";
import { linuxProgram } from "./linux-programs.ts";
import { Machine, patiently } from "./machine.ts";

const thisSystem = process.platform === "darwin" ? mac : process.platform === "win32" ? windows : linux;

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

const fileManager = "org.freedesktop.FileManager1";

/** The system's own programs may first have to be loaded from a slow disk. */
const longestQuestion = 20_000;

/** The user's own folders and programs, as this environment names them. */
export class Desktop {
  constructor(
    private readonly env: NodeJS.ProcessEnv,
    private readonly system: System = thisSystem,
    readonly machine = new Machine(env),
  ) {}

  /**
   * A desktop that reaches nothing of the user's: its home is this folder, and its only programs are those in "bin" there. It has no
   * bus, unless somebody plays one there.
   */
  static within(home: string, system?: System): Desktop {
    const bus = (name: string) => `unix:path=${encodeURIComponent(join(home, name))}`;
    const buses = {
      DBUS_SESSION_BUS_ADDRESS: bus("session-bus"),
      DBUS_SYSTEM_BUS_ADDRESS: bus("system-bus"),
    };
    const shared = { XDG_DATA_DIRS: join(home, "share") };
    const env = { HOME: home, PATH: join(home, "bin"), ...shared, ...buses };
    return new Desktop(env, system, new Machine(env, home));
  }

  /** Gives an address or an absolute path to the program that the user has for it. False when there is none. */
  open(target: string): Promise<boolean> {
    return this.machine.start(this.system.open(target));
  }

  async reveal(path: string): Promise<boolean> {
    const { reveal } = this.system;
    const files = this.machine.bus("session", fileManager, "/org/freedesktop/FileManager1");
    const shown = await this.machine.ask(
      patiently(longestQuestion, async () => {
        // Explorer ends with 1 whatever it has done.
        if (reveal) return this.machine.start(reveal(path), [0, 1]);
        await files.call("ShowItems", "ass", [pathToFileURL(path).href], "");
        return true;
      }),
    );
    return shown ?? false;
  }

  async openersOf(type: string): ReturnType<Exports["openersOf"]> {
    if (this.system.openWith) return "asks";
    const listed = await this.machine
      .run(["gio", "mime", type], AbortSignal.timeout(5000))
      .catch(() => undefined);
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
    if (this.system.openWith) return this.machine.start(this.system.openWith(path));
    const program = await linuxProgram(opener, this.#home, this.env);
    return program !== undefined && this.machine.start(["gio", "launch", program.file, path]);
  }

  /** The path of a usual folder, which may not exist yet. */
  async folderOf(folder: UsualFolder): Promise<string> {
    const command = this.system.findFolder?.(folder);
    const patience = AbortSignal.timeout(longestQuestion);
    const found = command ? await this.machine.run(command, patience).catch(() => "") : "";
    // Where the user has no such folder, the answer is their home.
    return isAbsolute(found) && resolve(found) !== this.#home
      ? found
      : join(this.#home, this.system.folders[folder]);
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

  /** Has a file come down that only the system's own cloud has. It may take a while until the file is there. */
  async bringDown(path: string): Promise<void> {
    const command = this.system.bringDown?.(path);
    if (!command) throw new PlatformError("not-available", "this system has no cloud of its own");
    await this.machine.run(command, AbortSignal.timeout(longestQuestion)).catch(({ code }) => {
      const isMissing = code === "ENOENT";
      throw new PlatformError(isMissing ? "not-available" : "refused", "the system's cloud doesn't begin");
    });
  }

  async chooseFolder(signal: AbortSignal): Promise<string | undefined> {
    for (const chooser of this.system.folderChoosers) {
      try {
        const folder = await this.machine.run(chooser, signal);
        return isAbsolute(folder) ? normalize(folder) : undefined;
      } catch (error) {
        const { code } = error as { code?: string | number };
        if (code === 1 || signal.aborted) return undefined;
      }
    }
    throw new PlatformError("not-available", "this computer has no dialog for folders");
  }

  /** Has the system show this Velmura in its menu, and hand it the links that begin with "velmura:". */
  enterMenu(own: OwnProgram): Promise<void> {
    return this.system.enterMenu(own, this.#user);
  }

  /** Whether the system starts this Velmura when the user logs in. */
  loginState(own: OwnProgram): Promise<LoginState> {
    return this.system.loginState(own, this.#user);
  }

  startAtLogin(own: OwnProgram, wanted: boolean): Promise<void> {
    return wanted ? this.system.startAtLogin(own, this.#user) : this.system.stayAwayAtLogin(own, this.#user);
  }

  /** Plays a sound once, until it is stopped. Fails where no program can. */
  async play(path: string, signal: AbortSignal): Promise<void> {
    const isWave = (await firstLetters(path)) === "RIFF";
    for (const { command, input, wavesOnly } of this.system.players) {
      if (wavesOnly && !isWave) continue;
      const hasPlayed = await this.machine.run(command(path), signal, { input: input?.(path) }).then(
        () => true,
        () => signal.aborted,
      );
      if (hasPlayed) return;
    }
    throw new PlatformError("damaged", "this computer has no program that plays this sound");
  }

  /** Whether the system itself shows notices, without a service on a bus. */
  get hasToasts(): boolean {
    return this.system.toasts !== undefined;
  }

  /** Whether a tap on one opens its link. Otherwise it starts Velmura as from the menu. */
  get toastsOpenLinks(): boolean {
    return this.system.toasts?.opensLinks ?? false;
  }

  async showToast(toast: Toast): Promise<void> {
    await this.system.toasts?.show(toast, this.#user);
  }

  async withdrawToasts(tags: readonly string[]): Promise<void> {
    if (tags.length > 0) await this.system.toasts?.withdraw(tags, this.#user);
  }

  /** The tags of those that are still there. Nothing where the system doesn't tell. */
  async toastsLeft(): Promise<string[] | undefined> {
    return this.system.toasts?.left?.(this.#user);
  }

  get #user(): UserSide {
    return {
      env: this.env,
      home: this.#home,
      read: (path) => readFile(path, "utf8").catch(unlessMissing),
      async write(path, text) {
        await mkdir(dirname(path), { recursive: true });
        await writeFile(path, text);
      },
      remove: (path) => rm(path, { force: true }),
      ask: (command, given) => this.machine.run(command, AbortSignal.timeout(longestQuestion), given),
    };
  }

  get #home(): string {
    return resolve(this.env.HOME || homedir());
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

async function firstLetters(path: string): Promise<string> {
  const file = await open(path);
  try {
    return (await file.read(Buffer.alloc(4), 0, 4)).buffer.toString("latin1");
  } finally {
    await file.close();
  }
}

function unlessMissing(error: NodeJS.ErrnoException): undefined {
  if (error.code !== "ENOENT") throw error;
}
