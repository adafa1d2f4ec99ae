import { asObject, readJsonObject } from "#core/json.ts";
import { PackError } from "#crypto/primitives/signed-pack.ts";
import { langCodePattern } from "./lang-index.ts";

interface Template {
  /** What stands around its slots. */
  fixed: string[];
  /** Made when it is needed: a pack has a thousand, and most never are. */
  pattern?: RegExp;
  /** The number of each captured slot, in the order in which they stand. */
  slots: number[];
  translation: string;
  fixedLength: number;
}

const slotPattern = /\{(\d+)\}/g;
/** What joins the parts of a text, the widest first. */
const separators = [" · ", " — ", ", "];

/** One opened language: whole texts, and templates for those with something in their slots. */
export class LangPack {
  readonly strings = new Map<string, string>();
  readonly #templates: Template[] = [];

  constructor(
    readonly code: string,
    /** What its speakers call it. */
    readonly name: string,
    readonly english: string,
    /** SHA-256 of its file, in hex. */
    readonly version: string,
    texts: Iterable<readonly [source: string, translation: string]>,
  ) {
    for (const [source, translation] of texts) {
      if (translation === "") continue;
      const fixed = source.split(/\{\d+\}/);
      if (fixed.length === 1) {
        this.strings.set(source, translation);
        continue;
      }
      const letters = fixed.join("").match(/[A-Za-z]/g) ?? [];
      // A template with hardly any letters of its own would match almost any text.
      if (letters.length < 3) continue;
      this.#templates.push({
        fixed,
        slots: Array.from(source.matchAll(slotPattern), ([, slot]) => Number(slot)),
        translation,
        fixedLength: fixed.join("").length,
      });
    }
    this.#templates.sort((a, b) => b.fixedLength - a.fixedLength);
  }

  /** Reads what the publisher wrote: the language with its texts, as JSON. */
  static parse(text: string, version: string): LangPack {
    const { code, name, english, strings } = readJsonObject(text) ?? {};
    const texts = asObject(strings);
    if (!texts || typeof code !== "string" || !langCodePattern.test(code))
      throw new PackError("Not a Velmura language pack");
    const called = (value: unknown) => (typeof value === "string" && value ? value : code);
    const isText = (entry: [string, unknown]): entry is [string, string] => typeof entry[1] === "string";
    return new LangPack(code, called(name), called(english), version, Object.entries(texts).filter(isText));
  }

  get size(): number {
    return this.strings.size + this.#templates.length;
  }

  /** The translation by the first template that fits. No slot may reach across one of the `bounds`. */
  match(text: string, bounds: readonly string[] = [" · "], depth = 0): string | undefined {
    for (const template of this.#templates) {
      const { fixed, slots, translation } = template;
      if (!text.startsWith(fixed[0] as string) || !text.endsWith(fixed.at(-1) as string)) continue;
      template.pattern ??= new RegExp(`^${fixed.map(escaped).join("(\\{\\d+\\}|.+?)")}$`, "s");
      const values = template.pattern.exec(text)?.slice(1);
      if (!values) continue;
      const isOwn = values.map((value, at) => isWritten(value, fixed[at], fixed[at + 1]));
      if (values.some((value, at) => !isOwn[at] && bounds.some((bound) => reachesAcross(value, bound))))
        continue;
      const filled = new Map(
        values.map((value, at) => [slots[at], isOwn[at] ? value : this.#inSlot(value, depth)]),
      );
      return fillSlots(translation, (slot) => filled.get(slot));
    }
    return undefined;
  }

  #inSlot(value: string, depth: number): string {
    return this.strings.get(value) ?? (depth === 0 ? this.match(value, [" · "], 1) : undefined) ?? value;
  }

  /** The translation of a text that was joined from parts, each looked up by itself. */
  segments(text: string, between: readonly string[] = separators): string | undefined {
    const whole = this.strings.get(text) ?? this.match(text, [" · ", ...between]);
    if (whole !== undefined) return whole;
    const next = between.findIndex((separator) => text.includes(separator));
    if (next < 0) return undefined;
    const separator = between[next] as string;
    const parts = text.split(separator);
    const translated = parts.map((part) => this.segments(part, between.slice(next + 1)));
    if (translated.every((part) => part === undefined)) return undefined;
    return translated.map((part, index) => part ?? parts[index]).join(separator);
  }
}

/**
 * What people wrote, for a notice in a chat, which is kept as one text and looked up as such. Without these marks, which nobody sees,
 * a friend called "May" would become the month.
 */
export function asWritten(text: string): string {
  return `\u2068${text}\u2069`;
}

/** Somebody has also chosen what stands in quotation marks. */
function isWritten(value: string, before = "", after = ""): boolean {
  return /^\u2068.*\u2069$/s.test(value) || (before.endsWith("“") && after.startsWith("”"));
}

/** A slot without a value stays as written. */
export function fillSlots(text: string, inSlot: (slot: number) => string | number | undefined): string {
  return text.replace(slotPattern, (written, slot) => String(inSlot(Number(slot)) ?? written));
}

function reachesAcross(value: string, bound: string): boolean {
  return value.includes(bound) || value.endsWith(bound.trimEnd()) || value.startsWith(bound.trimStart());
}

function escaped(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
}
