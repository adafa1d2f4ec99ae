import { day } from "#core/durations.ts";
import { asInteger, asText } from "#core/json.ts";
import type { EchoPost, VoiceRef } from "#records/zidure/public-post.ts";
import { mediaIds } from "../service/echo-api.ts";
import type { Flashback } from "../state/v4-records.ts";

/** A public post that goes after a day. */
export interface Flash extends EchoPost {
  readonly voice: VoiceRef;
  readonly expiresMs: number;
}

/** An @handle that has live Flashes, as lists show it. */
export interface FlashAuthor extends Pick<VoiceRef, "id" | "handle" | "pav" | "avatar"> {
  /** There is one that the user hasn't seen. */
  readonly unseen: boolean;
  /** When the latest was posted. */
  readonly newest: number;
}

/** What the service counts of a Vazad, also after its end. */
export interface FlashStats {
  readonly views: number;
  readonly amp: number;
  readonly replies: number;
  readonly expires: number | undefined;
  readonly removed: boolean;
  readonly status: string;
}

/**
 * Nothing without an author. Whatever times the service says, a live one was posted within a day, and ends within one. `now` is
 * the service's time too, since it decides on that end.
 */
export function flashOf(post: EchoPost, now: number): Flash | undefined {
  const { voice } = post;
  if (!voice || post.removed) return undefined;
  const created = Math.min(Math.max(post.created, now - day), now);
  return { ...post, voice, created, expiresMs: Math.min(post.expiresMs ?? created + day, now + day) };
}

export function flashbackOf({ body, created, expiresMs, id, media, voice }: Flash): Flashback {
  const kind = media.length === 0 ? "text" : media.some(mediaIds.isVideo) ? "clip" : "photo";
  return { id, echo: voice.id, body, kind, created, expires: expiresMs };
}

export function statsOf(answer: Readonly<Record<string, unknown>>): FlashStats {
  const count = (name: string) => Math.max(0, asInteger(answer[name]) ?? 0);
  return {
    views: count("views"),
    amp: count("amp"),
    replies: count("replies"),
    expires: asInteger(answer.expires),
    removed: answer.removed === true,
    status: asText(answer.status) ?? "live",
  };
}

/** Whether others can still see it. Without its counts, only its own time says so. */
export function isLive(flashback: Flashback, stats: FlashStats | undefined, now: number): boolean {
  const ends = stats?.expires ?? asInteger(flashback.expires) ?? 0;
  return ends > now && !stats?.removed && (stats?.status ?? "live") === "live";
}
