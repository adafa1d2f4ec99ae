import type { FlashAudience } from "#records/zidure/flash-audience.ts";

/**
 * The audience in parts, which the user's devices tell each other one by one: two may each have changed another, and both changes hold.
 * Null stands for what everybody has at first.
 *
 * | of | |
 * |---|---|
 * | "off" | true: nobody sees anything |
 * | "list" | the name of a list: only those who are in it see something |
 * | a chat, by its key | true: it is hidden from them. Or the list that they are in |
 *
 * Each list has a name of its own, or whoever was picked for one would get into another that was begun elsewhere. Whoever is taken off a list
 * is hidden from, also when another device has let everybody in meanwhile.
 */
export type AudiencePart = string | true | null;
type AudienceParts = ReadonlyMap<string, AudiencePart>;

/** The audience that these parts stand for. Its picks are the keys of chats. */
export function audienceOf(parts: AudienceParts): FlashAudience {
  const list = parts.get("list") ?? null;
  const picks = [...parts].flatMap(([key, part]) => (isChat(key) && part === (list ?? true) ? key : []));
  const [withPicks, without] =
    list === null ? (["hideOnly", "everyone"] as const) : (["showOnly", "noOne"] as const);
  return { on: !parts.get("off"), mode: picks.length > 0 ? withPicks : without, picks };
}

/** What is decided by turning the audience that `parts` stand for into this one. */
export function changedParts(
  { mode, on, picks }: FlashAudience,
  parts: AudienceParts,
  newList: string,
): [string, AudiencePart][] {
  const isForAll = mode === "everyone" || mode === "hideOnly";
  const sameList = mode === audienceOf(parts).mode ? parts.get("list") : undefined;
  const list = isForAll ? null : (sameList ?? newList);
  const picked = list ?? true;
  const left = isForAll ? null : true;
  const next = new Map<string, AudiencePart>([
    ...[...parts].map(([key, part]) => [key, isChat(key) && part === picked ? left : part] as const),
    ...picks.map((key) => [key, picked] as const),
    ["off", on ? null : true],
    ["list", list],
  ]);
  return [...next].filter(([key, part]) => part !== (parts.get(key) ?? null));
}

function isChat(key: string): boolean {
  return key.includes(":");
}
