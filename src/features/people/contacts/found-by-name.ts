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
  const found = all.flatMap((one) => {
    const { handle = "", name, waits } = named(one);
    const shown = name.toLowerCase();
    if (!shown.includes(wanted) && !handle.toLowerCase().includes(wanted)) return [];
    return [{ one, place: waits ? 3 : distance(shown, wanted) }];
  });
  return found.sort((a, b) => a.place - b.place).map(({ one }) => one);
}

function distance(name: string, wanted: string): number {
  if (bare(name) === bare(wanted)) return 0;
  return words(name).includes(words(wanted)) ? 1 : 2;
}

/** Without the colons of :Handles and ::groups, and without the account by which namesakes are told apart. */
function bare(name: string): string {
  return name.replace(/^:+| \([\da-f]{6}\)$/g, "");
}

/** All words, each behind one space. */
function words(text: string): string {
  return ` ${text.replace(/[^\p{L}\p{M}\p{N}]+/gu, " ").trim()}`;
}
