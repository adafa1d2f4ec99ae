/*
 * Checks the ML-KEM and ML-DSA wrappers in two stages: first for agreement with themselves, such
 * as round trips and wrong keys, then against stored vectors. The checks are generators that throw
 * at the first mismatch, and `step` drives each one, pausing at every yield and putting the step's
 * name before the error. `PqKat` turns the outcome into a result object, so a failed check arrives
 * as a code and a detail and not as a rejection. Overlapping callers share one promise.
 */
import { fromHex, utf8 } from "./encoding.ts";
import { type MlKemNativeKem, mlDsa65, mlKem768, mlKem1024 } from "./post-quantum.ts";
import { concatBytes, sameBytes } from "./primitives.ts";

export interface PqKatResult {
  readonly ok: boolean;
  /**
   * With "kat_novectors" the self-tests passed but the vectors couldn't be loaded; "kat_fail"
   * means that a check threw. `run` keeps the latter and lets the former be tried again.
   */
  readonly code: "kat_ok" | "kat_novectors" | "kat_fail";
  /** Shown to people. */
  readonly detail: string;
}

/** Answers that other programs gave; all bytes in hex. */
interface KemVectors {
  parameterSet: string;
  keygen?: { tcId: number; seed: string; ek: string; dk: string }[];
  /**
   * Here m is the randomness handed to `encaps` as coins, without which c and k couldn't be
   * reproduced.
   */
  encap?: { tcId: number; ek: string; m: string; c: string; k: string }[];
  decap?: { tcId: number; c: string; dk: string; k: string; reason: string }[];
}

interface SignatureVectors {
  parameterSet: string;
  keygen?: { tcId: number; seed: string; pk: string; sk: string }[];
  sigver?: {
    tcId: number;
    context?: string;
    pk: string;
    message: string;
    signature: string;
    passed: boolean;
    reason: string;
  }[];
}

export interface PqVectors {
  kem768: KemVectors;
  kem1024: KemVectors;
  signatures: SignatureVectors;
}

/** Proves that the post-quantum algorithms work here, before any key of theirs is made or used. */
export class PqKat {
  /** Where the tests run, if not here. They take longer than a window has at its start. */
  elsewhere: (() => Promise<PqKatResult>) | undefined;
  #result: Promise<PqKatResult> | undefined;

  constructor(private readonly load: () => Promise<PqVectors>) {}

  /** Runs once; whoever asks later gets the same result, unless there was nothing to test with. */
  async run(): Promise<PqKatResult> {
    // The promise is stored before anything is awaited, so overlapping calls start one run.
    // Without `elsewhere` the chain gives undefined and the test runs here. It also runs here if
    // `elsewhere` rejects, but a "kat_fail" that `elsewhere` returns stands.
    this.#result ??= this.elsewhere?.().catch(() => this.#test()) ?? this.#test();
    const result = await this.#result;
    // Cleared so that a later call loads the vectors again; a pass or a failure stays cached.
    if (result.code === "kat_novectors") this.#result = undefined;
    return result;
  }

  async #test(): Promise<PqKatResult> {
    try {
      for (const kem of [mlKem768, mlKem1024]) {
        await step(`ML-KEM-${kem.params.level} self-test`, () => tryKem(kem));
      }
      await step("ML-DSA-65 self-test", trySignatures);
      // Loaded only after the self-tests, so a broken algorithm reports "kat_fail" even where the
      // vectors can't be loaded.
      const vectors = await this.load().catch(() => undefined);
      if (!vectors) return { ok: false, code: "kat_novectors", detail: "NIST vectors absent and required" };
      await step("FIPS 203 vectors", () => checkKem(mlKem768, vectors.kem768));
      await step("FIPS 203 vectors", () => checkKem(mlKem1024, vectors.kem1024));
      await step("FIPS 204 vectors", () => checkSignatures(vectors.signatures));
    } catch (error) {
      return { ok: false, code: "kat_fail", detail: (error as Error).message };
    }
    return {
      ok: true,
      code: "kat_ok",
      detail: "FIPS 203 (ML-KEM-768, ML-KEM-1024) and FIPS 204 (ML-DSA-65) vectors verified",
    };
  }
}

/**
 * The imports sit inside the function, so the vector files are loaded when a run gets this far and
 * not together with this module.
 */
export const pqKat = new PqKat(async () => {
  const [kem768, kem1024, signatures] = await Promise.all([
    import("#assets/pq/mlkem768_kat.json"),
    import("#assets/pq/mlkem1024_kat.json"),
    import("#assets/pq/mldsa65_kat.json"),
  ]);
  return { kem768: kem768.default, kem1024: kem1024.default, signatures: signatures.default };
});

/** Each yield is a moment in which the page may draw. */
type Check = Generator<void, void>;

async function step(name: string, check: () => Check): Promise<void> {
  try {
    // The loop variable is unused: each turn runs the check up to its next yield. An error thrown
    // inside the generator surfaces here, within the try.
    for (const _ of check()) await otherWork();
  } catch (error) {
    throw new Error(`${name}: ${error instanceof Error ? error.message : error}`);
  }
}

/** Yields to the event loop without a timer: WebCrypto answers in a later task, in a page and in Node.js alike. */
async function otherWork(): Promise<void> {
  await crypto.subtle.digest("SHA-256", new Uint8Array());
}

function* tryKem(kem: MlKemNativeKem): Check {
  const { ekBytes, dkBytes, ctBytes } = kem.params;
  const seed = Uint8Array.from({ length: 64 }, (_, index) => index);
  const { ek, dk } = kem.keygenFromSeed(seed);
  if (ek.length !== ekBytes || dk.length !== dkBytes) fail(`wrong sizes ek=${ek.length} dk=${dk.length}`);
  yield;
  const again = kem.keygenFromSeed(seed);
  if (!sameBytes(again.ek, ek) || !sameBytes(again.dk, dk)) fail("keygen not deterministic for a fixed seed");
  yield;
  // Bytes 7 to 70 instead of 0 to 63, so the two seeds differ in every position.
  const other = kem.keygenFromSeed(Uint8Array.from({ length: 64 }, (_, index) => index + 7));
  if (sameBytes(other.ek, ek)) fail("keygen ignores its seed");
  yield;
  const { ct, ss } = kem.encaps(ek);
  if (ct.length !== ctBytes || ss.length !== 32) fail("wrong encaps sizes");
  if (ss.every((byte) => byte === 0)) fail("shared secret all-zero");
  yield;
  if (!sameBytes(kem.decaps(ct, dk), ss)) fail("round-trip mismatch");
  yield;
  // ML-KEM answers a wrong key with a different secret and no error, so the secrets have to be
  // compared; waiting for a throw would prove nothing.
  if (sameBytes(kem.decaps(ct, other.dk), ss)) fail("decaps succeeds with the wrong key");
}

function* trySignatures(): Check {
  const seed = Uint8Array.from({ length: 32 }, (_, index) => 3 * index);
  const { pk, sk } = mlDsa65.keygenFromSeed(seed);
  if (pk.length !== 1952 || sk.length !== 4032) fail(`wrong sizes pk=${pk.length} sk=${sk.length}`);
  yield;
  if (!sameBytes(mlDsa65.keygenFromSeed(seed).pk, pk)) fail("keygen not deterministic for a fixed seed");
  yield;
  const message = utf8("velmura pq self-test");
  const signature = mlDsa65.sign(sk, message, "velmura/kat");
  if (signature.length !== 3309) fail("wrong signature size");
  yield;
  if (!mlDsa65.verify(pk, message, signature, "velmura/kat")) fail("own signature does not verify");
  yield;
  if (mlDsa65.verify(pk, message, signature, "velmura/other")) fail("context ignored");
  yield;
  // Flips the lowest bit of the first byte, "v" (0x76) to "w" (0x77), and keeps the length.
  const tampered = message.map((byte, index) => (index === 0 ? byte ^ 1 : byte));
  if (mlDsa65.verify(pk, tampered, signature, "velmura/kat")) fail("tampered message verifies");
  yield;
  const other = mlDsa65.keygenFromSeed(Uint8Array.from({ length: 32 }, (_, index) => index + 11));
  if (mlDsa65.verify(other.pk, message, signature, "velmura/kat"))
    fail("signature verifies under the wrong key");
}

function* checkKem(kem: MlKemNativeKem, { parameterSet, keygen, encap, decap }: KemVectors): Check {
  const name = `ML-KEM-${kem.params.level}`;
  if (parameterSet !== name) fail(`vector file is ${parameterSet}, wanted ${name}`);
  // Empty lists are refused too, since the loops below would pass over them without checking
  // anything. As `fail` returns never, the compiler knows from here on that the lists are present.
  if (!keygen?.length || !encap?.length || !decap?.length) fail(`${name} vector file incomplete`);

  for (const { tcId, seed, ek, dk } of keygen) {
    const found = kem.keygenFromSeed(bytes(seed));
    if (!sameBytes(found.ek, bytes(ek))) {
      // Tried only after a mismatch: if the seed with its halves exchanged gives the expected ek,
      // the order of d and z is the cause, and the message says so.
      const turned = sameBytes(kem.keygenFromSeed(swapHalves(bytes(seed))).ek, bytes(ek));
      const hint = turned ? " (binding wants z‖d, not d‖z — swap in MlKemNativeKem)" : "";
      fail(`${name} keygen tc${tcId}: ek mismatch${hint}`);
    }
    if (!sameBytes(found.dk, bytes(dk))) fail(`${name} keygen tc${tcId}: dk mismatch`);
    yield;
  }
  for (const { tcId, ek, m, c, k } of encap) {
    const { ct, ss } = kem.encaps(bytes(ek), { coins: bytes(m) });
    if (!sameBytes(ct, bytes(c))) fail(`${name} encap tc${tcId}: c mismatch`);
    if (!sameBytes(ss, bytes(k))) fail(`${name} encap tc${tcId}: k mismatch`);
    yield;
  }
  for (const { tcId, c, dk, k, reason } of decap) {
    if (!sameBytes(kem.decaps(bytes(c), bytes(dk)), bytes(k))) {
      fail(`${name} decap tc${tcId} (${reason}): k mismatch`);
    }
    yield;
  }
}

function* checkSignatures({ parameterSet, keygen, sigver }: SignatureVectors): Check {
  const name = "ML-DSA-65";
  if (parameterSet !== name) fail(`vector file is ${parameterSet}, wanted ${name}`);
  if (!keygen?.length || !sigver?.length) fail(`${name} vector file incomplete`);

  for (const { tcId, seed, pk, sk } of keygen) {
    const found = mlDsa65.keygenFromSeed(bytes(seed));
    if (!sameBytes(found.pk, bytes(pk))) fail(`${name} keygen tc${tcId}: pk mismatch`);
    if (!sameBytes(found.sk, bytes(sk))) fail(`${name} keygen tc${tcId}: sk mismatch`);
    yield;
  }
  for (const { tcId, context = "", pk, message, signature, passed, reason } of sigver) {
    const valid = mlDsa65.verify(bytes(pk), bytes(message), bytes(signature), bytes(context));
    // Vectors that must be rejected count as much as those that must be accepted: a disagreement
    // either way ends the check.
    if (valid !== passed) {
      fail(`${name} sigver tc${tcId} (${reason}): got ${valid ? "valid" : "invalid"}`);
    }
    yield;
  }
  // A `verify` that always said false would satisfy a file holding only invalid signatures.
  if (!sigver.some(({ passed }) => passed)) fail(`${name} sigver: no positive case`);
}

function fail(reason: string): never {
  throw new Error(reason);
}

function swapHalves(seed: Uint8Array): Uint8Array {
  return concatBytes(seed.subarray(32), seed.subarray(0, 32));
}

/** Published vectors come with line breaks and capitals. */
function bytes(text: string): Uint8Array {
  const digits = text.replace(/[^0-9a-f]/gi, "");
  // Two digits make a byte, so an odd last digit is cut off: "0A 1b c" is read as the bytes 0a and
  // 1b.
  return fromHex(digits.slice(0, digits.length - (digits.length % 2)));
}
