import { generateMnemonic } from "@scure/bip39";
import { wordlist } from "@scure/bip39/wordlists/english.js";
import { aesBox } from "../primitives/aes-box.ts";
import { crc32, uint32 } from "../primitives/crc32.ts";
import { b64u, fromUtf8, unb64u, utf8 } from "../primitives/encoding.ts";
import { concatBytes, randomBytes } from "../primitives/primitives.ts";
import { U64 } from "../primitives/u64.ts";
import { type Argon2Job, argon2Cost, type Stretcher } from "./pin-stretch.ts";
import { isValidMnemonic } from "./recovery-words.ts";

const prefix = "VLMQ1.";
/** The format, its version, and Argon2id as what stretches the passphrase. */
const magic = concatBytes(utf8("VLMQ"), Uint8Array.of(1, 1));
const fingerprintLetters = "23456789ABCDEFGHJKMNPQRSTUVWXYZ";

/** The recovery words on paper, as a picture that is worth nothing without its passphrase. */
export const recoveryQr = { seal, open, looksLikeRecovery, fingerprint, generatePassphrase, normalise };

async function seal(words: string, passphrase: string, jobs: Stretcher): Promise<string> {
  const salt = randomBytes(16);
  const key = await jobs.argon2id({ secret: utf8(normalise(passphrase)), salt, ...argon2Cost });
  const body = concatBytes(headerOf(argon2Cost), salt, aesBox.seal(key, utf8(normalise(words))));
  return prefix + b64u(concatBytes(body, crc32(body)));
}

/** The words; nothing when the code, the passphrase or what was sealed isn't right. */
async function open(text: string, passphrase: string, jobs: Stretcher): Promise<string | undefined> {
  try {
    const code = readCode(text);
    if (!code) return undefined;
    const { cost, salt, box } = code;
    const key = await jobs.argon2id({ secret: utf8(normalise(passphrase)), salt, ...cost });
    const words = normalise(fromUtf8(aesBox.open(key, box)));
    return isValidMnemonic(words) ? words : undefined;
  } catch {
    return undefined;
  }
}

function looksLikeRecovery(text: string): boolean {
  return text.trim().startsWith(prefix);
}

/** Four letters by which people match a picture with its passphrase. */
function fingerprint(text: string): string {
  let rest = U64.low63(U64.fnv32Wide(text.trim()));
  let letters = "";
  for (let place = 0; place < 4; place++) {
    letters += fingerprintLetters[Number(rest % 31n)];
    rest /= 31n;
  }
  return letters;
}

function generatePassphrase(): string[] {
  return generateMnemonic(wordlist, 256).split(" ").slice(0, 7);
}

/** However words were typed, only their letters count. */
function normalise(text: string): string {
  return (
    text
      .toLowerCase()
      .match(/[a-z]+/g)
      ?.join(" ") ?? ""
  );
}

type Cost = Pick<Argon2Job, "memory" | "iterations" | "parallelism">;

function headerOf({ memory, iterations, parallelism }: Cost): Uint8Array {
  return concatBytes(magic, uint32(memory), Uint8Array.of(iterations, parallelism));
}

/** Makes all the cheap checks before the expensive key derivation begins. */
function readCode(text: string) {
  if (!looksLikeRecovery(text)) return undefined;
  const bytes = unb64u(text.trim().slice(prefix.length));
  if (bytes.length < 60) return undefined;
  const body = bytes.subarray(0, -4);
  if (!startsWith(bytes.subarray(-4), crc32(body)) || !startsWith(body, magic)) return undefined;

  const [iterations = 0, parallelism = 0] = body.subarray(10);
  const cost = { memory: new DataView(body.buffer, body.byteOffset).getUint32(6), iterations, parallelism };
  const bearable = within(cost.memory, 262_144) && within(iterations, 16) && within(parallelism, 8);
  if (!bearable) return undefined;
  return { cost, salt: body.subarray(12, 28), box: body.subarray(28) };
}

function within(value: number, most: number): boolean {
  return value >= 1 && value <= most;
}

function startsWith(bytes: Uint8Array, start: Uint8Array): boolean {
  return start.every((byte, index) => bytes[index] === byte);
}
