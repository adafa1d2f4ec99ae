import { createHash } from "node:crypto";
import { createReadStream, statfsSync } from "node:fs";
import { copyFile, mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Build } from "#build";
import { Serial } from "#core/serial.ts";
import { loadSodium } from "#crypto/primitives/sodium.ts";
import { androidLegFor, type Leg, readManifest } from "#features/updates/manifest.ts";
import { verify } from "#features/updates/manifest-signature.ts";
import { logError } from "#platform/log-error.ts";
import { platformError } from "#platform/node/errors.ts";
import { NodeFiles } from "#platform/node/files/files.ts";
import { rename } from "#platform/node/files/rename.ts";
import { programFolder } from "#platform/node/threads/thread.ts";
import { type Installer, type Platform, PlatformError, type SignedManifest } from "#platform/platform.ts";
import { InstalledBuilds } from "./installed-builds.ts";
import { provideModules } from "./modules.ts";

/** For the package, a copy of it, what is in it, and modules that the running build may not have. */
const roomForBuild = 1e9;

interface InstallerOptions {
  /** The data folder. */
  folder: string;
  build: Build;
  log: Platform["log"];
  /** Called once the pointer leads to the new build. */
  onInstalled: () => void;
}

/** Puts a newer build beside the running one. What it is handed will be run, so it believes nothing that a page says. */
export class HostInstaller implements Installer {
  readonly #builds: InstalledBuilds;
  readonly #turns = new Serial();
  #installed = false;

  constructor(private readonly options: InstallerOptions) {
    this.#builds = new InstalledBuilds(options.folder);
  }

  /** To be called before this build first opens a history. From then on the launcher doesn't fall back. */
  cameUp(): void {
    this.#builds.cameUp(programFolder, this.options.build.number);
  }

  async dropped(): Promise<string[]> {
    return this.#builds.dropped;
  }

  async hasRoom(): Promise<boolean> {
    const { bavail, bsize } = statfsSync(this.options.folder);
    return bavail * bsize > roomForBuild;
  }

  install(path: string, signed: SignedManifest): Promise<void> {
    return this.#turns.run(async () => {
      if (this.#installed) return;
      try {
        await this.#install(new NodeFiles(this.options.folder).place(path), await this.#verified(signed));
      } catch (error) {
        logError(this.options.log, "installer", error);
        throw platformError(error);
      }
      this.#installed = true;
      this.options.onInstalled();
    });
  }

  async #verified({ manifest, signature }: SignedManifest): Promise<Leg> {
    const { build } = this.options;
    await loadSodium();
    const fault = verify(manifest, signature, build.publisherKey);
    if (fault) throw refusal(`the publisher didn't sign this manifest (${fault})`);
    const leg = androidLegFor(readManifest(manifest), build);
    if (!leg || leg.build <= build.number) throw refusal("the manifest offers no newer build");
    if (this.#builds.dropped.includes(leg.sha256)) throw refusal("this package was dropped before");
    return leg;
  }

  async #install(downloaded: string, { build, sha256 }: Leg): Promise<void> {
    // Few starts install anything.
    const { isSoundPackage, unpack } = await import("./archive.ts");
    const builds = this.#builds;
    builds.makeRoom(programFolder);
    const work = join(builds.folder, "unpacking");
    const archive = join(work, "package");
    const program = join(work, "program");
    await mkdir(work);
    try {
      // The download can be swapped at any time. This copy is what is checked and then unpacked.
      await copyFile(downloaded, archive);
      if ((await digestOf(archive)) !== sha256) throw refusal("the package isn't the one that was signed");
      if (!(await isSoundPackage(archive))) {
        builds.drop(sha256);
        throw refusal("the package is no program, or has entries that lead outside it");
      }
      await unpack(archive, program);
      await provideModules(program, programFolder);
      await rename(program, builds.folderOf(build));
    } finally {
      // The next installation removes what a virus scanner still has open.
      await rm(work, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
    }
    builds.switchTo(build, sha256);
  }
}

async function digestOf(path: string): Promise<string> {
  const digest = createHash("sha256");
  for await (const piece of createReadStream(path)) digest.update(piece);
  return digest.digest("hex");
}

function refusal(why: string): PlatformError {
  return new PlatformError("damaged", why);
}
