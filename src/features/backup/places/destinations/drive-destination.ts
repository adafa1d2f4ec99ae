/*
 * Keeps backups as files in one Google Drive folder, which is looked up by name and made if there
 * is none. An upload is opened first and then sent in chunks to the address it got, and Drive's
 * count of the bytes it holds decides where the next chunk starts. Small requests go through #ask,
 * which adds the sign-in and turns network failures into sentences. Chunks and downloads are sent
 * without it, since they need the raw error or a body too large to hold in memory. Refusals become
 * BackupDestError by way of refusalOf.
 */
import { minute } from "#core/durations.ts";
import { asObjects, asText, readJsonObject } from "#core/json.ts";
import { utf8 } from "#crypto/primitives/encoding.ts";
import {
  type HttpAnswer,
  type HttpLimits,
  type HttpRequest,
  type Platform,
  PlatformError,
} from "#platform/platform.ts";
import type { Permit } from "../../chains/deletion.ts";
import { BackupNames } from "../backup-names.ts";
import {
  type BackupDestCode,
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../destination.ts";
import { codeOfStatus, inWords, refuseShort, type Sentences, tooManyFiles } from "./failures.ts";
import { GoogleDriveAuth } from "./google-drive.ts";
import { bytesBetween, rangeOf } from "./ranges.ts";

/**
 * Drive wants chunks in multiples of 262,144 bytes, but for the last one. This is 32 times that.
 */
const chunkSize = 8_388_608;
const folderName = "Velmura Backups";
const folderType = "application/vnd.google-apps.folder";
const mostTries = 4;
const longestReply = 8_388_608;
/** Of a hundred files each. */
const mostPages = 10_000;

const limits: HttpLimits = { connect: 30_000, sending: 2 * minute, answer: minute, silence: minute };
const uploadLimits: HttpLimits = { ...limits, answer: 5 * minute, silence: 5 * minute };

const sentences: Sentences = {
  lookup: ["network", "Could not reach Google Drive. Check the connection."],
  refused: ["network", "Could not reach Google Drive. Check the connection."],
  timeout: ["network", "Google Drive did not answer in time."],
  unreachable: ["network", "The connection to Google Drive was cut."],
};
const cutShort = "The connection to Google Drive was cut during the download.";
const signInAgain = "Google Drive needs you to sign in again. Open Back-up & Restore and tap Google Drive.";
const notThere = "That backup is not in your Google Drive any more.";

interface Reply {
  readonly status: number;
  readonly headers: Record<string, string>;
  readonly body: string;
}

/** Where the service is, and who says that the user has signed in. */
interface DriveService {
  readonly api: string;
  readonly upload: string;
  readonly headers: typeof GoogleDriveAuth.headers;
}

const google: DriveService = {
  api: "https://www.googleapis.com/drive/v3/",
  upload: "https://www.googleapis.com/upload/drive/v3/",
  headers: GoogleDriveAuth.headers,
};

/** Keeps backups in a folder of its own in the user's Google Drive. */
export class DriveDestination implements BackupDestination {
  readonly kind = "drive";
  readonly canList = true;
  #folderId: string | undefined;

  constructor(
    private readonly platform: Platform,
    private readonly service = google,
  ) {}

  async check(): Promise<void> {
    // Makes the folder if there is none, so a check can leave something in the user's Drive.
    await this.#folder();
  }

  async list(): Promise<RemoteBackup[]> {
    const q = `'${quoted(await this.#folder())}' in parents and trashed = false`;
    const fields = "nextPageToken,files(id,name,size,createdTime)";
    const backups: RemoteBackup[] = [];
    let pages = 0;
    // Starts as an empty text, which #files leaves out, so the first request has no token.
    // Undefined ends the loop.
    for (let pageToken: string | undefined = ""; pageToken !== undefined; ) {
      if (++pages > mostPages) throw new BackupDestError("refused", tooManyFiles);
      const page: Reply = await this.#ask("GET", this.#files({ q, fields, pageSize: "100", pageToken }));
      if (page.status !== 200) throw refusalOf(page);
      const json = readJsonObject(page.body) ?? {};
      for (const { createdTime, id, name, size } of asObjects(json.files)) {
        const backup = asText(name) ?? "";
        // The user can put other files into the folder; these are passed over.
        if (!BackupNames.isOurs(backup)) continue;
        // Drive gives the size as text, such as "8388609". A size or a time that can't be read
        // becomes 0 or undefined and doesn't end the listing.
        backups.push({
          name: backup,
          size: Number.parseInt(String(size), 10) || 0,
          created: Date.parse(asText(createdTime) ?? "") || undefined,
          id: asText(id),
        });
      }
      const next = asText(json.nextPageToken);
      // The same token twice would fetch the same page again until the limit.
      pageToken = next === pageToken ? undefined : next;
    }
    return BackupNames.newestFirst(backups);
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    const folder = await this.#folder();
    const total = (await this.platform.files.stat(path))?.size ?? 0;
    const address = await this.#openUpload(name, folder, total);
    let offset = 0;
    let tries = 0;
    /** Waits longer each time, and asks how much has arrived. */
    const again = async (giveUp: BackupDestError) => {
      // The waits are 4, 8, 16 and 32 seconds; a fifth failure in a row throws the error the
      // caller passed in.
      if (++tries > mostTries) throw giveUp;
      await this.platform.clock.sleep(2 ** (tries + 1) * 1000);
      // Drive's own count replaces ours, since a chunk may have arrived in part. If all of the
      // file arrived and only the answer was lost, the offset equals the total and the loop ends.
      offset = await this.#resumeAt(address, total);
    };
    const keepsFailing = () => {
      const text = "The upload to Google Drive kept failing. It is tried again later.";
      return new BackupDestError("network", text);
    };
    // The body runs at least once, as an empty file needs a request as well.
    do {
      const before = offset;
      const reply = await this.#putChunk(address, path, offset, total).catch((error) => {
        // Platform errors other than `gone` and `aborted` become undefined, which means another
        // try. A sign-in that is missing comes as BackupDestError and ends the upload.
        if (error instanceof BackupDestError || !(error instanceof PlatformError)) throw error;
        if (error.code === "gone" || error.code === "aborted") throw error;
        return undefined;
      });
      if (!reply) await again(keepsFailing());
      else if (reply.status === 200 || reply.status === 201) {
        return onProgress?.(total, total);
      } else if (reply.status === 308) {
        offset = arrivedIn(reply.headers.range);
        onProgress?.(offset, total);
        // Progress gives back all the tries. Without the other branch, a Drive that keeps nothing
        // would be sent the same chunk for ever.
        if (offset > before) tries = 0;
        else await again(keepsFailing());
      } else if (reply.status === 404) {
        // Worded here, as refusalOf would say of a 404 that the backup isn't in the Drive any
        // more.
        throw new BackupDestError("network", "Google Drive dropped the upload. It is tried again later.");
      } else if (reply.status >= 500) await again(refusalOf(reply));
      else throw refusalOf(reply);
    } while (offset < total || total === 0);
  }

  async download({ id, size }: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    // Drive allows several files of one name, so only the id tells which one is meant.
    if (!id) throw new BackupDestError("not_found", notThere);
    const headers = await this.#auth();
    await inWords({ unreachable: ["network", cutShort], timeout: ["network", cutShort] }, async () => {
      const url = `${this.service.api}files/${encodeURIComponent(id)}?alt=media`;
      // Not by #ask, which reads the answer into memory and takes at most 8 MiB. A refusal is
      // short and is read that way.
      const answer = await this.platform.http.send({ method: "GET", url, headers, limits });
      if (answer.status !== 200) throw refusalOf(await whole(answer));
      const received = await answer.save(path, { onReceived: (bytes) => onProgress?.(bytes, size) });
      refuseShort(received, size, cutShort);
    });
  }

  async readStart({ id = "" }: RemoteBackup, length: number): Promise<Uint8Array> {
    const headers = { ...(await this.#auth()), ...rangeOf(0, length) };
    return inWords({ unreachable: ["network", cutShort], timeout: ["network", cutShort] }, async () => {
      const url = `${this.service.api}files/${encodeURIComponent(id)}?alt=media`;
      const answer = await this.platform.http.send({ method: "GET", url, headers, limits });
      // A 200 means that the range was passed over and the file comes from its start; bytesBetween
      // is given the same bounds in both cases.
      if (answer.status !== 200 && answer.status !== 206) throw refusalOf(await whole(answer));
      return bytesBetween(answer, 0, length);
    });
  }

  async delete({ id, name }: RemoteBackup, _permit: Permit): Promise<void> {
    if (!BackupNames.isOurs(name) || !id) return;
    const reply = await this.#ask("DELETE", `${this.service.api}files/${encodeURIComponent(id)}`);
    // A 404 counts as deleted, since the file is gone either way.
    if (![204, 200, 404].includes(reply.status)) throw refusalOf(reply);
  }

  async #folder(): Promise<string> {
    if (this.#folderId) return this.#folderId;
    const q = `name = '${quoted(folderName)}' and mimeType = '${folderType}' and trashed = false`;
    const found = await this.#ask("GET", this.#files({ q, fields: "files(id,name)", spaces: "drive" }));
    // Thrown before a folder is made, or a failed search would lead to a second folder of the same
    // name.
    if (found.status !== 200) throw refusalOf(found);
    const [first] = asObjects(readJsonObject(found.body)?.files);
    this.#folderId = asText(first?.id) ?? (await this.#makeFolder());
    return this.#folderId;
  }

  async #makeFolder(): Promise<string> {
    const made = await this.#ask("POST", this.#files({ fields: "id" }), {
      json: { name: folderName, mimeType: folderType },
    });
    const id = made.status === 200 && asText(readJsonObject(made.body)?.id);
    if (!id) throw refusalOf(made);
    return id;
  }

  async #openUpload(name: string, folder: string, total: number): Promise<string> {
    const opened = await this.#ask("POST", `${this.service.upload}files?uploadType=resumable&fields=id`, {
      headers: {
        "x-upload-content-type": "application/octet-stream",
        "x-upload-content-length": String(total),
      },
      json: { name, parents: [folder] },
    });
    if (opened.status !== 200) throw refusalOf(opened);
    const { location } = opened.headers;
    if (!location) throw new BackupDestError("refused", "Google Drive did not open an upload.");
    return location;
  }

  async #putChunk(address: string, path: string, from: number, total: number): Promise<Reply> {
    // With 8,388,609 bytes the ranges are "bytes 0-8388607/8388609" and "bytes
    // 8388608-8388608/8388609". An empty file has no last byte to name, hence the star.
    const length = Math.min(chunkSize, total - from);
    const range = total === 0 ? "bytes */0" : `bytes ${from}-${from + length - 1}/${total}`;
    // Sent without inWords, so that upload() still sees the PlatformError and can decide on
    // another try.
    const answer = await this.platform.http.send({
      method: "PUT",
      url: address,
      limits: uploadLimits,
      headers: { ...(await this.#auth()), "content-range": range, "content-length": String(length) },
      file: { path, from, length },
    });
    return whole(answer);
  }

  /** How much of an upload has arrived. */
  async #resumeAt(address: string, total: number): Promise<number> {
    const headers = { "content-range": `bytes */${total}`, "content-length": "0" };
    const reply = await this.#ask("PUT", address, { headers });
    if (reply.status === 308) return arrivedIn(reply.headers.range);
    if (reply.status === 200 || reply.status === 201) return total;
    throw refusalOf(reply);
  }

  #files(query: Record<string, string>): string {
    const asked = Object.entries(query).filter(([, value]) => value !== "");
    return `${this.service.api}files?${new URLSearchParams(asked)}`;
  }

  async #ask(
    method: string,
    url: string,
    { headers = {}, json }: { headers?: HttpRequest["headers"]; json?: object } = {},
  ): Promise<Reply> {
    const auth = await this.#auth();
    const body = json && {
      headers: { "content-type": "application/json; charset=UTF-8" },
      body: utf8(JSON.stringify(json)),
    };
    return inWords(sentences, async () => {
      const all = { ...auth, ...body?.headers, ...headers };
      const request = { method, url, headers: all, limits, ...(body && { body: body.body }) };
      return whole(await this.platform.http.send(request));
    });
  }

  async #auth(): Promise<Record<string, string>> {
    const headers = await this.service.headers();
    // Thrown before the request is made, so without a sign-in nothing is asked of the Drive.
    if (!headers) throw new BackupDestError("auth", signInAgain);
    return { ...headers };
  }
}

async function whole(answer: HttpAnswer): Promise<Reply> {
  const { headers, status } = answer;
  return { status, headers, body: new TextDecoder().decode(await answer.bytes({ most: longestReply })) };
}

/** Within the quotes of a query. */
function quoted(text: string): string {
  // Backslashes first, or those put before the quotes would be doubled as well. The name folder'1
  // becomes folder\'1.
  return text.replaceAll("\\", "\\\\").replaceAll("'", "\\'");
}

/** From "bytes=0-8388607". */
function arrivedIn(range: string | undefined): number {
  // The last byte is counted in, so 0-8388607 means 8,388,608 bytes. Without a range nothing has
  // arrived.
  const [, last] = /bytes=0-(\d+)/.exec(range ?? "") ?? [];
  return last === undefined ? 0 : Number(last) + 1;
}

function refusalOf({ body, status }: Reply): BackupDestError {
  // Searched for in the raw text, so a body that isn't JSON simply gives no reason and the status
  // decides.
  const reason = /"reason"\s*:\s*"([^"]*)"/.exec(body)?.[1] ?? "";
  const is = (...reasons: string[]) => reasons.includes(reason);
  const say = (code: BackupDestCode, text: string) => new BackupDestError(code, text);
  if (status === 401) return say("auth", signInAgain);
  // The reason goes before the status here, since Drive uses 403 for a full Drive, for missing
  // rights and for too many requests.
  if (is("storageQuotaExceeded", "quotaExceeded")) return say("space", "Your Google Drive is full.");
  if (status === 403 && is("insufficientPermissions", "appNotAuthorizedToFile"))
    return say(
      "auth",
      "Velmura is not allowed into your Google Drive any more. Tap Google Drive to allow it again.",
    );
  if (status === 404) return say("not_found", notThere);
  if (status === 429 || is("rateLimitExceeded", "userRateLimitExceeded"))
    return say("network", "Google Drive asked us to slow down. The backup is tried again later.");
  return say(codeOfStatus(status), `Google Drive refused the request (${status}).`);
}
