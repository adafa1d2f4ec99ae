import { asInteger, asMap, asObject, asText, asTexts } from "#core/json.ts";
import type { RowForm } from "./rows.ts";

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

/** For a table that the key store had as one value, in the field `value`, with those who have it in the field `ids`. */
export function formerlyShared<Value>(form: RowForm<Value>, value: string, ids: string): RowForm<Value> {
  return {
    ...form,
    split: (json) => {
      const fields = asObject(json) ?? {};
      return asTexts(fields[ids]).map((id) => [id, fields[value] ?? null]);
    },
  };
}
