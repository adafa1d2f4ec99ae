/**
 * A file's name as it may be read. With a character that turns the writing round, "fdp.exe" would read "exe.pdf".
 * Not enough inside a sentence: that takes `shownName`.
 */
export function withoutBidi(name: string | undefined): string | undefined {
  return name?.replace(/\p{Bidi_Control}/gu, "");
}
