import { readBase64 } from "#crypto/primitives/encoding.ts";
import { asObject } from "./json.ts";

/**
 * Reads the fields of an object that comes from outside, one by one. One that isn't of the kind asked for is an error; null counts as
 * absent. It serves where one wrong field refuses the whole, as with keys, signed records and answers of a service. What is read in
 * several forms, or keeps what is sound in it, such as the body of a message, has a schema (valibot).
 */
export class JsonObject {
  readonly fields: Readonly<Record<string, unknown>>;

  constructor(value: unknown) {
    const fields = asObject(value);
    if (!fields) throw new Error("not an object");
    this.fields = fields;
  }

  get(name: string): unknown {
    return Object.hasOwn(this.fields, name) ? (this.fields[name] ?? undefined) : undefined;
  }

  text(name: string): string {
    return this.textOrNone(name) ?? invalid(name);
  }

  textOrNone(name: string): string | undefined {
    const value = this.get(name);
    return value === undefined || typeof value === "string" ? value : invalid(name);
  }

  /** Text that is base64, left as it is. */
  base64(name: string): string {
    return this.base64OrNone(name) ?? invalid(name);
  }

  base64OrNone(name: string): string | undefined {
    const text = this.textOrNone(name);
    return text === undefined || readBase64(text) ? text : invalid(name);
  }

  integer(name: string): number {
    return this.integerOrNone(name) ?? invalid(name);
  }

  integerOrNone(name: string): number | undefined {
    const value = this.get(name);
    return value === undefined || Number.isSafeInteger(value) ? (value as number | undefined) : invalid(name);
  }

  numberOrNone(name: string): number | undefined {
    const value = this.get(name);
    return value === undefined || typeof value === "number" ? value : invalid(name);
  }

  object(name: string): JsonObject {
    return new JsonObject(this.get(name));
  }

  objectOrNone(name: string): JsonObject | undefined {
    return this.get(name) === undefined ? undefined : this.object(name);
  }

  list(name: string): JsonObject[] {
    return (this.listOrNone(name) ?? invalid(name)).map((entry) => new JsonObject(entry));
  }

  listOrNone(name: string): unknown[] | undefined {
    const value = this.get(name);
    return value === undefined || Array.isArray(value) ? value : invalid(name);
  }
}

function invalid(name: string): never {
  throw new Error(`no valid "${name}"`);
}
