import { webHostOf, webOriginOf } from "#build";
import { Reply, until } from "#net/exchange.ts";
import { errorKind } from "#platform/log-text.ts";
import type { Fields, SignedManifest } from "#platform/platform.ts";
import type { Machine } from "./machine.ts";
import {
  androidLegFor,
  type Leg,
  type Manifest,
  manifestPath,
  notesFor,
  ownRailUrl,
  type ReleaseNotes,
  readManifest,
} from "./manifest.ts";
import { verify } from "./manifest-signature.ts";
import { PackageDownload } from "./package-download.ts";
import { StagedPackage } from "./staged-package.ts";

const patience = 15_000;

/** The manifest holds the notes of every build, and is read before anything is known of who sent it. */
const largestManifest = 4 << 20;

/** An update that the check accepted, with the manifest as it was signed: the installer verifies that again. */
export interface UpdateInfo extends Leg {
  signed: SignedManifest;
}

/** A list of releases that the publisher has signed, none at all, or one that somebody else has signed. */
type Found = "manifest" | "nothing" | "foreign";

/** Learns of a newer build, fetches it, and hands it to the installer. */
export class UpdateService {
  #pending: number | undefined;
  #notes: ReleaseNotes | undefined;
  #found: Found | undefined;

  constructor(
    private readonly machine: Machine,
    /** Told when `pending` was set, by then with its notes. */
    private readonly sighted: (build: number | undefined) => void = () => {},
  ) {}

  /** The newer build on offer. A check that fails leaves it as it is. */
  get pending(): number | undefined {
    return this.#pending;
  }

  get notes(): ReleaseNotes | undefined {
    return this.#notes;
  }

  /** The last check got a manifest that the publisher had signed, whatever it offered. */
  get reached(): boolean {
    return this.#found === "manifest";
  }

  /** What the last check met; nothing when it failed. */
  get found(): Found | undefined {
    return this.#found;
  }

  /** Gives the newer build on offer. Never fails: the log says why there is none. */
  async check(): Promise<UpdateInfo | undefined> {
    this.#found = undefined;
    try {
      const signed = await this.#signedManifest();
      if (!signed) return undefined;
      const manifest = readManifest(signed.manifest);
      this.#found = "manifest";
      const leg = await this.#offerIn(manifest);
      return leg && { ...leg, signed };
    } catch (error) {
      return this.#logOutcome("check_unreachable", { err: errorKind(error) });
    }
  }

  /** Gives the path of the package. Fails with `UpdateInterrupted` when the transfer stopped early. */
  async downloadVerified(
    info: Leg,
    onProgress: (fraction: number) => void,
    { quiet = false } = {},
  ): Promise<string> {
    const staged = quiet ? undefined : await new StagedPackage(this.machine).stagedFor(info);
    return new PackageDownload(this.machine, info, onProgress, quiet).run(staged);
  }

  /** Velmura restarts shortly after this has settled. */
  async installDownloaded(path: string, { signed }: UpdateInfo): Promise<void> {
    const { installer, log } = this.machine.platform;
    await installer.install(path, signed);
    log("update", "installer_opened");
  }

  async #signedManifest(): Promise<SignedManifest | undefined> {
    const manifest = await this.#get(manifestPath);
    if (manifest.status === 404) this.#found = "nothing";
    if (manifest.status !== 200) return this.#logOutcome("check_http", { code: manifest.status });
    const { status, text: signature } = await this.#get(`${manifestPath}.sig`);
    if (status !== 200) return this.#logOutcome("manifest_refused", { why: "no_sig", code: status });
    const why = verify(manifest.bytes, signature, this.machine.build.publisherKey);
    if (why === "key") this.#found = "foreign";
    return why ? this.#logOutcome("manifest_refused", { why }) : { manifest: manifest.bytes, signature };
  }

  /** On a connection of its own, so that the server can't tell which account asks. */
  async #get(path: string): Promise<Reply> {
    const { build, platform } = this.machine;
    const request = { method: "GET", url: webOriginOf(build) + path };
    const client = await platform.http.client({});
    try {
      return await platform.clock.within(patience, async (late) =>
        Reply.of(await until(late, client).send(request), { most: largestManifest }),
      );
    } finally {
      await client.close();
    }
  }

  async #offerIn(manifest: Manifest): Promise<Leg | undefined> {
    const { build, platform } = this.machine;
    const leg = androidLegFor(manifest, build);
    if (!leg) return this.#logOutcome("check_no_leg", { abi: build.platform });
    if (!ownRailUrl(leg.url, webOriginOf(build)))
      return this.#logOutcome("check_other_rail", { leg_host: URL.parse(leg.url)?.host ?? "?" });

    const builds = { said: leg.build, have: build.number };
    // The update screen can't be left, so a package that didn't come up must not be offered again.
    const isDropped = (await platform.installer.dropped()).includes(leg.sha256);
    if (leg.build <= build.number || isDropped) {
      this.#publish(undefined, manifest);
      return this.#logOutcome("check_none", { ...builds, why: isDropped ? "dropped" : "not_newer" });
    }
    if (leg.sha256.length !== 64) return this.#logOutcome("check_none", { ...builds, why: "bad_sha" });
    this.#logOutcome("check_found", builds);
    this.#publish(leg.build, manifest);
    return leg;
  }

  #publish(build: number | undefined, manifest: Manifest): void {
    this.#notes = build === undefined ? undefined : notesFor(manifest, build);
    this.#pending = build;
    this.sighted(build);
  }

  #logOutcome(event: string, fields: Fields): undefined {
    const { build, platform } = this.machine;
    platform.log("update", event, { host: webHostOf(build), ...fields });
  }
}
