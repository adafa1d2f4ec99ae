/** Whether texts have every one of these words, in any order. */
export function holds(query: string, texts: readonly (string | undefined)[]): boolean {
  const within = texts
    .filter((text) => text !== undefined)
    .join(" ")
    .toLowerCase();
  return query
    .toLowerCase()
    .split(/\s+/)
    .every((word) => within.includes(word));
}
