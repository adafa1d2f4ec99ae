import { asObject } from "#core/json.ts";

export type VerifiedKind = "person" | "business";

const mostKept = 4000;
const deepest = 6;

/** Which public profiles the service has verified, as its answers tell in passing. */
export class EchoVerified {
  readonly #kinds = new Map<string, VerifiedKind>();

  /** Any other kind forgets the profile. */
  note(voice: string, kind: unknown): void {
    if (!voice) return;
    if (kind !== "person" && kind !== "business") {
      this.#kinds.delete(voice);
      return;
    }
    const [oldest] = this.#kinds.keys();
    if (this.#kinds.size >= mostKept && !this.#kinds.has(voice) && oldest !== undefined)
      this.#kinds.delete(oldest);
    this.#kinds.set(voice, kind);
  }

  of(voice: string | undefined): VerifiedKind | undefined {
    return voice === undefined ? undefined : this.#kinds.get(voice);
  }

  /** Takes over what an answer of the service says of the profiles that it names. */
  learn(answer: unknown, depth = 0): void {
    if (depth > deepest) return;
    if (Array.isArray(answer)) {
      for (const one of answer) this.learn(one, depth + 1);
      return;
    }
    const fields = asObject(answer);
    if (!fields) return;
    for (const key of ["verified", "ver"])
      if (typeof fields.id === "string" && Object.hasOwn(fields, key)) this.note(fields.id, fields[key]);
    for (const value of Object.values(fields)) if (typeof value === "object") this.learn(value, depth + 1);
  }
}
