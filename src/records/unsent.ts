import { asInteger, asObject, asText } from "#core/json.ts";

/** A text that was typed and not sent, with what the user has chosen for it: one that was to vanish must not go for good later. */
export interface Unsent {
  readonly text: string;
  readonly armed?: Vanishing | undefined;
  /** The address whose card the user has closed. */
  readonly cardless?: string | undefined;
}

export interface Vanishing {
  readonly viewOnce: boolean;
  /** Seconds; with 0 the timer of the chat holds. */
  readonly msgTtlSec: number;
}

export function readUnsent(json: unknown): Unsent | undefined {
  const { armed, cardless, text } = asObject(json) ?? {};
  if (typeof text !== "string") return undefined;
  const { msgTtlSec, viewOnce } = asObject(armed) ?? {};
  const vanishing = { viewOnce: viewOnce === true, msgTtlSec: asInteger(msgTtlSec) ?? 0 };
  return { text, armed: vanishing, cardless: asText(cardless) };
}
