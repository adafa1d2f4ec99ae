/**
 * All accounts of this computer, and all flavours of Velmura, share one key store. Keys look like
 * "flv:beta:acct:akq7m2x:velmura.locale"; those of the first account have no part of its own.
 */
export class KeyScope {
  #flavour: string;
  #own: string;

  constructor(flavour: string, slot: string) {
    this.#flavour = flavourPart(flavour);
    this.#own = slot && `acct:${slot}:`;
  }

  keyOf(name: string): string {
    return this.#flavour + this.#own + name;
  }

  /** Nothing for a key of another account, of all accounts or of another flavour. */
  nameOf(key: string): string | undefined {
    if (!key.startsWith(this.#flavour) || (!this.#flavour && key.startsWith("flv:"))) return undefined;
    const rest = key.slice(this.#flavour.length);
    if (rest.startsWith("g:")) return undefined;
    const own = this.#own ? rest.startsWith(this.#own) : !rest.startsWith("acct:");
    return own ? rest.slice(this.#own.length) : undefined;
  }
}

/** What belongs to all accounts. */
export function globalKey(flavour: string, name: string): string {
  return `${flavourPart(flavour)}g:${name}`;
}

function flavourPart(flavour: string): string {
  return flavour && `flv:${flavour}:`;
}
