import { asInteger, asMap, asText } from "#core/json.ts";
import { orNone } from "#core/or-none.ts";
import type { KeptForm } from "./kept-document.ts";
import { entriesOf } from "./kept-forms.ts";

/** The device's own choice: a backup doesn't change it. */
export function ownChoice<Value>(
  usual: Value,
  read: (stored: unknown) => Value | undefined,
): KeptForm<Value> {
  return {
    empty: () => usual,
    take: (stored, present, { replace }) => (replace ? (read(stored) ?? present) : present),
    write: (value) => value,
  };
}

/** On at first. The last word that a document has on it counts. */
export const lastWord: KeptForm<boolean> = {
  empty: () => true,
  take: (stored, present) => (typeof stored === "boolean" ? stored : present),
  write: (value) => value,
};

/** A merged set has the texts of both sides. With `most`, the oldest go. */
export function allTexts({ most = Number.POSITIVE_INFINITY } = {}): KeptForm<Set<string>> {
  return {
    empty: () => new Set(),
    take: (stored, present) => new Set([...present, ...entriesOf(stored, asText)].slice(-most)),
    write: (texts) => [...texts],
  };
}

/** A merged map has the entries of both sides. Where both have one, that of the document counts. */
export function allEntries<Value>(
  read: (stored: unknown) => Value | undefined,
): KeptForm<Map<string, Value>> {
  return {
    empty: () => new Map(),
    take: (stored, present) => new Map([...present, ...asMap(stored, (one) => orNone(() => read(one)))]),
    write: (entries) => Object.fromEntries(entries),
  };
}

export const allIntegers = allEntries(asInteger);

/** A merged list has the records of both sides. Where both have one, that of this device stays as it is. */
export function allRecords<Value>(
  nameOf: (record: Value) => string,
  read: (stored: unknown) => Value | undefined,
): KeptForm<Value[]> {
  return {
    empty: () => [],
    take: (stored, present) => {
      const names = new Set(present.map(nameOf));
      const added = entriesOf(stored, read).filter((record) => {
        const isNew = !names.has(nameOf(record));
        names.add(nameOf(record));
        return isNew;
      });
      return [...present, ...added];
    },
    write: (records) => records,
  };
}
