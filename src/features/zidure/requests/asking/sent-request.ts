import * as v from "valibot";
import { maybe, time, upTo } from "#features/messaging/kinds/wire-fields.ts";
import { mostBytes } from "./note-rules.ts";

/** A request that the user has sent, as it is kept here and on their other devices. */
export const sentVoiceRequest = v.object({
  /** The profile that was asked. */
  voice: upTo(64),
  handle: upTo(64),
  at: v.optional(time, 0),
  /** Whoever answers shows it. */
  token: v.pipe(upTo(64), v.nonEmpty()),
  /** What the user wrote. Once it is answered, that stands in the chat. */
  note: maybe(upTo(mostBytes)),
  /** The account that has answered. */
  account: maybe(upTo(64)),
  /** Nobody has said that it arrived, so the user may send another. */
  unsure: maybe(v.literal(true)),
});
export type SentVoiceRequest = v.InferOutput<typeof sentVoiceRequest>;

/** Fails for whatever isn't one. */
export function readSent(stored: unknown): SentVoiceRequest {
  return v.parse(sentVoiceRequest, stored);
}
