import { ChangeNotifier } from "#core/change-notifier.ts";
import type { Unposted } from "#records/zidure/unposted.ts";
import type { WrittenWords } from "#storage/rows/word-rows.ts";

const nothing: Unposted = { words: "", asVoice: false, answers: undefined };

/** The title and the rest, as they were written. Once the user has changed the title, it is a part of the words. */
export function apart({ title = "", words }: Unposted): { readonly title: string; readonly body: string } {
  const start = `${title}\n\n`;
  const body = title && words.startsWith(start) ? words.slice(start.length) : "";
  return body.trim() ? { title, body } : { title: "", body: words };
}

/**
 * The words of each public field until they are posted. They outlive its page and the program, and never go out under another name
 * than the one for which they were written. Fields are told apart by name.
 */
export class UnpostedWords extends ChangeNotifier {
  constructor(
    /** The first is in the field. Others wait until that is opened anew with nothing in it. */
    private readonly fields: WrittenWords<readonly Unposted[]>,
  ) {
    super();
  }

  /** The field comes to the screen. What is refused from now on stays out of it, or the next Enter would send that. */
  opened(field: string): void {
    const written = this.#written(field);
    this.#keep(field, written.length > 0 ? written : [nothing]);
  }

  of(field: string): Unposted {
    return this.fields.get(field)?.[0] ?? nothing;
  }

  write(field: string, change: Partial<Unposted>): void {
    const [, ...waiting] = this.fields.get(field) ?? [];
    this.#keep(field, [{ ...this.of(field), ...change }, ...waiting]);
  }

  /** Takes posted words out of a field. The user may have written on meanwhile, or begun to answer somebody else. */
  posted(field: string, sent: Unposted): void {
    const { answers, words } = this.of(field);
    this.write(field, {
      words: words.startsWith(sent.words) ? words.slice(sent.words.length) : words,
      answers: answers?.id === sent.answers?.id ? undefined : answers,
    });
  }

  /** Puts words back that weren't posted. Where the field is open, they wait beside it. */
  refused(field: string, sent: Unposted): void {
    const kept = this.fields.get(field) ?? [];
    if (!kept.some(({ words }) => words.includes(sent.words))) this.#keep(field, [...kept, sent]);
  }

  /** The field leaves the screen, or begins anew. */
  left(field: string): void {
    this.#keep(field, this.#written(field));
  }

  /** The user doesn't want them any more, or has them elsewhere. */
  drop(field: string, words: string): void {
    this.#keep(
      field,
      (this.fields.get(field) ?? []).filter((one) => one.words !== words),
    );
  }

  clear(): void {
    this.fields.clear();
    this.changed();
  }

  /** What has no words says nothing. */
  #written(field: string): readonly Unposted[] {
    return (this.fields.get(field) ?? []).filter(({ words }) => words.trim());
  }

  #keep(field: string, all: readonly Unposted[]): void {
    if (all.length > 0) this.fields.set(field, all);
    else this.fields.delete(field);
    this.changed();
  }
}
