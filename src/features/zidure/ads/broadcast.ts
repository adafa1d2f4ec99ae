import { asObject, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { withoutBidi } from "#records/without-bidi.ts";
import { WaveCard } from "#records/zidure/public-post.ts";

/** A post that a business has paid for. Everybody who reads a topic or a hashtag is shown the same one. */
export interface Broadcast {
  readonly id: string;
  /** The business. */
  readonly by: string;
  /** Seconds. */
  readonly until: number;
  readonly kind: "topic" | "tag";
  /** The code of the topic, or the hashtag. */
  readonly ctx: string;
  readonly card: WaveCard;
}

const idForm = /^[\w-]{1,64}$/;

export const Broadcast = {
  /** Nothing for whatever isn't one. */
  fromJson(value: unknown): Broadcast | undefined {
    const json = asObject(asObject(value)?.broadcast) ?? {};
    const id = asText(json.id);
    const by = withoutBidi(asText(json.by))?.trim();
    const ctx = asText(json.ctx);
    const { kind, until } = json;
    const card = orNone(() => WaveCard.fromJson(value));
    if (!id || !idForm.test(id) || !by || !ctx || typeof until !== "number") return undefined;
    if (!card?.post.id || !card.echo.id || card.post.parent || card.post.removed) return undefined;
    return kind === "topic" || kind === "tag"
      ? { id, by, until: Math.trunc(until), kind, ctx, card }
      : undefined;
  },

  topic: ({ ctx, kind }: Pick<Broadcast, "ctx" | "kind">) => (kind === "topic" ? ctx : undefined),
  /** `now` is in milliseconds. */
  over: ({ until }: Broadcast, now: number) => Math.floor(now / 1000) >= until,
};

const rowsBefore = 3;

/** The rows of a feed with what is advertised there: after the third, or else at the end. An empty feed stays empty. */
export function withBroadcast<Item, Tile>(
  items: readonly Item[],
  tile: Tile | undefined,
): readonly (Item | Tile)[] {
  if (tile === undefined || items.length === 0) return items;
  return [...items.slice(0, rowsBefore), tile, ...items.slice(rowsBefore)];
}

/** Tells a broadcast among posts, which have no card of their own. */
export function isBroadcast(item: object): item is Broadcast {
  return "card" in item;
}
