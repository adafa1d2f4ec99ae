import { asObject, asText } from "#core/json.ts";
import { VoiceRef } from "./public-post.ts";

/** The reply that is answered. Without one, the post itself is. */
interface ReplyTarget {
  readonly id: string;
  readonly tag: string;
  readonly voice: VoiceRef | undefined;
}

/** What was written and isn't posted, and whose words they are. */
export interface Unposted {
  readonly words: string;
  /** With which they begin, and a blank line after it. */
  readonly title?: string | undefined;
  /** Under the user's @handle, in place of their mark. */
  readonly asVoice: boolean;
  readonly answers: ReplyTarget | undefined;
}

/** Reads the unposted words of one field. */
export function readUnposted(json: unknown): readonly Unposted[] | undefined {
  return Array.isArray(json) ? json.flatMap((one) => readOne(one) ?? []) : undefined;
}

function readOne(json: unknown): Unposted | undefined {
  const { answers, asVoice, title, words } = asObject(json) ?? {};
  if (typeof words !== "string") return undefined;
  return { words, title: asText(title), asVoice: asVoice === true, answers: readTarget(answers) };
}

function readTarget(json: unknown): ReplyTarget | undefined {
  const { id, tag, voice } = asObject(json) ?? {};
  if (typeof id !== "string" || typeof tag !== "string") return undefined;
  return { id, tag, voice: VoiceRef.fromJson(voice) };
}
