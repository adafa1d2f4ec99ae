import { minute } from "#core/durations.ts";
import { type HttpAnswer, type HttpClient, PlatformError } from "#platform/platform.ts";
import { type Machine, updatesFolder } from "./machine.ts";
import type { Leg } from "./manifest.ts";

const longestSilence = minute;

/** The digest is known only at the end, and a server that never ends its answer would fill the disk before that. */
const largestPackage = 512 << 20;

/** The part of the progress that the transfer takes. The rest is the check. */
export const transferShare = 0.9;

/** The transfer stopped early. What has arrived is kept, and the next try asks for the rest. */
export class UpdateInterrupted extends Error {
  override readonly name = "UpdateInterrupted";
  readonly percent: number;

  constructor(
    readonly received: number,
    /** 0 where the server didn't say. */
    readonly total: number,
  ) {
    const percent = percentOf(received, total);
    super(`download interrupted at ${percent}%`);
    this.percent = percent;
  }
}

/** One try to get a package onto the disk. The quiet update has files of its own, so both may run at once. */
export class PackageDownload {
  readonly #folder: string;
  readonly #suffix: string;
  readonly #partial: string;
  readonly #finished: string;

  constructor(
    private readonly machine: Machine,
    private readonly leg: Leg,
    private readonly onProgress: (fraction: number) => void,
    quiet: boolean,
  ) {
    this.#folder = updatesFolder(machine.platform.files);
    this.#suffix = quiet ? ".qpart" : ".part";
    this.#partial = `${this.#folder}/Velmura-${leg.build}.apk${this.#suffix}`;
    this.#finished = `${this.#folder}/${quiet ? "Velmura-quiet" : "Velmura"}.apk`;
  }

  /** Gives the path of the package, whose digest is the manifest's. `staged` is where it may be lying already. */
  async run(staged?: string): Promise<string> {
    const { files, log } = this.machine.platform;
    // A finished package is left behind when the program ends while it checks or unpacks it.
    for (const path of [staged, this.#finished]) {
      if (!path || !(await this.#matches(path).catch(() => false))) continue;
      log("update", "download_reused", { build: this.leg.build });
      this.onProgress(1);
      return path;
    }
    await this.#dropOtherPartials();
    await this.#transfer();
    await files.rename(this.#partial, this.#finished);
    this.onProgress(0.97);
    if (!(await this.#matches(this.#finished))) {
      await files.remove(this.#finished);
      throw new Error("SHA-256 mismatch — download discarded");
    }
    this.onProgress(1);
    return this.#finished;
  }

  async #matches(path: string): Promise<boolean> {
    const { files, jobs } = this.machine.platform;
    return (await files.stat(path)) !== undefined && (await jobs.digestFile({ path })) === this.leg.sha256;
  }

  async #dropOtherPartials(): Promise<void> {
    const { files } = this.machine.platform;
    await files.makeFolder(this.#folder);
    for (const { name } of await files.list(this.#folder)) {
      const path = `${this.#folder}/${name}`;
      if (name.endsWith(this.#suffix) && path !== this.#partial) await files.remove(path);
    }
  }

  async #transfer(): Promise<void> {
    const { files, http } = this.machine.platform;
    const have = (await files.stat(this.#partial))?.size ?? 0;
    const client = await http.client({});
    try {
      const answer = await this.#ask(client, have);
      const { status } = answer;
      // 200 is the whole file, also when a range was asked for.
      if (status === 200 || status === 206) return await this.#receive(answer, status === 206 ? have : 0);
      await answer.close();
      // Nothing is left to send: the last try ended after its last byte.
      if (status !== 416 || have === 0) throw new Error(`download refused (${status})`);
    } finally {
      await client.close();
    }
  }

  async #ask(client: HttpClient, have: number): Promise<HttpAnswer> {
    const headers = {
      "x-velmura-update": String(this.machine.build.number),
      ...(have > 0 && { Range: `bytes=${have}-` }),
    };
    const limits = { connect: longestSilence, answer: longestSilence, silence: longestSilence };
    return client.send({ method: "GET", url: this.leg.url, headers, limits }).catch((error) => {
      throw error instanceof PlatformError && error.code === "timeout"
        ? new UpdateInterrupted(have, 0)
        : error;
    });
  }

  async #receive(answer: HttpAnswer, have: number): Promise<void> {
    const { files, log } = this.machine.platform;
    const { host } = new URL(this.leg.url);
    const length = Number(answer.headers["content-length"] ?? 0);
    const total = length > 0 ? have + length : 0;
    log("update", "download_start", { build: this.leg.build, host, len: total || -1, resume: have });
    if (total === 0) log("update", "no_content_length", { host });

    let received = have;
    let told = -1;
    const onReceived = (bytes: number) => {
      received = have + bytes;
      if (total === 0 || percentOf(received, total) === told) return;
      told = percentOf(received, total);
      this.onProgress((received / total) * transferShare);
    };
    try {
      await answer.save(this.#partial, { at: have, most: largestPackage - have, onReceived });
    } catch (error) {
      const code = error instanceof PlatformError && error.code;
      // On a full disk, the chats need the room that it takes.
      if (code === "too-long" || code === "full") await files.remove(this.#partial);
      // A body that ends before its announced length fails as a reset connection.
      throw code === "too-long" || code === "full" ? error : new UpdateInterrupted(received, total);
    }
  }
}

function percentOf(received: number, total: number): number {
  return total > 0 ? Math.round((received / total) * 100) : 0;
}
