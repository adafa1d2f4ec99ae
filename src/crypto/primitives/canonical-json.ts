type Json = string | number | boolean | null | readonly Json[] | { readonly [key: string]: Json };

/** The one text of a value over which it is signed: keys in order, no white space. */
export function canonicalJson(value: Json): string {
  if (value === null || typeof value !== "object") return JSON.stringify(value);
  if (isList(value)) return `[${value.map(canonicalJson).join()}]`;
  const fields = Object.keys(value).sort();
  return `{${fields.map((key) => `${JSON.stringify(key)}:${canonicalJson(value[key] as Json)}`).join()}}`;
}

function isList(value: object): value is readonly Json[] {
  return Array.isArray(value);
}
