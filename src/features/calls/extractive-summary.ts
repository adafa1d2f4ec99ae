const mostLines = 4;

/** Sentences that are longer than this many words are cut. */
const longest = 22;

const joints = new Set(["and", "but", "so", "because", "then"]);

/** Words that say nothing about what a text is about. Shorter ones never count. */
const fillers = new Set(
  `the and but then than that this these those are was were been being does did have has had will would can could
  should shall may might must for with from into about over down out off its our you your him his she her they them
  their not yes yeah okay hmm like just really very also there here what which who when where why how all any some one
  two get got going know think thing things right well now don`.split(/\s+/),
);

/** What was talked about most, in the speakers' own words: up to four clauses, in the order of the text. */
export function keyLines(text: string): string[] {
  const clauses = sentencesOf(text).flatMap(clausesOf);
  if (clauses.length <= mostLines) return clauses;
  const told = clauses.map((clause, place) => ({ clause, place, words: wordsOf(clause) }));
  const counts = new Map<string, number>();
  for (const word of told.flatMap(({ words }) => words)) counts.set(word, (counts.get(word) ?? 0) + 1);
  const weightOf = ({ words }: { words: string[] }) =>
    words.reduce((sum, word) => sum + (counts.get(word) ?? 0), 0) / Math.sqrt(words.length);
  return told
    .filter(({ words }) => words.length > 0)
    .sort((a, b) => weightOf(b) - weightOf(a))
    .slice(0, mostLines)
    .sort((a, b) => a.place - b.place)
    .map(({ clause }) => clause);
}

/** Pieces of fewer than four words belong to the sentence before. */
function sentencesOf(text: string): string[] {
  const sentences: string[] = [];
  for (const piece of text.split(/(?<=[.!?])\s+|[\r\n]+/)) {
    const sentence = piece.trim();
    if (!sentence) continue;
    const before = sentence.split(" ").length < 4 ? sentences.pop() : undefined;
    sentences.push(before === undefined ? sentence : `${before} ${sentence}`);
  }
  return sentences;
}

/** Cuts a long sentence where it takes a breath. */
function clausesOf(sentence: string): string[] {
  const words = sentence.split(/\s+/).filter(Boolean);
  if (words.length <= longest) return [sentence];
  const clauses: string[][] = [[]];
  for (const word of words) {
    const clause = clauses.at(-1) as string[];
    clause.push(word);
    const breath = /[,;]$/.test(word) || joints.has(word.toLowerCase().replace(/[^a-z]/g, ""));
    if (clause.length === longest || (clause.length >= 8 && breath)) clauses.push([]);
  }
  const rest = clauses.pop() as string[];
  if (rest.length >= 4) clauses.push(rest);
  else clauses.at(-1)?.push(...rest);
  return clauses.map((clause) => clause.join(" "));
}

/** The words of most European and Indian languages. */
function wordsOf(clause: string): string[] {
  const words = clause.toLowerCase().split(/[^a-z0-9'\u00c0-\u024f\u0900-\u0dff]+/);
  return words.filter((word) => word.length >= 3 && !fillers.has(word));
}
