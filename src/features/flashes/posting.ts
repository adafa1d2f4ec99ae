import { Family } from "#core/family.ts";
import { sealMedia } from "#crypto/media/media.ts";
import { randomLetters } from "#crypto/primitives/primitives.ts";
import { bodyBytes } from "#features/messaging/sending/wire-body.ts";
import { logError } from "#platform/log-error.ts";
import type { Json } from "#records/message.ts";
import { newStory, type StoryItem, storyLasts } from "./story-item.ts";
import { untagged } from "./untagged-media.ts";

export const notPosted = "Could not post that Vazad";
const reachedNobody = "That Vazad has reached nobody. Post it again when you are online.";

/** How many contacts are served at a time. */
const atOnce = 16;

const mediaKinds = {
  image: { type: "image/jpeg", label: undefined },
  audio: { type: "audio/mp4", label: "This audio" },
  video: { type: "video/mp4", label: "This video" },
};

/** Posts the user's Flashes. Each operation gives the reason for the user if it fails. */
export class Posting extends Family {
  /** Those that are still on their way to somebody. */
  readonly #running = new Map<string, Promise<unknown>>();

  async postTextStory(text: string): Promise<string | undefined> {
    const words = text.trim();
    return words ? this.#post({ kind: "text", text: words }) : undefined;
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

  /** When this one has gone to all who get it. */
  async whenOut(id: string): Promise<void> {
    await this.#running.get(id);
  }

  async #postMedia(kind: keyof typeof mediaKinds, bytes: Uint8Array): Promise<string | undefined> {
    const { media, relay, secureStore } = this.app;
    const { label, type } = mediaKinds[kind];
    if (!(await secureStore.token.read())) return notPosted;
    if (label && bytes.length > media.limits.mediaMaxBytes)
      return media.limits.refusalOf(bytes.length, label);
    try {
      const { blob, keyB64: key } = await sealMedia(untagged(bytes));
      const blobId = await relay.uploadBlob(type, blob);
      return await this.#post({ kind, blobId, key, ct: type });
    } catch (error) {
      logError(this.app.log, "story_post_fail", error, { kind });
      return notPosted;
    }
  }

  async #post(fields: { kind: string; text?: string; blobId?: string; key?: string; ct?: string }) {
    const { clock, flashes, storeBoot } = this.app;
    // At once: behind the lock it would be nobody's turn, as if there were no contacts.
    const due = this.#audience();
    const ts = clock.now();
    const [id, expires] = [randomLetters("0123456789abcdef", 16), ts + storyLasts];
    const { blobId, ct: contentType, key: blobKey, kind, text: body } = fields;
    const item = { id, author: "", mine: true, kind, body, blobId, blobKey, contentType, ts, expires };
    try {
      await flashes.list.insert(newStory(item));
    } catch (error) {
      logError(this.app.log, "story_post_fail", error, { kind });
      return notPosted;
    }
    const sending = this.#sendToAll(due, item, { story: { ...fields, id, ts, exp: expires } });
    this.#running.set(id, sending);
    const to = await sending.finally(() => this.#running.delete(id));
    this.app.log("story", "posted", { kind, to });
    const isTakenDown = storeBoot.isOpen && !flashes.list.liveById(id);
    return due.length > 0 && to === 0 && !isTakenDown ? reachedNobody : undefined;
  }

  /** Gives how many times the relay has taken it. It ends when the Vazad is taken down. */
  async #sendToAll(
    due: readonly string[],
    { expires, id }: Pick<StoryItem, "expires" | "id">,
    body: Json,
  ): Promise<number> {
    const { flashes, outgoing } = this.app;
    // The user may take it down, or hide from somebody, while it is on its way.
    const isWantedFor = (peer: string) =>
      flashes.list.liveById(id) !== undefined && flashes.audience.flashAudienceAllows(peer);
    const bytes = bodyBytes(body);
    const waiting = due.values();
    let to = 0;
    const serve = async () => {
      for (const peer of waiting) {
        const isWanted = () => isWantedFor(peer);
        if (!isWanted()) continue;
        flashes.retracting.noteReader(peer, expires);
        if (await outgoing.sealFanOut(peer, bytes, { isWanted })) to++;
      }
    };
    await Promise.all(Array.from({ length: atOnce }, serve));
    return to;
  }

  #audience(): string[] {
    const { conversations, flashes, gate } = this.app;
    return conversations.all.flatMap(({ contact: { accountId } }) =>
      accountId && gate.admits(accountId) && flashes.audience.flashAudienceAllows(accountId) ? accountId : [],
    );
  }
}
