import { peekMedia } from "#crypto/media/media.ts";
import { PlatformError } from "#platform/platform.ts";
import type { ArchiveMachine, BlockingFile } from "./archive-machine.ts";

/** How an archive begins. Four bytes with the length of its sealed header follow, and after that the files. */
const magic = "VLMB2\n";
/** Of a single chat that was exported. Like an older backup, it is a sealed header alone. */
const chatMagic = "VLMC1\n";
const headerOnly = ["VLMB1\n", chatMagic];
export const headerAt = magic.length + 4;
/** In bytes. */
const longestHeader = 1 << 30;

const nonceSize = 12;
const tagSize = 16;
export const overhead = nonceSize + tagSize;

const smallest = 1 << 16;
const step = 1 << 24;

/** The size to which a header or a whole archive is filled up, so that its own size tells nobody anything. */
export function bucketOf(length: number): number {
  if (length >= step) return Math.ceil(length / step) * step;
  let bucket = smallest;
  while (bucket < length) bucket *= 2;
  return bucket;
}

/** What the key takes beside its letters. */
export const padKey = ',"pad":""'.length;

/**
 * How many letters a header needs under "pad" to fill its bucket; nothing when it does already. Where the key itself has no
 * room, it stays a little above.
 */
export function padFor(plainLength: number): number | undefined {
  const sealed = plainLength + overhead;
  const gap = bucketOf(sealed) - sealed;
  if (gap === 0) return undefined;
  return gap > padKey ? gap - padKey : gap;
}

/** Fails for a header that no device would read again. */
export function mustBeReadable(length: number): void {
  if (length > longestHeader) throw new PlatformError("too-long", "the archive's header is too long");
}

/** What stands before a sealed header of this length. */
export function beginning(length: number): Uint8Array {
  mustBeReadable(length);
  const bytes = new Uint8Array(headerAt);
  bytes.set(encoder.encode(magic));
  new DataView(bytes.buffer).setUint32(magic.length, length);
  return bytes;
}

function begins(start: Uint8Array, text: string): boolean {
  return encoder.encode(text).every((byte, index) => start[index] === byte);
}

/** Where the sealed header lies in an archive that starts so. */
function sealedAt(start: Uint8Array): number {
  if (begins(start, magic)) return headerAt;
  return headerOnly.some((text) => begins(start, text)) ? magic.length : 0;
}

/** What every header begins with. */
const firstLetters = '{"v":';
/** So much of an archive tells which key has sealed it. */
export const startLength = headerAt + nonceSize + firstLetters.length;

/** Whether this key has sealed the archive that starts so. It may be damaged further on. */
export async function startOpensWith(start: Uint8Array, key: string): Promise<boolean> {
  return begins(await peekMedia(start.subarray(sealedAt(start)), key), firstLetters);
}

/** Which kind of archive it is, and where its sealed header lies. Nothing for one that can't be whole. */
export function headerIn(
  file: BlockingFile,
): { place: SealedPlace; hasFiles: boolean; ofOneChat: boolean } | undefined {
  const start = file.read(0, headerAt).slice();
  const at = sealedAt(start);
  if (at < headerAt) {
    const length = file.size - at;
    if (length > longestHeader) return undefined;
    return { place: { file, at, length }, hasFiles: false, ofOneChat: begins(start, chatMagic) };
  }
  if (start.length < headerAt) return undefined;
  const length = new DataView(start.buffer).getUint32(magic.length);
  if (length === 0 || length > longestHeader || file.size < at + length) return undefined;
  return { place: { file, at, length }, hasFiles: true, ofOneChat: false };
}

const pieceSize = 1 << 18;
const encoder = new TextEncoder();

/** Seals a text of any length into a file, while it is being written. */
export class SealedText {
  /** The length of what was written, in bytes. */
  plainLength = 0;
  #sealing: ReturnType<ArchiveMachine["seal"]>;
  #piece = new Uint8Array(pieceSize);
  #filled = 0;
  #to: number;

  constructor(
    machine: ArchiveMachine,
    private readonly file: BlockingFile,
    private readonly at: number,
    key: Uint8Array,
  ) {
    const nonce = machine.random(nonceSize);
    file.write(at, nonce);
    this.#to = at + nonceSize;
    this.#sealing = machine.seal(key, nonce);
  }

  write(text: string): void {
    // No character takes more than three bytes.
    if (text.length * 3 > pieceSize) {
      this.writeBytes(encoder.encode(text));
      return;
    }
    if (this.#filled + text.length * 3 > pieceSize) this.#pass();
    const { written } = encoder.encodeInto(text, this.#piece.subarray(this.#filled));
    this.#filled += written;
    this.plainLength += written;
  }

  writeBytes(bytes: Uint8Array): void {
    this.#pass();
    this.plainLength += bytes.length;
    for (let from = 0; from < bytes.length; from += pieceSize)
      this.#put(this.#sealing.pass(bytes.subarray(from, from + pieceSize)));
  }

  /** Gives the length of all that is sealed. */
  end(): number {
    this.#pass();
    this.#put(this.#sealing.tag());
    return this.#to - this.at;
  }

  #pass(): void {
    if (this.#filled > 0) this.#put(this.#sealing.pass(this.#piece.subarray(0, this.#filled)));
    this.#filled = 0;
  }

  #put(sealed: Uint8Array): void {
    this.file.write(this.#to, sealed);
    this.#to += sealed.length;
  }
}

/** Where a sealed text lies in its file. */
export interface SealedPlace {
  readonly file: BlockingFile;
  readonly at: number;
  readonly length: number;
}

/** Another key has sealed the archive, or something was changed since. */
class Tampered extends Error {}

/** Opens it piece by piece. After the last one it fails if anything was changed, so don't act on any before. */
export function unsealedPieces(
  machine: ArchiveMachine,
  { at, file, length }: SealedPlace,
  key: Uint8Array,
): () => Uint8Array | undefined {
  if (length < overhead) throw new Tampered();
  const end = at + length - tagSize;
  const tag = file.read(end, tagSize).slice();
  const opening = machine.unseal(key, file.read(at, nonceSize).slice(), tag);
  let from = at + nonceSize;
  return () => {
    if (from >= end) {
      if (from === end && !opening.isSound()) throw new Tampered();
      from = Number.POSITIVE_INFINITY;
      return undefined;
    }
    const sealed = file.read(from, Math.min(pieceSize, end - from));
    if (sealed.length === 0) throw new Error("the file ends too early");
    from += sealed.length;
    return opening.pass(sealed);
  };
}

/** Whether this key opens it, and nothing of it was changed. */
export async function opensWith(
  machine: ArchiveMachine,
  place: SealedPlace,
  key: Uint8Array,
  signal?: AbortSignal,
): Promise<boolean> {
  try {
    const next = unsealedPieces(machine, place, key);
    for (let pieces = 1; next(); pieces++) {
      if (pieces % 64 > 0) continue;
      await machine.turn();
      signal?.throwIfAborted();
    }
    return true;
  } catch (error) {
    if (error instanceof Tampered) return false;
    throw error;
  }
}
