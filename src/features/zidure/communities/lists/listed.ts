/*
 * Picks the findable communities out of public echoes, and compares communities by size for
 * sorting.
 */
import { orNone } from "#core/or-none.ts";
import { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import type { PublicEcho } from "#records/zidure/public-echo.ts";

/** The communities among these echoes that anybody may find, each once. */
export function listedCommunities(echoes: readonly PublicEcho[]): CommunityInfo[] {
  const found = new Map<string, CommunityInfo>();
  for (const { community, id } of echoes) {
    // The first usable entry of an id wins.
    const info = community && !found.has(id) ? orNone(() => CommunityInfo.fromJson(community)) : undefined;
    if (info && !CommunityInfo.isHidden(info)) found.set(id, info);
  }
  return [...found.values()];
}

/**
 * For 30 and 50 members this gives 20, so the larger one comes first.
 */
export function byMembers(one: CommunityInfo, other: CommunityInfo): number {
  return other.members - one.members;
}
