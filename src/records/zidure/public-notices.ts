import { day } from "#core/durations.ts";
import { asObject } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import { PublicFields } from "./public-fields.ts";
import { WaveCard } from "./public-post.ts";

/** Tells the owner of an @handle that people have reported a post, or the profile itself. */
export interface ReportNotice {
  readonly id: string;
  readonly kind: "reported" | "reported_profile";
  readonly count: number;
  readonly at: number;
  readonly post: string | undefined;
  readonly card: WaveCard | undefined;
}

/** Tells the owner of an @handle that a post names it. */
export interface VoiceMention {
  readonly id: string;
  readonly at: number;
  readonly card: WaveCard;
}

/** So long a request to talk waits to be answered. */
export const requestsLast = 90 * day;

const longestId = 64;

export const ReportNotice = {
  /** Nothing for whatever isn't one. */
  fromJson(value: unknown): ReportNotice | undefined {
    return orNone(() => {
      const json = new PublicFields(value);
      const id = idOf(json);
      const kind = json.get("kind");
      const card = cardOf(json);
      if (!id || (kind !== "reported" && kind !== "reported_profile")) return undefined;
      const post = json.filled("post") ?? card?.post.id;
      return { id, kind, count: json.whole("n", 0), at: json.whole("at", 0), post, card };
    });
  },

  toJson({ at, card, count, id, kind, post }: ReportNotice): Record<string, unknown> {
    return { id, kind, n: count, at, ...(post && { post }), ...(card && { card: WaveCard.toJson(card) }) };
  },
};

export const VoiceMention = {
  /** Nothing for whatever isn't one. */
  fromJson(value: unknown): VoiceMention | undefined {
    return orNone(() => {
      const json = new PublicFields(value);
      const id = idOf(json);
      const card = cardOf(json);
      return id && card ? { id, at: json.whole("at", 0), card } : undefined;
    });
  },

  toJson({ at, card, id }: VoiceMention): Record<string, unknown> {
    return { id, at, card: WaveCard.toJson(card) };
  },
};

function idOf(json: PublicFields): string | undefined {
  const id = json.filled("id");
  return id && id.length <= longestId ? id : undefined;
}

function cardOf(json: PublicFields): WaveCard | undefined {
  const card = asObject(json.get("card"));
  if (!card || !asObject(card.echo) || typeof card.id !== "string") return undefined;
  return orNone(() => WaveCard.fromJson(card));
}
