import { readBase64 } from "#crypto/primitives/encoding.ts";
import { Refusal } from "./refusal.ts";

/** The greatest length of names, keys and ids. */
const usualLength = 200;

/** An object from outside. Whatever in it isn't as it must be is refused. */
export class Given {
  readonly #fields: ReadonlyMap<string, unknown>;

  constructor(value: unknown) {
    if (typeof value !== "object" || value === null || Array.isArray(value)) throw bad("body");
    this.#fields = new Map(Object.entries(value));
  }

  has(name: string): boolean {
    return (this.#fields.get(name) ?? null) !== null;
  }

  text(name: string, most = usualLength): string {
    const value = this.#fields.get(name);
    if (typeof value !== "string" || value === "" || value.length > most) throw bad(name);
    return value;
  }

  maybeText(name: string, most?: number): string | undefined {
    return this.has(name) ? this.text(name, most) : undefined;
  }

  /** For callers that have refusals of their own: any text, and an empty one for whatever else there is. */
  textOrEmpty(name: string): string {
    const value = this.#fields.get(name);
    return typeof value === "string" ? value : "";
  }

  /** Nothing when it is none of these. */
  oneOf<Choice>(name: string, choices: readonly Choice[]): Choice | undefined {
    return choices.find((choice) => choice === this.#fields.get(name));
  }

  /** Base64 of so many bytes, as the text that it is. */
  key(name: string, bytes: number): string {
    const text = this.text(name, 10_000);
    if (readBase64(text)?.length !== bytes) throw bad(name);
    return text;
  }

  maybeKey(name: string, bytes: number): string | undefined {
    return this.has(name) ? this.key(name, bytes) : undefined;
  }

  whole(name: string): number {
    const value = this.#fields.get(name);
    if (!Number.isSafeInteger(value) || (value as number) < 0) throw bad(name);
    return value as number;
  }

  maybeWhole(name: string): number | undefined {
    return this.has(name) ? this.whole(name) : undefined;
  }

  flag(name: string): boolean {
    return this.#fields.get(name) === true;
  }

  object(name: string): Given {
    return new Given(this.#fields.get(name));
  }

  maybeObject(name: string): Given | undefined {
    return this.has(name) ? this.object(name) : undefined;
  }

  texts(name: string, most: number, longest = usualLength): string[] {
    const texts = this.#list(name, most);
    if (!texts.every((one) => typeof one === "string" && one.length <= longest)) throw bad(name);
    return texts as string[];
  }

  objects(name: string, most: number): Given[] {
    return this.#list(name, most).map((one) => new Given(one));
  }

  #list(name: string, most: number): unknown[] {
    const value = this.#fields.get(name);
    if (!Array.isArray(value) || value.length > most) throw bad(name);
    return value;
  }
}

function bad(name: string): Refusal {
  return new Refusal(400, "bad_request", { field: name });
}
