import { b64u } from "#crypto/primitives/encoding.ts";
import { randomBytes, randomLetters } from "#crypto/primitives/primitives.ts";

/**
 * 1 January 2026. Wire numbers begin with the milliseconds since then. So a new start doesn't repeat old ones, also when the data
 * folder was set back and doesn't have them any more: peers would take what bears a known one for a repeat.
 */
const beginning = Date.UTC(2026, 0, 1);

/** Numbers what is written and received here. A number is never given twice, also after a restart. */
export class MessageIds {
  #local = 1000;
  #wire: number;
  /** Stands for the device until that has a name. */
  #tag: string | undefined;

  constructor(now: number) {
    this.#wire = Math.floor(now - beginning);
  }

  /** Goes on above what is stored already. */
  seed(largestLocal: number, largestWire: number): void {
    this.#local = Math.max(this.#local, largestLocal + 1);
    this.#wire = Math.max(this.#wire, largestWire + 1);
  }

  local(word: LocalWord): string {
    return `${word}${this.#local++}`;
  }

  incoming(): string {
    return `in${this.#wire++}`;
  }

  /** For the copy of what another device of the user sent. */
  copy(): string {
    return `ss${this.#wire++}`;
  }

  /** The letters keep others from writing under the next one before its message is there. */
  wire(deviceId: string | undefined): string {
    this.#tag ??= b64u(randomBytes(6));
    return `w${this.#wire++}${randomLetters("abcdefghijklmnopqrstuvwxyz", 6)}-${deviceId ?? this.#tag}`;
  }
}

/** What shares the one local counter: own messages, notices, calls, chats, texts for later and the assistant's answers. */
export const localWords = ["m", "sys", "call", "c", "sch", "oa"] as const;
export type LocalWord = (typeof localWords)[number];
