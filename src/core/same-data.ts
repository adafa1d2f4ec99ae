/** Whether both are the same value, or flat objects or lists of the same values. */
export function sameValues(a: unknown, b: unknown, sameField = sameValueOrWord): boolean {
  if (Object.is(a, b)) return true;
  if (!isFlat(a) || !isFlat(b)) return false;
  const left = Object.entries(a);
  const right = b as Record<string, unknown>;
  return (
    left.length === Object.keys(right).length &&
    left.every(([key, value]) => Object.hasOwn(right, key) && sameField(value, right[key]))
  );
}

/** A word of our own stands as `["computer"]` among what people wrote, and is made anew each time. */
function sameValueOrWord(a: unknown, b: unknown): boolean {
  return Object.is(a, b) || (isWord(a) && isWord(b) && a[0] === b[0]);
}

function isWord(value: unknown): value is [string] {
  return Array.isArray(value) && value.length === 1 && typeof value[0] === "string";
}

/** Whether both hold the same plain values, all the way down. */
export function sameData(a: unknown, b: unknown): boolean {
  return sameValues(a, b, sameData);
}

/** Sets, maps and dates don't count: compared field by field they would always look equal. */
function isFlat(value: unknown): value is object {
  if (typeof value !== "object" || value === null) return false;
  return Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype;
}
