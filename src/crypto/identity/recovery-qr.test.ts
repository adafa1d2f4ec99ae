/*
 * Opens a code that was sealed elsewhere, seals and reopens fresh ones, and feeds `open` damaged
 * copies. The stretchers stand in for the costly key derivation: `jobs` runs the real Argon2id
 * with little memory. `changed` edits the printed code and renews its check sum, so that the
 * edited field itself is what `open` has to judge.
 */
import { crc32 } from "node:zlib";
import { describe, expect, test } from "vitest";
import { b64u, unb64u } from "../primitives/encoding.ts";
import { argon2id, type Stretcher } from "./pin-stretch.ts";
import { recoveryQr } from "./recovery-qr.ts";
import { isValidMnemonic } from "./recovery-words.ts";

const words = "legal winner thank year wave sausage worth useful legal winner thank yellow";
const passphrase = "army van defense carry jealous true garbage";
/** Sealed by another program, at a low cost. */
const printed =
  "VLMQ1.VkxNUQEBAAAAQAECAQEBAQEBAQEBAQEBAQEBAQICAgICAgICAgICArqZW4TeZrcXOY8I23vA8OvDFAv47-TQnn0zfr2_vjv2JnF968dACVQ5XY9BAL_ooW3-qlxZL7vi85QB-8aPm79mNezASWviwycbN1rsQGO-9Ng9vMJK9460W1JQK7xe";
/** At the full cost each code would take a second to make. */
const jobs: Stretcher = { argon2id: async (job) => argon2id({ ...job, memory: Math.min(job.memory, 64) }) };
const idle: Stretcher = { argon2id: () => expect.fail("stretched a passphrase for nothing") };

describe("a printed recovery code", () => {
  test("opens with its passphrase, however that is typed", async () => {
    expect(
      await recoveryQr.open(` ${printed}\n`, "Army, van  DEFENSE carry.jealous true garbage!", jobs),
    ).toBe(words);
    // One wrong word gives another key, so the box doesn't open.
    expect(
      await recoveryQr.open(printed, "army van defense carry jealous true garage", jobs),
    ).toBeUndefined();
  });

  test("holds what was sealed, and gives back only recovery words", async () => {
    const right = await seal(words.toUpperCase());
    // `seal` doesn't check the words, so this decrypts well; the last word no longer fits the
    // mnemonic's check sum, and `open` turns it down.
    const wrong = await seal(words.replace("yellow", "year"));
    expect(await recoveryQr.open(right, passphrase, jobs)).toBe(words);
    expect(await recoveryQr.open(wrong, passphrase, jobs)).toBeUndefined();
  });

  // The values lie just past what `readCode` bears: 55 bytes and a check sum of 4 make 59, one
  // short of 60; 17 iterations exceed 16, and 9 lanes exceed 8. Memory is big-endian from byte 6,
  // so a 4 in byte 7 and a 1 in byte 9 make at least 4 × 65,536 + 1 = 262,145, over the limit of
  // 262,144.
  test.each<[string, string]>([
    ["prefix", printed.toLowerCase()],
    ["check sum", printed.replace("VkxN", "VkxO")],
    ["length", changed((body) => body.subarray(0, 55))],
    ["iterations", changed((body) => body.with(10, 17))],
    ["parallelism", changed((body) => body.with(11, 9))],
    ["memory", changed((body) => body.with(7, 4).with(9, 1))],
    ["version", changed((body) => body.with(4, 2))],
  ])("with a wrong %s is refused before the dear part begins", async (_, text) => {
    expect(await recoveryQr.open(text, passphrase, idle)).toBeUndefined();
  });

  test("has a fingerprint, and a passphrase of seven words", () => {
    expect(recoveryQr.fingerprint(" abc ")).toBe("AF2R");
    const seven = recoveryQr.generatePassphrase();
    expect(seven).toHaveLength(7);
    // Seven isn't a length that a mnemonic can have, so a passphrase can't pass for recovery
    // words.
    expect(isValidMnemonic(seven.join(" "))).toBe(false);
  });

  // The header still records the full memory cost, but `jobs` caps it at 64 KiB here and in `open`
  // alike, so both reach the same key.
  function seal(text: string): Promise<string> {
    return recoveryQr.seal(text, passphrase, jobs);
  }
});

function changed(change: (body: Uint8Array) => Uint8Array): string {
  const body = change(unb64u(printed.slice(6)).subarray(0, -4));
  const check = Buffer.alloc(4);
  check.writeUInt32BE(crc32(body));
  return `VLMQ1.${b64u(Buffer.concat([body, check]))}`;
}
