/** One thing that the assistant can explain. */
export interface Topic {
  /** A relay that rewords an answer names it by this. */
  readonly id: string;
  /** What a question about it may contain, with weights from 1 to 10. Only what `normalise` leaves as it is can match. */
  readonly phrases: Readonly<Record<string, number>>;
  readonly answer: string;
}

/** A question must score more than this, so that one weak word doesn't decide. */
const tooWeak = 2;

export function normalise(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, " ")
    .trim();
}

/** The topic whose phrases fit best. Of two that fit equally well, the earlier. */
export function topicOf(question: string, topics: readonly Topic[]): Topic | undefined {
  const text = ` ${normalise(question)} `;
  let best: { topic?: Topic; score: number } = { score: tooWeak };
  for (const topic of topics) {
    let score = 0;
    for (const [phrase, weight] of Object.entries(topic.phrases)) score += weight * matchesOf(phrase, text);
    if (score > best.score) best = { topic, score };
  }
  return best.topic;
}

/** Several words count double, and match inside longer ones. A single word also matches its plural, but "his" is none of "hi". */
function matchesOf(phrase: string, text: string): number {
  if (phrase.includes(" ")) return text.includes(phrase) ? 2 : 0;
  return Number(text.includes(` ${phrase} `) || (phrase.length > 2 && text.includes(` ${phrase}s `)));
}

/** A topic as the files in `answers/` write it, with its phrases as "find a message 6, search 4". */
export function topic(id: string, phrases: string, answer: string): Topic {
  const weighted = phrases.split(", ").map((one) => {
    const cut = one.lastIndexOf(" ");
    return [one.slice(0, cut), Number(one.slice(cut + 1))] as const;
  });
  return { id, phrases: Object.fromEntries(weighted), answer };
}
