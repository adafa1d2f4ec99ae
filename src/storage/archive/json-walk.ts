const quote = 0x22;
const comma = 0x2c;
const colon = 0x3a;
const backslash = 0x5c;
const openList = 0x5b;
const closeList = 0x5d;
const openObject = 0x7b;
const closeObject = 0x7d;

const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });

/** No single value is larger, but for those that are walked through or skipped. */
const largestValue = 256 << 20;

/**
 * Reads JSON that may be too large for one text. It comes in pieces; each value is walked through, taken as a whole, or
 * skipped:
 *
 *     for (const key of json.keys()) if (key === "n") count = json.take(); else json.skip();
 */
export class JsonWalk {
  /** What has come and may still be needed: from `#kept` to `#end`, read up to `#at`. */
  #window = new Uint8Array(1 << 16);
  #kept = 0;
  #at = 0;
  #end = 0;

  constructor(private readonly nextPiece: () => Uint8Array | undefined) {}

  /** The keys of an object. Whoever gets one deals with its value before asking for the next. */
  *keys(): Generator<string> {
    this.#expect(openObject);
    if (this.#comes(closeObject)) return;
    do {
      this.#peek();
      const key: unknown = JSON.parse(decoder.decode(this.#raw()));
      if (typeof key !== "string") throw new SyntaxError("a key is no text");
      this.#expect(colon);
      yield key;
    } while (this.#comes(comma));
    this.#expect(closeObject);
  }

  /** Comes back for each element of a list, which has to be dealt with then. */
  *elements(): Generator<void> {
    this.#expect(openList);
    if (this.#comes(closeList)) return;
    do yield;
    while (this.#comes(comma));
    this.#expect(closeList);
  }

  isObject(): boolean {
    return this.#peek() === openObject;
  }

  isList(): boolean {
    return this.#peek() === openList;
  }

  take(): unknown {
    this.#peek();
    return JSON.parse(decoder.decode(this.#raw()));
  }

  /** The bytes of a value, for later. */
  takeRaw(): Uint8Array {
    this.#peek();
    return this.#raw().slice();
  }

  skip(): void {
    this.#peek();
    this.#pass();
  }

  /** Reads on to the end, so that whatever checks the pieces has seen all of them. */
  finish(): void {
    do {
      this.#at = this.#end;
      this.#kept = this.#end;
    } while (this.#more());
  }

  /** Valid until the next call. */
  #raw(): Uint8Array {
    this.#kept = this.#at;
    this.#pass(true);
    return this.#window.subarray(this.#kept, this.#at);
  }

  /** Goes behind the value that begins here. */
  #pass(keep = false): void {
    let depth = 0;
    do {
      if (!keep) this.#kept = this.#at;
      const byte = this.#byte();
      if (byte === quote) this.#passText();
      else if (byte === openObject || byte === openList) depth++;
      else if (byte === closeObject || byte === closeList) depth--;
      else if (depth === 0) this.#passScalar();
    } while (depth > 0);
  }

  #passText(): void {
    const start = this.#at - this.#kept;
    for (;;) {
      const found = this.#window.indexOf(quote, this.#at);
      if (found < 0 || found >= this.#end) {
        this.#at = this.#end;
        if (!this.#more()) throw new SyntaxError("a text has no end");
        continue;
      }
      this.#at = found + 1;
      let escapes = 0;
      while (found - escapes > this.#kept + start && this.#window[found - escapes - 1] === backslash)
        escapes++;
      if (escapes % 2 === 0) return;
    }
  }

  #passScalar(): void {
    while (this.#at < this.#end || this.#more()) {
      const byte = this.#window[this.#at] as number;
      if (byte <= 0x20 || byte === comma || byte === closeList || byte === closeObject) return;
      this.#at++;
    }
  }

  #expect(byte: number): void {
    if (this.#peek() !== byte) throw new SyntaxError("not the JSON that was expected");
    this.#at++;
  }

  /** Whether this byte is next; then it is behind us. */
  #comes(byte: number): boolean {
    if (this.#peek() !== byte) return false;
    this.#at++;
    return true;
  }

  #peek(): number {
    for (;;) {
      this.#kept = this.#at;
      const byte = this.#byte();
      if (byte <= 0x20) continue;
      this.#at--;
      return byte;
    }
  }

  #byte(): number {
    if (this.#at >= this.#end && !this.#more()) throw new SyntaxError("the JSON ends too early");
    return this.#window[this.#at++] as number;
  }

  #more(): boolean {
    const piece = this.nextPiece();
    if (!piece) return false;
    const kept = this.#window.subarray(this.#kept, this.#end);
    if (this.#end + piece.length > this.#window.length) {
      const needed = kept.length + piece.length;
      if (needed > largestValue) throw new SyntaxError("a value is too large");
      const window = needed > this.#window.length ? new Uint8Array(needed * 2) : this.#window;
      window.set(kept);
      this.#at -= this.#kept;
      this.#end = kept.length;
      this.#kept = 0;
      this.#window = window;
    }
    this.#window.set(piece, this.#end);
    this.#end += piece.length;
    // The search for the end of a long text stops here, and needn't go through all of the window for each piece.
    this.#window[this.#end] = quote;
    return true;
  }
}
