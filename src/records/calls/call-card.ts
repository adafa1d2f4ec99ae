import * as v from "valibot";
import { readJsonObject } from "#core/json.ts";
import type { Message } from "../message.ts";

/** What a call leaves in its chat: the text of a message of the kind "callLog". */
export interface CallCard {
  readonly callId: string;
  readonly video: boolean;
  readonly incoming: boolean;
  readonly reason: string;
  readonly answered: boolean;
  readonly durationSec: number;
  readonly startedMs: number;
  /** How many pictures, videos, files and voice notes were sent during the call. */
  readonly attachments: number;
  /** When the card was written; 0 when that is unknown. */
  readonly end: number;
}

const flag = v.fallback(v.boolean(), false);
const count = v.pipe(v.nullish(v.number(), 0), v.transform(Math.trunc));

const stored = v.object({
  call: v.string(),
  video: flag,
  in: flag,
  why: v.nullish(v.string(), "hangup"),
  ok: flag,
  dur: count,
  ts: count,
  att: count,
  end: count,
});

export function decodeCallCard(text: string): CallCard | undefined {
  const { success, output: json } = v.safeParse(stored, readJsonObject(text));
  if (!success) return undefined;
  return {
    callId: json.call,
    video: json.video,
    incoming: json.in,
    reason: json.why,
    answered: json.ok,
    durationSec: json.dur,
    startedMs: json.ts,
    attachments: json.att,
    end: json.end,
  };
}

export function encodeCallCard(card: CallCard): string {
  return JSON.stringify({
    v: 1,
    call: card.callId,
    video: card.video,
    in: card.incoming,
    why: card.reason,
    ok: card.answered,
    dur: card.durationSec,
    ts: card.startedMs,
    att: card.attachments > 0 ? card.attachments : undefined,
    end: card.end > 0 ? card.end : undefined,
  });
}

export function callCardOf({ mediaKind, text }: Pick<Message, "mediaKind" | "text">): CallCard | undefined {
  return mediaKind === "callLog" ? decodeCallCard(text) : undefined;
}
