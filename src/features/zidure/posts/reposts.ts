import { Family } from "#core/family.ts";
import { EchoPost, type WaveCard } from "#records/zidure/public-post.ts";
import { isMoving } from "../service/refusal-texts.ts";
import { carriedBy, resoundTargetOf } from "./carried.ts";
import { alreadyReposted } from "./posting.ts";

/** Puts posts of others on the timeline of the user's @handle. A repost is a post of its own, without words. */
export class Reposts extends Family {
  /** The user's repost of a post, where it is known. */
  myResoundOf(post: string): EchoPost | undefined {
    const { keys, posts, profile } = this.app.zidure;
    const { myVoice } = profile;
    const isMine = (one: EchoPost) =>
      !one.removed && EchoPost.isResound(one) && one.ref?.id === post && keys.isMyVoiceKey(one.pn);
    return myVoice && posts.of(myVoice.id).find(isMine);
  }

  /** Gives what went wrong, if anything did. */
  async resoundPublic(card: WaveCard): Promise<string | undefined> {
    const { access, posting, posts, profile } = this.app.zidure;
    const { myVoice, voiceMove } = profile;
    if (access.publicGate) return access.publicGate;
    if (!myVoice)
      return voiceMove ? isMoving : "Create your profile first: a repost appears on its timeline.";
    const { echo, post } = carriedBy(card);
    if (EchoPost.isResound(post)) return "That post is no longer available.";
    if (this.myResoundOf(post.id)) return alreadyReposted;
    const shown = post.resounds;
    const ref = { kind: "resound", echo: echo.id, id: post.id } as const;
    const refusal = await posting.postPublic(myVoice.id, "", { ref });
    if (!refusal) {
      // This post may be one of those whose count has changed already.
      if (post.resounds === shown) post.resounds++;
      this.app.log("echo", "resound");
    }
    // That was on another device. Once it is known here, it can be taken back here as well.
    if (refusal === alreadyReposted) await posts.loadPublicPosts(myVoice.id);
    this.app.changed();
    return refusal;
  }

  /** Gives what went wrong, if anything did. */
  async takeBackResound(card: WaveCard): Promise<string | undefined> {
    const { moderation, profile } = this.app.zidure;
    const { post } = carriedBy(card);
    const mine = this.myResoundOf(resoundTargetOf(post));
    if (!mine || !profile.myVoice) return undefined;
    // Posts that are fetched anew meanwhile come with the right count.
    const copies = new Set([post, ...this.#copiesOf(post.id)]);
    const refusal = await moderation.moderatePublic(profile.myVoice.id, "remove", { target: mine.id });
    if (refusal) return refusal;
    mine.removed = true;
    for (const one of copies) one.resounds = Math.max(0, one.resounds - 1);
    this.app.changed();
    return undefined;
  }

  /** The post was reposted once more: every copy of it says so. */
  bumpResounds(post: string): void {
    for (const one of this.#copiesOf(post)) one.resounds++;
  }

  #copiesOf(post: string): EchoPost[] {
    return [...this.app.zidure.posts.publicPosts.values()].flatMap((posts) =>
      posts.filter(({ id }) => id === post),
    );
  }
}
