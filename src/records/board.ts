import { asObject, asText } from "#core/json.ts";

/** What a ticket can be about, unless the board names other categories. */
export const boardCategories: readonly string[] = ["issue", "vulnerability", "security", "feedback"];

/** The limits on which the forms and the board agree. Texts are counted in UTF-16 code units, as fields count them. */
export const mostInPost = { title: 140, body: 4000, feedback: 1000, logBytes: 1_000_000 } as const;

/** How many messages a report may have, and how much of the text of one that has no proof. */
export const mostInReport = { messages: 2000, text: 4096 } as const;

/** A ticket that is being written. */
export interface WrittenTicket {
  readonly title: string;
  readonly body: string;
  readonly category: string;
  /** Whether the log goes with it. */
  readonly attach: boolean;
}

/** What the user wrote, and the only key to the ticket that was filed last. */
export interface KeptTicket {
  readonly unsent: WrittenTicket;
  readonly code: string | undefined;
}

export function readKeptTicket(json: unknown): KeptTicket | undefined {
  const { code, unsent } = asObject(json) ?? {};
  const { attach, body, category, title } = asObject(unsent) ?? {};
  if (typeof body !== "string" || typeof category !== "string" || typeof title !== "string") return undefined;
  return { unsent: { title, body, category, attach: attach === true }, code: asText(code) };
}
