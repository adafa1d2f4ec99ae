/** What a ticket can be about, unless the board names other categories. */
export const boardCategories: readonly string[] = ["issue", "vulnerability", "security", "feedback"];

/** The limits on which the forms and the board agree. Texts are counted in UTF-16 code units, as fields count them. */
export const mostInPost = { title: 140, body: 4000, feedback: 1000, logBytes: 1_000_000 } as const;

/** How many messages a report may have, and how much of the text of one that has no proof. */
export const mostInReport = { messages: 2000, text: 4096 } as const;
