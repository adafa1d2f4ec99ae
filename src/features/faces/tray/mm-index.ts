import type { MmKind, MmPack, MmTemplate } from "../packs/mm-pack.ts";

export interface MmHit {
  readonly pack: MmPack;
  readonly template: MmTemplate;
}

/** The words by which reactions are found: "Don't stop!" is "dont" and "stop". */
export function searchTokens(text: string): string[] {
  return text
    .toLowerCase()
    .split(/[^a-z0-9']+/)
    .map((word) => word.replaceAll("'", ""))
    .filter(Boolean);
}

/** The reactions or stickers for these words, the best first; without words, all of them in the order of their packs. */
export function searchPacks(packs: readonly MmPack[], query: string, kind: MmKind): MmHit[] {
  const words = searchTokens(query);
  return packs
    .flatMap((pack) => pack.templates.map((template) => ({ pack, template })))
    .filter(({ template }) => template.kind === kind)
    .map((hit) => ({ hit, score: scoreOf(hit.template, words) }))
    .filter(({ score }) => score !== undefined)
    .sort((a, b) => (b.score ?? 0) - (a.score ?? 0))
    .map(({ hit }) => hit);
}

/** Nothing when one of the words isn't found. */
function scoreOf({ tags }: MmTemplate, words: string[]): number | undefined {
  const tokens = tags.map(searchTokens);
  const scores = words.map((word) => {
    if (tokens[0]?.includes(word)) return 3;
    if (tokens.some((tag) => tag.includes(word))) return 2;
    return tokens.some((tag) => tag.some((token) => token.startsWith(word))) ? 1 : 0;
  });
  return scores.includes(0) ? undefined : scores.reduce<number>((sum, score) => sum + score, 0);
}
