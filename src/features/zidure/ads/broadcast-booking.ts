import { asObject, asText } from "#core/json.ts";

const statuses = ["draft", "signed", "live", "refused", "ended", "stopped"] as const;

/** What a business has booked in the portal, as the service tells its owner. */
export interface BroadcastBooking {
  readonly id: string;
  readonly post: string;
  /** The beginning of the post. */
  readonly words: string;
  readonly kind: "topic" | "tag";
  readonly ctx: string;
  readonly status: (typeof statuses)[number];
  /** Why it is over. */
  readonly note: string | undefined;
  /** Seconds, as they are signed. */
  readonly from: number;
  readonly until: number;
  /** The most devices that it may reach, and how many it has. Of a few nobody is told the number. */
  readonly ceiling: number;
  readonly reach: number | undefined;
  readonly refunded: number;
}

export const BroadcastBooking = {
  /** Nothing for whatever isn't one. What is signed is joined by "|", so no part of it may have one. */
  fromJson(value: unknown): BroadcastBooking | undefined {
    const json = asObject(value) ?? {};
    const part = (name: string) => {
      const text = asText(json[name]);
      return text && !text.includes("|") ? text : undefined;
    };
    const whole = (name: string) => (Number.isSafeInteger(json[name]) ? (json[name] as number) : undefined);
    const count = (name: string) => {
      const number = json[name];
      return typeof number === "number" && number >= 0 ? Math.trunc(number) : undefined;
    };
    const id = part("id");
    const post = part("post");
    const ctx = part("ctx");
    const from = whole("from");
    const until = whole("until");
    const ceiling = whole("ceiling");
    const kind = json.kind === "topic" || json.kind === "tag" ? json.kind : undefined;
    const status = statuses.find((one) => one === json.status);
    if (!id || id.length > 64 || !post || !ctx || !kind || !status) return undefined;
    if (from === undefined || until === undefined || until <= from || !ceiling || ceiling < 0)
      return undefined;
    return {
      id,
      post,
      kind,
      ctx,
      status,
      from,
      until,
      ceiling,
      words: asText(json.words) ?? "",
      note: asText(json.note)?.trim() || undefined,
      reach: count("reach"),
      refunded: count("refunded") ?? 0,
    };
  },

  /** Whether the booking's owner can still discard it. */
  waiting: ({ status }: BroadcastBooking) => status === "draft" || status === "signed",
};
