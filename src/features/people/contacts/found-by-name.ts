import { searchable } from "#core/searchable.ts";

interface Named {
  /** As it is shown. */
  readonly name: string;
  /** Whatever else they can be found by. */
  readonly handle?: string;
  /** A stranger whom the user hasn't let in yet. */
  readonly waits: boolean;
}

/**
 * Whom a search by name finds, in the order in which Enter takes them: first whoever is called just that, then those with a word
 * that begins so, then all others. Whoever is written with other accents than were typed comes after them, in the same order. Strangers who
 * wait for an answer come last, whatever they call themselves.
 */
export function foundByName<T>(all: readonly T[], typed: string, named: (one: T) => Named): readonly T[] {
  const wanted = typed.trim();
  if (wanted === "") return all;
  const asTyped = placesFor(wanted.toLowerCase());
  const withoutAccents = placesFor(searchable(wanted));
  const found = all.flatMap((one) => {
    const { handle = "", name, waits } = named(one);
    const place = Math.min(
      asTyped(name.toLowerCase(), handle.toLowerCase()),
      places + withoutAccents(searchable(name), searchable(handle)),
    );
    if (place === Infinity) return [];
    return [{ one, place: waits ? 2 * places : place }];
  });
  return found.sort((a, b) => a.place - b.place).map(({ one }) => one);
}

/** How many places `placesFor` gives. */
const places = 3;

/** Gives the place of a name among those that are found: 0 is the first, and `Infinity` none. */
function placesFor(wanted: string): (name: string, handle: string) => number {
  const isCalled = bare(wanted);
  const hasWord = wordThatBegins(wanted);
  return (name, handle) => {
    if (!name.includes(wanted) && !handle.includes(wanted)) return Infinity;
    if (!hasWord.test(name)) return 2;
    return bare(name) === isCalled ? 0 : 1;
  };
}

/** Without the colons of :Handles and ::groups, and without the account by which namesakes are told apart. */
function bare(name: string): string {
  return name.replace(/^:+/, "").replace(/ \([\da-f]{6}\)$/, "");
}

/** Finds the typed words in a name where the first of them begins one, whatever signs stand between them. */
function wordThatBegins(typed: string): RegExp {
  const words = typed.match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  const between = "[^\\p{L}\\p{M}\\p{N}]";
  return new RegExp(`(^|${between})${words.join(`${between}+`)}`, "u");
}
