/*
 * Builds the forms by which a document's keys are read and written, for values that a backup
 * leaves alone. All of them go through `plain`, which pairs an empty value with a reader and a
 * writer. Readers drop single bad entries instead of failing as a whole, and most writers give
 * undefined for an empty value, so that its key is left out of the file and reads back as empty.
 */
import { asInteger, asMap, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import type { KeptForm } from "./kept-document.ts";

/** Values that a start brings back and a backup leaves alone. */
function plain<Value>(
  empty: () => Value,
  read: (stored: unknown) => Value | undefined,
  write: (value: Value) => unknown = (value) => value,
): KeptForm<Value> {
  return {
    empty,
    // When `read` finds nothing usable, the value becomes empty, even if there was another one
    // before.
    take: (stored, present, { replace }) => (replace ? (read(stored) ?? empty()) : present),
    write,
  };
}

/**
 * Only a stored `true` counts; 1 or "true" reads as false.
 */
export const flag = plain(
  () => false,
  (stored) => stored === true,
  (on) => on || undefined,
);

export const time = plain(
  () => 0,
  asInteger,
  (at) => at || undefined,
);

export function textOr(usual: string): KeptForm<string> {
  return plain(() => usual, asText);
}

export function optional<Value>(
  read: (stored: unknown) => Value | undefined,
  write?: (value: Value) => unknown,
): KeptForm<Value | undefined> {
  // A falsy value such as 0 or "" skips `write` but is still stored as it is; only undefined
  // leaves the key out.
  return plain<Value | undefined>(
    () => undefined,
    (stored) => (stored === undefined ? undefined : orNone(() => read(stored))),
    (value) => value && (write ? write(value) : value),
  );
}

/** By whatever names them. An entry that can't be read is left out. */
export function mapOf<Value>(
  read: (stored: unknown) => Value | undefined,
  write: (value: Value) => unknown = (value) => value,
): KeptForm<Map<string, Value>> {
  return plain(
    () => new Map<string, Value>(),
    (stored) => asMap(stored, (one) => orNone(() => read(one))),
    (map) =>
      map.size > 0 ? Object.fromEntries([...map].map(([name, value]) => [name, write(value)])) : undefined,
  );
}

export const integers = mapOf(asInteger);

/** An entry that can't be read is left out. */
export function listOf<Value>(
  read: (stored: unknown) => Value | undefined,
  write: (value: Value) => unknown = (value) => value,
): KeptForm<Value[]> {
  return plain(
    () => [] as Value[],
    (stored) => entriesOf(stored, read),
    (list) => (list.length > 0 ? list.map(write) : undefined),
  );
}

/** Records by their own ids, in their order. */
export function recordsOf<Value extends { readonly id: string }>(
  read: (stored: unknown) => Value,
  write: (value: Value) => unknown,
): KeptForm<Map<string, Value>> {
  return recordsBy(({ id }) => id, read, write);
}

/** Records by another of their fields than their id, in their order. */
export function recordsBy<Value>(
  nameOf: (record: Value) => string,
  read: (stored: unknown) => Value | undefined,
  write: (value: Value) => unknown,
): KeptForm<Map<string, Value>> {
  // For records named a, b, a, the last one wins but stands in the first one's place, so the order
  // is a, b. They are written as a list, because an object would move names like "7" to the front.
  return plain(
    () => new Map<string, Value>(),
    (stored) => new Map(entriesOf(stored, read).map((one) => [nameOf(one), one])),
    (map) => (map.size > 0 ? Array.from(map.values(), write) : undefined),
  );
}

export const textSet: KeptForm<Set<string>> = plain(
  () => new Set<string>(),
  (stored) => new Set(entriesOf(stored, asText)),
  (set) => (set.size > 0 ? [...set] : undefined),
);

export function entriesOf<Value>(stored: unknown, read: (stored: unknown) => Value | undefined): Value[] {
  // Anything but a list counts as an empty one. `flatMap` drops the entries that gave nothing, but
  // would also unpack an array, so `read` mustn't return one.
  return (Array.isArray(stored) ? stored : []).flatMap((one) => orNone(() => read(one)) ?? []);
}
