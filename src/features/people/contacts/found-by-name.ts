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
 * that begins so, then all others. Strangers who wait for an answer come last, whatever they call themselves.
 */
export function foundByName<T>(all: readonly T[], typed: string, named: (one: T) => Named): readonly T[] {
  const wanted = typed.trim().toLowerCase();
  if (wanted === "") return all;
  const isCalled = bare(wanted);
  const hasWord = wordThatBegins(wanted);
  const found = all.flatMap((one) => {
    const { handle = "", name, waits } = named(one);
    const shown = name.toLowerCase();
    if (!shown.includes(wanted) && !handle.toLowerCase().includes(wanted)) return [];
    if (waits) return [{ one, place: 3 }];
    if (!hasWord.test(shown)) return [{ one, place: 2 }];
    return [{ one, place: bare(shown) === isCalled ? 0 : 1 }];
  });
  return found.sort((a, b) => a.place - b.place).map(({ one }) => one);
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
