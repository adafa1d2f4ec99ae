import { ChangeNotifier } from "#core/change-notifier.ts";
import { fillSlots, type LangPack } from "./lang-pack.ts";

const mostRemembered = 6000;

/** What people wrote, as it is, or a small text of our own, which is looked up: `["computer"]`. */
export type Slot = string | number | readonly [text: string];

/** A text that is handed on to be shown, with what goes into its slots: `["Leave ::{0}?", name]`. */
export type Words = string | readonly [text: string, ...slots: Slot[]];

/** A text that is shown as it is, since people wrote it, or since it is in the user's language already. */
export function verbatim(text: string | number): readonly [text: string, slot: string | number] {
  return ["{0}", text];
}

/** Reads words that were kept as JSON. */
export function asWords(json: unknown): Words {
  const [text, ...slots] = Array.isArray(json) ? json : [json];
  return typeof text === "string" ? [text, ...slots] : "";
}

/** The text, and then what goes into its slots. */
export function partsOf(words: Words): readonly [text: string, ...slots: Slot[]] {
  return typeof words === "string" ? [words] : words;
}

/**
 * The language of the screens. Every text is written in English and looked up when it is shown: by `Text` for
 * what a view shows, by `tx` for everything else.
 */
export class Lang extends ChangeNotifier {
  /** None is English. */
  pack: LangPack | undefined;
  /** Grows with every change of language. */
  revision = 0;
  #looked = new Map<string, string>();

  get code(): string {
    return this.pack?.code ?? "en";
  }

  use(pack: LangPack | undefined): void {
    if (pack === this.pack) return;
    this.pack = pack;
    this.#looked.clear();
    this.revision++;
    this.changed();
  }

  /**
   * The text in the language in use. What people wrote goes into its slots, where it stays as it is:
   * `tx("Call {0}?", name)`.
   */
  tx(text: string, ...slots: Slot[]): string {
    const translated = this.#lookUp(text);
    if (slots.length === 0) return translated;
    return fillSlots(translated, (slot) => {
      const value = slots[slot];
      return typeof value === "object" ? this.tx(...value) : value;
    });
  }

  /** A text that was handed on with its slots, in the language in use. */
  say(words: Words): string {
    return this.tx(...partsOf(words));
  }

  /** `plural(count, "1 reply", `${count} replies`)` */
  plural(count: number, one: string, many: string): string {
    return this.tx(count === 1 ? one : many);
  }

  #lookUp(text: string): string {
    if (!this.pack || text === "") return text;
    const known = this.pack.strings.get(text) ?? this.#looked.get(text);
    if (known !== undefined) return known;
    const found = this.pack.match(text) ?? this.pack.segments(text) ?? text;
    if (this.#looked.size >= mostRemembered) {
      const [oldest] = this.#looked.keys();
      this.#looked.delete(oldest as string);
    }
    this.#looked.set(text, found);
    return found;
  }
}
