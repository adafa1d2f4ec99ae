/** Gives `undefined` in place of throwing: input from outside may be broken, or encrypted for somebody else. */
export function orNone<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
