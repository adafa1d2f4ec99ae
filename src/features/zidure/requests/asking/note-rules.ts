import { utf8 } from "#crypto/primitives/encoding.ts";
import { charactersIn } from "#ui/text/character-count.ts";

const mostCharacters = 280;
export const mostBytes = 1600;

/** Line feeds stay, and so do the controls above 127, which other devices keep too. */
const controls = /[^\P{Cc}\n\u0080-\u009f]/gu;

/** A note as it is sent: its lines end alike, and nothing stands in it or around it that can't be seen. */
export function cleanNote(note: string): string {
  return note.replace(/\r\n?/g, "\n").replace(controls, "").trim();
}

/** How many bytes it takes within the request, where each quote and line feed has a backslash. */
function noteCost(note: string): number {
  return utf8(JSON.stringify(note)).length - 2;
}

/** How much more fits into a clean note. It has characters as people count them, and a limit of bytes besides. */
export function noteRoom(note: string): number {
  // A whole book may have been pasted, and each of its letters takes a byte at least.
  if (note.length > mostBytes) return mostBytes - note.length;
  return Math.min(mostCharacters - charactersIn(note), mostBytes - noteCost(note));
}

export function noteFits(note: string): boolean {
  return noteRoom(note) >= 0;
}

/** For the field of a note, which takes as much as there is room for. */
export const noteField = {
  maxLength: mostCharacters,
  lengthOf: (text: string) => mostCharacters - noteRoom(cleanNote(text)),
};
