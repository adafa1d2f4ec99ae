import type { AppState } from "#core/hall.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { Membership } from "#records/zidure/communities/membership.ts";
import type { VoiceRef } from "#records/zidure/public-post.ts";
import { v4TagOf } from "../../avatars/marks.ts";

/** Who looks at a post of a community, which decides what they may do with it. */
export interface PostView {
  readonly isMember: boolean;
  readonly isMine: boolean;
  readonly isStaff: boolean;
  /** Anybody may read it, and do more with it than its members can in private. */
  readonly isPublic: boolean;
}

export function viewOf({ zidure }: AppState, membership: Membership, post: CommunityPost): PostView {
  const isMember = Membership.reads(membership);
  const { info } = membership;
  return {
    isMember,
    isMine: isMember && zidure.communities.marks.isMine(membership.id, post.pn),
    isStaff: Membership.isStaff(membership),
    isPublic: !CommunityInfo.isHidden(info) && !info.adult && !post.parent && post.text !== undefined,
  };
}

/** "@ana", or the four letters of their mark. */
export function authorOf({ asHandle, pn }: CommunityPost): string {
  return asHandle ? `@${asHandle}` : v4TagOf(pn).slice(0, 4);
}

/** The key by which a post is known as seen, disliked or filed. */
export function seenKeyOf({ community, id }: CommunityPost): string {
  return `${community}/${id}`;
}

/** As it is kept in a collection. */
export function filedCardOf({ handle }: CommunityInfo, { community, text = "", title = "" }: CommunityPost) {
  return { community, name: handle, title, text };
}

/** The @handle as which it was posted. */
export function voiceOf({ asHandle, asProfile }: CommunityPost): VoiceRef | undefined {
  if (!asHandle || !asProfile) return undefined;
  return { id: asProfile, handle: asHandle, title: "", pav: undefined, avatar: undefined };
}
