import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { EchoPost } from "#records/zidure/public-post.ts";
import { notOnline, refusalText } from "../service/refusal-texts.ts";
import { Keeper } from "../state/kept-document.ts";
import { entriesOf, mapOf } from "../state/kept-forms.ts";

const noModerator = "Only the Conductor or a moderator can see the queue.";

const postsByEcho = mapOf<EchoPost[]>(
  (stored) => entriesOf(stored, EchoPost.fromJson),
  (posts) => posts.map(EchoPost.toJson),
);

/** Posts that wait for a moderator: the user's own, and those that the user is to decide on. */
export class PendingPosts extends Keeper {
  readonly #queues = this.untilLock(new Map<string, EchoPost[]>());
  readonly #mine = this.document.keep("pending", postsByEcho);

  get pendingPublic(): ReadonlyMap<string, readonly EchoPost[]> {
    return this.#mine.value;
  }

  /** What the user is to decide on, as it was last fetched. */
  get reviewQueue(): ReadonlyMap<string, readonly EchoPost[]> {
    return this.#queues;
  }

  add(echo: string, post: EchoPost): void {
    this.#mine.value.set(echo, [...(this.#mine.value.get(echo) ?? []), post]);
    this.document.save();
    this.app.log("echo", "public_pending");
  }

  /** A moderator's decision on a post of the queue has been taken. */
  decided(echo: string, post: string): void {
    const queue = this.#queues.get(echo) ?? [];
    this.#queues.set(
      echo,
      queue.filter(({ id }) => id !== post),
    );
    this.app.changed();
  }

  /** Shows the user's waiting posts with the others, which come without them, and asks what has become of each. */
  async syncMyPending(echo: string): Promise<void> {
    const { posts } = this.app.zidure;
    const asked = this.#mine.value.get(echo) ?? [];
    if (posts.publicPosts.has(echo))
      for (const post of asked) if (!posts.find(echo, post.id)) posts.add(echo, post);
    const done = new Set<string>();
    for (const post of asked) if (await this.#isDecided(echo, post)) done.add(post.id);
    if (done.size === 0) return;
    // Another post may have been sent meanwhile.
    const left = (this.#mine.value.get(echo) ?? []).filter(({ id }) => !done.has(id));
    if (left.length > 0) this.#mine.value.set(echo, left);
    else this.#mine.value.delete(echo);
    posts.decided(echo, done);
    this.document.save();
  }

  async #isDecided(echo: string, post: EchoPost): Promise<boolean> {
    const { log, zidure } = this.app;
    // Only its author asks for it.
    const author = zidure.as(echo, { voice: post.voice !== undefined });
    if (!author) return false;
    try {
      const status = await author.ask((api, token) => api.postStatus(echo, post.id, token));
      if (status === "pending") return false;
      if (status === "live") log("echo", "pending_approved");
      // What is "removed" had been let in, and it may be its author who has deleted it since.
      if (status === "rejected") {
        this.#keepWords(echo, post);
        this.#tellRejected(echo, post);
        log("echo", "pending_rejected");
      }
      return true;
    } catch {
      return false;
    }
  }

  /**
   * Keeps the words of a post that wasn't let in, since they are nowhere else. They go back into the field in which they were written, and so
   * never out under another name: whoever has read them would know whose mark it was.
   */
  #keepWords(echo: string, { body, parent, title, voice }: EchoPost): void {
    const { front, posts } = this.app.zidure;
    const root = parent && posts.threadRootOf(echo, parent);
    const target = parent ? posts.find(echo, parent) : undefined;
    const thread = target && EchoPost.isFlash(target) ? `vazad/${parent}` : `reply/${root}`;
    const answered = parent === root ? undefined : target;
    front.unposted.refused(parent ? thread : echo, {
      words: title ? `${title}\n\n${body}` : body,
      title,
      // The key won't tell: an @handle has another one after a move to new words.
      asVoice: voice !== undefined,
      answers: answered && { id: answered.id, tag: EchoPost.tag(answered), voice: answered.voice },
    });
  }

  #tellRejected(id: string, { parent }: EchoPost): void {
    const echo = this.app.zidure.follows.attuned.get(id);
    if (!echo) return;
    const line = parent
      ? "Your reply was not approved by the Conductor"
      : "Your post was not approved by the Conductor";
    this.app.notices.notifyEcho(id, PublicEcho.display(echo), this.app.program.lang.tx(line));
  }

  /** Fetches what waits for the user's decision. Gives what went wrong, if anything did. */
  async loadPendingPublic(id: string): Promise<string | undefined> {
    const { activity, follows } = this.app.zidure;
    const echo = follows.attuned.get(id);
    const mark = this.app.zidure.as(id, { voice: false });
    if (!echo || !mark) return notOnline;
    if (!activity.isModOf(echo)) return noModerator;
    const day = EchoPublicCrypto.utcDay(this.app.connection.toldByRelay);
    const sig = EchoPublicCrypto.sign(mark.pair, EchoPublicCrypto.pendingMessage(id, day));
    try {
      this.#queues.set(id, await mark.api.pending(id, { by: mark.pub, day, sig }));
      this.app.changed();
      return undefined;
    } catch (error) {
      return refusalText(
        this.app,
        error,
        { forbidden: noModerator },
        (code) => `Could not load the queue (${code}).`,
      );
    }
  }
}
