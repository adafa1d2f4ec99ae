import { abuseLists } from "./abuse-lists.ts";

const longestText = 4000;
const mostResults = 400;

const lookAlikes = new Map(
  Object.entries({
    "@": "a",
    $: "s",
    0: "o",
    1: "i",
    "!": "i",
    3: "e",
    4: "a",
    5: "s",
    7: "t",
    "+": "t",
    "*": "",
    "#": "",
  }),
);

/** Judges short texts on this device. Nothing is reported anywhere. */
export class AbuseGuard {
  /** By the text itself: by a hash of it, two texts could share one judgement. */
  readonly #results = new Map<string, boolean>();

  /** Cheap enough to be asked while drawing. */
  flags(text: string): boolean {
    if (text === "" || text.length > longestText) return false;
    const known = this.#results.get(text);
    if (known !== undefined) return known;
    if (this.#results.size > mostResults) this.forget();
    const result = evaluate(normalise(text));
    this.#results.set(text, result);
    return result;
  }

  forget(): void {
    this.#results.clear();
  }
}

/** Undoes the usual disguises: "B4STAAAARD," becomes "bastard". Latin, Devanagari and Kannada letters stay. */
export function normalise(text: string): string {
  return text
    .toLowerCase()
    .replace(/[@$013457!+*#]/g, (sign) => lookAlikes.get(sign) ?? sign)
    .replace(/[^a-z0-9\p{Script=Devanagari}\p{Script=Kannada}]+/gu, " ")
    .trim()
    .replace(/(.)\1{2,}/g, "$1");
}

function evaluate(text: string): boolean {
  const words = new Set(text.split(" "));
  const spaced = ` ${text} `;
  const joined = text.replaceAll(" ", "");
  return (
    abuseLists.w.some((word) => words.has(word)) ||
    abuseLists.p.some((phrase) => spaced.includes(` ${phrase} `)) ||
    abuseLists.h.some((form) => joined.includes(form))
  );
}
