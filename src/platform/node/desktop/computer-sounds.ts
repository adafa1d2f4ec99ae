import { mkdtemp, readdir, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, relative, sep } from "node:path";
import type { OwnSounds, SoundUse } from "../../platform.ts";
import type { Machine, Way } from "./machine.ts";

/** What a theme of Linux calls the sounds that these are made with. */
const usual: Readonly<Record<SoundUse, string>> = {
  notification: "message-new-instant",
  ringtone: "phone-incoming-call",
};

/** Voices that a theme has for trying out speakers. */
const tests = /^audio-(channel|test)-/;

const playable = /\.(oga|ogg|wav|mp3|flac|aiff?)$/i;

const themeName: Way<string> = (machine, signal) =>
  machine.run(["gsettings", "get", "org.gnome.desktop.sound", "theme-name"], signal);

interface Found {
  readonly id: string;
  readonly path: string;
  readonly title: string;
}

/** The sounds that came with the system. */
export class ComputerSounds {
  constructor(private readonly machine: Machine) {}

  async list(use: SoundUse): Promise<OwnSounds> {
    const found = await this.#all();
    return {
      hasUsual: (await this.#usual(found, use)) !== undefined,
      all: found.map(({ id, title }) => ({ id, title })),
    };
  }

  /** Of one that is gone, or without an id, the usual one. Nothing where the system has none. */
  async read(id: string, use: SoundUse): Promise<Uint8Array | undefined> {
    const path = await this.pathOf(id, use);
    if (!path) return undefined;
    return /\.aiff?$/i.test(path) ? this.#asWave(path) : readFile(path);
  }

  /** An id may come from a backup, so it only names what is found now. */
  async pathOf(id: string, use: SoundUse): Promise<string | undefined> {
    const found = await this.#all();
    return (found.find((one) => one.id === id) ?? (await this.#usual(found, use)))?.path;
  }

  async #usual(found: readonly Found[], use: SoundUse): Promise<Found | undefined> {
    const fitting = found.filter(({ path }) => path.includes(`${sep}${usual[use]}.`));
    if (fitting.length < 2) return fitting[0];
    const theme = await this.machine.ask(themeName);
    return fitting.find(({ id }) => `'${id.split("/")[0]}'` === theme) ?? fitting[0];
  }

  async #all(): Promise<Found[]> {
    const found = new Map<string, Found>();
    for (const folder of this.#folders) {
      const inside = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => []);
      for (const { name, parentPath } of inside) {
        const path = join(parentPath, name);
        const id = relative(folder, path).replaceAll(sep, "/");
        // What is stored of a choice ends at the first "|".
        if (!playable.test(name) || tests.test(name) || id.includes("|") || found.has(id)) continue;
        const words = name.replace(playable, "").replace(/[-_]+/g, " ");
        found.set(id, { id, path, title: words.charAt(0).toUpperCase() + words.slice(1) });
      }
    }
    return [...found.values()].sort((a, b) => a.title.localeCompare(b.title));
  }

  get #folders(): string[] {
    const { SystemRoot, XDG_DATA_DIRS } = this.machine.env;
    const shared = (XDG_DATA_DIRS || "/usr/local/share:/usr/share").split(":");
    const linux = shared.map((folder) => join(folder, "sounds"));
    return [...linux, "/System/Library/Sounds", ...(SystemRoot ? [join(SystemRoot, "Media")] : [])];
  }

  /** Converts a sound, since browsers don't play what macOS has. */
  async #asWave(path: string): Promise<Uint8Array | undefined> {
    const folder = await mkdtemp(join(tmpdir(), "velmura-sound-"));
    try {
      const wave = join(folder, "sound.wav");
      await this.machine.run(
        ["afconvert", "-f", "WAVE", "-d", "LEI16", path, wave],
        AbortSignal.timeout(10_000),
      );
      return await readFile(wave);
    } finally {
      await rm(folder, { recursive: true });
    }
  }
}
