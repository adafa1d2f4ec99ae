import { readJsonObject } from "#core/json.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import { logError } from "#platform/log-error.ts";
import { type Machine, readText, updatesFolder } from "./machine.ts";
import type { Leg } from "./manifest.ts";

/** Says which build the quiet update has downloaded, and where it lies. */
interface Marker {
  build: number;
  path: string;
  sha256: string;
}

function markerJson({ build, sha256 }: Leg, path: string): string {
  return JSON.stringify({ build, path, sha256 } satisfies Marker);
}

function readMarker(text: string): Marker | undefined {
  const { build, path, sha256 } = readJsonObject(text) ?? {};
  if (typeof build !== "number" || !Number.isInteger(build) || build <= 0) return undefined;
  if (typeof path !== "string" || path === "") return undefined;
  return typeof sha256 === "string" && /^[0-9a-f]{64}$/.test(sha256) ? { build, path, sha256 } : undefined;
}

/** The package that the quiet update leaves for the update screen. */
export class StagedPackage {
  readonly #marker: string;

  constructor(private readonly machine: Machine) {
    this.#marker = `${updatesFolder(machine.platform.files)}/quiet-ready.json`;
  }

  stage(leg: Leg, path: string): Promise<void> {
    return this.machine.platform.files.write(this.#marker, utf8(markerJson(leg, path)));
  }

  /** The path of the package for exactly this offer. Its digest is for the caller to check. */
  async stagedFor({ build, sha256 }: Leg): Promise<string | undefined> {
    const marker = await this.#read();
    if (marker?.build !== build || marker.sha256 !== sha256) return undefined;
    const found = await this.machine.platform.files.stat(marker.path).catch(() => undefined);
    return found && marker.path;
  }

  /** Removes marker and package, unless that build is still to be installed. */
  async clearIfApplied(): Promise<void> {
    const { build, platform } = this.machine;
    const marker = await this.#read();
    if (marker && marker.build > build.number) return;
    try {
      if (marker) await platform.files.remove(marker.path);
      await platform.files.remove(this.#marker);
    } catch (error) {
      logError(platform.log, "update_clear", error);
    }
  }

  async #read(): Promise<Marker | undefined> {
    return readMarker(await readText(this.machine.platform.files, this.#marker));
  }
}
