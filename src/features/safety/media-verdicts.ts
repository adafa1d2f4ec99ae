import { hour } from "#core/durations.ts";
import { Family } from "#core/family.ts";
import { asInteger, readJsonObject } from "#core/json.ts";
import { Lane } from "#core/lane.ts";
import { fromUtf8, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { hkdf } from "#crypto/primitives/primitives.ts";
import { errorText } from "#platform/log-text.ts";
import { isFromOthers, type Message } from "#records/message.ts";
import { verdictPathFor } from "#storage/velmura-storage.ts";

/** "pending" is lightly blurred while the check runs; "sensitive" is covered until the user asks to see it. */
export type MediaVeil = "none" | "pending" | "sensitive";

/** Without a score the item couldn't be judged, and is shown as it is. */
interface Verdict {
  /** Of the model. What another one said doesn't count. */
  readonly version: number;
  readonly score: number | undefined;
}
const mostInMemory = 5000;
/** A larger video is judged by its poster alone. */
const largestScanned = 300 << 20;

/**
 * Checks each received photo and video once. Its verdict lies sealed beside its file, so it belongs to this account and
 * goes wherever the file goes.
 */
export class MediaVerdicts extends Family {
  /** Verdicts, by the path of what was judged. */
  readonly #verdicts = this.untilLock(new Map<string, Verdict>());
  readonly #inFlight = new Map<string, { check: Promise<void>; hurry: AbortController }>();
  /** Hundreds may come at once. They mustn't lie in memory together, nor hold up what the user sends or looks at. */
  readonly #scans = new Lane(1, "lastCome");
  /** Pictures at which somebody looks pass all others, and take turns among themselves. */
  readonly #inSight = new Lane(1, "lastCome");
  /** On a line that keeps breaking, a model would be begun anew with each connection. */
  #searchedLately = false;
  readonly #skipsLogged = new Set<string>();
  readonly #revealed = new Set<string>();
  /** Counts the locks, so that a check knows when one came between. */
  #closings = 0;

  override storeOpened(): void {
    this.startMediaGuard();
  }

  /** The window may have been opened without a network, or a download may have broken, and it stays open for days. */
  override joined(): void {
    if (this.#searchedLately) return;
    this.#searchedLately = true;
    this.startMediaGuard();
    const { clock, connection } = this.app;
    const now = clock.now();
    const searchAgain = () => {
      this.#searchedLately = false;
      if (connection.channelJoined) this.joined();
    };
    clock.at(now + hour, searchAgain, now);
  }

  override storeClosed(): void {
    this.#closings++;
  }

  startMediaGuard(): void {
    const { program, settings } = this.app;
    // A group's rule needs the model too, but isn't the user's wish to have it fetched.
    const network = settings.safetyMediaBlur || settings.safetySenderNudge;
    this.app.aside("safety_model", program.mediaGuard.ensure({ network }));
  }

  async setSafetyMediaBlur(on: boolean): Promise<void> {
    await this.app.settings.set("safetyMediaBlur", on);
    if (on) this.startMediaGuard();
  }

  /** What is judged: its file, or until a video has one, the poster that has come with its message. */
  #placeOf(message: Message): string | undefined {
    return message.mediaPath ?? this.app.media.posters.pathOf(message);
  }

  /** Forgets the verdict on what lay at this path: there is another picture now. */
  judgeAnew(path: string): void {
    this.#verdicts.delete(path);
  }

  /** For "pending", call `ensureMediaVerdict`. Without an account id it makes no difference whether its chat is muted. */
  mediaVeil(accountId: string | undefined, message: Message): MediaVeil {
    const { chatSettings, program, settings } = this.app;
    const { pack } = program.mediaGuard;
    if (!pack || !settings.safetyMediaBlur || !isChecked(message)) return "none";
    if (this.#revealed.has(message.id) || !chatSettings.safetyWarnsIn(accountId)) return "none";
    const place = this.#placeOf(message);
    if (!place) return "none";
    const verdict = this.#verdicts.get(place);
    if (verdict?.version !== pack.version) return "pending";
    return (verdict.score ?? 0) >= pack.blur ? "sensitive" : "none";
  }

  revealMedia(messageId: string): void {
    this.#revealed.add(messageId);
    this.app.log("safety", "media_revealed");
    this.app.changed();
  }

  /** Never fails. What isn't in sight has just come, and waits for what is. */
  async ensureMediaVerdict(message: Message, { inSight = true } = {}): Promise<void> {
    if (!isChecked(message)) return;
    if (!this.app.settings.safetyMediaBlur) return this.#skipped(message, "blur_off");
    const place = this.#placeOf(message);
    if (!place) return this.#skipped(message, "no_file");
    const { check, hurry } = this.#inFlight.get(place) ?? this.#begin(message, place);
    if (inSight) hurry.abort();
    await check;
  }

  #begin(message: Message, place: string): { check: Promise<void>; hurry: AbortController } {
    const hurry = new AbortController();
    const check = this.#check(message, place, hurry.signal).finally(() => this.#inFlight.delete(place));
    const begun = { check, hurry };
    this.#inFlight.set(place, begun);
    return begun;
  }

  async #check(message: Message, path: string, hurry: AbortSignal): Promise<void> {
    const { mediaGuard } = this.app.program;
    await mediaGuard.ensure({ network: false });
    // The model may be replaced while it judges, and the lock may close and open.
    for (let pack = mediaGuard.pack; pack; pack = mediaGuard.pack) {
      const { version } = pack;
      if (!this.app.storeBoot.isOpen || this.#verdicts.get(path)?.version === version) return;
      const closings = this.#closings;
      const score = await this.#judge(message, path, pack, hurry).catch((error) => {
        this.app.log("safety", "media_check_failed", { err: errorText(error) });
        return undefined;
      });
      if (closings !== this.#closings) continue;
      const [oldest] = this.#verdicts.keys();
      if (oldest && this.#verdicts.size >= mostInMemory) this.#verdicts.delete(oldest);
      this.#verdicts.set(path, { version, score });
      this.app.changed(message);
    }
    this.#skipped(message, "model_not_ready");
  }

  async #judge(
    message: Message,
    path: string,
    { blur, version }: { blur: number; version: number },
    hurry: AbortSignal,
  ): Promise<number | undefined> {
    const { clock, log } = this.app;
    const closings = this.#closings;
    const key = toBase64(hkdf(utf8(message.mediaKey ?? ""), "velmura/media-verdict/v1"));
    const stored = await this.#storedScore(path, key, version);
    if (stored !== undefined) return stored;
    const began = clock.now();
    const scan = () => this.#scoreMessageMedia(message, path, blur);
    const score = await this.#scans.run(() => (hurry.aborted ? this.#inSight.run(scan) : scan()), hurry);
    // The lock takes a video's frames away, and its poster alone must not clear it for good.
    if (closings !== this.#closings) return undefined;
    log("safety", "media_checked", {
      kind: message.mediaKind,
      ok: score !== undefined,
      ms: clock.now() - began,
    });
    if (score !== undefined && path === message.mediaPath)
      await this.app.aside("verdict_unsaved", this.#store(path, key, { version, score }));
    return score;
  }

  async #scoreMessageMedia(message: Message, path: string, blur: number): Promise<number | undefined> {
    const { media, program } = this.app;
    const { mediaGuard } = program;
    if (message.mediaKind === "image") return mediaGuard.scoreBytes(await media.files.mediaBytes(message));
    const ofPoster = await mediaGuard.scoreBytes(await media.posters.posterOf(message));
    if ((ofPoster ?? 0) >= blur || path !== message.mediaPath) return ofPoster;
    // By the file, since the message's size is only what its sender says. With the file gone, a stream would fetch a
    // deleted video from the relay.
    const file = await program.platform.files.stat(path);
    const address = file && file.size <= largestScanned && (await media.stream.mediaPlayable(message));
    if (!address) return ofPoster;
    const ofFrames = await mediaGuard.score(address);
    await media.stream.releasePlayable(address);
    return ofFrames === undefined ? ofPoster : Math.max(ofFrames, ofPoster ?? 0);
  }

  async #storedScore(path: string, key: string, version: number): Promise<number | undefined> {
    const { storage } = this.app;
    const place = verdictPathFor(path);
    const plain = (await storage.hasSealed(place)) && (await storage.readSealed(place, key));
    const { s, v } = (plain && readJsonObject(fromUtf8(plain))) || {};
    return asInteger(v) === version && typeof s === "number" ? s : undefined;
  }

  async #store(path: string, key: string, { score, version }: Verdict): Promise<void> {
    const { program, storage } = this.app;
    const plain = utf8(JSON.stringify({ v: version, s: score }));
    const { blob } = await program.platform.seals.seal(plain, key);
    await storage.writeSealed(verdictPathFor(path), blob);
    // The message may have been deleted meanwhile. The verdict goes with its file.
    if (!(await storage.hasSealed(path))) await storage.deleteSealed(path);
  }

  #skipped({ id, mediaKind }: Message, why: string): void {
    if (this.#skipsLogged.size > 2000) this.#skipsLogged.clear();
    if (this.#skipsLogged.has(`${id}|${why}`)) return;
    this.#skipsLogged.add(`${id}|${why}`);
    this.app.log("safety", "media_check_skip", { why, kind: mediaKind });
  }
}

function isChecked(message: Message): boolean {
  const { deleted, mediaKind } = message;
  return isFromOthers(message) && !deleted && (mediaKind === "image" || mediaKind === "video");
}
