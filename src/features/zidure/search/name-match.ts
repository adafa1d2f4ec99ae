import { searchable } from "#core/searchable.ts";
import type { CommunityInfo } from "#records/zidure/communities/community-info.ts";
import { PublicEcho } from "#records/zidure/public-echo.ts";
import { byMembers } from "../communities/lists/listed.ts";

/** What is looked for, without the signs that stand before handles. */
export function v4SearchWords(query: string): string {
  return query.trim().replace(/^:+/, "").replace(/^@/, "").trim();
}

/** How well any of the names fits: 4 is the same, 3 begins so, 2 has a word that does, 1 has it somewhere, and 0 hasn't. */
export function v4NameMatch(query: string, names: readonly string[]): number {
  const wanted = searchable(v4SearchWords(query));
  if (wanted === "") return 0;
  const joined = withoutSpaces(wanted);
  return Math.max(
    0,
    ...names.map((written) => {
      const name = searchable(written).trim();
      const whole = withoutSpaces(name);
      if (name === "") return 0;
      if (name === wanted || whole === joined) return 4;
      if (name.startsWith(wanted) || whole.startsWith(joined)) return 3;
      if (beginsWord(name, wanted)) return 2;
      return name.includes(wanted) || whole.includes(joined) ? 1 : 0;
    }),
  );
}

/** The @handles that fit, the best first, and among equals those with the most reach. */
export function peopleFor(
  query: string,
  echoes: readonly PublicEcho[],
  own: string | undefined,
): PublicEcho[] {
  const voices = new Map<string, PublicEcho>();
  for (const echo of echoes)
    if (echo.kind === "voice" && echo.id !== own && !voices.has(echo.id)) voices.set(echo.id, echo);
  return [...voices.values()]
    .map((echo) => ({ echo, score: v4NameMatch(query, [echo.title, echo.handle]) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || other.echo.reach - one.echo.reach)
    .map(({ echo }) => echo);
}

/** The communities that fit, the best first, and among equals those with the most members. */
export function communitiesFor(query: string, communities: readonly CommunityInfo[]): CommunityInfo[] {
  return communities
    .map((info) => ({ info, score: v4NameMatch(query, [info.title, info.handle]) }))
    .filter(({ score }) => score > 0)
    .sort((one, other) => other.score - one.score || byMembers(one.info, other.info))
    .map(({ info }) => info);
}

const mostSuggested = 5;

/** What the user may be about to type: earlier searches, then handles that begin so, then those that have it. */
export function completionsFor(
  typed: string,
  {
    echoes,
    history,
    own,
  }: { echoes: readonly PublicEcho[]; history: Iterable<string>; own: string | undefined },
): string[] {
  const wanted = searchable(v4SearchWords(typed));
  if (wanted === "") return [];
  const beginning: string[] = [];
  const holding: string[] = [];
  for (const { community, handle, id, kind, title } of echoes) {
    if (kind === "echo" || id === own || community?.listing === "hidden") continue;
    const hit = [handle, title].map(searchable).find((name) => name.includes(wanted));
    if (hit !== undefined)
      (hit.startsWith(wanted) ? beginning : holding).push(PublicEcho.display({ handle, kind }));
  }
  const earlier = [...history].filter((text) => searchable(text).includes(wanted));
  const all = new Set([...earlier, ...beginning, ...holding]);
  const same = typed.trim().toLowerCase();
  return [...all].filter((text) => text && text.toLowerCase() !== same).slice(0, mostSuggested);
}

function withoutSpaces(text: string): string {
  return text.replace(/\s+/g, "");
}

function beginsWord(name: string, wanted: string): boolean {
  for (let at = name.indexOf(wanted); at >= 0; at = name.indexOf(wanted, at + 1))
    if (at === 0 || /[\s_.-]/.test(name[at - 1] ?? "")) return true;
  return false;
}
