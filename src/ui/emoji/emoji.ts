import lists from "#assets/emoji/emoji.json";

export interface Emoji {
  text: string;
  /** In English, for screen readers and the search. */
  name: string;
  /** Further words that find it. */
  tags: string;
  /** Whether it shows people, who may have another skin. */
  toned: boolean;
}

export type EmojiGroup = keyof typeof lists;

export const emojiGroups = Object.keys(lists) as EmojiGroup[];

const read = ([text, name, tags, toned]: (string | number)[]) =>
  ({ text, name, tags, toned: toned === 1 }) as Emoji;

export const emojiOf = Object.fromEntries(
  emojiGroups.map((group) => [group, lists[group].map(read)]),
) as Record<EmojiGroup, Emoji[]>;

const all = Object.values(emojiOf).flat();

/** From light to dark. The first is no skin that anybody has. */
export const skinTones = ["", "🏻", "🏼", "🏽", "🏾", "🏿"] as const;
const anyTone = /[🏻-🏿]/gu;

/** Two people who hold hands have each a skin, and their hands between them have none. */
const skin = /(?!🤝\u200D)(\p{Emoji_Modifier_Base})\uFE0F?/gu;

export function withTone({ text, toned }: Emoji, tone: number): string {
  return toned && skinTones[tone] ? text.replace(skin, `$1${skinTones[tone]}`) : text;
}

/** The name of an emoji with or without a skin. */
export function nameOfEmoji(text: string): string {
  const plain = bare(text);
  return all.find((emoji) => bare(emoji.text) === plain)?.name ?? text;
}

const bare = (text: string) => text.replace(anyTone, "").replaceAll("\uFE0F", "");

/** More than these nobody looks through. */
const most = 60;

/** The letters and digits of a text alone: "One o’clock" is "one o clock". */
const plain = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim();

/** Each word that is looked for has to be one of an emoji's own, or at least begin one. */
export function findEmoji(wanted: string): Emoji[] {
  const typed = wanted.trim().toLowerCase().replace(/\s+/g, " ");
  if (!typed) return [];
  const words = plain(typed).split(" ").filter(Boolean);
  const has = (text: string, end: "" | " ") => {
    const spaced = ` ${plain(text)} `;
    return words.length > 0 && words.every((word) => spaced.includes(` ${word}${end}`));
  };
  const ranks: ((emoji: Emoji) => boolean)[] = [
    ({ text, name }) => name.toLowerCase() === typed || bare(text) === bare(wanted.trim()),
    // A red heart is a heart, while a face with heart-eyes isn't.
    ({ name }) => name.toLowerCase().endsWith(` ${typed}`),
    ({ name }) => has(name, " "),
    ({ name, tags }) => has(`${name} ${tags}`, " "),
    ({ name }) => has(name, ""),
    ({ name, tags }) => has(`${name} ${tags}`, ""),
  ];
  return [...new Set(ranks.flatMap((fits) => all.filter(fits)))].slice(0, most);
}
