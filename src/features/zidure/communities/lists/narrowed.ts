import { searchable } from "#core/searchable.ts";
import type { Membership } from "#records/zidure/communities/membership.ts";

/** The communities with these words in their names and one of these topics, by their titles. A community without topics has them all. */
export function narrowed(
  memberships: readonly Membership[],
  query: string,
  topics: readonly string[],
): Membership[] {
  const words = searchable(query.trim()).replace(/^:+/, "");
  const fits = ({ info }: Membership) =>
    searchable(`${info.title}\n${info.handle}`).includes(words) &&
    (topics.length === 0 || info.topics.length === 0 || info.topics.some((one) => topics.includes(one)));
  const name = ({ info }: Membership) => info.title.toLowerCase();
  return memberships.filter(fits).sort((one, other) => (name(one) < name(other) ? -1 : 1));
}
