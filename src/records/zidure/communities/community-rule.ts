/** One of a community's rules: a name on one line, and what it means. */
export interface CommunityRule {
  readonly name: string;
  readonly body: string;
}

const common: readonly (readonly [name: string, body: string])[] = [
  ["Stay on topic", "Post what belongs to this community. A post about something else may be taken down."],
  ["Be respectful", "No insults, harassment or hate. Disagree with what was said, not with who said it."],
  ["No spam", "No repeated posts, and no advertising or links posted only to sell something."],
  [
    "Keep private things private",
    "Do not share anyone's personal details, messages or pictures without their consent.",
  ],
  ["Nothing against the law", "Nothing that breaks the law, and nothing that puts a child at risk."],
  ["Keep it safe to read", "No sexual or violent content."],
  [
    "Share your own work",
    "Say where a quote or a picture comes from, and do not post someone else's work as yours.",
  ],
];

/** All rules of a community are one text, with a blank line between two of them. */
export const CommunityRule = {
  parse(text: string): CommunityRule[] {
    return text
      .trim()
      .split(/\n\s*\n/)
      .map((block) => block.trim())
      .filter(Boolean)
      .map((block) => {
        const [name = "", ...body] = block.split("\n");
        return { name: name.trim(), body: body.join("\n").trim() };
      });
  },

  /** A rule without a name is left out. */
  write(rules: readonly CommunityRule[]): string {
    return rules
      .map(({ body, name }) => ({ name: name.trim(), body: body.trim() }))
      .filter(({ name }) => name)
      .map(({ body, name }) => (body ? `${name}\n${body}` : name))
      .join("\n\n");
  },

  /** What most communities want. */
  common: (): CommunityRule[] => common.map(([name, body]) => ({ name, body })),
};
