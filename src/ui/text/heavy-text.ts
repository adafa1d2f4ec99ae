const pile = /([\p{M}\p{Join_Control}]{30})[\p{M}\p{Join_Control}]+/gu;

/**
 * Cuts runs of combining marks at 30. No script needs more, and drawing time grows with the square of a run: a single letter with
 * enough of them would stop the window for minutes.
 */
export function withoutPiles(text: string): string {
  return text.length > 30 ? text.replace(pile, "$1") : text;
}

/**
 * A block of a very long text. It ends at a line break if it can, else at a space, else after 2,000 characters. Layout time grows
 * with the square of a paragraph's changes of font or direction, and some scripts have one at every space.
 */
export const textBlock = /.{1,2000}$|.{1,2000}\n|.{1,2000} |.{1,2000}/gsu;
