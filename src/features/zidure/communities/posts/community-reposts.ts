/*
 * Reposting makes a public post with no text of its own that refers to the community's post, and
 * taking it back removes that public post. The two methods find each other's work through the
 * user's own repost of the same post id. Both adjust the shown count by hand, and only after the
 * service has accepted.
 */
import { Family } from "#core/family.ts";
import { change } from "#records/zidure/communities/changing-record.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";
import { isMoving } from "../../service/refusal-texts.ts";

/** Puts posts of open communities on the timeline of the user's @handle. Operations give what went wrong, if anything did. */
export class CommunityReposts extends Family {
  async resoundCommunity({ id, info }: Membership, post: CommunityPost): Promise<string | undefined> {
    const { access, posting, profile, reposts } = this.app.zidure;
    const { myVoice, voiceMove } = profile;
    if (access.publicGate) return access.publicGate;
    if (!myVoice)
      return voiceMove ? isMoving : "Create your profile first: a repost appears on its timeline.";
    if (CommunityInfo.isHidden(info)) return "A private community's posts stay in it.";
    if (post.parent || post.removed) return "That post is no longer available.";
    // Without this, a second tap would publish another repost and count it too.
    if (reposts.myResoundOf(post.id)) return "You have already reposted this.";
    const ref = { kind: "resound", echo: id, id: post.id } as const;
    const refusal = await posting.postPublic(myVoice.id, "", { ref });
    if (!refusal) {
      change(post, { resounds: post.resounds + 1 });
      this.app.log("echo", "resound", { community: true });
    }
    // Also after a refusal, when the count has stayed as it was.
    this.app.changed();
    return refusal;
  }

  async takeBackCommunityResound(post: CommunityPost): Promise<string | undefined> {
    const { moderation, profile, reposts } = this.app.zidure;
    const mine = reposts.myResoundOf(post.id);
    // Nothing to take back counts as success.
    if (!mine || !profile.myVoice) return undefined;
    // The target is the user's repost, not the community's post, which stays.
    const refusal = await moderation.moderatePublic(profile.myVoice.id, "remove", { target: mine.id });
    if (refusal) return refusal;
    mine.removed = true;
    // A count that is already 0 stays 0 instead of becoming -1.
    change(post, { resounds: Math.max(0, post.resounds - 1) });
    this.app.changed();
    return undefined;
  }
}
