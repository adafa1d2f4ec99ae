import { minute } from "#core/durations.ts";
import { asInteger } from "#core/json.ts";
import { type MediaV2Key, mediaChunkSize, mediaTagSize } from "#crypto/media/media-key.ts";
import { b64u, fromBase64, toBase64 } from "#crypto/primitives/encoding.ts";
import { type BodyWatch, type HttpAnswer, PlatformError } from "#platform/platform.ts";
import type { BegunUpload } from "#records/media/begun-upload.ts";
import { pathOf } from "../address.ts";
import { Reply, until } from "../exchange.ts";
import { PacedHttp } from "../paced-http.ts";
import {
  anonymously,
  call,
  type Operation,
  type Reading,
  type RelayParts,
  requestFor,
  resultOf,
} from "./call.ts";
import { type ErrorReader, errorCode, failed, failedSaying, notByRelay } from "./refusals.ts";
import { RelayBusy, RelayException, RelayTooLarge, RelayUploadGone } from "./relay-errors.ts";

/** Five sealed chunks. */
const rangeSize = 5 * (mediaChunkSize + mediaTagSize);

const anyType = "application/octet-stream";
const asBytes = { "content-type": anyType };

/** Whether the id carries a capability after a dot. Such a blob can be read without signing in. */
export function hasBlobCap(id: string): boolean {
  const dot = id.indexOf(".");
  return dot > 0 && dot < id.length - 1;
}

/** A file that was sealed in chunks, on its way out. */
export interface SealedFile {
  path: string;
  key: Pick<MediaV2Key, "size" | "n" | "root">;
  /** What is inside, when that is known. */
  contentType?: string;
  /** How many accounts are to hold it, this one too. */
  holders?: number | undefined;
}

interface BlobUse {
  /** How many accounts are to hold it, this one too. The relay deletes it once they do. */
  readonly holders?: number | undefined;
  /** For how long it is needed, in place of that. The relay knows whose upload it is, and is to learn no more than a round number. */
  readonly weeks?: number | undefined;
  readonly signal?: AbortSignal;
}

/** Media on its way to the relay and back. All of it is sealed before it comes here. */
export const blobCalls = {
  uploadBlob,
  uploadBlobV2,
  downloadBlob,
  saveBlob,
  downloadBlobV2,
  fetchRange,
  hasBlob,

  /**
   * Tells the relay that this device has the blob. `a` marks the account, `d` the device, and `n` is the account's
   * number of devices.
   */
  blobHeld: (id: string, a: string, d: string, n: number): Operation<void> =>
    hasBlobCap(id)
      ? anonymously(call({ to: pathOf`POST /api/b/${id}/got`, body: { a, d, n }, limit: 20_000 }))
      : async () => {},
};

/** Gives the id of the blob. */
function uploadBlob(
  contentType: string,
  sealed: Uint8Array | { path: string; length: number },
  { holders, signal, weeks }: BlobUse = {},
): Operation<string> {
  const question = { to: "POST /api/blobs", as: "account" } as const;
  return async (given) => {
    const relay = endingWith(signal, given);
    const query = { content_type: contentType, holders: holders?.toString(), weeks: weeks?.toString() };
    const raw = await requestFor(relay, { ...question, query, headers: asBytes });
    const reply = await paced(relay).send({
      ...raw,
      ...("path" in sealed ? { file: sealed } : { body: sealed }),
    });
    if (reply.status !== 400) return resultOf(reply, storedOrTooLarge);
    // An older relay takes it only as text.
    const bytes = "path" in sealed ? await relay.files.read(sealed.path) : sealed;
    const body = { content_type: contentType, ciphertext: toBase64(bytes), holders, weeks };
    const text = await requestFor(relay, { ...question, body });
    return resultOf(await paced(relay).send(text), storedOrTooLarge);
  };
}

/** Sends a file in the parts that the relay asks for, and gives the id of the blob. An upload that had `begun` goes on. */
function uploadBlobV2(
  file: SealedFile,
  onProgress: (fraction: number) => void,
  signal?: AbortSignal,
  begun: BegunUpload = { sent: 0 },
): Operation<string> {
  return async (given) => {
    const relay = endingWith(signal, given);
    // The relay deletes a file once so many accounts have it, and heard the number at the beginning.
    const isGoingOn = begun.at !== undefined && begun.at.holders === file.holders;
    try {
      if (!isGoingOn) {
        begun.sent = 0;
        begun.at = { ...(await openUpload(file)(relay)), holders: file.holders };
      }
      return await sendRest(relay, file, begun, onProgress);
    } catch (error) {
      if (!(error instanceof RelayUploadGone)) throw error;
      begun.at = undefined;
      if (!isGoingOn) throw error;
      return uploadBlobV2(file, onProgress, signal, begun)(given);
    }
  };
}

async function sendRest(
  relay: RelayParts,
  file: SealedFile,
  begun: BegunUpload,
  onProgress: (fraction: number) => void,
): Promise<string> {
  const { upload, cap, partSize, parts } = begun.at as NonNullable<BegunUpload["at"]>;
  const { path } = file;
  const size = (await relay.files.stat(path))?.size;
  if (size === undefined) throw new PlatformError("missing", `no such file: ${path}`);
  while (begun.sent < parts) {
    const part = begun.sent + 1;
    const from = Math.min(partSize * (part - 1), size);
    const end = part === parts ? size : Math.min(from + partSize, size);
    await sendPart(relay, upload, part, { path, from, length: end - from });
    begun.sent = part;
    onProgress(end / size);
  }
  const to = pathOf`POST /api/blobs/v2/${upload}/complete`;
  return call({ to, as: "account", body: { cap }, limit: minute, ...stored("completeBlobV2", uploadGone) })(
    relay,
  );
}

function openUpload({ key, contentType = anyType, holders }: SealedFile) {
  return call({
    to: "POST /api/blobs/v2",
    as: "account",
    body: { ct: contentType, size: key.size, n: key.n, root: b64u(key.root), holders },
    limit: 20_000,
    ok: 201,
    read: ({ fields }) => ({
      upload: fields.text("upload"),
      cap: fields.text("cap"),
      partSize: fields.integer("part_size"),
      parts: fields.integer("parts"),
    }),
    errors: [tooLarge, failedSaying("openBlobV2")],
  });
}

async function sendPart(
  relay: RelayParts,
  upload: string,
  part: number,
  file: { path: string; from: number; length: number },
): Promise<void> {
  const to = pathOf`PUT /api/blobs/v2/${upload}/parts/${part}`;
  const request = await requestFor(relay, { to, as: "account", headers: asBytes });
  const refused = ({ status }: Reply) => status >= 400 && status < 500 && status !== 429;
  const reply = await persist(
    relay,
    { times: 4, wait: 2000 },
    () => paced(relay).send({ ...request, file }),
    (reply) => reply.status === 200 || refused(reply),
  );
  if (refused(reply))
    throw (
      tooLarge(reply) ??
      uploadGone(reply) ??
      new RelayException(`blob part ${part} refused (${reply.status}): ${reply.text}`)
    );
  if (reply.status !== 200) throw failed(`blob part ${part}`)(reply);
}

interface DownloadedBlob {
  ciphertext: Uint8Array;
  contentType: string;
}

/** One of more than `most` bytes fails with "too-long" while it comes. */
function downloadBlob(id: string, signal?: AbortSignal, most?: number): Operation<DownloadedBlob> {
  const isOpen = hasBlobCap(id);
  const download: Operation<DownloadedBlob> = async (parts) => {
    const relay = endingWith(signal, parts);
    const question = isOpen
      ? { to: pathOf`GET /api/b/${id}` }
      : { to: pathOf`GET /api/blobs/${id}`, as: "account" as const };
    // Without a capability it comes in base64, within an object.
    const limit = most && { most: isOpen ? most : Math.ceil((most * 4) / 3) + 1024 };
    const reply = await paced(relay).download(await requestFor(relay, question), (answer, watch) =>
      Reply.of(answer, { ...watch, ...limit }),
    );
    const read = isOpen ? readBlob : readBlobText;
    const errors = [refusedOnTheWay, failedSaying("downloadBlob")] as const;
    const blob = resultOf(reply, { ok: holdsBlob, read, errors });
    if (isOpen) relay.countedBlobs.note(id, reply.headers);
    return blob;
  };
  return isOpen ? anonymously(download) : download;
}

/** Downloads into a file, which is on the disk once it is done. What an earlier try has left there isn't fetched again. */
function saveBlob(id: string, path: string, most: number, signal?: AbortSignal): Operation<void> {
  if (!hasBlobCap(id))
    return async (relay) => {
      const { ciphertext } = await downloadBlob(id, signal, most)(relay);
      return relay.files.write(path, ciphertext);
    };
  return anonymously(async (parts) => {
    const relay = endingWith(signal, parts);
    const had = (await relay.files.stat(path))?.size ?? 0;
    const rest = had > 0 && { headers: { range: `bytes=${had}-` } };
    const request = await requestFor(relay, { to: pathOf`GET /api/b/${id}`, ...rest });
    const refusal = await paced(relay).download(request, async (answer, watch) => {
      const at = answer.status === 206 ? had : 0;
      if (at === 0 && !holdsBlob(answer)) return Reply.of(answer, watch);
      await answer.save(path, { ...watch, at, most: most - at });
      relay.countedBlobs.note(id, answer.headers);
      return undefined;
    });
    // Nothing was left to fetch.
    if (had > 0 && refusal?.status === 416) return;
    if (refusal) throw refusedOnTheWay(refusal) ?? failed("downloadBlob")(refusal);
  });
}

function readBlob({ bytes, headers }: Reply): DownloadedBlob {
  return { ciphertext: bytes, contentType: headers["x-content-type"] ?? anyType };
}

function readBlobText({ fields }: Reply): DownloadedBlob {
  return { ciphertext: fromBase64(fields.text("ciphertext")), contentType: fields.text("content_type") };
}

/** Goes on where an earlier download ended. Afterwards the file holds the whole blob. */
function downloadBlobV2(
  id: string,
  path: string,
  onProgress: (fraction: number) => void,
  size: number,
  signal?: AbortSignal,
): Operation<void> {
  return anonymously(async (parts) => {
    const relay = endingWith(signal, parts);
    const { files } = relay;
    let at = (await files.stat(path))?.size ?? 0;
    if (at > size) {
      await files.remove(path);
      at = 0;
    }
    while (at < size) {
      const from = at;
      const length = Math.min(rangeSize, size - at);
      const save = (answer: HttpAnswer, how: BodyWatch) => answer.save(path, { ...how, at: from });
      const part = await persist(
        relay,
        { times: 4, wait: 2000 },
        () => takePart(relay, id, from, length, save),
        ({ status }) => status === 206 || isAbsent(status),
      );
      if (isAbsent(part.status)) throw failed("downloadBlobV2")(part);
      // The relay is in trouble, or something on the way refuses. Either will let it pass later.
      if (part.status !== 206 && part.status !== 200)
        throw new RelayBusy(`downloadBlobV2 failed (${part.status})`);
      if (!part.taken) throw new RelayException("downloadBlobV2 failed (bad range length)");
      relay.countedBlobs.note(id, part.headers);
      at += part.taken;
      onProgress(at / size);
      // Whoever gives it in crumbs would else be asked for millions of them without a pause.
      if (part.taken < length) await relay.clock.sleep(2000, relay.ended);
    }
  });
}

/** The bytes from the first to the last one, both included. */
function fetchRange(id: string, first: number, last: number): Operation<Uint8Array> {
  return anonymously(async (relay) => {
    const length = last - first + 1;
    const part = await persist(
      relay,
      { times: 3, wait: 1000 },
      () => takePart(relay, id, first, length, (answer, how) => answer.bytes(how)),
      ({ status, taken }) => taken?.length === length || isAbsent(status),
    );
    if (part.taken?.length !== length) throw failed("fetchRange")(part);
    return part.taken;
  });
}

/**
 * Whether the relay still has a file, for whoever has uploaded it: its first byte tells. The relay only counts who has fetched files with a
 * capability, and any other is taken to be there.
 */
function hasBlob(id: string, signal?: AbortSignal): Operation<boolean> {
  return async (parts) => {
    if (!hasBlobCap(id)) return true;
    const relay = endingWith(signal, parts);
    const first = await takePart(relay, id, 0, 1, (answer, how) => answer.bytes(how));
    if (first.status !== 200 && first.status !== 206 && first.status !== 404) throw failed("hasBlob")(first);
    return first.status !== 404;
  };
}

type Part<T> = Pick<HttpAnswer, "status" | "headers"> & { taken?: T };

/** Accepts only the range that was asked for: a relay that ignores ranges would send the whole file. */
async function takePart<T>(
  relay: RelayParts,
  id: string,
  first: number,
  length: number,
  take: (answer: HttpAnswer, how: BodyWatch) => Promise<T>,
): Promise<Part<T>> {
  const range = { range: `bytes=${first}-${first + length - 1}` };
  const request = await requestFor(relay, { to: pathOf`GET /api/b/${id}`, headers: range });
  return paced(relay).download(request, async (answer, watch): Promise<Part<T>> => {
    const { status, headers } = answer;
    try {
      if (status === 206) return { status, headers, taken: await take(answer, { ...watch, most: length }) };
      await answer.close();
    } catch (error) {
      if ((error as PlatformError).code !== "too-long") throw error;
    }
    return { status, headers };
  });
}

/** Retries with growing pauses until an answer is final, and gives the last answer. */
async function persist<T>(
  { clock, ended }: RelayParts,
  { times, wait }: { times: number; wait: number },
  attempt: () => Promise<T>,
  settles: (answer: T) => boolean,
): Promise<T> {
  for (let count = 1; ; count++) {
    try {
      const answer = await attempt();
      if (count === times || settles(answer)) return answer;
    } catch (error) {
      if (count === times || !(error instanceof PlatformError)) throw error;
    }
    await clock.sleep(count * wait, ended);
  }
}

/** The relay for a transfer that can be called off before the account ends. */
function endingWith(signal: AbortSignal | undefined, relay: RelayParts): RelayParts {
  return signal ? { ...relay, ended: AbortSignal.any([relay.ended, signal]) } : relay;
}

function paced({ client, clock, ended }: RelayParts): PacedHttp {
  return new PacedHttp(until(ended, client), clock);
}

function isAbsent(status: number): boolean {
  return status === 404 || status === 416;
}

/** The page of a company's filter would else pass for a blob. */
function holdsBlob({ headers, status }: Pick<HttpAnswer, "headers" | "status">): boolean {
  return status === 200 && !headers["content-type"]?.startsWith("text/html");
}

/** The relay only says that a blob isn't there. Whatever else refuses it will let it pass later. */
function refusedOnTheWay(reply: Reply): PlatformError | undefined {
  return reply.status === 404 ? undefined : notByRelay(reply);
}

function tooLarge({ status, json }: Reply): RelayTooLarge | undefined {
  return status === 413 ? new RelayTooLarge(asInteger(json?.max_bytes)) : undefined;
}

/** The relay has forgotten it, or has found that its parts don't add up. A proxy before it may say 404 while it restarts. */
function uploadGone(reply: Reply): RelayUploadGone | undefined {
  const { status, text } = reply;
  return (status === 404 || status === 422) && errorCode(reply) !== undefined
    ? new RelayUploadGone(`upload refused (${status}): ${text}`)
    : undefined;
}

function stored(what: string, ...errors: ErrorReader[]): Reading<string> {
  return { ok: 201, read: ({ fields }) => fields.text("id"), errors: [...errors, failedSaying(what)] };
}

/** Something on the way may take less than the relay does. */
const storedOrTooLarge = stored("uploadBlob", tooLarge);
