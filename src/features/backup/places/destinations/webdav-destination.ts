import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import type { HttpAnswer, HttpLimits, HttpRequest, Platform } from "#platform/platform.ts";
import type { Permit } from "../../chains/deletion.ts";
import { abandonedAfter, BackupNames } from "../backup-names.ts";
import {
  type BackupDestCode,
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../destination.ts";
import type { PlaceSettings } from "../place.ts";
import { codeOfStatus, inWords, refuseShort, type Sentences, serverAddress } from "./failures.ts";
import { elementsOf, textIn } from "./xml-reply.ts";

const question =
  '<?xml version="1.0" encoding="utf-8"?><d:propfind xmlns:d="DAV:"><d:prop><d:getcontentlength/><d:getlastmodified/><d:resourcetype/></d:prop></d:propfind>';

const longestReply = 32 * 1_048_576;
const limits: HttpLimits = { connect: 60_000, sending: 60_000, answer: 60_000, silence: 60_000 };
const uploadLimits: HttpLimits = { connect: 60_000, sending: 120_000, answer: 3_600_000, silence: 60_000 };
const downloadLimits: HttpLimits = { connect: 60_000, answer: 60_000, silence: 120_000 };

const untrusted = [
  "network",
  "A secure connection to your server could not be made (its certificate was not accepted).",
] as const;
const unanswered = ["network", "Your server did not answer in time."] as const;
const nowhere = ["network", "Could not reach your server. Check the address and the connection."] as const;

const asking: Sentences = {
  lookup: nowhere,
  refused: nowhere,
  tls: untrusted,
  timeout: unanswered,
  unreachable: ["network", "The connection to your server was cut."],
};
const sending: Sentences = {
  tls: untrusted,
  timeout: ["network", "Your server stopped answering during the upload."],
  unreachable: ["network", "The connection to your server was cut during the upload."],
};
const shortDownload = "The connection to your server was cut during the download.";
const fetching: Sentences = {
  tls: untrusted,
  timeout: ["network", shortDownload],
  unreachable: ["network", shortDownload],
};

/** Keeps backups in a folder of any server that speaks WebDAV. */
export class WebDavDestination implements BackupDestination {
  readonly kind = "webdav";
  readonly canList = true;
  readonly #folder: URL;
  readonly #authorization: string;

  constructor(
    private readonly platform: Platform,
    { url = "", user = "" }: PlaceSettings,
    password = "",
  ) {
    this.#folder = serverAddress(url);
    if (!this.#folder.pathname.endsWith("/")) this.#folder.pathname += "/";
    this.#authorization = `Basic ${toBase64(utf8(`${user}:${password}`))}`;
  }

  /** A user who may only read would pass a mere look, and then fail each week. */
  async check(): Promise<void> {
    const { status } = await this.#find("0");
    if (status === 404) await this.#ensureFolder();
    else if (status !== 207) throw refusalOf(status);
    const test = this.#file(".velmura-write-test");
    const written = await this.#ask("PUT", test, { body: utf8("Velmura may write here.") });
    if (![200, 201, 204].includes(written.status)) throw refusalOf(written.status);
    await this.#ask("DELETE", test);
  }

  async list(): Promise<RemoteBackup[]> {
    const files = await this.#files();
    return BackupNames.newestFirst(files.filter(({ name }) => BackupNames.isOurs(name)));
  }

  async #files(): Promise<RemoteBackup[]> {
    const { body, status } = await this.#find("1");
    if (status === 404) {
      // One that can't be made is told now, or a whole backup would be sealed for it.
      await this.#ensureFolder();
      return [];
    }
    if (status !== 207) throw refusalOf(status);
    return elementsOf(body, "response").flatMap((response) => {
      const inside = (name: string) => elementsOf(response, name)[0]?.text.trim();
      const name = lastSegmentOf(textIn(response, "href") ?? "");
      if (name === undefined) return [];
      const length = inside("getcontentlength") ?? "";
      if (length === "0") return [];
      const size = Number.parseInt(length, 10) || 0;
      return [{ name, size, created: Date.parse(inside("getlastmodified") ?? "") || undefined }];
    });
  }

  /** It gets its name only when it is whole. */
  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    await this.#ensureFolder();
    await this.#removeAbandoned().catch((error) => {
      // A folder that can't be read, or a part that can't be deleted, keeps no backup back.
      if (!(error instanceof BackupDestError)) throw error;
    });
    const size = (await this.platform.files.stat(path))?.size ?? 0;
    const part = this.#file(BackupNames.unfinished(name));
    const status = await inWords(sending, async () => {
      const answer = await this.#send("PUT", part, {
        headers: { "content-type": "application/octet-stream" },
        file: { path, length: size },
        limits: uploadLimits,
        onSent: (sent) => onProgress?.(sent, size),
      });
      await answer.close();
      return answer.status;
    });
    if (![200, 201, 204].includes(status)) throw refusalOf(status);
    const headers = { destination: this.#file(name), overwrite: "F" };
    const moved = await this.#ask("MOVE", part, { headers });
    if (moved.status === 201 || moved.status === 204) return;
    await this.#ask("DELETE", part);
    throw refusalOf(moved.status);
  }

  async download(backup: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    await inWords(fetching, async () => {
      const answer = await this.#send("GET", this.#file(backup.name), { limits: downloadLimits });
      if (answer.status !== 200) {
        await answer.close();
        throw refusalOf(answer.status);
      }
      const total = Number(answer.headers["content-length"]) || backup.size;
      const received = await answer.save(path, { onReceived: (bytes) => onProgress?.(bytes, total) });
      refuseShort(received, total, shortDownload);
    });
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    if (!BackupNames.isOurs(name)) return;
    const { status } = await this.#ask("DELETE", this.#file(name));
    if (![200, 204, 404].includes(status)) throw refusalOf(status);
  }

  /** Each try has a name of its own, and a server would fill up with what was cut off. */
  async #removeAbandoned(): Promise<void> {
    const before = this.platform.clock.now() - abandonedAfter;
    for (const { created = before, name } of await this.#files())
      if (BackupNames.isUnfinished(name) && created < before) await this.#ask("DELETE", this.#file(name));
  }

  async #ensureFolder(): Promise<void> {
    const { status } = await this.#ask("MKCOL", this.#folder.href);
    // 405: it is there.
    if (status !== 201 && status !== 405) throw refusalOf(status);
  }

  #find(depth: "0" | "1"): Promise<Reply> {
    const headers = { depth, "content-type": "application/xml; charset=utf-8" };
    return this.#ask("PROPFIND", this.#folder.href, { headers, body: utf8(question) });
  }

  #ask(method: string, url: string, more: Partial<HttpRequest> = {}): Promise<Reply> {
    return inWords(asking, async () => {
      const answer = await this.#send(method, url, more);
      const body = new TextDecoder().decode(await answer.bytes({ most: longestReply }));
      return { status: answer.status, body };
    });
  }

  #send(
    method: string,
    url: string,
    { headers = {}, ...more }: Partial<HttpRequest> = {},
  ): Promise<HttpAnswer> {
    const { http } = this.platform;
    return http.send({
      ...{ method, url, limits, ...more },
      headers: { authorization: this.#authorization, ...headers },
    });
  }

  #file(name: string): string {
    return new URL(encodeURIComponent(name), this.#folder).href;
  }
}

interface Reply {
  readonly status: number;
  readonly body: string;
}

/** Of an address as the server writes it: whole, or from its root on. */
function lastSegmentOf(href: string): string | undefined {
  const segment = href.trim().split(/[?#]/)[0]?.split("/").filter(Boolean).at(-1);
  try {
    return segment && decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}

const refusals: Readonly<Record<number, readonly [BackupDestCode, string]>> = {
  401: ["auth", "Your server did not accept the user name or password."],
  403: ["auth", "Your server did not accept the user name or password."],
  404: ["not_found", "That folder or backup is not on your server."],
  409: ["config", "The folder above the backup folder does not exist on your server."],
  413: ["too_large", "Your server does not accept files this large."],
  507: ["space", "Your server is out of space."],
};

function refusalOf(status: number): BackupDestError {
  return new BackupDestError(
    ...(refusals[status] ?? [codeOfStatus(status), `Your server refused the request (${status}).`]),
  );
}
