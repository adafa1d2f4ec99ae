/** A file's name as it may be read. With a character that turns the writing round, "fdp.exe" would read "exe.pdf". */
export function shownName(name: string | undefined): string | undefined {
  return name?.replace(/\p{Bidi_Control}/gu, "");
}
