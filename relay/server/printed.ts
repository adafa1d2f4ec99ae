/** What could steer a terminal, begin a line or turn the direction of writing. */
const steering = /[\p{Cc}\p{Zl}\p{Zp}\u202a-\u202e\u2066-\u2069]/gu;

/** Every line that somebody wrote stands behind a bar, so that none can pass for one of ours. */
export function quoted(text: string): string[] {
  return text ? text.split("\n").map((line) => `  | ${line}`) : [];
}

/** "1 account", "2 accounts" */
export function counted(count: number, what: string): string {
  return `${count} ${what}${count === 1 ? "" : "s"}`;
}

/** A line that can be shown in a terminal, whoever wrote it. */
export function harmless(line: string): string {
  return line.replace(steering, escaped);
}

function escaped(character: string): string {
  return `\\u${character.charCodeAt(0).toString(16).padStart(4, "0")}`;
}
