import { readJsonObject } from "#core/json.ts";
import { readBase64, toBase64, utf8 } from "#crypto/primitives/encoding.ts";
import { randomBytes, sameBytes } from "#crypto/primitives/primitives.ts";
import type { Jobs, Platform } from "#platform/platform.ts";

type PinStretcher = Pick<Jobs, "stretchPin">;

/**
 * The PIN that opens the application on this device. It isn't kept: its record can only tell whether a PIN is the
 * right one, and makes whoever tries them all wait for each.
 */
export const appPin = {
  wrongLength: "Use exactly 6 digits.",
  tooEasy: "That PIN is too easy to guess. Choose another.",
  validate,
  wellFormed,
  isTrivial,
  makeRecord,
  decodeRecord,
  digitsOf,
  verify,
  countdown,
};

/** What people see when they may not choose this PIN. */
function validate(pin: string): string | undefined {
  if (!wellFormed(pin)) return appPin.wrongLength;
  return isTrivial(pin) ? appPin.tooEasy : undefined;
}

function wellFormed(pin: string, digits = 6): boolean {
  return pin.length === digits && /^[0-9]*$/.test(pin);
}

/** Patterns on the keypad, and dates that everybody knows. The rest is found by rule. */
const favourites = new Set("2580 0852 258036 147258 369258 159753 102030 112233".split(" "));

function isTrivial(pin: string): boolean {
  const digits = Array.from(pin, Number);
  if (digits.length < 2) return false;
  const climbs = (by: number) =>
    digits.every((digit, at) => at === 0 || digit === ((digits[at - 1] ?? 0) + by) % 10);
  const repeats = (period: number) =>
    digits.length > period &&
    digits.length % period === 0 &&
    digits.every((digit, at) => at < period || digit === digits[at - period]);
  return favourites.has(pin) || [1, 9].some(climbs) || [1, 2, 3].some(repeats);
}

/** From a PIN and the iterations of `PinCost`. */
async function makeRecord(pin: string, iterations: number, jobs: PinStretcher): Promise<string> {
  const salt = randomBytes(16);
  const hash = await jobs.stretchPin({ pin: utf8(pin), salt, iterations });
  return JSON.stringify({
    v: 1,
    kdf: "pbkdf2-sha256",
    it: iterations,
    salt: toBase64(salt),
    h: toBase64(hash),
    d: pin.length,
  });
}

function decodeRecord(record = "") {
  const { v, kdf, it, salt: saltText, h } = readJsonObject(record) ?? {};
  const salt = readBase64(saltText);
  const hash = readBase64(h);
  if (v !== 1 || kdf !== "pbkdf2-sha256" || salt?.length !== 16 || hash?.length !== 32) return undefined;
  return Number.isSafeInteger(it) && Number(it) > 0 ? { hash, iterations: Number(it), salt } : undefined;
}

/** Older records don't say: PINs had 4 digits then. */
function digitsOf(record = ""): number | undefined {
  const fields = readJsonObject(record);
  return fields && (fields.d === 6 ? 6 : 4);
}

async function verify(pin: string, record: string | undefined, jobs: PinStretcher): Promise<boolean> {
  const known = decodeRecord(record);
  if (!known || !wellFormed(pin, digitsOf(record))) return false;
  const { hash, ...how } = known;
  return sameBytes(hash, await jobs.stretchPin({ pin: utf8(pin), ...how }));
}

/** How long somebody still has to wait: "42 s", "4:05", "1:02:09". */
function countdown(ms: number): string {
  const left = Math.ceil(ms / 1000);
  if (left < 60) return `${left} s`;
  const parts = [Math.floor(left / 3600), Math.floor(left / 60) % 60, left % 60];
  const [first, ...rest] = parts[0] ? parts : parts.slice(1);
  return [first, ...rest.map((part) => String(part).padStart(2, "0"))].join(":");
}

/** The cost of checking a PIN, for new records: about a quarter of a second on this device. */
export class PinCost {
  #iterations: number | undefined;

  constructor(private readonly platform: Pick<Platform, "clock" | "jobs">) {}

  /** Measured once. */
  async calibrate(): Promise<number> {
    this.#iterations ??= await this.#measure();
    return this.#iterations;
  }

  async #measure(): Promise<number> {
    const { clock, jobs } = this.platform;
    const trial = { pin: utf8("000000"), salt: new Uint8Array(16) };
    // Warms the thread up first, or its start would be measured too.
    await jobs.stretchPin({ ...trial, iterations: 1 });
    const begin = clock.steady();
    await jobs.stretchPin({ ...trial, iterations: 8000 });
    const thousands = Math.round(2000 / Math.floor(clock.steady() - begin));
    return Math.min(Math.max(thousands, 100), 400) * 1000;
  }
}
