import { asInteger, asMap, asObject, asText, asTexts } from "#core/json.ts";

/** How the value of a row is kept as JSON. */
export interface RowForm<Value> {
  /** Nothing for what isn't such a value. */
  read(json: unknown): Value | undefined;
  /** Only for a value that isn't JSON as it stands. */
  write?(value: Value): unknown;
}

/** Null for no value. */
export function textOf<Value>(form: RowForm<Value>, value: Value | undefined): string | null {
  return value === undefined ? null : JSON.stringify(form.write?.(value) ?? value);
}

export const text: RowForm<string> = { read: asText };

export const integer: RowForm<number> = { read: asInteger };

/** There or not there. */
export const mark: RowForm<true> = { read: (json) => json === true || undefined };

export const textSet: RowForm<ReadonlySet<string>> = {
  read: (json) => (Array.isArray(json) ? new Set(asTexts(json)) : undefined),
  write: (values) => [...values],
};

/** Several values in one row, by the ids of its parts, such as a person's devices. */
export function mapOf<Value>(read: RowForm<Value>["read"]): RowForm<ReadonlyMap<string, Value>> {
  return { read: (json) => asObject(json) && asMap(json, read), write: Object.fromEntries };
}
