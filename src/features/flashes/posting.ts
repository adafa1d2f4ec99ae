import { Family } from "#core/family.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { unmarked } from "#features/media/sending/unmarked.ts";
import { logError } from "#platform/log-error.ts";
import { untagged } from "#records/media/untagged-media.ts";
import { whyFailed } from "#ui/attempt.ts";
import { bodyOfStory, newStory, type StoryItem, storyLasts } from "./story-item.ts";

export const notPosted = "Could not post that Vazad";
const reachedNobody = "That Vazad has reached nobody. Post it again when you are online.";

/** Milliseconds. */
const reconnectingLasts = 10_000;

/** How many contacts are served at a time. */
const atOnce = 16;

const mediaKinds = {
  image: { type: "image/jpeg", label: undefined },
  audio: { type: "audio/mp4", label: "This audio" },
  video: { type: "video/mp4", label: "This video" },
};

type Content = Pick<StoryItem, "kind" | "body" | "blobId" | "blobKey" | "contentType">;

/** Posts the user's Flashes. Each operation gives the reason for the user if it fails. */
export class Posting extends Family {
  /** The posts that are under way, by their ids. */
  readonly #running = new Map<string, Promise<string | undefined>>();
  #held = 0;
  #unkept = "";
  /** How many times the history was closed. A try that fails because of that doesn't count. */
  #closings = 0;

  /** Something would be lost if the window were closed now: it is being read or uploaded, or waits for its turn. */
  get isBusy(): boolean {
    return this.#held > 0;
  }

  /** For something that is to be posted and isn't on the disk yet, until the function that it gives is called once. */
  hold(): () => void {
    this.#held++;
    this.app.changed();
    return () => {
      this.#held--;
      this.app.changed();
    };
  }

  /** Settles once nothing would be lost any more. Behind the lock that would take until the user is back. */
  async finished(): Promise<void> {
    await this.app.until(() => !this.isBusy || !this.app.storeBoot.isOpen);
  }

  /** Goes on with what the last run left undone. What the lock has cut off still runs, and waits for its end. */
  override storeOpened(): void {
    for (const id of this.app.rows.storyPostings.all.keys())
      if (!this.#running.has(id)) this.app.aside("story_post_fail", this.#goOn(id));
  }

  override storeClosed(): void {
    this.#closings++;
    this.#unkept = "";
  }

  /** The words of a Vazad that couldn't be kept, once: whoever makes a new one needn't write them again. */
  takeUnkept(): string {
    const words = this.#unkept;
    this.#unkept = "";
    return words;
  }

  async postTextStory(text: string): Promise<string | undefined> {
    const body = text.trim();
    return body ? this.#post({ kind: "text", body }) : undefined;
  }

  postImageStory(bytes: Uint8Array): Promise<string | undefined> {
    return this.#postMedia("image", bytes);
  }

  postAudioStory(bytes: Uint8Array): Promise<string | undefined> {
    return this.#postMedia("audio", bytes);
  }

  postVideoStory(bytes: Uint8Array): Promise<string | undefined> {
    return this.#postMedia("video", bytes);
  }

  /** Settles when this Flash is being sent to nobody any more. */
  async whenOut(id: string): Promise<void> {
    await this.#running.get(id);
  }

  async #postMedia(kind: keyof typeof mediaKinds, bytes: Uint8Array): Promise<string | undefined> {
    const release = this.hold();
    try {
      const uploaded = await this.#upload(kind, bytes);
      if (typeof uploaded === "string") return uploaded;
      // The lock may have closed meanwhile, and behind it there are no contacts.
      await this.whenOpen();
      return this.#post(uploaded);
    } finally {
      release();
    }
  }

  /** Nothing is posted or told behind the lock. After it, the connection needs a moment to come back. */
  async whenOpen(): Promise<void> {
    const { clock, connection, ended, storeBoot } = this.app;
    if (storeBoot.isOpen) return;
    await storeBoot.whenOpen();
    const joining = () => this.app.until(() => ended.aborted || connection.channelJoined);
    await clock.within(reconnectingLasts, joining).catch(() => {});
  }

  async #upload(kind: keyof typeof mediaKinds, bytes: Uint8Array): Promise<Content | string> {
    const { media, program, relay, secureStore } = this.app;
    const { label, type: contentType } = mediaKinds[kind];
    if (!(await secureStore.token.read())) return notPosted;
    if (label && bytes.length > media.limits.mediaMaxBytes)
      return media.limits.refusalOf(bytes.length, label);
    try {
      const { platform } = program;
      const plain = kind === "image" ? await unmarked(platform, bytes) : untagged(bytes);
      const { blob, keyB64: blobKey } = await platform.seals.seal(plain);
      const blobId = await relay.uploadBlob(contentType, blob, { weeks: 1 });
      return { kind, blobId, blobKey, contentType };
    } catch (error) {
      logError(this.app.log, "story_post_fail", error, { kind });
      return notPosted;
    }
  }

  #post(content: Content): Promise<string | undefined> {
    const ts = this.app.connection.sharedNow;
    const id = randomLetters("0123456789abcdef", 16);
    const item = newStory({ id, author: "", mine: true, ...content, ts, expires: ts + storyLasts });
    // At once: behind the lock it would be nobody's turn, as if there were no contacts.
    return this.#run(id, this.#begin(item, this.#audience()));
  }

  #run(id: string, posting: Promise<string | undefined>): Promise<string | undefined> {
    this.#running.set(id, posting);
    return posting.finally(() => this.#running.delete(id));
  }

  async #begin(item: StoryItem, left: readonly string[]): Promise<string | undefined> {
    const { flashes, identity, log, rows, storeBoot } = this.app;
    const { id, kind } = item;
    const release = this.hold();
    try {
      // On the disk before the Vazad, which would else be listed and go to nobody after a kill in between.
      if (left.length > 0) rows.storyPostings.set(id, { left, to: 0 });
      await rows.saved();
      await storeBoot.whileOpen(() => flashes.list.insert(item));
    } catch (error) {
      if (rows.isOpen) rows.storyPostings.delete(id);
      logError(log, "story_post_fail", error, { kind });
      if (kind === "text") this.#unkept = item.body ?? "";
      return whyFailed(error, notPosted);
    } finally {
      release();
    }
    // After a lock, `#finish` waits for the connection first.
    if (this.app.identity === identity) await this.#sendToThoseLeft(item);
    return this.#finish(id);
  }

  /** Goes on with a post after a start. Nobody waits for its outcome any more, so the user is told here. */
  async #goOn(id: string): Promise<void> {
    const problem = await this.#run(id, this.#finish(id));
    if (!problem) return;
    await this.app.storeBoot.whenOpen();
    this.app.snacks.showVelmuraSnack(problem, { kind: "error" });
  }

  /** Sends a Flash to those who haven't got it yet, once there is a connection. It is over with the last of them, or with the Vazad. */
  async #finish(id: string): Promise<string | undefined> {
    const { connection, ended, flashes, log, rows } = this.app;
    const { list } = flashes;
    const canGoOn = () => list.isRead && (connection.channelJoined || !list.liveById(id));
    while (rows.storyPostings.get(id)?.left.length) {
      await this.app.until(() => ended.aborted || canGoOn());
      if (ended.aborted) break;
      const item = list.liveById(id);
      if (item) await this.#sendToThoseLeft(item);
      else if (list.isRead) break;
    }
    // Then the next start goes on.
    if (ended.aborted) return undefined;
    const posting = rows.storyPostings.get(id);
    rows.storyPostings.delete(id);
    log("story", "posted", { kind: list.byId(id)?.kind, to: posting?.to ?? 0 });
    const isTakenDown = list.isRead && !list.liveById(id);
    return posting?.to === 0 && !isTakenDown ? reachedNobody : undefined;
  }

  /** One try for each. Whom the lock, the end or a broken connection has cut off is still left afterwards. */
  async #sendToThoseLeft(item: StoryItem): Promise<void> {
    const { connection, ended, flashes, identity, outgoing, rows } = this.app;
    const { expires, id } = item;
    const closings = this.#closings;
    // The lock takes the connection and the keys before it closes the history.
    const isCutOff = () =>
      ended.aborted || !identity || this.app.identity !== identity || this.#closings !== closings;
    // Once somebody has it, the others wait for the next connection. Before that, the user is told that it has reached nobody.
    const isHalfway = () => !connection.channelJoined && (rows.storyPostings.get(id)?.to ?? 0) > 0;
    // The user may take it down, or hide from somebody, while it is on its way.
    const isWantedFor = (peer: string) =>
      flashes.list.liveById(id) !== undefined && flashes.audience.flashAudienceAllows(peer);
    const body = bodyOfStory(item);
    const waiting = (rows.storyPostings.get(id)?.left ?? []).values();
    const serve = async () => {
      for (const peer of waiting) {
        const isWanted = () => isWantedFor(peer);
        if (isWanted()) flashes.retracting.noteReader(peer, expires);
        const isTaken = isWanted() && (await outgoing.sealFanOut(peer, body, { isWanted }));
        if (!isTaken && (isCutOff() || isHalfway())) return;
        this.#strike(id, peer, isTaken);
      }
    };
    await Promise.all(Array.from({ length: atOnce }, serve));
  }

  /** Takes an account off the list of those who are still to get the Flash. */
  #strike(id: string, account: string, isTaken = false): void {
    const { rows } = this.app;
    const posting = rows.storyPostings.get(id);
    if (!posting || !rows.isOpen) return;
    const left = posting.left.filter((one) => one !== account);
    rows.storyPostings.set(id, { left, to: posting.to + (isTaken ? 1 : 0) });
  }

  #audience(): string[] {
    const { conversations, flashes, gate } = this.app;
    return conversations.all.flatMap(({ contact: { accountId } }) =>
      accountId && gate.admits(accountId) && flashes.audience.flashAudienceAllows(accountId) ? accountId : [],
    );
  }
}
