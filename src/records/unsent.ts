import { asInteger, asObject, asText } from "#core/json.ts";
import type { Message } from "./message.ts";

/** A text that was typed and not sent, with what the user has chosen for it: one that was to vanish must not go for good later. */
export interface Unsent {
  readonly text: string;
  readonly armed?: Armed | undefined;
  /** The address whose card the user has closed. */
  readonly cardless?: string | undefined;
}

export interface Armed {
  readonly viewOnce: boolean;
  /** Seconds; with 0 the timer of the chat holds. */
  readonly msgTtlSec: number;
  /** What it answers, without a word of that. Once this message is deleted, another may get its id. */
  readonly replyTo?: Pick<Message, "id" | "ts"> | undefined;
}

export function readUnsent(json: unknown): Unsent | undefined {
  const { armed, cardless, text } = asObject(json) ?? {};
  if (typeof text !== "string") return undefined;
  const { msgTtlSec, replyTo, viewOnce } = asObject(armed) ?? {};
  const { id, ts } = asObject(replyTo) ?? {};
  return {
    text,
    armed: {
      viewOnce: viewOnce === true,
      msgTtlSec: asInteger(msgTtlSec) ?? 0,
      replyTo: typeof id === "string" && typeof ts === "number" ? { id, ts } : undefined,
    },
    cardless: asText(cardless),
  };
}
