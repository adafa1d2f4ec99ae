/** Nothing in place of an error: what comes from outside may be broken, or sealed for somebody else. */
export function orNone<T>(work: () => T): T | undefined {
  try {
    return work();
  } catch {
    return undefined;
  }
}
