import * as v from "valibot";
import type { AppState } from "#core/hall.ts";
import { asInteger, asObject, asText, readJsonObject } from "#core/json.ts";
import type { Json } from "#records/message.ts";
import { clampSentAt } from "#records/message-clock.ts";
import { maybe, time, wireId } from "../kinds/wire-fields.ts";

/** An opened envelope, in the form in which it is kept until it lies where it belongs. */
export interface KeptLetter {
  /** The account that wrote it. */
  readonly from: string;
  /** The device that wrote it; none when it came over the session with the whole account. */
  readonly device?: string | undefined;
  /** The session began with that device's certificate. */
  readonly certified?: boolean | undefined;
  /** When the relay took it. */
  readonly relayAt?: number | undefined;
  /** The body as it arrived, since proofs cover its exact text. */
  readonly text: string;
  /** It was sealed once for a whole group. */
  readonly underChain?: boolean | undefined;
}

/** What somebody has written, as whoever takes its kind gets it. */
export interface Letter extends KeptLetter {
  readonly body: Json;
  readonly wireId?: string | undefined;
  readonly sentAt?: number | undefined;
}

/** `tries` counts how often it couldn't be placed. */
export function writeLetter(letter: KeptLetter, tries = 0): string {
  return JSON.stringify({ ...letter, tries });
}

export function readLetter(row: string): { letter: KeptLetter; tries: number } | undefined {
  const { certified, from, device, relayAt, text, tries, underChain } = readJsonObject(row) ?? {};
  if (typeof from !== "string" || typeof text !== "string") return undefined;
  const letter = {
    from,
    device: asText(device),
    certified: certified === true,
    relayAt: asInteger(relayAt),
    text,
    underChain: underChain === true,
  };
  return { letter, tries: asInteger(tries) ?? 0 };
}

/**
 * Nothing for a text that is no JSON. A relay whose clock is days behind doesn't date what came through it. What its writer dates into a time
 * in which they were blocked counts from when it first left: their clock may be behind, and the text would be lost.
 */
export function letterOf(app: AppState, kept: KeptLetter): Letter | undefined {
  const { blocks, connection } = app;
  const body = bodyOf(kept.text);
  if (!body) return undefined;
  const relayAt = connection.isClockFarAhead ? undefined : kept.relayAt;
  const claimed = clampSentAt(connection.sharedNow, relayAt, body.sts);
  const isUnheard = Object.hasOwn(body, "grp")
    ? blocks.isBlocked(kept.from, claimed)
    : blocks.blocksMessages(kept.from, claimed);
  const sentAt = isUnheard ? leftAt(app, kept.relayAt, v.parse(maybe(time), body.ago)) : claimed;
  return { ...kept, relayAt, body, sentAt, wireId: v.is(wireId, body.mid) ? body.mid : undefined };
}

/**
 * When something first left its writer, by the relay's clock: theirs may be behind. `ago` is for what goes again, and says how long before
 * that it was written.
 */
export function leftAt({ connection }: AppState, relayAt = connection.toldByRelay, ago = 0): number {
  return relayAt - ago;
}

/** A value that is no object is a message that says just that. */
function bodyOf(text: string): Json | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return asObject(value) ?? { text: typeof value === "string" ? value : JSON.stringify(value) };
  } catch {
    return undefined;
  }
}
