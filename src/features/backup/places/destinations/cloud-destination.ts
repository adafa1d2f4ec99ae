/*
 * Sends backups to Velmura's cloud, lists, fetches and deletes them, with a signed JSON call for
 * each operation and links for the bytes. An upload is one `start`, then rounds of `parts` for
 * links with a PUT to each link, then `done`; a failure after `start` leads to `abort`. The key
 * pair made from the seed tells the cloud whose backups are meant. Network failures and refusals
 * end as BackupDestError with a sentence for the user, while a missing file or a cut-off may come
 * through as PlatformError.
 */
import { backupCloudName as cloud } from "#build";
import { minute } from "#core/durations.ts";
import { asObject, asObjects, asText, readJsonObject } from "#core/json.ts";
import { ed25519Pair, ed25519Sign } from "#crypto/primitives/ed25519.ts";
import { b64u, readBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import {
  type HttpAnswer,
  type HttpRequest,
  type Json,
  type Platform,
  PlatformError,
} from "#platform/platform.ts";
import { BackupChain } from "../../chains/backup-chain.ts";
import type { Permit } from "../../chains/deletion.ts";
import { BackupNames } from "../backup-names.ts";
import { VelmuraCloud } from "../cloud-names.ts";
import {
  BackupDestError,
  type BackupDestination,
  type OnProgress,
  type RemoteBackup,
} from "../destination.ts";
import { codeOfStatus, inWords, refuseShort, type Sentences } from "./failures.ts";

const longestReply = 32 * 1_048_576;
const linksAtOnce = 64;
const callLimits = { connect: 15_000, sending: 30_000, answer: 30_000, silence: 30_000 };
const partLimits = { connect: 20_000, sending: 2 * minute, answer: 5 * minute, silence: 2 * minute };
const downloadLimits = { connect: 20_000, answer: 2 * minute, silence: 2 * minute };
const pauses = [2000, 4000];
/** So long, each try waits for a network. */
const longestOffline = 5 * minute;
const lookEvery = 5000;

const calling: Sentences = {
  lookup: ["network", `Could not reach ${cloud}. Check the connection; the backup is tried again later.`],
  refused: ["network", `Could not reach ${cloud}. Check the connection; the backup is tried again later.`],
  timeout: ["network", `${cloud} did not answer in time. The backup is tried again later.`],
  tls: ["network", `A secure connection to ${cloud} could not be made.`],
  unreachable: ["network", `The connection to ${cloud} was cut. The backup is tried again later.`],
};
const stoppedEarly = `The download from ${cloud} stopped early. Try again.`;
const fetching: Sentences = {
  lookup: ["network", `Could not reach ${cloud}. Check the connection and try again.`],
  refused: ["network", `Could not reach ${cloud}. Check the connection and try again.`],
  timeout: ["network", stoppedEarly],
  tls: ["network", `A secure connection to ${cloud} could not be made.`],
  unreachable: ["network", stoppedEarly],
};

/**
 * Velmura's own cloud for backups, in one region. It knows a key that is made from the words, and no account. So each call
 * has a connection of its own.
 */
export class CloudDestination implements BackupDestination {
  readonly kind = "cloud";
  readonly canList = true;
  readonly keepsNewest = true;
  readonly #keys: { secret: Uint8Array; pub: Uint8Array };

  constructor(
    private readonly platform: Platform,
    /** With a "/" at its end. */
    private readonly base: string,
    seed: Uint8Array,
    /** Cuts off what is under way. The cloud is still told that no more comes of an upload, which would take room there. */
    private readonly until = new AbortController().signal,
  ) {
    this.#keys = ed25519Pair(seed);
  }

  usage(): Promise<Record<string, unknown>> {
    return this.#call("list");
  }

  async check(): Promise<void> {
    await this.usage();
  }

  /** Whether changes may follow a whole backup there. */
  async keepsChains(): Promise<boolean> {
    // Only a plain true counts, so an answer that is damaged or lacks the field means no.
    return (await this.usage()).chains === true;
  }

  async list(): Promise<RemoteBackup[]> {
    const { items } = await this.usage();
    // An item without a text as its name is dropped, not the whole list. The time is read out of
    // the name.
    const backups = asObjects(items).flatMap(({ name, size }) =>
      typeof name === "string" ? [{ name, size: numberIn(size), created: VelmuraCloud.timeOf(name) }] : [],
    );
    return BackupNames.newestFirst(backups);
  }

  async upload(path: string, local: string, onProgress?: OnProgress): Promise<void> {
    // The cloud gets a name built from the time and chain in the local one. Where the local name
    // has no time, the present stands in.
    const time = BackupNames.timeOf(local) ?? this.platform.clock.now();
    const name = VelmuraCloud.nameFor(time, BackupChain.chainOf(local));
    const size = (await this.platform.files.stat(path))?.size;
    // Looked at before `start`, so a missing file opens no upload. A file of 0 bytes has a size
    // and gets past this.
    if (size === undefined) throw new PlatformError("missing", "the backup to send is gone");
    const begun = await this.#call("start", { name, size });
    const upload = { name, upload_id: asText(begun.upload_id) ?? "" };
    try {
      const parts = await this.#sendParts(
        { path, size, partSize: numberIn(begun.part_size), count: numberIn(begun.parts) },
        (from) => this.#call("parts", { ...upload, size, from, count: linksAtOnce }),
        onProgress,
      );
      await this.#call("done", { ...upload, parts });
    } catch (error) {
      // A failed abort is swallowed, so that the caller learns why the upload failed and not why
      // the clean-up did. It is awaited, so the error comes only after it.
      await this.#call("abort", upload).catch(() => {});
      throw error;
    }
    onProgress?.(size, size);
  }

  async download(backup: RemoteBackup, path: string, onProgress?: OnProgress): Promise<void> {
    const { size, url } = await this.#call("get", { name: backup.name });
    const total = typeof size === "number" ? numberIn(size) : backup.size;
    const request = { method: "GET", url: this.#linkTo(url), limits: downloadLimits, signal: this.until };
    await inWords(fetching, () =>
      this.#apart(request, async (answer) => {
        if (answer.status !== 200) throw refusalOf(answer.status);
        const received = await answer.save(path, { onReceived: (bytes) => onProgress?.(bytes, total) });
        refuseShort(received, total, stoppedEarly);
      }),
    );
  }

  /**
   * The permit isn't read here. Its type makes a caller get one before it can delete.
   */
  async delete({ name }: RemoteBackup, _permit: Permit): Promise<void> {
    await this.#call("del", { name });
  }

  /** Deletes all that these words have in this region. */
  async wipe(): Promise<void> {
    await this.#call("wipe");
  }

  async putProfile(sealed: Uint8Array): Promise<void> {
    await this.#call("profile", { data: toBase64(sealed) });
  }

  async getProfile(): Promise<Uint8Array | undefined> {
    try {
      return readBase64((await this.#call("profile_get")).data);
    } catch (error) {
      // Only this refusal means that there is no profile. Others are thrown, or a lost connection
      // would look like an empty place.
      if (error instanceof BackupDestError && error.code === "not_found") return undefined;
      throw error;
    }
  }

  async #sendParts(
    { path, size, partSize, count }: { path: string; size: number; partSize: number; count: number },
    linksFrom: (part: number) => Promise<Record<string, unknown>>,
    onProgress?: OnProgress,
  ): Promise<{ n: number; etag: string }[]> {
    // This list is the only state: its length gives the next part's number and where it begins.
    // With 10 bytes, parts of 4 and a count of 3, they are bytes 0 to 3, 4 to 7 and 8 to 9.
    const done: { n: number; etag: string }[] = [];
    while (done.length < count) {
      // Asked for only when the links before are used up, so late parts of a long upload don't
      // wait with links that may expire.
      const links = asObjects((await linksFrom(done.length + 1)).parts);
      // Another order would send some parts twice, and others never.
      if (links.length === 0 || links.some(({ n }, index) => n !== done.length + index + 1))
        throw new BackupDestError("network", `${cloud} gave no upload links.`);
      for (const { url } of links) {
        const from = partSize * done.length;
        const file = { path, from, length: Math.min(partSize, size - from) };
        const report = (sent: number) => onProgress?.(from + sent, size);
        done.push({ n: done.length + 1, etag: await this.#putPart(this.#linkTo(url), file, report) });
      }
    }
    return done;
  }

  /** Gives the tag by which the cloud knows the part. */
  async #putPart(
    url: string,
    file: { path: string; from: number; length: number },
    onSent: (bytes: number) => void,
  ): Promise<string> {
    let failure = "";
    // The 0 adds a last try with no wait after it. So there are three, with 2 and 4 seconds
    // between them.
    for (const pause of [...pauses, 0]) {
      try {
        const request = { method: "PUT", url, file, onSent, limits: partLimits, signal: this.until };
        const { headers, status } = await this.#onceOnline(request);
        // `done` needs the tag of each part, so a 200 without one counts as a failed try.
        if (status === 200 && headers.etag) return headers.etag;
        // Another try would use the same refused link. The error isn't a PlatformError, so the
        // catch below passes it on and the upload ends.
        if (status === 403)
          throw new BackupDestError(
            "network",
            `${cloud} refused an upload link (it may have expired). The backup is tried again later.`,
          );
        // The cloud's disk is full.
        if (status === 507) throw refusalOf(status);
        failure = `status ${status}`;
      } catch (error) {
        if (!(error instanceof PlatformError) || ["gone", "aborted"].includes(error.code)) throw error;
        failure = error.code;
      }
      if (pause > 0) await this.platform.clock.sleep(pause);
    }
    throw new BackupDestError(
      "network",
      `The upload to ${cloud} kept failing (${failure}). It is tried again later.`,
    );
  }

  /** Asks, and waits for a connection where there is none: a laptop that wakes up has no network yet, and a train has none for minutes. */
  async #onceOnline(request: HttpRequest): Promise<HttpAnswer> {
    const { clock } = this.platform;
    // For this one try: the next one in #putPart gets five minutes of its own.
    const end = clock.steady() + longestOffline;
    for (;;) {
      // Set back for each request. Once bytes have gone out there was a network, so a timeout
      // after that is a failed try and not a reason to wait.
      let hasLeft = false;
      const onSent = (bytes: number) => {
        hasLeft = true;
        request.onSent?.(bytes);
      };
      try {
        // The answer is handed on after its connection is told to close. That is enough for the
        // status and headers that #putPart reads, but not for a body.
        return await this.#apart({ ...request, onSent }, async (answer) => answer);
      } catch (error) {
        const isOffline = !hasLeft && ["lookup", "timeout"].includes((error as PlatformError).code);
        if (!isOffline || clock.steady() >= end) throw error;
        await clock.sleep(lookEvery, this.until);
      }
    }
  }

  #call(operation: string, fields: { [name: string]: Json } = {}): Promise<Record<string, unknown>> {
    const pub = b64u(this.#keys.pub);
    // Made once, as the signature covers this very text and the same bytes are sent. The time is
    // in whole seconds.
    const text = JSON.stringify({ pub, ts: Math.floor(this.platform.clock.now() / 1000), ...fields });
    // The operation is part of what is signed, so a signature for `list` doesn't fit `wipe`, even
    // over the same text.
    const signed = utf8(`velmura/cloud/v1|/v1/${operation}|${text}`);
    const request = {
      method: "POST",
      url: new URL(`v1/${operation}`, this.base).href,
      headers: {
        "content-type": "application/json",
        "x-vlm-sig": b64u(ed25519Sign(signed, this.#keys.secret)),
      },
      body: utf8(text),
      limits: callLimits,
      ...(operation !== "abort" && { signal: this.until }),
    };
    return inWords(calling, () =>
      this.#apart(request, async (answer) => {
        const said = new TextDecoder().decode(await answer.bytes({ most: longestReply }));
        // Read for a refusal as well, since the word in `error` tells apart refusals with one
        // status. Text that isn't a JSON object counts as an empty one.
        const reply = asObject(readJsonObject(said)) ?? {};
        if (answer.status !== 200) throw refusalOf(answer.status, asText(reply.error));
        return reply;
      }),
    );
  }

  /** Over a connection that carries nothing else. */
  async #apart<Result>(request: HttpRequest, read: (answer: HttpAnswer) => Promise<Result>): Promise<Result> {
    const client = await this.platform.http.client({});
    try {
      // Both awaits have to stay: without the outer one, the connection would be closed while
      // `read` still takes in the body.
      return await read(await client.send(request));
    } finally {
      // Nobody has to wait for its end.
      client.close().catch(() => {});
    }
  }

  #linkTo(url: unknown): string {
    return new URL(asText(url) ?? "", this.base).href;
  }
}

/**
 * Takes a whole number from 0 up out of what the cloud says: 12.9 gives 12, while -3, "12" and a
 * missing value give 0.
 */
function numberIn(value: unknown): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : 0;
}

/**
 * The word is looked at first where the status alone would mean something else: a 401 with `stale`
 * is about the clock, without it about the key. A 409 with another word than `chain_full` falls
 * through to the last sentence.
 */
function refusalOf(status: number, word = ""): BackupDestError {
  if (status === 401 && word === "stale")
    return new BackupDestError(
      "network",
      "This device’s clock is off by more than five minutes. Set the time automatically, then try again.",
    );
  if (status === 401) return new BackupDestError("auth", `${cloud} did not accept this device’s key.`);
  if (status === 404) return new BackupDestError("not_found", `That backup is no longer on ${cloud}.`);
  if (status === 409 && word === "chain_full")
    return new BackupDestError("chain", "This backup chain is full; a new whole backup starts it again.");
  // Without a refusal of its own, a backup that is too large would be sealed anew each hour, for nothing.
  if (status === 413)
    return new BackupDestError(
      "too_large",
      `${cloud} does not take backups this large. Choose “Messages only”, or add a place of your own.`,
    );
  if (status === 429)
    return new BackupDestError("network", `${cloud} asked us to slow down. The backup is tried again later.`);
  if (status === 507)
    return new BackupDestError(
      "space",
      `There is no room for this backup on ${cloud}. Choose “Messages only”, or add a place of your own.`,
    );
  return new BackupDestError(
    codeOfStatus(status),
    `${cloud} could not take the backup right now (${status}). It is tried again later.`,
  );
}
