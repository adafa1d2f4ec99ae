/*
 * Keeps backups in a WebDAV folder, over plain HTTP requests with Basic authorization. Requests
 * pass through #send; #ask adds a bounded reply text for short exchanges, while transfers use
 * #send directly with longer limits and sentences of their own. An upload first clears abandoned
 * files, then sends under an unfinished name and moves the file to its final one. Large files go
 * to Nextcloud and ownCloud in parts, and fall back to a single request where the server doesn't
 * offer that. HTTP refusals become a BackupDestError through refusalOf.
 */
import { hour, minute } from "#core/durations.ts";
import { asObject, readJsonObject } from "#core/json.ts";
import { toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import type { HttpAnswer, HttpLimits, HttpRequest, Platform } from "#platform/platform.ts";
import type { Permit } from "../../chains/deletion.ts";
import { BackupNames } from "../backup-names.ts";
import {
  type BackupDestCode,
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../destination.ts";
import type { PlaceSettings } from "../place.ts";
import type { DestinationNeeds } from "../place-kind.ts";
import { codeOfStatus, inWords, refuseShort, type Sentences, serverAddress } from "./failures.ts";
import { type FilePart, insisting, largestAtOnce, partsOf } from "./in-parts.ts";
import { bytesBetween, rangeOf } from "./ranges.ts";
import { withTestFile } from "./write-test.ts";
import { elementsOf, textIn } from "./xml-reply.ts";

const question =
  '<?xml version="1.0" encoding="utf-8"?><d:propfind xmlns:d="DAV:"><d:prop><d:getcontentlength/><d:getlastmodified/><d:resourcetype/></d:prop></d:propfind>';

/**
 * Bounds what #ask holds in memory. Backups don't go through it: they are saved straight to a
 * file.
 */
const longestReply = 32 * 1_048_576;
/** Between two tries of a move. So a busy server gets some eight minutes in all. */
const longestPause = 256_000;
const limits: HttpLimits = { connect: minute, sending: minute, answer: minute, silence: minute };
/**
 * The answer may take an hour, because a server may still be copying after the last byte has
 * arrived. Moves use these limits too.
 */
const uploadLimits: HttpLimits = { connect: minute, sending: 2 * minute, answer: hour, silence: minute };
const downloadLimits: HttpLimits = { connect: minute, answer: minute, silence: 2 * minute };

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
  readonly #ownChains: DestinationNeeds["ownChains"];

  constructor(
    private readonly platform: Platform,
    { url = "", user = "" }: PlaceSettings,
    { ownChains, secret = "" }: Pick<DestinationNeeds, "ownChains" | "secret">,
  ) {
    this.#ownChains = ownChains;
    this.#folder = serverAddress(url);
    // Without the slash, a relative name would replace the last folder: "x" against "/dav/backups"
    // gives "/dav/x", against "/dav/backups/" it gives "/dav/backups/x".
    if (!this.#folder.pathname.endsWith("/")) this.#folder.pathname += "/";
    this.#authorization = `Basic ${toBase64(utf8(`${user}:${secret}`))}`;
  }

  async check(): Promise<void> {
    // Comes first, so that a wrong address or password is told before a file is sent. It also
    // makes the folder if it is missing.
    await this.list();
    await withTestFile(this.platform, async (path, name) => {
      await this.upload(path, name);
      // The status isn't looked at, so a server that refuses the deletion still passes the check.
      // A failed connection does not.
      await this.#ask("DELETE", this.#file(name));
    });
  }

  async list(): Promise<RemoteBackup[]> {
    const files = await this.#files();
    return BackupNames.newestFirst(files.filter(({ name }) => BackupNames.isOurs(name)));
  }

  /**
   * Gives entries of any name, because #removeAbandoned needs the unfinished ones too; list
   * filters them for itself.
   */
  async #files(folder = this.#folder): Promise<RemoteBackup[]> {
    // Depth 1 asks for the folder and what lies directly in it, not for the contents of folders
    // below.
    const headers = { depth: "1", "content-type": "application/xml; charset=utf-8" };
    const how = { headers, body: utf8(question) };
    const { body, status } = await this.#ask("PROPFIND", folder.href, how);
    if (status === 404) {
      // A folder that can't be made is told now, or a whole backup would be sealed for it.
      await this.#ensureFolder();
      return [];
    }
    // What web pages answer, and servers that want "https:".
    if ([301, 302, 307, 308, 405].includes(status)) throw new BackupDestError("config", noFolder);
    if (status !== 207) throw refusalOf(status);
    return elementsOf(body, "response").flatMap((response) => {
      const inside = (name: string) => elementsOf(response, name)[0]?.text.trim();
      const name = lastSegmentOf(textIn(response, "href") ?? "");
      // An entry whose name can't be read is left out, and the others still count.
      if (name === undefined) return [];
      const length = inside("getcontentlength") ?? "";
      // Only a stated length of 0 drops an entry. One without a length stays with size 0, as
      // folders may have none, and the folders of abandoned parts have to be found.
      if (length === "0") return [];
      const size = Number.parseInt(length, 10) || 0;
      // A missing or unreadable date parses to NaN, which becomes undefined here.
      return [{ name, size, created: Date.parse(inside("getlastmodified") ?? "") || undefined }];
    });
  }

  /** Sends a file, which gets its name only when it is whole. */
  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    // This looks into the folder, and makes one that is missing.
    await this.#removeAbandoned();
    const size = (await this.platform.files.stat(path))?.size ?? 0;
    // False means that nothing was sent and the single request below takes over. A failure after
    // the parts have begun is thrown instead, without a second try in one piece.
    if (size > largestAtOnce && (await this.#uploadInParts({ name, path, size }, onProgress))) return;
    const unfinished = this.#file(BackupNames.unfinished(name));
    try {
      await this.#put(unfinished, { path, from: 0, length: size }, (sent) => onProgress?.(sent, size));
      const status = await this.#move(unfinished, this.#file(name));
      // Stands inside the try, so a refused move also removes the unfinished file.
      if (!isMoved(status)) throw refusalOf(status);
    } catch (error) {
      // What has arrived may fill the disk, and there would be no room for anything less.
      await this.#ask("DELETE", unfinished).catch(() => {});
      throw error;
    }
  }

  /** Nextcloud and ownCloud refuse large requests, and put parts together themselves. False for any other server. */
  async #uploadInParts(
    { name, path, size }: { name: string; path: string; size: number },
    onProgress?: OnProgress,
  ): Promise<boolean> {
    // "/cloud/remote.php/dav/files/ana/My%20backups/" gives the root "/cloud" and the folder
    // "/My%20backups/". Any other kind of path leaves both undefined, and no request is made. The
    // folder is never empty, since the constructor ends the path with a slash.
    const [, root, folder] =
      /^(.*)\/remote\.php\/(?:webdav|dav\/files\/[^/]+)(\/.*)$/.exec(this.#folder.pathname) ?? [];
    const user = root === undefined ? undefined : await this.#userAt(root);
    if (!user) return false;
    const base = `${this.#folder.origin}${root}/remote.php/dav/`;
    // The folder comes from the address and is encoded already; only the name still has to be.
    const whole = `${base}files/${user}${folder}${encodeURIComponent(name)}`;
    const uploads = new URL(`${base}uploads/${user}/`);
    // Parts lie outside the backup folder, so the cleaning in upload doesn't reach them.
    await this.#removeAbandoned(uploads);
    const parts = this.#file(BackupNames.unfinished(name), uploads);
    const headers = { destination: whole, "oc-total-length": String(size) };
    const { status } = await this.#ask("MKCOL", parts, { headers });
    // No room for parts means no room for the whole, so this one is final. Other statuses than 201
    // lead back to the single request.
    if (status === 507) throw refusalOf(status);
    if (status !== 201) return false;
    try {
      for (const [index, part] of partsOf(path, size).entries()) {
        // Numbers start at 1 and have five digits, as in "00001" and "00010", so their order as
        // text is also their order in the file.
        const url = `${parts}/${String(index + 1).padStart(5, "0")}`;
        // Adds where the part begins, so that progress counts over the whole file.
        const progress = (sent: number) => onProgress?.(part.from + sent, size);
        await insisting(this.platform.clock, () => this.#put(url, part, progress, headers));
      }
      // The server offers the joined parts under the name ".file"; moving it puts them together at
      // the destination.
      const status = await this.#move(`${parts}/.file`, whole, headers);
      if (!isMoved(status)) throw refusalOf(status);
    } catch (error) {
      // Deleting the folder takes the parts in it along. A failure here is ignored, so that the
      // first error is the one reported.
      await this.#ask("DELETE", parts).catch(() => {});
      throw error;
    }
    return true;
  }

  /** What the server calls the user, who may sign in with another name. */
  async #userAt(root: string): Promise<string | undefined> {
    const url = `${this.#folder.origin}${root}/ocs/v1.php/cloud/user?format=json`;
    const { body } = await this.#ask("GET", url, { headers: { "ocs-apirequest": "true" } });
    const id = asObject(asObject(readJsonObject(body)?.ocs)?.data)?.id;
    // Without an id that is text there is no path to build, and the upload goes on in one request.
    return typeof id === "string" ? encodeURIComponent(id) : undefined;
  }

  async #put(
    url: string,
    file: FilePart,
    onSent: (bytes: number) => void,
    headers: Record<string, string> = {},
  ): Promise<void> {
    const status = await inWords(sending, async () => {
      const answer = await this.#send("PUT", url, {
        headers: { "content-type": "application/octet-stream", ...headers },
        file,
        onSent,
        limits: uploadLimits,
      });
      // Only the status matters, so the answer is closed without reading its body.
      await answer.close();
      return answer.status;
    });
    if (![200, 201, 204].includes(status)) throw refusalOf(status);
  }

  /** Gives the server's last word. Some look at each new file for a while, and let nobody move it until they have. */
  async #move(from: string, to: string, more: Record<string, string> = {}): Promise<number> {
    const moveTo = async (destination: string) => {
      // With "F" the server must not replace a file that has the name already; it answers 412
      // instead.
      const headers = { ...more, destination, overwrite: "F" };
      // The server may have to copy the whole file.
      return (await this.#ask("MOVE", from, { headers, limits: uploadLimits })).status;
    };
    // The pauses double from 2 to 256 seconds. These are eight, 510 seconds together, so a server
    // that stays busy is asked nine times before its status is given back.
    for (let pause = 2000; ; pause *= 2) {
      let status = await moveTo(to);
      // Behind a proxy that ends TLS, Apache and nginx know themselves by http: only.
      if (status === 400 || status === 502) status = await moveTo(to.replace(/^https:/, "http:"));
      if (!isBusy(status) || pause > longestPause) return status;
      await this.platform.clock.sleep(pause);
    }
  }

  async download(backup: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    await inWords(fetching, async () => {
      const answer = await this.#send("GET", this.#file(backup.name), { limits: downloadLimits });
      if (answer.status !== 200) {
        // The body of a refusal isn't read, so the answer has to be closed here.
        await answer.close();
        throw refusalOf(answer.status);
      }
      // The length that the server states comes first. The size from the listing serves when that
      // is missing or 0.
      const total = Number(answer.headers["content-length"]) || backup.size;
      const received = await answer.save(path, { onReceived: (bytes) => onProgress?.(bytes, total) });
      refuseShort(received, total, shortDownload);
    });
  }

  async readStart({ name }: RemoteBackup, length: number): Promise<Uint8Array> {
    return inWords(fetching, async () => {
      const headers = rangeOf(0, length);
      const answer = await this.#send("GET", this.#file(name), { headers, limits: downloadLimits });
      // A server may ignore the range and answer 200 with the whole file; bytesBetween is given
      // the bounds for both cases.
      if (answer.status === 200 || answer.status === 206) return bytesBetween(answer, 0, length);
      await answer.close();
      throw refusalOf(answer.status);
    });
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    if (!BackupNames.isOurs(name)) return;
    const { status } = await this.#ask("DELETE", this.#file(name));
    // 404 counts as done, since the backup is gone either way.
    if (![200, 204, 404].includes(status)) throw refusalOf(status);
  }

  /** Each try has a name of its own, and a server would fill up with what was cut off. */
  async #removeAbandoned(folder = this.#folder): Promise<void> {
    const now = this.platform.clock.now();
    const own = this.#ownChains;
    try {
      for (const { created: writtenAt, name } of await this.#files(folder))
        if (BackupNames.isUnfinished(name) && BackupNames.isAbandoned(name, { now, own, writtenAt }))
          await this.#ask("DELETE", this.#file(name, folder));
    } catch (error) {
      // A folder that can't be read, or a part that can't be deleted, keeps no backup back.
      if (!(error instanceof BackupDestError)) throw error;
    }
  }

  async #ensureFolder(): Promise<void> {
    // MKCOL makes one level only. Where the folder above is missing, the server answers 409, which
    // has its own sentence in refusals.
    const { status } = await this.#ask("MKCOL", this.#folder.href);
    // 405: it is there.
    if (status !== 201 && status !== 405) throw refusalOf(status);
  }

  /**
   * Gives back any status without throwing, so each caller decides what counts as success: 404 is
   * fine for a deletion, 405 for making a folder.
   */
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
    // What the caller gives comes after the default limits and so replaces them. Headers are
    // merged one by one, so extra ones don't push out the authorization.
    return http.send({
      method,
      url,
      limits,
      ...more,
      headers: { authorization: this.#authorization, ...headers },
    });
  }

  #file(name: string, folder = this.#folder): string {
    // The name is encoded as one segment: a space becomes "%20" and a slash "%2F".
    return new URL(encodeURIComponent(name), folder).href;
  }
}

interface Reply {
  readonly status: number;
  readonly body: string;
}

function isMoved(status: number): boolean {
  return status === 201 || status === 204;
}

/** Whether the server is still busy with it. 504 is a proxy's, which has given up waiting for a server that goes on. */
function isBusy(status: number): boolean {
  return [423, 425, 503, 504].includes(status);
}

/** Of an address as the server writes it: whole, or from its root on. */
function lastSegmentOf(href: string): string | undefined {
  const segment = href.trim().split(/[?#]/)[0]?.split("/").filter(Boolean).at(-1);
  try {
    return segment && decodeURIComponent(segment);
  } catch {
    // A broken escape such as "%zz" makes decodeURIComponent throw.
    return undefined;
  }
}

const noFolder =
  "There is no WebDAV folder at that address. Copy the one that your server shows for WebDAV, from https:// on.";

const refusals: Readonly<Record<number, readonly [BackupDestCode, string]>> = {
  401: ["auth", "Your server did not accept the user name or password."],
  403: ["auth", "Your server did not accept the user name or password."],
  404: ["not_found", "That folder or backup is not on your server."],
  409: ["config", "The folder above the backup folder does not exist on your server."],
  413: [
    "too_large",
    "Your server does not accept files this large. Leave out photos and files, or raise the server’s limit.",
  ],
  507: ["space", "Your server is out of space."],
};

function refusalOf(status: number): BackupDestError {
  // A status outside the table, such as 412, gets its code from codeOfStatus and a sentence that
  // shows the number.
  return new BackupDestError(
    ...(refusals[status] ?? [codeOfStatus(status), `Your server refused the request (${status}).`]),
  );
}
