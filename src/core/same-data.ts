/** Whether both are the same value, or flat objects or lists of the same values. */
export function sameValues(a: unknown, b: unknown, sameField = Object.is): boolean {
  if (Object.is(a, b)) return true;
  if (!isFlat(a) || !isFlat(b)) return false;
  const [left, right] = [Object.entries(a), b as Record<string, unknown>];
  return (
    left.length === Object.keys(right).length &&
    left.every(([key, value]) => Object.hasOwn(right, key) && sameField(value, right[key]))
  );
}

/** The same all the way down. */
export function sameData(a: unknown, b: unknown): boolean {
  return sameValues(a, b, sameData);
}

/** Sets, maps and dates don't count: compared field by field they would always look equal. */
function isFlat(value: unknown): value is object {
  if (typeof value !== "object" || value === null) return false;
  return Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype;
}
