const longest = 40;

/** Apostrophes are part of many names. */
const breaks = /[\p{Cc}\p{Zl}\p{Zp}\s]+/gu;
const misleading = /[\p{Bidi_Control}"“”„‟«»‹›「」『』〝〞〟＂]/gu;

/**
 * A name that others have given, for a sentence of Velmura's own: it can't pass for a further sentence, end the quotation in
 * which it stands, or turn round what follows.
 */
export function shownName(name: string | undefined): string {
  const letters = Array.from((name ?? "").replace(misleading, "").replace(breaks, " ").trim());
  return letters.length > longest
    ? `${letters
        .slice(0, longest - 1)
        .join("")
        .trimEnd()}…`
    : letters.join("");
}

/** A name that others have given, for a sentence about somebody who may mean harm: the marks show where the name begins and ends. */
export function quotedName(name: string | undefined): string | undefined {
  const shown = shownName(name);
  return shown ? `"${shown}"` : undefined;
}
