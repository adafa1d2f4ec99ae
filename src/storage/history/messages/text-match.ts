/** A part of a WHERE clause, with the values of its parameters. */
export interface Condition {
  sql: string;
  values: string[];
}

/** Letters with more than two forms, or with a form that `toUpperCase` and `toLowerCase` don't lead back to. */
const irregular = ["iIıİ", "σςΣ", "ßẞ"];

/**
 * True where one of the columns holds the text, whatever its case. SQLite's LIKE knows the case of ASCII letters only,
 * so it just narrows the rows down, and the slower GLOB decides, with all forms of each letter spelt out.
 */
export function holdsText(columns: string[], text: string): Condition {
  const letters = Array.from(text, formsOf);
  const like = letters.map(([form = "", ...others]) =>
    others.length === 0 || isAscii(form + others.join("")) ? likeLiteral(form) : "_",
  );
  // GLOB is several times quicker when a single character follows the star, so each first form has its own pattern.
  const [first = [], ...rest] = letters;
  const globs = first.map((form) => `*${[[form], ...rest].map(globAnyOf).join("")}*`);
  const inColumn = (column: string) =>
    `(${column} LIKE ? ESCAPE '\\' AND (${globs.map(() => `${column} GLOB ?`).join(" OR ")}))`;
  return {
    sql: `(${columns.map(inColumn).join(" OR ")})`,
    values: columns.flatMap(() => [`%${like.join("")}%`, ...globs]),
  };
}

/** For a LIKE whose escape character is the backslash: nothing in the text has a special meaning. */
export function likeLiteral(text: string): string {
  return text.replace(/[\\%_]/g, "\\$&");
}

function formsOf(letter: string): string[] {
  const forms = irregular.find((group) => group.includes(letter)) ?? [
    letter,
    letter.toLowerCase(),
    letter.toUpperCase(),
  ];
  // The capital of a ligature is several letters, which can't stand in the place of one.
  return [...new Set(forms)].filter((form) => [...form].length === 1);
}

function globAnyOf(forms: string[]): string {
  const all = forms.join("");
  return forms.length > 1 || "*?[".includes(all) ? `[${all}]` : all;
}

function isAscii(text: string): boolean {
  return /^\p{ASCII}*$/u.test(text);
}
