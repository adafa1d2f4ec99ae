import { type Build, webHostOf, webOriginOf } from "#build";
import { toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { PackError } from "#crypto/primitives/signed-pack.ts";
import { type Platform, PlatformError } from "#platform/platform.ts";
import type { VelmuraHttp } from "./http-client.ts";

/** What an index says of a pack. */
export interface ListedPack {
  readonly file: string;
  readonly bytes: number;
  readonly sha256: string;
}

interface Shelf {
  /** Its folder below "/downloads/packs/", and its category in the log. */
  readonly name: string;
  /** How long a download may stand still. */
  readonly silence: number;
  /** What the user reads when there is no index. */
  readonly whenEmpty?: string;
}

/** Where one kind of pack is published. What goes wrong on the way there is a `PackError`, in words for the user. */
export class PackShelf {
  constructor(
    private readonly program: { build: Build; http: VelmuraHttp; platform: Platform },
    private readonly shelf: Shelf,
  ) {}

  /** Its JSON, which nobody has signed or checked. */
  async index(): Promise<Record<string, unknown> | undefined> {
    const { http, platform } = this.program;
    const { name, whenEmpty } = this.shelf;
    const reply = await http
      .ask({ method: "GET", url: this.#addressOf("index.json") }, 15_000)
      .catch((error) => {
        platform.log(name, "index_unreachable", { host: this.#host, err: String(error) });
        throw new PackError(`Could not reach ${this.#host}`);
      });
    if (reply.status === 200) return reply.json;
    platform.log(name, "index_status", { status: reply.status });
    throw new PackError((reply.status === 404 && whenEmpty) || `${this.#host} answered ${reply.status}`);
  }

  /**
   * The pack as the index lists it; its signature is still to be checked. `title` names it at the beginning of a sentence,
   * and `mention` inside one.
   */
  async download(
    { bytes, file, sha256: listed }: ListedPack,
    title: string,
    mention = title,
  ): Promise<Uint8Array> {
    const { http, platform } = this.program;
    const request = { method: "GET", url: this.#addressOf(file), limits: { silence: this.shelf.silence } };
    const answer = await platform.clock
      .within(30_000, (signal) => http.send({ ...request, signal }))
      .catch(() => {
        throw new PackError(`Could not reach ${this.#host}`);
      });
    if (answer.status !== 200) {
      await answer.close();
      throw new PackError(`${this.#host} answered ${answer.status} for ${mention}`);
    }
    const pack = await answer.bytes({ most: bytes }).catch((error) => {
      if (error instanceof PlatformError && error.code === "too-long")
        throw new PackError(`${title} is larger than the list says — not kept`);
      throw error;
    });
    if (pack.length < bytes) throw new PackError(`${title} arrived incomplete`);
    if (toHex(sha256(pack)) !== listed)
      throw new PackError(`${title} does not match its published checksum — not kept`);
    return pack;
  }

  get #host(): string {
    return webHostOf(this.program.build);
  }

  #addressOf(file: string): string {
    return `${webOriginOf(this.program.build)}/downloads/packs/${this.shelf.name}/${file}`;
  }
}
