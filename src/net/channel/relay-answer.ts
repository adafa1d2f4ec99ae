import type { FrameReply } from "./frames.ts";

/**
 * A refusal that trying again won't change: the envelope is too large, its account or device is gone, or the user is no longer in
 * the group that it is for.
 */
export type Refusal = "too_large" | "no_recipient" | "not_member";

/** What became of an envelope. "later" stands for all that may pass: a busy relay, a lost connection, no answer. */
export type Answer = "taken" | "later" | Refusal;

/** In characters. The relay takes none that is longer. */
export const longestEnvelope = 1_000_000;

export function answerOf(reply: FrameReply | undefined): Answer {
  if (!reply) return "later";
  const { ok, reason, response } = reply;
  if (ok) return "taken";
  if (reason === "no_recipient") return reason;
  return reason === "too_large" || response.field === "ciphertext" ? "too_large" : "later";
}

/** For the envelopes of one body. A device that is gone doesn't count against the others. */
export function answerOfAll(answers: readonly Answer[]): Answer {
  const worstFirst = ["later", "too_large", "taken"] as const;
  return worstFirst.find((answer) => answers.includes(answer)) ?? "no_recipient";
}
