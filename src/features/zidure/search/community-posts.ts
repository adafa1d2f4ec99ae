/*
 * Searches community posts in memory and ranks them. A post must hold every word in its title or
 * text; how well it fits decides its rank, and likes, reverbs and age only order posts of equal
 * fit.
 */
import { hour } from "#core/durations.ts";
import type { CommunityPost } from "#records/zidure/communities/community-post.ts";
import { v4SearchWords } from "./name-match.ts";

const oldest = 1440;
const mostFreshness = 999;

/** The posts with all of these words, the best first, and among equals the newer. Replies are left out. */
export function v4RankMatches(posts: readonly CommunityPost[], query: string, now: number): CommunityPost[] {
  const words = v4SearchWords(query).toLowerCase().split(/\s+/).filter(Boolean);
  const phrase = words.join(" ");
  if (phrase === "") return [];
  const found = new Map<string, { post: CommunityPost; score: number }>();
  for (const post of posts) {
    const name = `${post.community}/${post.id}`;
    if (post.text === undefined || post.removed || post.parent || found.has(name)) continue;
    const title = (post.title ?? "").toLowerCase();
    const body = post.text.toLowerCase();
    const all = `${title}\n${body}`;
    if (!words.every((word) => all.includes(word))) continue;
    const places = words.map((word) => (title.includes(word) ? 2 : 0) + (body.includes(word) ? 1 : 0));
    // A word counts 2 in the title and 1 in the text, and the whole phrase adds 3.
    const fit = places.reduce((sum, one) => sum + one, all.includes(phrase) ? 3 : 0);
    const age = Math.min(Math.max((now - post.created) / hour, 0), oldest);
    // The cap stays below 1000, the worth of one point of fit, so even the most liked post can't
    // pass one that fits better.
    const freshness = Math.min((post.amp + 2 * post.reverbs + 1) / (1 + age / 48), mostFreshness);
    found.set(name, { post, score: 1000 * fit + freshness });
  }
  return [...found.values()]
    .sort((one, other) => other.score - one.score || other.post.created - one.post.created)
    .map(({ post }) => post);
}
