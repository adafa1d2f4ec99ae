import { Family } from "#core/family.ts";
import { EchoPublicCrypto } from "#crypto/zidure/public-statements.ts";
import type { EchoPost, WaveCard } from "#records/zidure/public-post.ts";
import { isMoving, noAnswer, notAvailable, notOnline, refusalText } from "../service/refusal-texts.ts";
import { carriedBy } from "./carried.ts";

/** What can be done to an echo and to those who post there. */
export type Moderating =
  | "remove"
  | "mute"
  | "unmute"
  | "appoint"
  | "dismiss"
  | "close"
  | "reopen"
  | "review"
  | "approve"
  | "reject"
  | "topics";

const decided = "Somebody else has decided on this post already.";

/** Who waits for a moderator: nobody, new voices, or everybody. */
export type ReviewMode = "open" | "new_voices" | "all";

/** Operations give what went wrong, if anything did. */
export class Moderation extends Family {
  readonly #removed = this.untilLock(new Set<string>());

  /** Whether the user has just removed it, or what it reposts. Lists that were fetched before still have it. */
  hasRemoved(card: WaveCard): boolean {
    return [card, carriedBy(card)].some(({ echo, post }) => this.#removed.has(`${echo.id}/${post.id}`));
  }

  /** The target is a post, the key of somebody who posts, or a setting. */
  moderatePublic(
    echo: string,
    op: Moderating,
    { target }: { target?: string } = {},
  ): Promise<string | undefined> {
    const forbidden = "Only the Conductor or a moderator can do that.";
    return this.#apply(echo, op, target, { voice: false, forbidden });
  }

  async removeOwnPublic(echo: string, { id, pn }: EchoPost): Promise<string | undefined> {
    const { keys, profile } = this.app.zidure;
    if (profile.isMovingKey(pn)) return isMoving;
    const isVoices = keys.isMyVoiceKey(pn) && echo !== profile.myVoiceId;
    if (!isVoices) return this.moderatePublic(echo, "remove", { target: id });
    const forbidden = "Only its author or a moderator can do that.";
    return this.#apply(echo, "remove", id, { voice: true, forbidden, own: true });
  }

  async reviewPublic(echo: string, post: string, approve: boolean): Promise<string | undefined> {
    const refusal = await this.moderatePublic(echo, approve ? "approve" : "reject", { target: post });
    // The post doesn't wait any more when another moderator was quicker, or its author has taken it back.
    if (!refusal || refusal === decided || refusal === notAvailable)
      this.app.zidure.pending.decided(echo, post);
    return refusal;
  }

  setReviewMode(echo: string, mode: ReviewMode): Promise<string | undefined> {
    return this.moderatePublic(echo, "review", { target: mode });
  }

  async #apply(
    echo: string,
    op: Moderating,
    target: string | undefined,
    { forbidden, own, voice }: { voice: boolean; forbidden: string; own?: true },
  ): Promise<string | undefined> {
    const key = this.app.zidure.as(echo, { voice });
    if (!key) return notOnline;
    const sig = EchoPublicCrypto.sign(key.pair, EchoPublicCrypto.modMessage(echo, op, target));
    try {
      await key.api.moderate(echo, { op, ...(target !== undefined && { target }), by: key.pub, sig });
    } catch (error) {
      const refusals = { forbidden, decided, no_post: notAvailable };
      const refusal = refusalText(this.app, error, refusals, (code) => `Could not apply (${code}).`);
      // The relay may have done it all the same, and then the screen is to say so.
      if (refusal === noAnswer)
        this.app.aside("zidure_mod_fail", this.app.zidure.posts.loadPublicPosts(echo));
      // An earlier try whose answer was lost may have removed it.
      if (op !== "remove" || refusal !== notAvailable) return refusal;
    }
    if (op === "remove") this.#removed.add(`${echo}/${target}`);
    this.app.log("echo", `mod_${op}`, own ? { own } : {});
    await this.app.zidure.posts.loadPublicPosts(echo);
    return undefined;
  }
}
