import { type Build, webHostOf, webOriginOf } from "#build";
import { toHex } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import { PackError } from "#crypto/primitives/signed-pack.ts";
import { type BodyWatch, type HttpAnswer, type Platform, PlatformError } from "#platform/platform.ts";
import { Reply } from "./exchange.ts";
import type { VelmuraHttp } from "./http-client.ts";

/** What an index says of a pack. */
export interface ListedPack {
  readonly file: string;
  readonly bytes: number;
  readonly sha256: string;
}

interface Shelf {
  /** Its category in the log, and its folder below "/downloads/packs/" unless `folder` names another. */
  readonly name: string;
  readonly folder?: string;
  /** How long a download may stand still. */
  readonly silence: number;
  /** Whether the user reads how many bytes of a pack are missing. */
  readonly counts?: boolean;
  /** What the user reads when there is no index. */
  readonly whenEmpty?: string;
}

interface Delivery {
  /** Names the pack at the beginning of a sentence. */
  readonly title: string;
  /** Names the pack inside a sentence. */
  readonly mention?: string;
  readonly onReceived?: (bytes: number) => void;
}

/** An index has some hundred bytes for each pack. Nobody has signed it, so its host could send anything. */
const largestIndex = 512 << 10;

/** Where one kind of pack is published. What goes wrong on the way there is a `PackError`, in words for the user. */
export class PackShelf {
  constructor(
    private readonly program: { build: Build; http: VelmuraHttp; platform: Platform },
    private readonly shelf: Shelf,
  ) {}

  /** Fetches the shelf's index, which nobody has signed or checked. Gives nothing when it isn't an object. */
  async index(): Promise<Record<string, unknown> | undefined> {
    const { http, platform } = this.program;
    const { name, whenEmpty } = this.shelf;
    const request = { method: "GET", url: this.#addressOf("index.json") };
    const reply = await platform.clock
      .within(15_000, async (signal) =>
        Reply.of(await http.send({ ...request, signal }), { most: largestIndex }),
      )
      .catch((error) => {
        if (isTooLong(error)) return undefined;
        platform.log(name, "index_unreachable", { host: this.#host, err: String(error) });
        throw new PackError(`Could not reach ${this.#host}`);
      });
    if (!reply || reply.status === 200) return reply?.json;
    platform.log(name, "index_status", { status: reply.status });
    throw new PackError((reply.status === 404 && whenEmpty) || `${this.#host} answered ${reply.status}`);
  }

  /** The pack as the index lists it; its signature is still to be checked. */
  async download(listed: ListedPack, delivery: Delivery): Promise<Uint8Array> {
    let pack: Uint8Array = new Uint8Array();
    const take = async (answer: HttpAnswer, how: BodyWatch) => {
      pack = await answer.bytes(how);
      return pack.length;
    };
    await this.#receive(listed, delivery, take, () => toHex(sha256(pack)));
    return pack;
  }

  /** Downloads the pack into a file. The window would stand still while it takes and digests a large one in memory. */
  async save(listed: ListedPack, delivery: Delivery, path: string): Promise<void> {
    const { jobs } = this.program.platform;
    const take = (answer: HttpAnswer, how: BodyWatch) => answer.save(path, how);
    await this.#receive(listed, delivery, take, () => jobs.digestFile({ path }));
  }

  async #receive(
    { bytes, file, sha256: listed }: ListedPack,
    { title, mention = title, onReceived }: Delivery,
    take: (answer: HttpAnswer, how: BodyWatch) => Promise<number>,
    digest: () => string | Promise<string>,
  ): Promise<void> {
    const { http, platform } = this.program;
    const { name, silence } = this.shelf;
    const request = { method: "GET", url: this.#addressOf(file), limits: { silence } };
    const answer = await platform.clock
      .within(30_000, (signal) => http.send({ ...request, signal }))
      .catch((error) => {
        platform.log(name, "download_unreachable", { file, err: String(error) });
        throw new PackError(`Could not reach ${this.#host}`);
      });
    if (answer.status !== 200) {
      platform.log(name, "download_status", { file, status: answer.status });
      await answer.close();
      throw new PackError(`${this.#host} answered ${answer.status} for ${mention}`);
    }
    const length = await take(answer, { most: bytes, ...(onReceived && { onReceived }) }).catch((error) => {
      if (isTooLong(error)) throw new PackError(`${title} is larger than the ${this.#list} says — not kept`);
      throw error;
    });
    if (length < bytes) {
      const counted = this.shelf.counts ? ` (${length} of ${bytes} bytes)` : "";
      throw new PackError(`${title} arrived incomplete${counted}`);
    }
    if ((await digest()) !== listed) {
      platform.log(name, "download_sha_mismatch", { file });
      throw new PackError(`${title} does not match its published checksum — not kept`);
    }
  }

  get #list(): string {
    return this.shelf.counts ? "index" : "list";
  }

  get #host(): string {
    return webHostOf(this.program.build);
  }

  #addressOf(file: string): string {
    const { name, folder = `${name}/` } = this.shelf;
    return `${webOriginOf(this.program.build)}/downloads/packs/${folder}${file}`;
  }
}

function isTooLong(error: unknown): boolean {
  return error instanceof PlatformError && error.code === "too-long";
}
