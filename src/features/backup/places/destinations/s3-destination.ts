/*
 * Keeps backups in an S3 bucket by signed HTTP requests. They all pass through `#send`, which
 * builds the address and signs; `#ask` wraps it for small requests whose reply is read as text,
 * and `#put` for the bytes of a file. Failures of the connection get their words from `inWords`,
 * and refusals by the service become a `BackupDestError` in `refusalOf`, whose code decides
 * whether a part is sent again. `upload` first ends old unfinished uploads, then sends one request
 * or several parts. `list` and `delete` pass over names that aren't those of backups.
 */
import { minute } from "#core/durations.ts";
import { toHex, utf8 } from "#crypto/primitives/encoding.ts";
import { sha256 } from "#crypto/primitives/primitives.ts";
import type { HttpAnswer, HttpLimits, Platform } from "#platform/platform.ts";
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
import {
  codeOfStatus,
  inWords,
  refuseShort,
  type Sentences,
  serverAddress,
  tooManyFiles,
} from "./failures.ts";
import { type FilePart, insisting, largestAtOnce, partsOf } from "./in-parts.ts";
import { bytesBetween, rangeOf } from "./ranges.ts";
import { SigV4 } from "./sig-v4.ts";
import { withTestFile } from "./write-test.ts";
import { elementsOf, textIn } from "./xml-reply.ts";

const mib = 1_048_576;
const usualRegion = "us-east-1";
/**
 * Goes into the signature in place of the body's hash, so that a large file needn't be hashed with
 * SHA-256 before it is sent.
 */
const unsigned = "UNSIGNED-PAYLOAD";
/**
 * Replies are held in memory as a whole, so there has to be an end to them.
 */
const longestReply = 32 * mib;
/** Of a thousand files each. */
const mostPages = 1000;

const limits: HttpLimits = { connect: 30_000, sending: 2 * minute, answer: minute, silence: 2 * minute };
/** A service may take its time to put a large file in place. */
const uploadLimits: HttpLimits = { ...limits, answer: 10 * minute };

/**
 * Both have the code "network", the one that `insisting` tries again. With another code, a part
 * would be given up at the first cut.
 */
const cutOff: Sentences = {
  unreachable: ["network", "The connection to your storage was cut during the upload."],
  timeout: ["network", "Your storage stopped answering during the upload."],
};
const shortDownload = "The connection to your storage was cut during the download.";

interface Query {
  readonly [name: string]: string;
}

/** Keeps backups in a bucket of any storage that speaks S3. */
export class S3Destination implements BackupDestination {
  readonly kind = "s3";
  readonly canList = true;
  readonly #endpoint: URL;
  readonly #bucket: string;
  readonly #prefix: string;
  readonly #pathStyle: boolean;
  readonly #ownChains: DestinationNeeds["ownChains"];
  readonly #signer: SigV4;

  constructor(
    private readonly platform: Platform,
    { endpoint = "", bucket = "", prefix = "velmura/", access = "", region, path_style }: PlaceSettings,
    { ownChains, secret = "" }: Pick<DestinationNeeds, "ownChains" | "secret">,
  ) {
    this.#ownChains = ownChains;
    this.#endpoint = serverAddress(endpoint);
    this.#bucket = bucket;
    // "backups" becomes "backups/", so that the names don't run into it. An empty prefix stays
    // empty and means the top of the bucket.
    this.#prefix = prefix === "" || prefix.endsWith("/") ? prefix : `${prefix}/`;
    // The bucket goes into the path unless the setting is exactly "0"; a missing setting counts as
    // path style.
    this.#pathStyle = path_style !== "0";
    // The usual region counts as not chosen, and then one named in the address wins:
    // "s3.eu-central-1.example.org" is signed for eu-central-1. If the address names none, it is
    // the usual one after all.
    const isChosen = region && region !== usualRegion;
    this.#signer = new SigV4(access, secret, isChosen ? region : regionIn(this.#endpoint.hostname));
  }

  async check(): Promise<void> {
    // One entry is enough to show that the address, the key and the bucket are right before
    // anything is written.
    await this.#listed({ "max-keys": "1" });
    await withTestFile(this.platform, async (path, name) => {
      await this.upload(path, name);
      // A key that may write but not delete still passes the check, and the test file then stays.
      await this.#remove(this.#prefix + name).catch(forgiveRefusal);
    });
  }

  async list(): Promise<RemoteBackup[]> {
    const backups: RemoteBackup[] = [];
    let pages = 0;
    // An empty token stands for the first page, `undefined` for the end.
    for (let token: string | undefined = ""; token !== undefined; ) {
      // Fails at page 1001 rather than giving a list that silently lacks the rest.
      if (++pages > mostPages) throw new BackupDestError("refused", tooManyFiles);
      const reply = await this.#listed(token ? { "continuation-token": token } : {});
      for (const entry of elementsOf(reply, "Contents")) {
        const key = textIn(entry, "Key") ?? "";
        const name = key.slice(key.lastIndexOf("/") + 1);
        // Leaves out what lies deeper: with the prefix "velmura/", the key "velmura/old/" and a
        // backup's name has the right last part, but isn't the prefix and that name alone.
        if (!BackupNames.isOurs(name) || key !== this.#prefix + name) continue;
        // A size that is missing or no number becomes 0, and such entries are left out along with
        // the empty ones.
        const size = Number.parseInt(textIn(entry, "Size") ?? "", 10) || 0;
        if (size === 0) continue;
        // A date that can't be read gives NaN, which becomes `undefined`.
        const created = Date.parse(textIn(entry, "LastModified") ?? "") || undefined;
        backups.push({ name, size, created });
      }
      const isCut = elementsOf(reply, "IsTruncated")[0]?.text === "true";
      const next = isCut ? elementsOf(reply, "NextContinuationToken")[0]?.text : undefined;
      // A service that gives the same token again would keep the loop on one spot, so this ends
      // the list as well.
      token = next && next !== token ? next : undefined;
    }
    return BackupNames.newestFirst(backups);
  }

  async upload(path: string, name: string, onProgress?: OnProgress): Promise<void> {
    const size = (await this.platform.files.stat(path))?.size ?? 0;
    const key = this.#prefix + name;
    // Some services don't know this, and a key may write without being allowed to look.
    await this.#endAbandoned().catch(forgiveRefusal);
    // Exactly 64 MiB still goes in one request. That one isn't tried again here; only parts are.
    if (size > largestAtOnce) await this.#uploadInParts(key, path, size, onProgress);
    else await this.#put(key, {}, { path, from: 0, length: size }, (sent) => onProgress?.(sent, size));
    // Reports the whole once more at the end, so that the progress is complete even if nothing was
    // reported on the way, as may be with an empty file.
    onProgress?.(size, size);
  }

  async download(backup: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    await inWords(
      { unreachable: ["network", shortDownload], timeout: ["network", shortDownload] },
      async () => {
        const answer = await this.#send("GET", this.#prefix + backup.name, { hash: unsigned });
        if (answer.status !== 200) throw refusalOf(answer.status, await textOf(answer));
        // Without the header this is NaN, and the size from the list takes its place.
        const total = Number(answer.headers["content-length"]) || backup.size;
        const received = await answer.save(path, { onReceived: (bytes) => onProgress?.(bytes, total) });
        // A download that ends early without an error would otherwise pass for a whole file.
        refuseShort(received, total, shortDownload);
      },
    );
  }

  /** A part of a backup, up to `end` and without it. */
  async readRange(backup: RemoteBackup, start: number, end: number): Promise<Uint8Array> {
    return inWords({ unreachable: ["network", shortDownload] }, async () => {
      const unsignedHeaders = rangeOf(start, end);
      const answer = await this.#send("GET", this.#prefix + backup.name, { hash: unsigned, unsignedHeaders });
      // A service that doesn't know ranges answers 200 with the whole file, from which
      // `bytesBetween` picks the part.
      if (answer.status !== 200 && answer.status !== 206)
        throw refusalOf(answer.status, await textOf(answer));
      return bytesBetween(answer, start, end);
    });
  }

  readStart(backup: RemoteBackup, length: number): Promise<Uint8Array> {
    return this.readRange(backup, 0, length);
  }

  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    // Any other name is passed over without an error, so nothing but a backup can be deleted this
    // way.
    if (BackupNames.isOurs(name)) await this.#remove(this.#prefix + name);
  }

  async #remove(key: string): Promise<void> {
    await this.#ask("DELETE", key, { passes: isDeleted });
    // Not every service knows versions, and some may not be deleted before their time.
    await this.#removeVersions(key).catch(forgiveRefusal);
  }

  /** Deletes all versions of a file: a bucket with versions only hides what is deleted, and it is paid for on. */
  async #removeVersions(key: string): Promise<void> {
    // The prefix also finds longer keys that begin with this one, hence the comparison below. An
    // entry without a version id is skipped, since deleting without one would be a plain deletion.
    const reply = await this.#ask("GET", "", { query: { versions: "", prefix: key } });
    // The mark that hides it goes last, or it would be there again if the rest fails.
    for (const version of [...elementsOf(reply, "Version"), ...elementsOf(reply, "DeleteMarker")]) {
      const versionId = textIn(version, "VersionId");
      if (versionId && textIn(version, "Key") === key)
        await this.#ask("DELETE", key, { query: { versionId }, passes: isDeleted });
    }
  }

  #listed(more: Query): Promise<string> {
    return this.#ask("GET", "", { query: { "list-type": "2", prefix: this.#prefix, ...more } });
  }

  /** Ends uploads in parts that were cut off: they stay in the bucket, unseen and paid for. */
  async #endAbandoned(): Promise<void> {
    const now = this.platform.clock.now();
    const own = this.#ownChains;
    const reply = await this.#ask("GET", "", { query: { uploads: "", prefix: this.#prefix } });
    for (const upload of elementsOf(reply, "Upload")) {
      const key = textIn(upload, "Key") ?? "";
      const uploadId = textIn(upload, "UploadId") ?? "";
      // The name is what follows the prefix, so an upload into a folder below it doesn't count as
      // ours.
      const isOurs = key.startsWith(this.#prefix) && BackupNames.isOurs(key.slice(this.#prefix.length));
      if (!isOurs || !uploadId) continue;
      // The latest time counts: an upload begun 30 hours ago whose last part came an hour ago is
      // an hour old, and may still be under way on another device.
      const times = [textIn(upload, "Initiated"), ...(await this.#partTimes(key, uploadId))];
      // Where the service doesn't tell the times, this is no number, and those of others stay.
      const writtenAt = Math.max(...times.map((time) => Date.parse(time ?? "")));
      if (BackupNames.isAbandoned(key, { now, own, writtenAt }))
        await this.#ask("DELETE", key, { query: { uploadId }, passes: () => true });
    }
  }

  async #partTimes(key: string, uploadId: string): Promise<(string | undefined)[]> {
    const times: (string | undefined)[] = [];
    for (let marker = "0"; ; ) {
      const query = { "part-number-marker": marker, uploadId };
      const reply = await this.#ask("GET", key, { query });
      times.push(...elementsOf(reply, "Part").map((part) => textIn(part, "LastModified")));
      const next = elementsOf(reply, "NextPartNumberMarker")[0]?.text ?? "";
      const isCut = elementsOf(reply, "IsTruncated")[0]?.text === "true";
      // Goes on only while the marker grows. A missing one counts as 0, and one that is no number
      // fails the comparison too, so neither can keep the loop going.
      if (!isCut || !(Number(next) > Number(marker))) return times;
      marker = next;
    }
  }

  async #uploadInParts(key: string, path: string, size: number, onProgress?: OnProgress): Promise<void> {
    const begun = await this.#ask("POST", key, { query: { uploads: "" } });
    const uploadId = elementsOf(begun, "UploadId")[0]?.text;
    if (!uploadId) throw new Error("the storage gave the upload no id");
    try {
      const tags: string[] = [];
      for (const part of partsOf(path, size)) {
        // Numbers begin at 1 and follow from the tags gathered so far, so the parts have to go one
        // after another. A part that is sent again keeps its number and replaces what came before.
        const query = { partNumber: String(tags.length + 1), uploadId };
        // Counts from the start of the file: 1 MiB into the second part of 16 MiB is 17 MiB. When
        // a part is sent again, this can step back to where the part begins.
        const progress = (sent: number) => onProgress?.(part.from + sent, size);
        tags.push(await insisting(this.platform.clock, () => this.#put(key, query, part, progress)));
      }
      // The order of the tags is that of the parts. A tag usually comes with its quotation marks,
      // which have to be escaped here.
      const parts = tags.map(
        (tag, index) => `<Part><PartNumber>${index + 1}</PartNumber><ETag>${escaped(tag)}</ETag></Part>`,
      );
      const body = utf8(`<CompleteMultipartUpload>${parts.join("")}</CompleteMultipartUpload>`);
      const headers = { "content-type": "application/xml" };
      const done = await this.#ask("POST", key, { query: { uploadId }, body, headers });
      // Some answer with success before they have tried.
      if (done.includes("<Error>")) throw refusalOf(500, done);
    } catch (error) {
      // Parts already sent would stay in the bucket. If the clearing away fails too, that is
      // swallowed, so that the caller learns the first error and not this one.
      await this.#ask("DELETE", key, { query: { uploadId }, passes: () => true }).catch(() => {});
      throw error;
    }
  }

  /** Gives the tag by which the service knows what it got. */
  async #put(key: string, query: Query, file: FilePart, onSent: (bytes: number) => void): Promise<string> {
    // A bucket with a lock takes nothing without it.
    const sum = await this.platform.jobs.sumPart(file);
    const answer = await inWords(cutOff, async () => {
      // The sum is among the signed headers, which ties the unsigned body to the signature.
      const headers = { "content-length": String(file.length), "content-md5": sum };
      const sent = await this.#send("PUT", key, { query, headers, file, onSent, hash: unsigned });
      return { status: sent.status, tag: sent.headers.etag ?? "", body: await textOf(sent) };
    });
    // A server's own trouble may pass, so it gets the code that is tried again. 507 is kept out: a
    // full storage is no better a few seconds later, and `refusalOf` has its own words for it.
    if (answer.status >= 500 && answer.status !== 507)
      throw new BackupDestError("network", `Your storage had a problem (${answer.status}).`);
    if (answer.status !== 200) throw refusalOf(answer.status, answer.body);
    return answer.tag;
  }

  /** Sends a small request, whose body is signed too. Gives what the service says. */
  async #ask(
    method: string,
    key: string,
    {
      passes = (status) => status === 200,
      body = new Uint8Array(),
      ...more
    }: Partial<Request> & { passes?: (status: number) => boolean } = {},
  ): Promise<string> {
    const sentences: Sentences = {
      lookup: ["network", "Could not reach your storage. Check the address and the connection."],
      refused: ["network", "Could not reach your storage. Check the address and the connection."],
      timeout: ["network", "Your storage did not answer in time."],
      unreachable: ["network", "The connection to your storage was cut."],
    };
    const { status, said } = await inWords(sentences, async () => {
      // Request and hash take the same `body`. Where there is none, the hash is that of zero
      // bytes, which the signature needs all the same.
      const answer = await this.#send(method, key, { ...more, body, hash: toHex(sha256(body)) });
      return { status: answer.status, said: await textOf(answer) };
    });
    if (!passes(status)) throw refusalOf(status, said);
    return said;
  }

  #send(
    method: string,
    key: string,
    { query = {}, headers = {}, unsignedHeaders = {}, hash, body, file, onSent }: Request,
  ): Promise<HttpAnswer> {
    // A copy, because the host name may be changed below, and a change to `#endpoint` would put
    // the bucket before it again with each request.
    const url = new URL(this.#endpoint);
    if (!this.#pathStyle) url.hostname = `${this.#bucket}.${url.hostname}`;
    // For the bucket itself the key is empty: "/b/" in path style, "/" where the bucket is in the
    // host name.
    const path = this.#pathStyle ? `/${this.#bucket}/${key}` : `/${key}`;
    const signed = this.#signer.sign({
      method,
      path,
      query,
      payloadHash: hash,
      time: this.platform.clock.now(),
      // As it will be sent: an address says nothing of a port that is the usual one.
      headers: { host: url.host, ...headers },
    });
    // The host must be signed but isn't passed on as a header, since it is part of the address.
    const { host: _, ...rest } = signed;
    // Query and path are written by the encoders of `SigV4`, so that they match what was signed. A
    // space or a plus sign encoded in another way would make the signature wrong.
    const asked = Object.keys(query).length > 0 ? `?${SigV4.canonicalQuery(query)}` : "";
    return this.platform.http.send({
      method,
      headers: { ...rest, ...unsignedHeaders },
      url: `${url.protocol}//${url.host}${SigV4.encode(path, true)}${asked}`,
      limits: file ? uploadLimits : limits,
      ...(file ? { file } : body && { body }),
      ...(onSent && { onSent }),
    });
  }
}

/**
 * What `#send` needs besides method and key. `headers` are signed, while `unsignedHeaders` join
 * them only after the signing. If there is a `file`, it goes instead of `body` and brings the
 * longer limits with it.
 */
interface Request {
  readonly query?: Query;
  readonly headers?: Query;
  readonly unsignedHeaders?: Query;
  /** Of the body, in hex, or a word for one that isn't signed. */
  readonly hash: string;
  readonly body?: Uint8Array;
  readonly file?: FilePart;
  readonly onSent?: (bytes: number) => void;
}

function isDeleted(status: number): boolean {
  return status === 204 || status === 200;
}

/** What the service refuses here keeps no backup back. */
function forgiveRefusal(error: unknown): void {
  // Errors of any other type aren't a refusal and go on to the caller.
  if (!(error instanceof BackupDestError)) throw error;
}

/** As in "s3.eu-central-1.example.com". */
function regionIn(host: string): string {
  // Takes "eu-west-1" from "s3-eu-west-1.example.com". A region has to end in a number, except
  // before "scw.cloud", where "s3.fr-par.scw.cloud" gives "fr-par". A host such as
  // "s3.example.com" names none.
  const named = /\bs3[.-]([a-z]+(?:-[a-z]+)+-\d+|[a-z]+-[a-z]+(?=\.scw\.cloud$))\./.exec(host);
  return named?.[1] ?? usualRegion;
}

async function textOf(answer: HttpAnswer): Promise<string> {
  return new TextDecoder().decode(await answer.bytes({ most: longestReply }));
}

function refusalOf(status: number, body: string): BackupDestError {
  // Without a code in the reply this is empty, and the status alone decides.
  const code = /<Code>([^<]*)<\/Code>/.exec(body)?.[1] ?? "";
  const is = (...codes: string[]) => codes.includes(code);
  const say = (kind: BackupDestCode, text: string) => new BackupDestError(kind, text);
  // Has to come before the test for 403, the status such a refusal usually has, or the user would
  // be told to check a key that is right.
  if (is("RequestTimeTooSkewed"))
    return say(
      "network",
      "This device’s clock is off by more than fifteen minutes. Set the time automatically, then try again.",
    );
  // Some say so with a status that otherwise means a wrong key.
  if (is("EntityTooLarge", "QuotaExceeded") || status === 507)
    return say("space", "Your storage is out of space.");
  if (status === 403 || status === 401 || is("InvalidAccessKeyId", "SignatureDoesNotMatch"))
    return say(
      "auth",
      "Your storage did not accept the access key, secret or region. Check them, and that the key may write to this bucket.",
    );
  // Has to come before the test for 404, which a missing bucket gives too, or it would be taken
  // for a missing backup.
  if (is("NoSuchBucket")) return say("config", "That bucket does not exist on your storage.");
  if (status === 404) return say("not_found", "That backup is not on your storage any more.");
  if (status === 301 || is("PermanentRedirect", "AuthorizationHeaderMalformed"))
    return say("config", "The region does not match the bucket. Check the region in the storage settings.");
  // What a server calls its codes is shown, so it may not be a text of its own.
  const named = /^\w{1,60}$/.test(code) ? `${status} ${code}` : String(status);
  // Reads like "400 InvalidArgument"; a code with other characters or more than 60 of them is left
  // out, and only the number is shown.
  return say(codeOfStatus(status), `Your storage refused the request (${named}).`);
}

const marks: Readonly<Record<string, string>> = {
  "&": "&amp;",
  "<": "&lt;",
  ">": "&gt;",
  '"': "&quot;",
  "'": "&#39;",
  "/": "&#47;",
};

function escaped(text: string): string {
  // All marks are replaced in a single pass, so the "&" of an inserted "&quot;" isn't escaped a
  // second time.
  return text.replace(/[&<>"'/]/g, (mark) => marks[mark] ?? mark);
}
