import type { LetterRow } from "#storage/history/letter-rows.ts";
import type { KeptLetter } from "./letter.ts";

/**
 * What the relay is told of an envelope. "done": it needn't come again. "again": it has to, since something is missing
 * here, or "later", since nobody can tell now who wrote it. "broken": it can't be opened, and if it comes again it is
 * done. With "again" and "broken", so it is after a few minutes of the same connection.
 */
export type Fate = "done" | "again" | "later" | "broken";

/** Gives the row that has to be written together with the keys that opening the letter has used up. */
export type KeepLetter = (letter: KeptLetter) => LetterRow | undefined;

/** An envelope of which it is known in whose queue it belongs. */
export interface Arrival {
  readonly relayId: string | undefined;
  readonly from: string;
  /** What the same sender has written may have waited for it. */
  readonly beginsSession?: boolean;
  /** Called in its sender's turn, and again when the disk was full. */
  open(keep: KeepLetter): Promise<KeptLetter | Fate>;
}
