import {
  asInteger,
  asMap,
  asObjects,
  asText,
  readInteger,
  readJsonList,
  readJsonObject,
} from "#core/json.ts";

/** Texts under their names, as the key store holds them. */
export interface Texts {
  read(name: string): Promise<string | undefined>;
  write(name: string, text: string): Promise<void>;
  remove(name: string): Promise<void>;
  keep(name: string, text: string | undefined): Promise<void>;
}

/** What a stored text stands for, also when there is none, and how a value is written. */
export interface Form<Value, Given = Value> {
  decode(text: string | undefined): Value;
  /** Returning `undefined` deletes the stored value. */
  encode(value: Given): string | undefined;
}

/** One value in the key store. Writing is done once it is on disk. */
export class StoredValue<Value, Given = Value> {
  constructor(
    private readonly texts: Texts,
    readonly name: string,
    private readonly form: Form<Value, Given>,
  ) {}

  /** What it is while nothing is stored. */
  get usual(): Value {
    return this.form.decode(undefined);
  }

  async read(): Promise<Value> {
    return this.form.decode(await this.texts.read(this.name));
  }

  save(value: Given): Promise<void> {
    const text = this.form.encode(value);
    return text === undefined ? this.remove() : this.texts.write(this.name, text);
  }

  remove(): Promise<void> {
    return this.texts.remove(this.name);
  }

  /** For what counts at once, whatever the disk says: what it refuses now is written once it can be. */
  keep(value: Given): Promise<void> {
    return this.texts.keep(this.name, this.form.encode(value));
  }
}

const flag = (on: boolean) => (on ? "1" : "0");

export const text: Form<string | undefined> = { decode: (text) => text, encode: (value) => value };

/** An empty text is none. */
export const filledText: Form<string | undefined> = {
  decode: (text) => text || undefined,
  encode: (value) => value || undefined,
};

export const textOrEmpty: Form<string> = { decode: (text = "") => text, encode: (value) => value };

/** On unless the user switched it off. */
export const on: Form<boolean> = { decode: (text) => text !== "0", encode: flag };

/** Off unless the user switched it on. */
export const off: Form<boolean> = { decode: (text) => text === "1", encode: flag };

/** Nothing until the user has decided. */
export const undecided: Form<boolean | undefined, boolean> = {
  decode: (text) => (text === undefined ? undefined : text === "1"),
  encode: flag,
};

/** On until the user has decided; then only what says so is on. */
export const onAtFirst: Form<boolean> = { decode: (text = "1") => text === "1", encode: flag };

/** There or not there. */
export const mark: Form<boolean> = {
  decode: (text) => text === "1",
  encode: (set) => (set ? "1" : undefined),
};

export const integer: Form<number | undefined> = {
  decode: readInteger,
  encode: (value) => value?.toString(),
};

export function integerOr(usual: number): Form<number> {
  return { decode: (text) => readInteger(text) ?? usual, encode: String };
}

/** A time to come; 0 when there is none. */
export const due: Form<number> = {
  decode: (text) => readInteger(text) ?? 0,
  encode: (time) => (time ? String(time) : undefined),
};

/** Anything else counts as the first. */
export function oneOf<Choice extends string>(...choices: readonly [Choice, ...Choice[]]): Form<Choice> {
  return {
    decode: (text) => choices.find((choice) => choice === text) ?? choices[0],
    encode: (choice) => choice,
  };
}

/** Words with commas between them. */
export const words: Form<ReadonlySet<string>> = {
  decode: (text = "") => new Set(text.split(",").filter(Boolean)),
  encode: (values) => [...values].join(","),
};

export const wordsOrNone: Form<ReadonlySet<string>> = {
  decode: (text) => words.decode(text === "none" ? "" : text),
  encode: (values) => words.encode(values) || "none",
};

export const lines: Form<string[]> = {
  decode: (text = "") => text.split("\n").filter(Boolean),
  encode: (values) => values.filter(Boolean).join("\n"),
};

export const textList: Form<string[]> = {
  decode: (text = "") =>
    (readJsonList(text) ?? []).filter((item): item is string => typeof item === "string" && item !== ""),
  encode: (values) => JSON.stringify(values),
};

/** A list of objects; whatever else is in it is left out. */
export const objectList: Form<Record<string, unknown>[], readonly object[]> = {
  decode: (text = "") => asObjects(readJsonList(text)),
  encode: (values) => JSON.stringify(values),
};

/** A set of texts, as a JSON list. */
export const textSet: Form<Set<string>, ReadonlySet<string>> = {
  decode: (text = "") => new Set((readJsonList(text) ?? []).map(String)),
  encode: (values) => JSON.stringify([...values]),
};

/** What is known of each of many, as a JSON object by their ids. `read` gives nothing for what it doesn't take. */
function mapOf<Value>(
  read: (value: unknown) => Value | undefined,
  write: (value: Value) => unknown = (value) => value,
): Form<Map<string, Value>, ReadonlyMap<string, Value>> {
  return {
    decode: (text = "") => asMap(readJsonObject(text), read),
    // Not `Object.fromEntries`, for which "__proto__" would be no id.
    encode: (values) =>
      `{${[...values].map(([id, value]) => `${JSON.stringify(id)}:${JSON.stringify(write(value))}`).join()}}`,
  };
}

export const textMap = mapOf(asText);
export const integerMap = mapOf(asInteger);
export const flagMap = mapOf((value) => (typeof value === "boolean" ? value : undefined));
/** Lists of texts, by id. An empty one is none. */
export const textListMap = mapOf<readonly string[]>((value) => {
  const texts = Array.isArray(value) ? value.filter((item) => typeof item === "string") : [];
  return texts.length > 0 ? texts : undefined;
});
/** Sets of texts, by id. */
export const textSetMap = mapOf(
  (value) => (Array.isArray(value) ? new Set(value.map(String)) : undefined),
  (values) => [...values],
);

const pairMap = mapOf<readonly [number, number]>((value) => {
  const isPair = Array.isArray(value) && value.length === 2 && value.every(Number.isInteger);
  return isPair ? [value[0], value[1]] : undefined;
});

/** Pairs of whole numbers, by id. Without any, nothing is stored. */
export const integerPairMap: typeof pairMap = {
  decode: pairMap.decode,
  encode: (values) => (values.size > 0 ? pairMap.encode(values) : undefined),
};
